import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { gitRoot } from '../../node/settings/trusted-folders.ts';
import { type PlainRecord, text } from '../../shared/checks.ts';
import type { DispatchState } from '../../shared/dispatch/records.ts';
import { sessionRemoteOffText } from '../../shared/dispatch/workgroups.ts';
import { messageOf } from '../../shared/errors.ts';
import { parseRecord, recordsIn, textIn } from '../../shared/loose-json.ts';
import type { McpCall, McpCallFilter, McpCallResult, McpConnection } from '../mcp/connection.ts';
import type { Caller } from './bus/local-tools.ts';
import { clientKind } from './bus/registrations.ts';
import { Device } from './device.ts';
import { GroupBooks } from './groups/books.ts';
import { GroupRuns } from './groups/group-runs.ts';
import { GroupSends } from './groups/group-sends.ts';
import { isDispatchMessage, parseDispatchMessage } from './groups/messages.ts';
import type { DispatchHeaders } from './headers.ts';
import { isKeptAnswer, KeptAnswers } from './kept-answers.ts';
import { KeptLists } from './kept-lists.ts';
import { callerOf, Neighbours } from './neighbours.ts';
import type { RequestMemory } from './request-memory.ts';
import { presenceUrl } from './service/addresses.ts';
import { dispatchNamesFromSettings } from './service/identity.ts';
import { PushStream, type PushStreamOptions } from './service/push-stream.ts';
import {
  DispatchTools,
  mcpConnectingText,
  noDispatchServerText,
  noSessionText,
  unreachedText,
} from './service/tools.ts';
import { SessionNames, type SessionNamesDeps, type SessionPlace } from './session-names.ts';
import { type PresenceSlot, PresenceSlots } from './slots.ts';
import { type TakenRequest, TakenRequests } from './taken-requests.ts';
import { toldOnce } from './told-once.ts';

export type DispatchClientDeps = SessionNamesDeps & {
  dataDir: string;
  appVersion: string;
  headers: DispatchHeaders;
  /** The account's; it fails while the user is signed out. */
  token: () => Promise<string>;
  fetchImpl?: typeof fetch;
  intervalMs?: number;
  workgroupRetryMs?: number;
  e2eKey: (() => Promise<string>) | null;
  emit: (state: DispatchState) => void;
  /** Gives a session what it has taken over, when it can do it. */
  handOver: (sessionId: string, prompt: string) => void;
  /** Calls `orch_send`; it fails when that does not go out. */
  sendToOrchestrator?: (input: PlainRecord) => Promise<unknown>;
  notice: (sessionId: string, text: string, passing: boolean) => void;
  /** Where a session has its files; without it nothing that waits outlives the program. */
  folderOf?: (sessionId: string) => string;
};

/** What is wanted of one of the service's streams. */
export type StreamListener = Omit<PushStreamOptions, 'url' | 'token' | 'sessionId' | 'fetchImpl'>;

/** How things stand with the service. */
export type DispatchConfig = {
  /** The address of the dispatch server; null without one. */
  server: string | null;
  /** The name under which models know its "dispatch_send". */
  sendTool: string | null;
  signedIn: boolean;
  /** The user wants sessions on other computers to see these. */
  sessionRemote: boolean;
  /** The user's settings, or why they cannot be read. */
  settings: PlainRecord | Error;
  connection: () => McpConnection | null;
  connecting: () => boolean;
};

const betweenRunsMs = 10_000;

/** The way between the sessions here and all others of the user, on this computer and elsewhere. */
export class DispatchClient {
  readonly books = new GroupBooks();
  readonly taken: TakenRequests;
  /** Requests from orchestrators of other folders that a session is reading: no list may name them any more. */
  readonly underway: KeptLists<string>;
  readonly handOver: DispatchClientDeps['handOver'];
  readonly sends: GroupSends;
  readonly groupRuns: GroupRuns;
  readonly memory: RequestMemory;
  readonly neighbours: Neighbours;
  private readonly deps: DispatchClientDeps;
  private readonly device: Device;
  private readonly slots: PresenceSlots;
  private readonly names: SessionNames;
  readonly answers: KeptAnswers;
  /** What waits for a session: requests of its groups, and its answers to others. */
  private readonly kept;
  /** Says something in a session, once for each key. */
  private readonly tell: ReturnType<typeof toldOnce>;
  private config: DispatchConfig | null = null;
  private problem: string | null = null;
  /** In the order in which they were opened; runs may go on in others. */
  private readonly opened = new Map<string, SessionPlace>();
  private readonly running = new Map<string, SessionPlace>();
  /** When the last run of a session was over. */
  private readonly ended = new Map<string, number>();
  /** They may be closed, and still have something to say at the service. One may have several such works. */
  private readonly leaving = new Map<() => Promise<unknown>, SessionPlace>();
  private viewed: string | null = null;
  /** That session has started members that work in the background. Whoever starts them knows it. */
  leads = (_sessionId: string) => false;
  /** To the service, as it was last. */
  private connection: McpConnection | null = null;

  constructor(deps: DispatchClientDeps) {
    this.deps = deps;
    const { dataDir, e2eKey, persona, folderOf } = deps;
    this.handOver = deps.handOver;
    this.taken = new TakenRequests(folderOf, (id, answer) =>
      this.answers.send(id, this.books.of(id).placed(answer)),
    );
    this.underway = new KeptLists('orch-requests.json', text(), folderOf);
    this.kept = {
      known: new KeptLists('group-requests.json', isDispatchMessage, folderOf),
      answers: new KeptLists('answers.json', isKeptAnswer, folderOf),
    };
    this.names = new SessionNames(deps);
    this.tell = toldOnce(deps.notice);
    // Others may write to a device only once its keys are published.
    this.device = new Device(dataDir, e2eKey, () => {
      this.announce();
      void this.slots.beatAll();
    });
    this.memory = this.device.memory;
    this.slots = new PresenceSlots({
      token: deps.token,
      appVersion: deps.appVersion,
      fetchImpl: deps.fetchImpl ?? fetch,
      ...(deps.intervalMs === undefined ? {} : { periodMs: deps.intervalMs }),
      keys: () => this.device.keys?.public ?? null,
      changed: () => this.send(),
      counted: id => {
        const book = this.books.of(id);
        book.looked = Math.min(book.looked, this.slots.get(id)?.unread ?? 0);
        this.groupRuns.check(id);
      },
      pushed: (id, data) => this.groupRuns.pushed(id, data),
      listening: id => this.lookAgain(id),
    });
    const { books, taken, memory } = this;
    const take = (id: string, request: TakenRequest) => this.take(id, request);
    const { known, answers } = this.kept;
    this.answers = new KeptAnswers({
      kept: answers,
      send: async (id, { tool, input }) => {
        const way = tool === 'orch_send' ? deps.sendToOrchestrator : undefined;
        return this.asSession(id, () => way?.(input) ?? this.toolsOf(id).call(tool, input));
      },
      isAnswer: (id, message) => taken.isAnswer(id, message),
      sessions: () => [...this.opened.keys()],
      ...(deps.intervalMs === undefined ? {} : { everyMs: deps.intervalMs }),
    });
    this.groupRuns = new GroupRuns({
      books,
      known,
      unread: id => (this.opened.has(id) ? (this.slots.get(id)?.unread ?? null) : null),
      readOne: id => this.readOne(id),
      running: id => this.running.has(id),
      persona,
      surroundings: (id, { members }, { device }) => {
        const near = this.besides(id);
        const beside = members.filter(({ sessionId }) => near.includes(sessionId));
        const isFar = device !== '' && device !== this.device.knownId && !this.neighbours.isHere(device);
        return { beside, hasOthers: near.length > beside.length, isFar };
      },
      memory,
      as: async (id, work) => {
        const connection = this.config?.connection();
        if (connection) await this.asSession(id, () => work(this.toolsOver(connection)));
        return connection !== null;
      },
      take,
      tell: this.tell,
      changed: () => this.send(),
      ...(deps.workgroupRetryMs === undefined ? {} : { retryMs: deps.workgroupRetryMs }),
    });
    this.sends = new GroupSends({
      ...{ books, taken },
      sendTool: () => this.sendTool,
      tools: () => this.toolsFor(),
      keep: (id, input) => {
        this.answers.keep(id, { input });
        this.isOut(id, input);
      },
    });
    this.neighbours = new Neighbours({
      device: this.device,
      books,
      ...(folderOf ? { folderOf } : {}),
      isBusy: id => this.running.has(id) || !this.opened.has(id),
      take,
      tell: this.tell,
      changed: () => this.send(),
    });
  }

  // How things stand.

  configure(config: DispatchConfig): void {
    this.config = config;
    this.problem = null;
    this.names.common = { agent: '', workspace: '' };
    try {
      if (config.settings instanceof Error) throw config.settings;
      this.names.common = dispatchNamesFromSettings(config.settings);
    } catch (error) {
      this.problem = messageOf(error);
    }
    const { server, signedIn, sessionRemote } = config;
    let url = signedIn && sessionRemote && server !== null ? presenceUrl(server) : null;
    if (url !== this.slots.url) {
      let device = '';
      try {
        if (url !== null) device = this.device.readId();
      } catch (error) {
        url = null;
        this.problem = `장치 ID를 만들지 못해 oru-dispatch에 알리지 않습니다: ${messageOf(error)}`;
      }
      this.slots.moveTo(url, device);
      if (url !== null && !this.device.keys) this.device.load();
    }
    this.announce();
  }

  /** Whoever else is on this computer can be reached from now on; null when that ends. */
  attachLocal(local: Neighbours['local']): void {
    this.neighbours.local = local;
    if (local && !this.device.keys) this.device.load();
    this.announce();
    for (const id of this.opened.keys()) this.neighbours.direct.resume(id);
  }

  /** The servers are others now, or one can be reached that could not. */
  serversChanged(): void {
    const connection = this.config?.connection() ?? null;
    if (connection === this.connection) return;
    this.connection = connection;
    if (connection) for (const { id } of this.slots.all) this.lookAgain(id);
  }

  /** Nobody has told of what has come for the session meanwhile, and what it has to say goes before anything new. */
  private lookAgain(sessionId: string): void {
    void this.answers.sendFrom(sessionId);
    this.groupRuns.check(sessionId, { forced: true, pushed: true });
  }

  /** The other sessions that are open here and work in the same repository. */
  private besides(sessionId: string): string[] {
    const own = this.opened.get(sessionId);
    const root = own ? gitRoot(own.cwd) : '';
    if (!root || !existsSync(join(root, '.git'))) return [];
    const others = [...this.opened.values()].filter(({ id }) => id !== sessionId);
    return others.filter(({ cwd }) => gitRoot(cwd) === root).map(({ id }) => id);
  }

  get sendTool(): string | null {
    return this.config?.sendTool ?? null;
  }

  /** Takes leave of the service. */
  async end(): Promise<void> {
    this.slots.moveTo(null, '');
    this.deps.headers.set(null);
    this.send();
    await this.slots.ended();
  }

  // Sessions come, go and change.

  open(place: SessionPlace): void {
    this.opened.delete(place.id);
    this.opened.set(place.id, place);
    this.announce();
    this.neighbours.direct.resume(place.id);
    this.answers.look();
  }

  close(sessionId: string): void {
    this.opened.delete(sessionId);
    this.neighbours.direct.forget(sessionId);
    this.kept.known.forget(sessionId);
    this.kept.answers.forget(sessionId);
    this.taken.forget(sessionId);
    this.underway.forget(sessionId);
    if (this.viewed === sessionId) this.viewed = null;
    this.announce();
  }

  /** The service knows the session until the work is done, also when it closes meanwhile, or is not open. */
  async beforeLeaving(
    sessionId: string,
    work: () => Promise<unknown>,
    place = this.opened.get(sessionId),
  ): Promise<void> {
    if (place) this.leaving.set(work, place);
    this.announce();
    try {
      await work();
    } finally {
      this.leaving.delete(work);
      this.announce();
    }
  }

  view(sessionId: string | null): void {
    this.viewed = sessionId;
    this.announce();
  }

  runBegins(place: SessionPlace): void {
    this.running.set(place.id, place);
    this.neighbours.direct.running(place.id, true);
    this.announce();
  }

  runEnded(sessionId: string): void {
    if (!this.running.delete(sessionId)) return;
    this.ended.set(sessionId, Date.now());
    this.announce();
    this.neighbours.direct.running(sessionId, false);
    this.groupRuns.check(sessionId, { forced: true });
  }

  /** Also between two runs: the page starts the next one with what has waited in the last. */
  isRunning(sessionId: string): boolean {
    return this.running.has(sessionId) || Date.now() - (this.ended.get(sessionId) ?? 0) < betweenRunsMs;
  }

  continueAs(from: string, place: SessionPlace, cause: string): void {
    this.names.continueAs(from, place.id);
    this.neighbours.continueAs(from, place.id);
    this.books.move(from, place.id);
    this.memory.continueAs(from, place.id);
    const { known, answers } = this.kept;
    for (const list of [known, answers, this.taken, this.underway]) list.move(from, place.id);
    this.slots.rotate(from, this.names.identityOf(place), cause);
    this.opened.delete(from);
    this.opened.set(place.id, place);
    if (this.viewed === from) this.viewed = place.id;
    if (this.running.delete(from)) this.running.set(place.id, place);
    this.announce();
    this.neighbours.direct.continueAs(from, place.id);
  }

  /** The session has another role; a request may have waited for it. */
  roleChanged(sessionId: string): void {
    this.announce();
    this.groupRuns.check(sessionId, { forced: true });
  }

  setName(sessionId: string, name: string): void {
    this.names.set(sessionId, name);
    this.announce();
  }

  // Calls of the dispatch tools.

  /** Stands before the service's tools. */
  readonly filter: McpCallFilter = async (call, tool, input) => {
    await this.device.loaded;
    const { local } = this.neighbours;
    const caller = this.callerSession();
    // The signal of the first call holds for all that follow from it.
    let isOut = false;
    const server: McpCall = async (name, given) => {
      isOut ||= name === 'dispatch_send';
      const answer = await call(name, given);
      if (!answer.isError || !answer.text.includes('inactive_session')) return answer;
      // After a long sleep, for example. The sessions of this computer would hide that from whoever asks.
      await this.slots.beatAll();
      return call(name, given);
    };
    const way: McpCall = local
      ? (name, given) => local.tools.call(caller, name, given, () => server(name, given))
      : server;
    return this.carryOut(way, tool, input, () => isOut);
  };

  /** Stands before the tools that only know this computer. */
  readonly localFilter: McpCallFilter = async (call, tool, input) => {
    await this.device.loaded;
    return this.carryOut(call, tool, input, () => true);
  };

  private sealed(call: McpCall, tool: string, input: PlainRecord) {
    const way: McpCall = async (name, given) => {
      const answer = await call(name, given);
      // Whoever is named in it may have come a moment ago.
      this.neighbours.meet();
      return answer;
    };
    const session = this.callerSession()?.session_id;
    const unopened = (message: PlainRecord) => {
      const request = parseDispatchMessage(message);
      if (session && request) this.memory.wait(session, request);
    };
    return this.device.sealed(way, tool, input, { forModel: !this.deps.headers.isOwn, unopened });
  }

  private async carryOut(
    way: McpCall,
    tool: string,
    input: PlainRecord,
    isOut: () => boolean,
  ): Promise<McpCallResult> {
    const session = this.callerSession()?.session_id ?? null;
    if (tool === 'dispatch_send') this.goes(input);
    const work = () => this.sealed(way, tool, input);
    const answer = await this.answers.sent(session, tool, input, work, isOut);
    if (tool === 'dispatch_send' && !answer.isError) {
      const receipt = parseRecord(answer.text);
      this.sent(input, textIn(receipt ?? {}, 'id'));
      const place = session === null ? '' : this.books.of(session).answerPlace(input);
      if (receipt && place) return { ...answer, text: JSON.stringify({ ...receipt, oru_answer: place }) };
    }
    if (tool === 'dispatch_read' && session !== null && !answer.isError) {
      this.groupRuns.opened(session, textIn(parseRecord(answer.text) ?? {}, 'id'));
    }
    return tool === 'dispatch_sessions' ? this.withFolders(answer) : answer;
  }

  /** Names have no Korean letters, and nobody else is told where a session works: those here are known by that. */
  private withFolders(answer: McpCallResult): McpCallResult {
    const listed = answer.isError ? null : parseRecord(answer.text);
    if (!Array.isArray(listed?.sessions)) return answer;
    const sessions = recordsIn(listed, 'sessions').map(session => {
      const isOwnKind = session.client_kind === clientKind;
      const place = isOwnKind ? this.opened.get(textIn(session, 'session_id')) : undefined;
      return place ? { ...session, folder: place.cwd } : session;
    });
    return { ...answer, text: JSON.stringify({ ...listed, sessions }) };
  }

  /** The message is about to leave. */
  goes(answer: PlainRecord): void {
    const session = this.callerSession()?.session_id;
    if (session) this.taken.step(session, { type: 'goes', answer }, ({ id }) => id === answer.reply_to);
  }

  /** Whoever it is for has got this message, or will. `id` is what its answer is known by. */
  sent(message: PlainRecord, id = ''): void {
    const session = this.callerSession()?.session_id;
    // What was kept counts since then.
    if (session && !this.answers.again.has(message)) this.isOut(session, message, id);
  }

  private isOut(sessionId: string, message: PlainRecord, sentId = ''): void {
    const replyTo = textIn(message, 'reply_to');
    const parts = Array<string>(this.books.of(sessionId).handedOn(message)).fill(sentId);
    if (replyTo !== '') {
      this.taken.step(sessionId, { type: 'answered' }, ({ id }) => id === replyTo);
      this.answers.answered(sessionId, replyTo);
    } else if (parts.length > 0) this.taken.step(sessionId, { type: 'asked', parts });
  }

  /** From here on the session has to do it. False when it had it before. */
  private take(sessionId: string, request: TakenRequest): boolean {
    const isNew = this.taken.add(sessionId, request);
    if (isNew) this.handOver(sessionId, request.prompt);
    return isNew;
  }

  /** The conversation has this prompt now. */
  recorded(sessionId: string, text: string): void {
    const begun = this.taken.recorded(sessionId, text);
    for (const { hop } of begun) this.books.of(sessionId).raiseHop(hop);
    this.memory.promptJoins(sessionId, text);
  }

  /** The session whose work the current call belongs to. */
  callerSession = (): Caller | null => {
    const id = this.deps.headers.sessionId;
    return id === null ? null : callerOf(id);
  };

  asSession<T>(sessionId: string, operation: () => T): T {
    const { headers } = this.deps;
    return headers.scope(() => {
      headers.bind(sessionId);
      return operation();
    }, true);
  }

  /** The service's tools, if whoever asks is known there; else it throws with what the user has to know. */
  toolsFor(isKnown = true): DispatchTools {
    const connection = isKnown ? this.config?.connection() : null;
    if (connection) return this.toolsOver(connection);
    throw new Error(this.obstacle);
  }

  /** What stands between a session here and the service. */
  get obstacle(): string {
    const { config } = this;
    if (!config || config.server === null || !config.signedIn) return noDispatchServerText;
    if (!config.sessionRemote) return sessionRemoteOffText;
    if (config.connecting()) return mcpConnectingText;
    return config.connection() ? (this.problem ?? noSessionText) : unreachedText;
  }

  /** Whatever reaches others from that session: the service, or what this computer has without it. */
  toolsOf(sessionId: string): DispatchTools {
    const { local } = this.neighbours;
    if (this.isReady(sessionId) || !local) return this.toolsFor(this.slots.get(sessionId) !== null);
    const call: McpCall = (tool, input) => local.tools.call(callerOf(sessionId), tool, input);
    return new DispatchTools({ callTool: (tool, input) => this.localFilter(call, tool, input) });
  }

  private toolsOver(connection: McpConnection): DispatchTools {
    return new DispatchTools(connection, () => this.slots.beatAll());
  }

  /** The session can act at the service now. */
  isReady(sessionId: string): boolean {
    return this.slots.get(sessionId) !== null && this.config?.connection() != null;
  }

  /** What the service has for the session at another address, as it comes; null while nobody announces it. */
  listen(
    sessionId: string,
    address: (presence: string) => string,
    listener: StreamListener,
  ): { stop(): void } | null {
    const { url } = this.slots;
    if (url === null) return null;
    const stream = new PushStream({
      ...listener,
      url: address(url),
      token: this.deps.token,
      sessionId: () => sessionId,
      fetchImpl: this.deps.fetchImpl ?? fetch,
    });
    stream.start();
    return stream;
  }

  slotOf(sessionId: string | null): PresenceSlot | null {
    return this.slots.get(sessionId);
  }

  get viewedSession(): string | null {
    return this.viewed;
  }

  /** One of the session's messages is read now. */
  readOne(sessionId: string): void {
    const slot = this.slots.get(sessionId);
    if (slot) slot.unread = Math.max(0, slot.unread - 1);
  }

  /** The user says yes to that device: what waited for it is done now. */
  trustDevice(device: string, code: string): void {
    this.device.trust(device, code);
    for (const id of this.opened.keys()) {
      if (this.memory.due(id).length > 0) this.groupRuns.check(id, { forced: true, pushed: true });
    }
  }

  // What others see.

  state(): DispatchState {
    const slot = this.slots.get(this.viewed);
    const { url } = this.slots;
    const keyProblem =
      url !== null && this.device.isKeyMissing
        ? `암호화 키를 읽지 못해 세션 요청을 보낼 수 없습니다: ${this.device.keyWhy}`
        : null;
    const unreadOf = (id: string) => (this.slots.get(id)?.unread ?? 0) + this.neighbours.unread(id);
    const ids = new Set([...this.slots.all.map(({ id }) => id), ...this.opened.keys()]);
    const unread = [...ids].map(id => [id, unreadOf(id)] as const).filter(([, count]) => count > 0);
    return {
      configured: this.config !== null && this.config.server !== null,
      signedIn: this.config?.signedIn === true,
      sessionRemote: this.config?.sessionRemote === true,
      session: slot && { agent: slot.identity.agent, workspace: slot.identity.workspace },
      link: slot?.link ?? 'connecting',
      unread: this.viewed === null ? 0 : unreadOf(this.viewed),
      problem: this.problem ?? keyProblem,
      unreadBy: Object.fromEntries(unread),
      deviceCode: this.device.code,
    };
  }

  send(): void {
    this.deps.emit(this.state());
  }

  /** Brings the service and this computer up to date with the sessions that are here. */
  private announce(): void {
    const leaving = [...this.leaving.values()].map(place => [place.id, place] as const);
    const places = new Map([...this.opened, ...this.running, ...leaving]).values();
    const identities = [...places].map(place => this.names.identityOf(place));
    this.slots.announce(identities);
    this.deps.headers.set(this.slots.get(this.viewed) ? this.viewed : null);
    this.neighbours.announce(identities);
    this.send();
  }
}
