import { settingsInForce } from '../../node/settings/files.ts';
import { loadLayeredConfig, sessionRemoteSetting } from '../../node/settings/layers.ts';
import { settingsFile } from '../../node/settings/paths.ts';
import { textIn } from '../../shared/loose-json.ts';
import type { PageRequestType } from '../../shared/messages/page-requests.ts';
import { isReceivedTask } from '../../shared/text/request-fence.ts';
import type { Answers } from '../answers.ts';
import type { EngineDeps } from '../deps.ts';
import { withSignInError } from '../mcp/errors.ts';
import type { McpServices } from '../mcp/services.ts';
import { waitAtMost } from '../mcp/transport/time-limits.ts';
import type { RunPart } from '../runs/parts.ts';
import type { SessionListener } from '../sessions/listeners.ts';
import type { Sessions } from '../sessions/sessions.ts';
import type { TranscriptRecord } from '../sessions/transcript/records.ts';
import { dispatchNameOf } from '../sessions/transcript/transcript.ts';
import type { SettingChange } from '../settings/answers.ts';
import { type LocalBus, startLocalBus } from './bus/local-bus.ts';
import { DispatchClient } from './client.ts';
import { askersIn, owedRepliesIn } from './groups/replies.ts';
import type { DispatchHeaders } from './headers.ts';
import { dispatchAnswers } from './page-calls.ts';
import { ReceivedPrompts } from './received-prompts.ts';
import { dispatchPart } from './run-part.ts';
import type { SessionPlace } from './session-names.ts';

export type DispatchDeps = {
  deps: EngineDeps;
  managedFile: string | null;
  headers: DispatchHeaders;
  sessions: Sessions;
  mcp: McpServices;
  /** Gives a prompt to the session's run, or to the page, which starts one. */
  deliver: (sessionId: string, prompt: string) => Promise<void>;
  /** Writes into the log why a session has not got a prompt. */
  report: (sessionId: string, why: string) => void;
  /** The server of the session's model can be reached. */
  reachable: (sessionId: string) => Promise<boolean>;
  persona: (sessionId: string) => string;
  /** The session works by itself again, and so do those that it leads. */
  revive: (sessionId: string) => void;
  /** The same for requests of other orchestrators: they hear that theirs are not done. */
  refuseOrchestrators: (sessionId: string, prompt: string, why: string) => void;
};

const tellWaitMs = 3_000;

type Served = Extract<PageRequestType, 'dispatch.call' | 'dispatch.focus'>;

const textOf = ({ blocks }: Extract<TranscriptRecord, { type: 'user' }>): string =>
  blocks.map(block => (block.type === 'text' ? block.text : '')).join('\n');

const callsIn = (record: TranscriptRecord) =>
  record.type === 'assistant' ? record.blocks.filter(block => block.type === 'tool_use') : [];

/** Joins the way between sessions with the sessions themselves: their names, their runs, their opening and closing. */
export class Dispatch {
  readonly client: DispatchClient;
  readonly part: RunPart;
  readonly answers: Answers<Served>;
  readonly received: ReceivedPrompts;
  private readonly parts: DispatchDeps;
  /** Of the open sessions, as their transcripts have them. */
  private readonly names = new Map<string, string | null>();
  private signedIn = false;
  private bus: LocalBus | null = null;

  constructor(parts: DispatchDeps) {
    this.parts = parts;
    const { deps, headers, sessions, mcp, persona } = parts;
    const { store } = sessions.deps;
    const { emit, requestToken, requestE2eKey, dispatchFetch, dispatchIntervalMs } = deps;
    this.received = new ReceivedPrompts({
      folderOf: id => store.folder(id),
      deliver: parts.deliver,
      running: id => this.client.isRunning(id),
      off: id => this.client.books.of(id).off,
      reachable: parts.reachable,
      report: parts.report,
    });
    this.client = new DispatchClient({
      dataDir: deps.dataDir,
      appVersion: deps.appVersion,
      headers,
      token: withSignInError(async () => {
        if (!this.signedIn || !requestToken) throw new Error('not signed in');
        return requestToken();
      }),
      ...(dispatchFetch ? { fetchImpl: dispatchFetch } : {}),
      ...(dispatchIntervalMs === undefined ? {} : { intervalMs: dispatchIntervalMs }),
      e2eKey: requestE2eKey ?? null,
      emit: state => emit({ type: 'dispatch.state', state }),
      saveName: (id, name) => store.append(id, { type: 'dispatch_name', payload: { name } }),
      savedName: id => this.names.get(id) ?? null,
      handOver: (id, prompt) => this.received.handOver(id, prompt),
      folderOf: id => store.folder(id),
      notice: (sessionId, text, passing) =>
        emit({ type: 'session.notice', sessionId, text, ...(passing ? { passing } : {}) }),
      persona,
    });
    const { client } = this;
    this.part = dispatchPart({
      client,
      isDevSpaceTool: tool => mcp.isDevSpaceTool(tool),
      blocked: (id, prompt, why) => this.blocked(id, prompt, why),
      notDone: (id, prompts, why) => void this.notDone(id, prompts, why),
      notAnswered: (id, prompts, lastWords) => {
        const why = `일은 끝냈지만 답을 보내지 않았습니다. 마지막에 한 말: ${lastWords || '없음'}`;
        for (const prompt of prompts) void this.client.refuse(id, prompt, why, '답 없이 끝난 요청');
      },
    });
    this.answers = dispatchAnswers({
      client,
      persona,
      emit,
      appVersion: deps.appVersion,
      bugServer: tools => mcp.bugServer(tools),
      revive: parts.revive,
      keepAuto: (id, on) => this.keepAuto(id, on),
    });
    store.onAppend.push((id, record) => {
      if (record.type !== 'user') return;
      const text = textOf(record);
      client.books.of(id).begins(this.received.recorded(id, text));
      client.books.of(id).promptsJoin([text]);
      client.memory.promptJoins(id, text);
    });
  }

  readonly sessions: SessionListener = {
    onRead: ({ meta }, records) => {
      const { id } = meta;
      const isNew = !this.names.has(id);
      this.names.set(id, dispatchNameOf(records));
      if (isNew) this.client.books.of(id).off = meta.requests_wait === true;
      this.client.open(this.placeOf(id));
      if (!isNew) return;
      this.oweAgain(id, records, meta.cut_off === true);
      this.received.handOverAgain(id);
    },
    onViewed: id => this.client.view(id),
    onForgotten: id => this.received.startAnew(id),
    onClosed: id => {
      this.names.delete(id);
      this.client.close(id);
      this.received.forget(id);
    },
  };

  /** Another program, or this one before it was killed, has taken on requests and not answered them. */
  private oweAgain(id: string, records: TranscriptRecord[], isCutOff: boolean): void {
    const book = this.client.books.of(id);
    for (const record of records) {
      if (record.type === 'user') for (const address of askersIn(textOf(record))) book.hear(address);
    }
    const given = [
      ...records.map(record => (record.type === 'user' ? textOf(record) : '')),
      ...this.received.keptFor(id),
    ];
    this.client.memory.promptJoins(id, given.filter(text => text.includes('<dispatch-request ')).join('\n'));
    const ends = records.flatMap(({ type }, at) => (type === 'result' ? [at] : []));
    // A member that was ended in the middle of its work has written down an end.
    const last = records.slice((ends.at(isCutOff ? -2 : -1) ?? -1) + 1);
    const cutOff = last.map(record => (record.type === 'user' ? textOf(record) : ''));
    book.begins(cutOff.filter(isReceivedTask));
    for (const { input } of last.flatMap(callsIn)) book.answered(textIn(input, 'reply_to'));
    for (const reply of [...cutOff, ...this.received.keptFor(id)].flatMap(owedRepliesIn)) {
      if (book.senderOf(reply.requestId, reply.groupId) === null) book.owe(reply);
    }
  }

  /** The conversation goes on in another session. */
  moved(from: string, to: string): void {
    this.names.set(to, this.names.get(from) ?? null);
    this.names.delete(from);
    this.received.move(from, to);
    this.client.continueAs(from, this.placeOf(to), 'compact');
    // The new session is about to be opened, and takes nothing before that.
    queueMicrotask(() => this.received.handOverAgain(to));
  }

  /** The page sends nothing there by itself any more: what others have asked for is done as soon as it can be. */
  withdrawn(sessionId: string): void {
    this.received.sendsNoMore(sessionId);
    this.free(sessionId);
  }

  /** The session takes prompts again, under the same id. */
  free(sessionId: string): void {
    if (!this.parts.sessions.inMemory(sessionId)?.running) this.received.handOverAgain(sessionId);
  }

  /** That settles what others have asked for with it; they hear so, once. */
  private blocked(id: string, text: string, why: string): void {
    const given = this.received.keptFor(id).filter(prompt => text.includes(prompt));
    this.received.recorded(id, text);
    void this.notDone(id, given, `받은 세션의 hook이 막았습니다: ${why}`);
  }

  /** The session ends for good. Resolves when whoever has asked it for something was told so; false for nobody. */
  async giveUp(id: string): Promise<boolean> {
    const given = new Set([...this.received.keptFor(id), ...this.client.books.of(id).leaveBegun()]);
    this.received.giveUp(id);
    await waitAtMost(this.notDone(id, [...given], '못 했습니다: 사용자가 이 담당을 끝냈습니다'), tellWaitMs);
    return given.size > 0;
  }

  private async notDone(id: string, prompts: string[], why: string): Promise<void> {
    const told = prompts.map(prompt => {
      this.parts.refuseOrchestrators(id, prompt, why);
      return this.client.refuse(id, prompt, why);
    });
    await Promise.all(told);
  }

  private keepAuto(id: string, on: boolean): void {
    try {
      const state = this.parts.sessions.load(id);
      // Nothing of what it has been given was handed over again meanwhile.
      if (on && state.meta.requests_wait) this.free(id);
      if (on) delete state.meta.requests_wait;
      else state.meta.requests_wait = true;
      this.parts.sessions.saveMeta(state);
    } catch {
      // It holds for as long as this program lives.
    }
  }

  /** Gives a session something that nobody will say again. */
  handOver(sessionId: string, prompt: string): void {
    this.received.handOver(sessionId, prompt);
  }

  /** The account or the servers are others now. */
  configure(signedIn = this.signedIn): void {
    this.signedIn = signedIn;
    const { dataDir } = this.parts.deps;
    const { mcp, managedFile } = this.parts;
    const file = settingsFile(dataDir);
    let settings: Parameters<DispatchClient['configure']>[0]['settings'];
    try {
      settings = settingsInForce(file) ?? {};
    } catch (error) {
      // The list of servers, which is in the same file, tells of it already.
      settings = mcp.view.configError === null ? (error as Error) : {};
    }
    this.client.configure({
      ...mcp.dispatchServer,
      signedIn,
      settings,
      sessionRemote: sessionRemoteSetting(loadLayeredConfig(file, null, managedFile).layers),
    });
  }

  settingChanged = ({ key }: SettingChange): void => {
    if (key.length === 1 && key[0] === 'session_remote') this.configure();
  };

  /** Lets the other programs of this computer find these sessions. Without it everything else goes on. */
  async startLocalBus(): Promise<void> {
    const { deps, mcp } = this.parts;
    if (this.bus) return;
    const bus = await startLocalBus(deps.meetingHome ?? deps.home, this.client.neighbours.incoming);
    if (!bus) return;
    this.bus = bus;
    this.client.attachLocal(bus);
    mcp.setLocalServer(() => bus.mcpServer(this.client.callerSession));
  }

  async close(): Promise<void> {
    const { bus } = this;
    this.bus = null;
    this.client.attachLocal(null);
    await Promise.all([this.client.end(), bus?.bus.stop()]);
  }

  private placeOf(id: string): SessionPlace {
    const { sessions } = this.parts;
    const { cwd, forked_from: forkedFrom } = sessions.inMemory(id)?.meta ?? sessions.deps.store.meta(id);
    return { id, cwd, ...(forkedFrom ? { forkedFrom } : {}) };
  }
}
