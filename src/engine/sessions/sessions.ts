import { statSync } from 'node:fs';
import { breather } from '../../node/breather.ts';
import { messageOf } from '../../shared/errors.ts';
import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import { type PermissionMode, permissionModes } from '../../shared/messages/fields.ts';
import type { CompactionPlan } from '../../shared/messages/run-events.ts';
import type { SessionSummary, SessionView } from '../../shared/messages/views.ts';
import { isSessionId } from '../../shared/session-id.ts';
import type { ModelInfo } from '../models/types.ts';
import { type EngineSettings, pickModel } from '../settings/engine-settings.ts';
import type { ToolDefinition } from '../tools/types.ts';
import type { SessionLockRegistry } from './locks.ts';
import type { TranscriptRecord } from './records.ts';
import { loadSessionState, newSessionState, type SessionState, stateFrom } from './state.ts';
import type { SessionStore } from './store.ts';
import { toolSummary, ViewItems } from './view-items.ts';

export const openSessionCap = 10;
export const openCapText = '열린 세션은 10개까지입니다. 다른 세션을 닫은 뒤 여세요.';
export const inUseText =
  '이 세션은 다른 oru-windows가 쓰고 있어 열지 않았습니다. 그쪽에서 이어 가거나, ' +
  '세션 목록의 "복사해 이어 가기"로 복사본에서 이어 가세요.';
const runningDeleteText = '실행 중에는 세션을 지울 수 없습니다.';
const usedElsewhereText = '다른 oru-windows가 쓰고 있는 세션은 지울 수 없습니다.';
const tasksRunningText =
  '이 세션의 백그라운드 작업이 아직 돌고 있어 지울 수 없습니다. 작업을 멈춘 뒤 지우세요.';

export type SessionsDeps = {
  store: SessionStore;
  locks: SessionLockRegistry;
  emit: (output: EngineOutput) => void;
  settings: (folder: string | null) => { settings: EngineSettings; problems: string[] };
  /** The tools of a folder, asked for their summaries of old calls. */
  tools: (folder: string) => ToolDefinition[];
  /** A session of that folder is about to be shown. */
  onShown?: (folder: string) => void;
  plan: (session: SessionState, settings: EngineSettings, model: ModelInfo | null) => CompactionPlan;
  contextTokens: (session: SessionState, model: ModelInfo | null) => Promise<number>;
  /** A main run of any session is going. */
  anyRunning: () => boolean;
  /** A background task or a live subagent belongs to the session. */
  hasTasks: (sessionId: string) => boolean;
  trashSession: ((sessionId: string) => Promise<void>) | null;
  detectWindow: (modelId: string) => void;
  /** The session is in front, or none is. */
  onViewed?: (sessionId: string | null) => void;
  /** Lets go of whatever other services keep for the session. */
  onClosed?: (sessionId: string) => void;
  onForgotten?: (sessionId: string) => void;
  onModeChanged?: (session: SessionState, before: PermissionMode) => void;
};

type CachedValue = { version: string; value: unknown };

/**
 * Every session of this engine. Open means: its lock is held here, it may run, and it stands among the
 * open ones in the list. Loaded means no more than that its state is in memory.
 */
export class Sessions {
  readonly deps: SessionsDeps;
  readonly openIds = new Set<string>();
  /** Sessions with a "!" line running. */
  readonly shells = new Set<string>();
  viewId: string | null = null;
  private viewsAsked = 0;
  private lastView: Promise<void> = Promise.resolve();
  private readonly loaded = new Map<string, SessionState>();
  private readonly deleting = new Set<string>();
  private readonly transcriptValues = new Map<string, CachedValue>();

  constructor(deps: SessionsDeps) {
    this.deps = deps;
  }

  /** Where a session is open or runs. */
  get folders(): Set<string> {
    const running = [...this.loaded.values()].filter(state => state.running).map(({ meta }) => meta.id);
    const folderOf = (id: string) => {
      try {
        return [(this.loaded.get(id)?.meta ?? this.deps.store.meta(id)).cwd];
      } catch {
        return [];
      }
    };
    return new Set([...this.openIds, ...running].flatMap(folderOf));
  }

  inMemory(id: string): SessionState | null {
    return this.loaded.get(id) ?? null;
  }

  /** Loads a session, or throws with the text that says why not. */
  load(id: string): SessionState {
    const known = this.loaded.get(id);
    if (known) return known;
    if (!isSessionId(id)) throw new Error('unknown session');
    const state = loadSessionState(this.deps.store, id);
    this.loaded.set(id, state);
    return state;
  }

  createIn(folder: string, model: string, mode: PermissionMode): SessionState {
    const kind = folderKind(folder);
    if (kind !== 'folder')
      throw new Error(`${kind === 'none' ? 'folder not found' : 'not a folder'}: ${folder}`);
    const state = newSessionState(this.deps.store, this.deps.store.create(folder, model, mode));
    this.loaded.set(state.meta.id, state);
    return state;
  }

  /** Makes the session open and viewed; false when it is held elsewhere or cannot be opened. */
  focus(id: string): boolean | 'cap' {
    if (!isSessionId(id) || this.deleting.has(id)) return false;
    if (!this.openIds.has(id)) {
      if (this.openIds.size >= openSessionCap) return 'cap';
      if (!this.deps.locks.acquire(id)) return false;
      // Another instance may have gone on with it since it was loaded here.
      this.loaded.delete(id);
      this.openIds.add(id);
    }
    this.view(id);
    return true;
  }

  open(id: string): void {
    // It would take one of the open places, and no list would show it to be closed again.
    if (isSessionId(id) && !this.isStored(id)) {
      this.sendFailure('세션을 열지 못했습니다: 저장된 세션이 아닙니다');
      this.sendList();
      return;
    }
    const focused = this.focus(id);
    if (focused !== true) {
      this.sendFailure(focused === 'cap' ? openCapText : inUseText);
      this.sendList();
      return;
    }
    this.sendList();
    const state = this.loaded.get(id);
    if (state) state.compactFailures = 0;
    void this.sendView(id);
  }

  /** Shows a session without opening it: no lock, nothing can run in it. */
  preview(id: string): void {
    const isOpen = this.openIds.has(id);
    this.view(isOpen ? id : null);
    // Not ours to keep: its owner may be writing to it this moment.
    if (!isOpen) this.loaded.delete(id);
    void this.sendView(id, !isOpen);
  }

  create(folder: string, model: string | null, mode: PermissionMode | null): void {
    if (folderKind(folder) !== 'folder') {
      this.sendFailure(`세션을 만들지 못했습니다: 폴더가 없습니다: ${folder}`);
      return;
    }
    if (this.openIds.size >= openSessionCap) {
      this.sendFailure(openCapText);
      return;
    }
    try {
      const { settings } = this.deps.settings(folder);
      const listed = settings.models.some(candidate => candidate.id === model);
      const modelId = listed ? model! : (pickModel(settings)?.id ?? model ?? '');
      const state = this.createIn(folder, modelId, mode ?? settings.permissionMode);
      this.focus(state.meta.id);
      this.sendList();
      void this.sendView(state.meta.id);
    } catch (error) {
      this.sendFailure(`세션을 만들지 못했습니다: ${messageOf(error)}`);
    }
  }

  /** Goes on in a copy; the way to continue a session that another instance holds. */
  async fork(id: string): Promise<void> {
    if (this.deleting.has(id)) return;
    if (this.openIds.size >= openSessionCap) {
      this.sendFailure(openCapText);
      return;
    }
    if (this.loaded.get(id)?.running) {
      this.sendFailure('실행 중인 세션은 복사할 수 없습니다. 실행이 끝난 뒤 다시 하세요.');
      return;
    }
    let copy: string;
    try {
      copy = (await this.deps.store.fork(id)).id;
    } catch (error) {
      this.sendFailure(`세션을 복사하지 못했습니다: ${messageOf(error)}`);
      return;
    }
    const focused = this.focus(copy) === true;
    this.sendList();
    const notice = `세션 ${id.slice(0, 8)}을 복사해 새 세션 ${copy.slice(0, 8)}에서 이어 갑니다. 원래 세션은 그대로입니다.`;
    void this.sendView(copy, !focused, notice);
  }

  /** False, without a word to the page, while something runs in the session. */
  close(id: string): boolean {
    const state = this.loaded.get(id);
    if (!isSessionId(id) || state?.running || state?.compacting || this.shells.has(id)) return false;
    this.letGo(id);
    this.deps.onClosed?.(id);
    if (this.viewId === id) this.view(null);
    this.deps.emit({ type: 'session.closed', sessionId: id });
    return true;
  }

  /** Another instance may go on with it now, so what is in memory here is of no more use. */
  letGo(id: string): void {
    if (this.openIds.delete(id)) this.deps.locks.release(id);
    this.loaded.delete(id);
  }

  deleteBlocked(id: string): string | null {
    if (this.deps.anyRunning() || this.shells.has(id) || this.loaded.get(id)?.compacting)
      return runningDeleteText;
    if (this.deps.locks.inUseElsewhere(id)) return usedElsewhereText;
    if (this.deps.hasTasks(id)) return tasksRunningText;
    return null;
  }

  async delete(id: string): Promise<void> {
    if (!isSessionId(id) || this.deleting.has(id)) return;
    const refusal = this.deleteBlocked(id) ?? this.undeletable(id);
    if (refusal) {
      // Its folder may be gone, and its row with it.
      this.sendList();
      this.sendFailure(refusal);
      return;
    }
    if (this.openIds.has(id)) this.close(id);
    if (!this.deps.locks.acquire(id)) {
      this.sendList();
      this.sendFailure(usedElsewhereText);
      return;
    }
    // The mark first: once the lock is free, only it keeps the session from being opened again.
    this.deleting.add(id);
    this.deps.locks.release(id);
    let failure: string | null = null;
    try {
      await this.deps.trashSession!(id);
      this.forget(id);
    } catch (error) {
      failure = `세션을 지우지 못했습니다: ${messageOf(error)}`;
    } finally {
      this.deleting.delete(id);
    }
    this.sendList();
    if (failure) this.sendFailure(failure);
  }

  /** Drops what is in memory of a session, so that its next use starts from the disk. */
  forget(id: string): void {
    this.loaded.delete(id);
    for (const key of [...this.transcriptValues.keys()]) {
      if (key.endsWith(`\0${id}`)) this.transcriptValues.delete(key);
    }
    this.deps.onForgotten?.(id);
  }

  update(id: string, model?: string, mode?: PermissionMode): void {
    let state: SessionState;
    try {
      state = this.load(id);
    } catch {
      return;
    }
    if (state.running) return;
    const { meta } = state;
    if (model !== undefined) {
      meta.model = model;
      this.deps.detectWindow(model);
    }
    const barred = mode === 'bypassPermissions' && this.deps.settings(meta.cwd).settings.bypassDisabled;
    if (mode !== undefined && !barred) {
      const before = meta.permission_mode;
      meta.permission_mode = mode;
      this.deps.onModeChanged?.(state, before);
    }
    this.saveMeta(state);
  }

  /** A meta file that cannot be written now is written with the next change. */
  saveMeta(state: SessionState): void {
    try {
      state.store.writeMeta(state.meta);
    } catch {}
  }

  sendList(): void {
    const order = [...this.openIds];
    const sessions = this.deps.store.list().map((meta): SessionSummary => {
      const openOrder = order.indexOf(meta.id);
      return {
        id: meta.id,
        title: meta.title ?? null,
        cwd: meta.cwd,
        updatedAt: meta.updated_at,
        forkedFrom: meta.forked_from ?? null,
        inUse: this.deps.locks.inUseElsewhere(meta.id),
        open: openOrder >= 0,
        openOrder: openOrder >= 0 ? openOrder : null,
      };
    });
    this.deps.emit({ type: 'sessions.rows', sessions });
  }

  /** The page shows what comes last, so views come in the order in which they were asked for. */
  async sendView(id: string, preview = false, notice?: string): Promise<void> {
    this.viewsAsked += 1;
    const asked = this.viewsAsked;
    const earlier = this.lastView;
    const wasOpen = this.openIds.has(id);
    const sending = this.viewOrFailure(id, preview).then(async send => {
      await earlier;
      // A look at a session is over when the user has gone on, often to open the very same one.
      const over = preview ? asked !== this.viewsAsked : wasOpen && !this.openIds.has(id);
      if (!over) send(notice);
    });
    if (!preview) this.lastView = sending;
    await sending;
  }

  private async viewOrFailure(id: string, preview: boolean): Promise<(notice?: string) => void> {
    try {
      const view = { ...(await this.openView(id)), ...(preview ? { preview } : {}) };
      return notice =>
        this.deps.emit({ type: 'session.view', view, error: null, ...(notice ? { notice } : {}) });
    } catch (error) {
      return () => this.sendFailure(`세션을 열지 못했습니다: ${messageOf(error)}`);
    }
  }

  /** In small steps: a long conversation must not hold up the answers of others. */
  private async openView(id: string): Promise<SessionView> {
    if (!isSessionId(id)) throw new Error('unknown session');
    const { store } = this.deps;
    const records = await store.readInSlices(id);
    const state = this.loaded.get(id) ?? stateFrom(store, store.meta(id), records);
    // What is not open here may be written by another instance this moment.
    if (this.openIds.has(id)) this.loaded.set(id, state);
    const { meta, total } = state;
    this.deps.onShown?.(meta.cwd);
    const drawn = new ViewItems(this.summarizer(meta.cwd), meta.cwd);
    const breathe = breather();
    for (const record of records) {
      drawn.add(record);
      await breathe();
    }
    const { settings } = this.deps.settings(meta.cwd);
    return {
      id,
      cwd: meta.cwd,
      model: meta.model,
      mode: permissionModes.includes(meta.permission_mode) ? meta.permission_mode : 'default',
      items: drawn.items,
      ...total,
      contextTokens: await this.deps.contextTokens(state, null),
      compact: this.deps.plan(state, settings, pickModel(settings, meta.model)),
      yoloBlocked: settings.bypassDisabled,
      persona: '',
    };
  }

  /** Old calls are summed up by their tools, as far as these are still there. */
  private summarizer(folder: string): typeof toolSummary {
    const tools = new Map(this.deps.tools(folder).map(tool => [tool.name, tool]));
    return (name, input) => {
      try {
        return tools.get(name)?.summary(input) ?? toolSummary(name, input);
      } catch {
        return toolSummary(name, input);
      }
    };
  }

  /** A value worked out from the transcript, kept until the transcript changes. */
  fromTranscript<T>(id: string, key: string, derive: (records: TranscriptRecord[]) => T): T {
    const cacheKey = `${key}\0${id}`;
    const version = this.deps.store.transcriptVersion(id);
    const cached = this.transcriptValues.get(cacheKey);
    if (cached?.version === version) return cached.value as T;
    const value = derive(this.deps.store.read(id));
    this.transcriptValues.set(cacheKey, { version, value });
    return value;
  }

  sendFailure(error: string): void {
    this.deps.emit({ type: 'session.view', view: null, error });
  }

  private view(id: string | null) {
    this.viewId = id;
    this.deps.onViewed?.(id);
  }

  private isStored(id: string): boolean {
    try {
      this.deps.store.meta(id);
      return true;
    } catch {
      return false;
    }
  }

  private undeletable(id: string): string | null {
    if (!this.isStored(id)) return '세션을 지우지 못했습니다: 저장된 세션이 아닙니다';
    return this.deps.trashSession ? null : '세션을 지우지 못했습니다: 휴지통을 쓸 수 없습니다';
  }
}

function folderKind(path: string): 'folder' | 'other' | 'none' {
  try {
    return statSync(path).isDirectory() ? 'folder' : 'other';
  } catch {
    return 'none';
  }
}
