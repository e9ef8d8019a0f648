import { manualCompactPoint } from '../../../shared/compaction-point.ts';
import { messageOf } from '../../../shared/errors.ts';
import type { EngineOutput } from '../../../shared/messages/engine-outputs.ts';
import { openCapText, openSessionCap } from '../../../shared/open-sessions.ts';
import type { AskModel } from '../../models/ask.ts';
import { failedCallText } from '../../models/failed-call.ts';
import { unlessOff } from '../../models/reasoning.ts';
import type { ModelInfo, ModelUsage } from '../../models/types.ts';
import { addUsage } from '../../models/usage.ts';
import { inUseText, type Sessions } from '../../sessions/sessions.ts';
import type { SessionState } from '../../sessions/state.ts';
import type { SessionStore } from '../../sessions/store.ts';
import type { TranscriptRecord } from '../../sessions/transcript/records.ts';
import { dispatchNameOf, personaOf } from '../../sessions/transcript/transcript.ts';
import {
  awayModelText,
  type EngineSettings,
  pickModel,
  settingsRefusal,
} from '../../settings/engine-settings.ts';
import { trimmedPromptText } from './auto-compact.ts';
import { compactMessages } from './compact-messages.ts';

export type ContinuationDeps = {
  sessions: Sessions;
  store: SessionStore;
  emit: (output: EngineOutput) => void;
  settings: (folder: string) => { settings: EngineSettings };
  /** Why the conversation does not go to the model of this name yet. */
  movedProblem?: (id: string, model: ModelInfo) => string | null;
  /** A model call that belongs to no run. */
  call: AskModel;
  /** Fires PreCompact with a hook runner of its own. */
  firePreCompact: (
    session: SessionState,
    settings: EngineSettings,
    signal: AbortSignal,
  ) => Promise<{ blocked: boolean; reason: string }>;
  /** A session's records from the disk, in small steps. */
  records: (sessionId: string) => AsyncIterable<TranscriptRecord>;
  writeMemory: (session: SessionState) => Promise<unknown>;
  /** The role of a session; empty for none. */
  persona?: (sessionId: string) => string;
  /** The session has a goal to work on, or to go on with. */
  hasGoal?: (sessionId: string) => Promise<boolean>;
  /** The dispatch identity and the workgroup follow to the new session. */
  moved?: (from: string, to: string) => void;
  /** The conversation goes on in the same session, which takes prompts again. */
  stayed?: (sessionId: string) => void;
};

const clearFailure = '대화를 지우지 못했습니다';

/** The warning says that the memory could not be written; that does not keep anyone from clearing. */
type Cleared = { warning: string | null; kept?: 'trash' | 'list' };

/** Goes on with a conversation in less room: summarized in a new session, or from nothing in the same one. */
const notSummedUp = (isSame: boolean) =>
  `아직 길지 않아 요약하지 않고 ${isSame ? '그대로 옮겼습니다' : '오래된 도구 결과만 비웠습니다'}. 요약하려면 ${isSame ? '' : '이전 세션에서 '}남길 내용을 적으세요: /compact <남길 내용>`;

type Compacted = { to: string; hadGoal: boolean; warning: string | null };

export class SessionContinuation {
  private readonly deps: ContinuationDeps;
  /** How to end the compactions that are going on, by the ids of their sessions. */
  private readonly ends = new Map<string, () => void>();
  /** What the summary has cost that a session begins with: none of its runs counts that. */
  private readonly used = new Map<string, ModelUsage[]>();

  constructor(deps: ContinuationDeps) {
    this.deps = deps;
    deps.sessions.listen({
      onClosing: id => this.cancel(id),
      onRead: ({ meta, total }) => {
        for (const usage of this.used.get(meta.id) ?? []) addUsage(total, usage);
      },
      onForgotten: id => this.used.delete(id),
    });
  }

  /** Ends the compaction of a session, which is free again at once. Clearing it takes no time worth a cancel. */
  cancel(sessionId: string): void {
    this.ends.get(sessionId)?.();
  }

  async compactSession(id: string, instruction: string | null): Promise<void> {
    let compacted: Compacted;
    try {
      compacted = await this.whileCompacting(id, session =>
        this.cancellable(session, signal => this.compactInto(session, instruction, signal)),
      );
    } catch (error) {
      this.answer({ from: id, to: null, cause: 'compact', error: messageOf(error) });
      this.deps.stayed?.(id);
      return;
    }
    const { to, hadGoal, warning } = compacted;
    const { sessions, persona } = this.deps;
    const role = persona?.(id);
    // Not `close`: that would end the session's background members, who move on with it.
    if (!sessions.inMemory(id)?.running) sessions.letGo(id);
    this.deps.moved?.(id, to);
    const focused = sessions.focus(to) === true;
    // In a workgroup the role has come along.
    const left = [role && !persona?.(to) && '페르소나', hadGoal && '끝나지 않은 목표']
      .filter(Boolean)
      .join('와 ');
    const leftText = left && `${left}는 옮기지 않았으니 필요하면 이 세션에서 다시 정하세요.`;
    const said = [leftText, warning].filter(Boolean).join(' ');
    this.answer({ from: id, to, cause: 'compact', error: null, ...(said ? { warning: said } : {}) });
    sessions.sendList();
    await sessions.sendView(to, !focused);
  }

  async clearSession(id: string): Promise<void> {
    let cleared: Cleared;
    try {
      cleared = await this.whileCompacting(id, session => this.clear(session));
    } catch (error) {
      this.answer({ from: id, to: null, cause: 'clear', error: messageOf(error), warning: null });
      this.deps.stayed?.(id);
      return;
    }
    this.answer({ from: id, to: id, cause: 'clear', error: null, ...cleared });
    this.deps.sessions.sendList();
    await this.deps.sessions.sendView(id);
    this.deps.stayed?.(id);
  }

  private answer(continued: Omit<Extract<EngineOutput, { type: 'session.continued' }>, 'type'>) {
    this.deps.emit({ type: 'session.continued', ...continued });
  }

  /** Marks the session, so that no run changes its conversation meanwhile. */
  private async whileCompacting<T>(id: string, work: (session: SessionState) => Promise<T>): Promise<T> {
    const { sessions } = this.deps;
    const session = await attempt('세션을 열지 못했습니다', () => {
      if (!sessions.openIds.has(id) && sessions.deps.locks.inUseElsewhere(id)) throw new Error(inUseText);
      return sessions.load(id);
    });
    if (session.running || session.compacting || sessions.shells.has(id) || sessions.deps.hasTasks(id)) {
      throw new Error('실행 중에는 할 수 없습니다');
    }
    session.compacting = true;
    try {
      return await work(session);
    } finally {
      session.compacting = false;
    }
  }

  /** Work that does not heed its signal is not waited for. */
  private async cancellable<T>(session: SessionState, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const { id } = session.meta;
    const abort = new AbortController();
    const cancelled = new Promise<never>((_resolve, reject) => {
      this.ends.set(id, () => {
        session.compacting = false;
        abort.abort();
        reject(new Error('대화 압축을 멈췄습니다'));
      });
    });
    try {
      return await Promise.race([cancelled, work(abort.signal)]);
    } finally {
      this.ends.delete(id);
    }
  }

  private async compactInto(
    session: SessionState,
    instruction: string | null,
    signal: AbortSignal,
  ): Promise<Compacted> {
    const { sessions, store, settings: settingsOf, firePreCompact, call } = this.deps;
    const { meta, messages } = session;
    if (messages.length === 0) throw new Error('압축할 대화가 없습니다');
    const another = sessions.openIds.has(meta.id) ? 0 : 1;
    if (sessions.openIds.size + another > openSessionCap) throw new Error(openCapText);
    const { settings } = settingsOf(meta.cwd);
    const refusal = settingsRefusal(settings);
    if (refusal) throw new Error(refusal);
    const model = pickModel(settings, meta.model);
    if (!model) {
      const away = awayModelText(settings, meta.model);
      throw new Error(away ?? '쓸 수 있는 모델이 없습니다. 로그인하면 계정의 모델을 씁니다');
    }
    const moved = this.deps.movedProblem?.(meta.model, model);
    if (moved) throw new Error(moved);
    const { blocked, reason } = await firePreCompact(session, settings, signal);
    if (blocked) throw new Error(`hook이 압축을 막았습니다: ${reason}`);
    const used: ModelUsage[] = [];
    const onUsage = (usage: ModelUsage) => {
      addUsage(session.total, usage);
      used.push(usage);
    };
    const outcome = await attempt('압축하지 못했습니다', () =>
      compactMessages(messages, {
        limit: manualCompactPoint(model.contextWindow ?? null),
        instruction,
        call: request => call(model, { ...unlessOff(settings), ...request }, { signal, onUsage }),
      }).catch(error => Promise.reject(new Error(failedCallText(error, model)))),
    );
    const hadGoal = (await this.deps.hasGoal?.(meta.id)) === true;
    this.refuseOther(session);
    const created = await attempt('새 세션을 만들지 못했습니다', () =>
      store.createWith(meta, outcome?.messages ?? [], signal),
    );
    this.used.set(created.id, used);
    // What was summed up or cleared holds their texts no more; the old conversation still does.
    const known = outcome && outcome.messages !== messages ? { unseen: 1 } : {};
    for (const file of session.seen.all) store.append(created.id, { type: 'file_seen', ...file, ...known });
    for (const entry of session.auto.entries) store.append(created.id, entry);
    if (session.startSaid) store.append(created.id, { type: 'start_said', text: session.startSaid });
    // What needs no change is what was given.
    const warning =
      outcome?.stage === 1
        ? notSummedUp(outcome.messages === messages)
        : trimmedPromptText(outcome?.messages ?? [], messages);
    return { to: created.id, hadGoal, warning };
  }

  /** The old conversation is put aside first: nobody was asked whether it may go. */
  private async clear(session: SessionState): Promise<Cleared> {
    const { sessions, store, settings, writeMemory } = this.deps;
    const { id, cwd } = session.meta;
    let warning: string | null = null;
    if (settings(cwd).settings.autoMemory) {
      await writeMemory(session).catch(error => {
        warning = `자동 메모리를 쓰지 못했습니다: ${messageOf(error)}`;
      });
    }
    this.refuseOther(session);
    const { names, old, version } = await attempt(clearFailure, () => this.putAside(session));
    try {
      this.refuseOther(session);
      await attempt(clearFailure, () => this.empty(id, names));
    } catch (error) {
      if (old !== null && store.transcriptVersion(id) === version) store.discard(old);
      throw error;
    }
    await attempt('세션을 다시 열지 못했습니다', () => sessions.load(id));
    if (old === null) return { warning };
    sessions.copied(id, old);
    return { warning, kept: (await sessions.moveToTrash(old)) ? 'trash' : 'list' };
  }

  private empty(id: string, names: TranscriptRecord[]): void {
    const { sessions, store } = this.deps;
    try {
      store.clear(id);
      const name = dispatchNameOf(names);
      const persona = personaOf(names);
      // An empty one hides the name that all sessions have.
      if (name !== null) store.append(id, { type: 'dispatch_name', payload: { name } });
      if (persona) store.append(id, { type: 'persona', payload: { name: persona } });
    } finally {
      // Also after a failure half way: what is in memory no longer matches the disk.
      sessions.forget(id);
    }
  }

  /** Opening a session reads it anew: what was marked is another one then, and this one may have gone on. */
  private refuseOther(session: SessionState): void {
    if (this.deps.sessions.load(session.meta.id) !== session) throw new Error('실행 중에는 할 수 없습니다');
  }

  /**
   * The records that name the session, and the id of a copy that holds the conversation, if there is any: as they
   * stand when nothing has been added since.
   */
  private async putAside({ meta: { id }, messages }: SessionState) {
    const { store, records } = this.deps;
    for (;;) {
      const version = store.transcriptVersion(id);
      const names: TranscriptRecord[] = [];
      for await (const record of records(id)) {
        if (record.type === 'dispatch_name' || record.type === 'persona') names.push(record);
      }
      const old = messages.length > 0 ? (await store.setAside(id)).id : null;
      if (version === store.transcriptVersion(id)) return { names, old, version };
      if (old !== null) store.discard(old);
    }
  }
}

/** A failure of the work is told with what it was about. */
async function attempt<T>(failure: string, work: () => T | Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    throw new Error(`${failure}: ${messageOf(error)}`);
  }
}
