/*
 * Registers a folder's orchestrator with the service and brings requests from other orchestrators
 * into its session. `start` runs one loop: register until it works, open the stream, then wait on
 * the queue and look at what has come. A look merges pushed, listed and interrupted requests,
 * reads the new ones one by one, hands each to `take` at once and delivers their prompts at the
 * end. Reading marks a request as read at the service, so `looked` and the lasting `underway` list
 * guard against doing one twice or losing it. `stop` lets a read in progress finish before it
 * unregisters.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Workgroup } from '../../../shared/dispatch/workgroups.ts';
import { messageOf } from '../../../shared/errors.ts';
import { parseRecord } from '../../../shared/loose-json.ts';
import { safeOneLine } from '../../../shared/text/safe-text.ts';
import { isRefusal, isUnreached } from '../../dispatch/service/tools.ts';
import type { TakenRequest } from '../../dispatch/taken-requests.ts';
import { waitAtMost } from '../../mcp/transport/time-limits.ts';
import { type OrchCall, OrchPushQueue } from './queue.ts';
import {
  type OrchestratorRequest,
  orchestratorGroupId,
  orchPushRequest,
  orchRefusal,
  orchRequest,
  parseOrchRequest,
  registeredGroupId,
} from './requests.ts';

/**
 * Time between tries to register and between the queue's ticks; the shorter one below applies
 * while the server is still connecting.
 */
const periodMs = 30_000;
const soonMs = 2_000;
/**
 * Used twice in `stop`, for the loop and for the call, so stopping can take about twice as long.
 */
const unregisterMs = 3_000;
/** What a session may be given at once. */
const mostPromptChars = 262_144;

/**
 * Also a marker: `isNotConnectedYet` looks for this text in error messages.
 */
export const orchNotConnectedText = '오케스트레이터 채널 서버가 아직 연결되지 않았습니다';

export type StreamHandlers = {
  message(data: string): void;
  up(): void;
  down(): void;
  forbidden(): Promise<void>;
};

export type OrchChannelDeps = {
  /** Empty when the folder has no name that could be used; `bad` is the one it has. */
  product: string;
  bad: string;
  /** As the session of the channel. */
  call: OrchCall;
  groups(): Promise<Workgroup[]>;
  /** The folder's only session: it has no members. */
  solo: boolean;
  stream(handlers: StreamHandlers): { stop(): void } | null;
  /** Why nothing is done now; empty when it is. */
  canRun(): string;
  running(): boolean;
  /** What is being read and may count as read already. It outlives the program. */
  underway: { ids: readonly string[] };
  /** The session has to do it from now on, whatever comes between. */
  take(request: TakenRequest): void;
  /** The prompt of a request that it was not given yet. */
  waiting(id: string): string | undefined;
  deliver(text: string): void;
  notice(text: string): void;
  periodMs?: number;
  soonMs?: number;
};

/**
 * Goes by the text of the message. A match means that the server is only late, so callers try
 * again without a notice.
 */
const isNotConnectedYet = (error: unknown) => {
  const text = messageOf(error);
  return [orchNotConnectedText, 'MCP 서버 연결 중', 'still connecting', 'is not connected'].some(part =>
    text.includes(part),
  );
};

const reasonOf = (error: unknown) =>
  isUnreached(error) ? '서비스에 연결하지 못했습니다' : safeOneLine(messageOf(error));

/** Orchestrators of different folders ask each other for work. A channel belongs to one of them. */
export class OrchestratorChannel {
  private readonly deps: OrchChannelDeps;
  private readonly queue: OrchPushQueue;
  /**
   * Ends the sleeps, the waits on the queue and the register and inbox calls, but not a read that
   * has begun.
   */
  private readonly life = new AbortController();
  /** Never fires: a request that was read has to be done. */
  private readonly reading = new AbortController().signal;
  /**
   * Ids read by this channel, run or refused. The stream and the inbox may both name a request,
   * also more than once.
   */
  private readonly looked = new Set<string>();
  private stream: { stop(): void } | null = null;
  private registered = false;
  private groupId = '';
  /**
   * Keep a lasting failure from being told at each try. The one for the inbox is reset by a look
   * that succeeds, so a new outage is told again.
   */
  private registrationTold = false;
  private inboxTold = false;
  private loop: Promise<void> | null = null;

  constructor(deps: OrchChannelDeps) {
    this.deps = deps;
    this.queue = new OrchPushQueue(deps.call, deps.periodMs ?? periodMs);
  }

  /**
   * A second call gets the same loop. Stopping makes a pending sleep or wait reject, and the catch
   * turns that into a normal end.
   */
  start(): Promise<void> {
    this.loop ??= this.run().catch(() => {});
    return this.loop;
  }

  async stop(): Promise<void> {
    this.life.abort(new Error('stopped'));
    // What is being read now would be lost: nobody else is told of it again.
    if (this.loop) await waitAtMost(this.loop, unregisterMs);
    this.stream?.stop();
    if (!this.registered) return;
    // Cleared before the call, so stopping twice does not unregister twice.
    this.registered = false;
    const { call, product } = this.deps;
    // Needs a signal of its own, because that of the channel is aborted by now.
    await call('orch_unregister', { product }, AbortSignal.timeout(unregisterMs)).catch(() => {});
  }

  private get signal(): AbortSignal {
    return this.life.signal;
  }

  private async run(): Promise<void> {
    const { product, bad } = this.deps;
    // Without a usable name the loop ends here, after one notice and without a call to the
    // service.
    if (product === '') {
      const name = JSON.stringify(bad);
      this.tell(`${name} is no product name (lower-case letters, digits, '-') — not registered`);
      return;
    }
    while (!this.registered && !this.signal.aborted) {
      const wait = await this.register();
      // Rejects as soon as the channel stops, and does not keep the process alive meanwhile.
      if (wait > 0) await sleep(wait, undefined, { signal: this.signal, ref: false });
    }
    while (!this.signal.aborted) {
      await this.queue.wait(this.signal);
      await this.look();
    }
  }

  /** How long to wait before it is tried again; 0 once it is done. */
  private async register(): Promise<number> {
    const { product, solo, groups } = this.deps;
    const later = this.deps.periodMs ?? periodMs;
    try {
      // Having no group as orchestrator yet is no error: it is looked up again after the period,
      // without a notice. Once found, the id is kept for further tries.
      if (!solo && this.groupId === '') this.groupId = orchestratorGroupId(await groups());
      if (!solo && this.groupId === '') return later;
      const answer = await this.callRegister();
      // A solo folder names no group when it registers; the service tells which one it got.
      if (solo) this.groupId = registeredGroupId(answer);
    } catch (error) {
      // The value does not matter here, as the loop in `run` sees the abort and ends.
      if (this.signal.aborted) return later;
      if (isNotConnectedYet(error)) return this.deps.soonMs ?? soonMs;
      if (!this.registrationTold) {
        const again = `the group goes on, tried again every ${later / 1_000} s`;
        this.tell(`could not register ${product} — ${reasonOf(error)}; ${again}`);
      }
      this.registrationTold = true;
      return later;
    }
    this.registered = true;
    const group = this.groupId ? `workgroup ${this.groupId}` : '';
    const place = solo ? `solo: this folder alone${group ? `, ${group}` : ''}` : group;
    const how = solo ? ', done in this repository' : '';
    this.tell(
      `registered as ${product} (${place}) · requests from other orchestrators run here${how} · /workgroup stop turns that off · 요청은 암호화되지 않고, 누가 보냈는지는 서비스만 확인합니다`,
    );
    // Opened only after registering. The handlers merely feed the queue, so all reading stays in
    // the one loop.
    this.stream = this.deps.stream({
      message: data => {
        const request = orchPushRequest(data);
        if (request) this.queue.add(request);
      },
      up: () => this.queue.setUp(true),
      down: () => this.queue.setUp(false),
      // Registers again when the stream is refused; a failure of that is swallowed.
      forbidden: async () => void (await this.callRegister().catch(() => {})),
    });
    return 0;
  }

  private callRegister(): Promise<string> {
    const { product, solo, call } = this.deps;
    return call('orch_register', { product, ...(solo ? {} : { workgroup_id: this.groupId }) }, this.signal);
  }

  private async look(): Promise<void> {
    let listed: OrchestratorRequest[];
    try {
      listed = await this.queue.inbox(this.signal);
      this.inboxTold = false;
    } catch (error) {
      if (this.signal.aborted || this.inboxTold || isNotConnectedYet(error)) return;
      this.inboxTold = true;
      this.tell(`could not look for requests — ${reasonOf(error)}; tried again in 30 s`);
      return;
    }
    // Reads that were cut off, perhaps by a kill in an earlier run. The service may no longer list
    // them. Only the id is known, so `pushed` keeps them from being refused for a missing sender
    // mark before their text is read.
    listed.push(...this.deps.underway.ids.map(id => ({ ...parseOrchRequest({ id }), pushed: true })));
    const ids = listed.map(({ id }) => id);
    // Of several entries with one id the first counts: a, a, b becomes a, b. Pushed entries stand
    // before listed ones.
    const fresh = listed.filter(
      ({ id }, index) => id !== '' && !this.looked.has(id) && ids.indexOf(id) === index,
    );
    // Refused ones go first. They are read as well, which marks them and keeps them from being
    // listed again.
    const refused = fresh.filter(request => orchRefusal(request) !== '');
    const accepted = await this.read([...refused, ...fresh.filter(request => !refused.includes(request))]);
    if (accepted.length > 0) this.deliver(accepted);
  }

  /** From here on the service takes them for read, one after the other. */
  private async read(listed: OrchestratorRequest[]): Promise<OrchestratorRequest[]> {
    const { underway } = this.deps;
    const accepted: OrchestratorRequest[] = [];
    let failure: unknown = null;
    for (const request of listed) {
      if (this.signal.aborted) break;
      const { id } = request;
      // Asked anew before each request, because the session's state can change during a read. Held
      // requests stay unread and are offered again at a later tick.
      if (orchRefusal(request) === '' && this.deps.canRun() !== '') {
        this.queue.requeue([request]);
        continue;
      }
      let whole: OrchestratorRequest;
      // Noted before the call: if the program dies during it, the next start still knows the id.
      if (!underway.ids.includes(id)) underway.ids = [...underway.ids, id];
      try {
        whole = parseOrchRequest(parseRecord(await this.deps.call('orch_read', { id }, this.reading)));
      } catch (error) {
        failure = error;
        // A refused call has read nothing, so the id is taken off. After another failure the
        // service may have marked it, and the id stays.
        if (isRefusal(error)) underway.ids = underway.ids.filter(each => each !== id);
        this.queue.requeue([request]);
        continue;
      }
      // Set before the id is compared, so an answer about another request is passed over once and
      // not asked for again.
      this.looked.add(id);
      if (whole.id !== id) continue;
      // Both forms must pass. The read text never counts as pushed, so it needs the sender mark
      // itself, and a listed hop at the limit refuses even if the text says less.
      const why = orchRefusal(whole) || orchRefusal(request);
      if (why === '') {
        // Done before the next read starts, so a kill in between does not lose this request.
        this.deps.take(orchRequest(whole, this.deps.product, this.deps.solo));
        accepted.push(whole);
      } else {
        const title = JSON.stringify(safeOneLine(whole.title));
        const from = safeOneLine(whole.from.product);
        this.tell(
          `${title} from ${from} did not run — ${why}; marked read (orch_read) without running or answering it`,
        );
      }
    }
    underway.ids = underway.ids.filter(id => !this.looked.has(id));
    if (failure !== null && accepted.length === 0 && !this.signal.aborted) {
      this.tell(`could not read a request — ${reasonOf(failure)}; tried again at the next look`);
    }
    return accepted;
  }

  private deliver(requests: OrchestratorRequest[]): void {
    const { running, waiting, deliver } = this.deps;
    // Asked once, so the whole batch is treated alike.
    const isRunning = running();
    const prompts = requests.flatMap(({ id, kind, hop, from }) => {
      // No prompt means that the session was given it already; it is neither announced nor
      // delivered again.
      const prompt = waiting(id);
      if (!prompt) return [];
      const begins = isRunning ? 'into this run at its next step:' : 'running';
      const what = `${safeOneLine(kind)} from ${safeOneLine(from.product)}`;
      const place = `workgroup ${safeOneLine(from.workgroupId)}, hop ${hop}`;
      this.tell(`${begins} a ${what} (${place}) · /workgroup stop turns this off`);
      return [prompt];
    });
    const whole = prompts.join('\n\n');
    // An idle session gets the batch as one input, so that it starts one run. During a run, or
    // above the limit, each prompt goes alone: two of 140,000 characters make two inputs.
    if (isRunning || whole.length > mostPromptChars) for (const prompt of prompts) deliver(prompt);
    else if (whole !== '') deliver(whole);
  }

  private tell(text: string): void {
    this.deps.notice(`orchestrator channel: ${text}`);
  }
}
