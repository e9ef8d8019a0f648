import { withFreshCallIds } from '../../call-ids.ts';
import { CliInterrupted, WrapperError } from '../../errors.ts';
import type { ModelRequest } from '../../types.ts';
import { firstPrompt, toolAnswers, userTexts } from '../conversation-text.ts';
import { messageDigest, runDigest, toolListDigest } from '../digests.ts';
import type { CliSession, CliTurn, TurnOptions } from './cli-session.ts';
import {
  exitingText,
  SessionLives,
  type SessionStarter,
  settlesWithin,
  throwIfAborted,
  unlessAborted,
} from './session-lives.ts';

type PoolEntry = {
  agent: CliSession;
  /** Program, model and folder. */
  key: string;
  /** Instructions and effort. */
  system: string;
  /** Of every message the program has. */
  seen: string[];
  /** The calls its last turn has stopped at: their ids in the conversation, and the program's own. */
  pending: { id: string; own: string }[];
  busy: boolean;
  lastUse: number;
  /** Started ahead of need, for these tools. */
  spare: string | null;
  stopping: Promise<void> | null;
};

type Warming = { system: string; tools: string; done: Promise<void>; stop: AbortController };

/** One model call, as the pool compares it. */
type Call = {
  key: string;
  request: ModelRequest;
  starter: SessionStarter;
  options: TurnOptions;
  signal: AbortSignal;
  /** Fires when everything that was begun with it is over. */
  over: AbortSignal;
  system: string;
  digests: string[];
};

const mostEntries = 4;
const mostIdleMs = 900_000;
const sweepEveryMs = 60_000;
const interruptWaitMs = 2_000;

/**
 * Keeps the conversations with coding programs between model calls, so that the next call sends only what is new.
 * A program goes on with a conversation when it has every message before the new ones, word for word.
 */
export class WrappedCliPool {
  private list: PoolEntry[] = [];
  /** The spares that are being started, by their keys; at most one. */
  private readonly warming = new Map<string, Warming>();
  private sweep: NodeJS.Timeout | undefined;
  private readonly lives = new SessionLives();

  get count(): number {
    return this.list.length;
  }

  async stream(
    key: string,
    request: ModelRequest,
    starter: SessionStarter,
    options: TurnOptions,
    signal: AbortSignal,
    effort: string | null = null,
  ): Promise<CliTurn> {
    const call: Call = {
      ...{ key, request, starter, options, signal, over: this.lives.over },
      system: runDigest(request.system, effort),
      digests: messageDigests(request),
    };
    const entry =
      (await this.continued(call)) ?? (await this.fromSpare(call)) ?? (await this.fromNewProgram(call));
    return this.finish(entry, call);
  }

  /** Starts a program in the background for the call that will come. */
  warm(key: string, request: ModelRequest, starter: SessionStarter, effort: string | null = null): void {
    const system = runDigest(request.system, effort);
    const tools = toolListDigest(request.tools ?? []);
    this.end(this.list.filter(({ spare, key: other }) => spare !== null && other !== key));
    for (const other of this.warming.keys()) if (other !== key) this.stopWarming(other);
    const fits = (known: { system: string; tools: string }) =>
      known.system === system && known.tools === tools;
    const stands = this.list.some(
      ({ spare, agent, ...entry }) => spare !== null && !agent.dead && fits({ ...entry, tools: spare }),
    );
    const underWay = this.warming.get(key);
    if (stands || (underWay && fits(underWay))) return;
    this.stopWarming(key);
    const warming: Warming = { system, tools, done: Promise.resolve(), stop: new AbortController() };
    this.warming.set(key, warming);
    const start = { starter, request, over: this.lives.over };
    warming.done = this.lives.start(start, warming.stop.signal).then(
      agent => this.settle(key, warming, agent),
      () => {
        if (this.warming.get(key) === warming) this.warming.delete(key);
      },
    );
  }

  /** Ends every program. Settles when nothing is left of them. */
  async shutdown(): Promise<void> {
    clearTimeout(this.sweep);
    this.sweep = undefined;
    this.warming.clear();
    this.end(this.list);
    await this.lives.close();
  }

  /** The program that knows most of the conversation, with its new part sent. */
  private async continued(call: Call): Promise<PoolEntry | null> {
    let entry = this.continuation(call);
    const stopping = entry ? null : this.knowing(call).find(other => other.stopping)?.stopping;
    if (stopping) {
      await unlessAborted(stopping, call.signal);
      entry = this.continuation(call);
    }
    if (!entry) return null;
    entry.busy = true;
    const { messages, tools = [] } = call.request;
    const news = messages.slice(entry.seen.length);
    const sent =
      entry.agent.sameTools(tools) &&
      this.sends(entry, agent => {
        if (entry.pending.length === 0) return agent.sendText(userTexts(news));
        const answers = toolAnswers(
          news,
          entry.pending.map(({ id }) => id),
        );
        agent.answer(answers.map((answer, at) => ({ ...answer, id: entry.pending[at]!.own })));
      });
    if (sent) return entry;
    this.end([entry]);
    return null;
  }

  private async fromSpare(call: Call): Promise<PoolEntry | null> {
    throwIfAborted(call.signal);
    const tools = toolListDigest(call.request.tools ?? []);
    const warming = this.warming.get(call.key);
    if (warming?.system === call.system && warming.tools === tools) {
      await unlessAborted(warming.done, call.signal).catch(error => {
        // If it hangs, the next prompt would wait for it, too.
        this.stopWarming(call.key, warming);
        throw error;
      });
    }
    const entry = this.list.find(
      ({ key, system, spare, agent }) =>
        key === call.key && system === call.system && spare === tools && !agent.dead,
    );
    if (!entry) return null;
    this.list = this.list.filter(other => other !== entry);
    Object.assign(entry, { spare: null, busy: true });
    return this.begin(entry, call) ? entry : null;
  }

  private async fromNewProgram(call: Call): Promise<PoolEntry> {
    const agent = await this.lives.startFor(call);
    const entry = newEntry(agent, call.key, call.system);
    if (!this.begin(entry, call)) throw new WrapperError('the CLI is not running');
    return entry;
  }

  /** Tells a program that knows nothing yet the whole conversation. */
  private begin(entry: PoolEntry, call: Call): boolean {
    if (call.over.aborted) {
      this.lives.end(entry.agent);
      throw new WrapperError(exitingText);
    }
    this.add(entry, call.digests);
    if (this.sends(entry, agent => agent.sendText(firstPrompt(call.request.messages)))) return true;
    this.end([entry]);
    return false;
  }

  private sends(entry: PoolEntry, send: (agent: CliSession) => void): boolean {
    entry.lastUse = Date.now();
    try {
      send(entry.agent);
      return true;
    } catch {
      return false;
    }
  }

  private async finish(entry: PoolEntry, { request, options, signal, digests }: Call): Promise<CliTurn> {
    try {
      const { blocks: given, usage } = await entry.agent.turn(options, signal);
      // A program may count its calls anew; the conversation needs each id once, and the program its own.
      const blocks = withFreshCallIds(given, request.messages);
      const answered = blocks.length > 0 ? [messageDigest({ role: 'assistant', content: blocks })] : [];
      entry.seen = [...digests, ...answered];
      entry.pending = blocks.flatMap((block, at) => {
        const own = given[at]!;
        return block.type === 'tool_use' && own.type === 'tool_use' ? [{ id: block.id, own: own.id }] : [];
      });
      Object.assign(entry, { busy: false, lastUse: Date.now() });
      return { blocks, usage };
    } catch (error) {
      const { agent } = entry;
      const canGoOn = signal.aborted && error instanceof CliInterrupted && !agent.dead && !agent.writing;
      if (canGoOn) this.interrupt(entry, digests);
      else this.end([entry]);
      if (!signal.aborted) this.endSpare(entry.key);
      throw error;
    }
  }

  /** Its next call waits until the program has confirmed; one that does not is ended. */
  private interrupt(entry: PoolEntry, digests: string[]): void {
    entry.seen = digests;
    entry.pending = [];
    entry.stopping = settlesWithin(interruptWaitMs, entry.agent.interrupt()).then(confirmed => {
      entry.stopping = null;
      if (!confirmed || entry.agent.dead || !this.list.includes(entry)) this.end([entry]);
      else Object.assign(entry, { busy: false, lastUse: Date.now() });
    });
  }

  /** Those that have nothing but the beginning of the conversation. */
  private knowing({ key, system, digests }: Call): PoolEntry[] {
    return this.list.filter(
      entry =>
        entry.key === key &&
        entry.system === system &&
        entry.seen.length > 0 &&
        entry.seen.length < digests.length &&
        entry.seen.every((digest, at) => digest === digests[at]),
    );
  }

  private continuation(call: Call): PoolEntry | null {
    let best: PoolEntry | null = null;
    for (const entry of this.knowing(call)) {
      if (entry.busy || entry.agent.dead) continue;
      if (!best || entry.seen.length > best.seen.length) best = entry;
    }
    return best;
  }

  private stopWarming(key: string, warming = this.warming.get(key)): void {
    warming?.stop.abort();
    if (this.warming.get(key) === warming) this.warming.delete(key);
  }

  /** What has made a program fail may hold for the one that was started beside it: it was signed out, for example. */
  private endSpare(key: string): void {
    this.stopWarming(key);
    this.end(this.list.filter(({ spare, key: other }) => spare !== null && other === key));
  }

  private settle(key: string, warming: Warming, agent: CliSession): void {
    const isWanted = this.warming.get(key) === warming;
    if (isWanted) this.warming.delete(key);
    if (!isWanted) {
      this.lives.end(agent);
      return;
    }
    this.end(this.list.filter(({ spare }) => spare !== null));
    const entry = { ...newEntry(agent, key, warming.system), busy: false, spare: warming.tools };
    this.add(entry, []);
  }

  private add(entry: PoolEntry, digests: string[]): void {
    const now = Date.now();
    const isOver = ({ agent, busy, pending, system, seen, lastUse }: PoolEntry) => {
      if (agent.dead) return true;
      if (busy) return false;
      // An earlier branch of the same conversation.
      const isBranch = seen.length > 0 && seen[0] === digests[0] && system === entry.system;
      return (isBranch && pending.length === 0) || now - lastUse > mostIdleMs;
    };
    const over = this.list.filter(isOver);
    const kept = this.list.filter(other => !over.includes(other));
    let joins = true;
    while (kept.length >= mostEntries) {
      const at = pickEvictionVictim(kept);
      if (at < 0) break;
      if (entry.spare !== null && kept[at]!.spare === null) {
        joins = false;
        break;
      }
      over.push(...kept.splice(at, 1));
    }
    if (!joins) over.push(entry);
    this.list = joins ? [...kept, entry] : kept;
    this.arm();
    for (const { agent } of over) this.lives.end(agent);
  }

  private end(entries: PoolEntry[]): void {
    this.list = this.list.filter(entry => !entries.includes(entry));
    for (const { agent } of entries) this.lives.end(agent);
  }

  private arm(): void {
    if (this.sweep || this.list.length === 0) return;
    this.sweep = setTimeout(() => {
      this.sweep = undefined;
      const now = Date.now();
      const isOver = ({ agent, busy, lastUse }: PoolEntry) =>
        agent.dead || (!busy && now - lastUse > mostIdleMs);
      this.end(this.list.filter(isOver));
      this.arm();
    }, sweepEveryMs).unref();
  }
}

const newEntry = (agent: CliSession, key: string, system: string): PoolEntry => ({
  ...{ agent, key, system, seen: [], pending: [], busy: true },
  ...{ lastUse: Date.now(), spare: null, stopping: null },
});

/** The context in front of the first prompt changes from run to run; the conversation is the same. */
function messageDigests({ messages, hasContext }: ModelRequest): string[] {
  const first = hasContext ? messages.findIndex(({ role }) => role === 'user') : -1;
  return messages.map((message, at) =>
    messageDigest(at === first ? { ...message, content: message.content.slice(1) } : message),
  );
}

/** The place of the entry that is missed least: a spare, then one whose turn has ended, then one that waits. */
function pickEvictionVictim(entries: PoolEntry[]): number {
  const rank = ({ spare, pending }: PoolEntry) => (spare !== null ? 0 : pending.length === 0 ? 1 : 2);
  const [victim] = entries
    .filter(({ busy }) => !busy)
    .sort((one, other) => rank(one) - rank(other) || one.lastUse - other.lastUse);
  return victim ? entries.indexOf(victim) : -1;
}
