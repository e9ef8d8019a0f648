import { settingsInForce } from '../../node/settings/files.ts';
import { loadLayeredConfig, sessionRemoteSetting } from '../../node/settings/layers.ts';
import { settingsFile } from '../../node/settings/paths.ts';
import type { PageRequestType } from '../../shared/messages/page-requests.ts';
import type { Answers } from '../answers.ts';
import type { EngineDeps } from '../deps.ts';
import { withSignInError } from '../mcp/errors.ts';
import type { McpServices } from '../mcp/services.ts';
import { waitAtMost } from '../mcp/transport/time-limits.ts';
import type { RunPart } from '../runs/parts.ts';
import type { Runs } from '../runs/runs.ts';
import type { SessionListener } from '../sessions/listeners.ts';
import type { Sessions } from '../sessions/sessions.ts';
import type { TranscriptRecord } from '../sessions/transcript/records.ts';
import { dispatchNameOf } from '../sessions/transcript/transcript.ts';
import type { SettingChange } from '../settings/answers.ts';
import { type LocalBus, startLocalBus } from './bus/local-bus.ts';
import { DispatchClient } from './client.ts';
import { HandOver } from './hand-over.ts';
import type { DispatchHeaders } from './headers.ts';
import { dispatchAnswers } from './page-calls.ts';
import { cutOffText, dispatchPart, unansweredText } from './run-part.ts';
import type { SessionPlace } from './session-names.ts';
import { answeredIn, hasEndedWell, promptOf } from './transcript-facts.ts';

export type DispatchDeps = {
  deps: EngineDeps;
  managedFile: string | null;
  headers: DispatchHeaders;
  sessions: Sessions;
  mcp: McpServices;
  runs: Pick<Runs, 'withhold' | 'beginsIn'>;
  /** Gives a prompt to the session's run, or to the page, which starts one. */
  deliver: (sessionId: string, prompt: string) => Promise<void>;
  /** Writes into the log why a session has not got a prompt. */
  report: (sessionId: string, why: string) => void;
  /** The server of the session's model can be reached. */
  reachable: (sessionId: string) => Promise<boolean>;
  persona: (sessionId: string) => string;
  /** The session works by itself again, and so do those that it leads. */
  revive: (sessionId: string) => void;
};

const tellWaitMs = 3_000;

type Served = Extract<PageRequestType, 'dispatch.call' | 'dispatch.focus'>;

/** Joins the way between sessions with the sessions themselves: their names, their runs, their opening and closing. */
export class Dispatch {
  readonly client: DispatchClient;
  readonly part: RunPart;
  readonly answers: Answers<Served>;
  readonly handOver: HandOver;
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
      handOver: (id, prompt) => this.handOver.deliver(id, prompt),
      sendToOrchestrator: async input => {
        const answer = await mcp.orchestratorConnection?.callTool('orch_send', input);
        if (answer?.isError !== false) throw new Error(answer?.text);
      },
      folderOf: id => store.folder(id),
      notice: (sessionId, text, passing) =>
        emit({ type: 'session.notice', sessionId, text, ...(passing ? { passing } : {}) }),
      persona,
    });
    const { client } = this;
    this.handOver = new HandOver({
      taken: client.taken,
      deliver: parts.deliver,
      running: id => client.isRunning(id),
      off: id => client.books.of(id).off,
      reachable: parts.reachable,
      report: parts.report,
    });
    this.part = dispatchPart({
      client,
      isDevSpaceTool: tool => mcp.isDevSpaceTool(tool),
      isEnding: () => this.handOver.ending,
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
      if (record.type === 'user') client.recorded(id, promptOf(record));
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
      this.catchUp(id, records, meta.confined);
      this.handOver.startAnew(id);
      this.handOver.again(id);
    },
    onViewed: id => this.client.view(id),
    onForgotten: id => this.handOver.startAnew(id),
    onClosed: id => {
      this.names.delete(id);
      this.client.close(id);
    },
  };

  /** The program may have been killed before it could note how a run has ended. */
  private catchUp(id: string, records: TranscriptRecord[], isMember = false): void {
    const { taken, memory } = this.client;
    // Another program may have had it since it was open here.
    taken.forget(id);
    const ids = taken.of(id).map(request => request.id);
    // Most sessions were never asked for anything, and may be long.
    if (ids.length === 0) return;
    const answered = answeredIn(records);
    taken.step(id, { type: 'answered' }, request => answered.has(request.id));
    // An answer was about to leave, or nobody has gone on since the last start.
    taken.step(id, { type: 'ended', why: cutOffText }, ({ last }) => last !== undefined);
    if (hasEndedWell(records)) taken.step(id, { type: 'ended', why: unansweredText });
    // A member is told to go on with it.
    else if (!isMember) taken.step(id, { type: 'cutOff', why: cutOffText });
    // Nobody knows any more what the user has said in a run that never ended.
    taken.step(id, { type: 'rests', isUsersToo: true });
    memory.given(id, ids);
  }

  /** The conversation goes on in another session. */
  moved(from: string, to: string): void {
    this.names.set(to, this.names.get(from) ?? null);
    this.names.delete(from);
    this.handOver.startAnew(from);
    this.client.continueAs(from, this.placeOf(to), 'compact');
    // The new session is about to be opened, and takes nothing before that.
    queueMicrotask(() => this.handOver.again(to));
  }

  /** The page sends nothing there again by itself: what has reached no service is done as soon as it can be. */
  withdrawn(sessionId: string): void {
    if (this.handOver.sendsNoMore(sessionId)) this.free(sessionId);
  }

  /** The session takes prompts again, under the same id. */
  free(sessionId: string): void {
    if (!this.parts.sessions.inMemory(sessionId)?.running) this.handOver.again(sessionId);
  }

  /** The session ends for good. Resolves when whoever has asked it for something was told so; false for nobody. */
  async giveUp(id: string): Promise<boolean> {
    const why = '못 했습니다: 사용자가 이 담당을 끝냈습니다';
    const told = this.client.taken.step(id, { type: 'failed', why });
    await waitAtMost(Promise.all(told), tellWaitMs);
    return told.length > 0;
  }

  /** The session is about to be deleted, open or not. Resolves when whoever still waits for it was told so. */
  async deleting(id: string): Promise<void> {
    const { taken } = this.client;
    if (taken.of(id).every(({ prompt }) => prompt === '')) return;
    await this.client.beforeLeaving(id, () => this.giveUp(id), this.placeOf(id));
  }

  private keepAuto(id: string, on: boolean): void {
    const { runs, sessions } = this.parts;
    if (!on) runs.withhold(id, text => this.client.taken.waitingIn(id, text).length > 0);
    try {
      const state = sessions.load(id);
      // Nothing of what it has been given was handed over again meanwhile. A run that begins may do so with some of it.
      if (on && state.meta.requests_wait && !runs.beginsIn(id)) this.handOver.again(id);
      if (on) delete state.meta.requests_wait;
      else state.meta.requests_wait = true;
      sessions.saveMeta(state);
    } catch {
      // It holds for as long as this program lives.
    }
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
