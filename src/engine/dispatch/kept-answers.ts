import { type Checked, isRecord, number, orAbsent, type PlainRecord, record } from '../../shared/checks.ts';
import type { McpCallResult } from '../mcp/connection.ts';
import { success } from './bus/messages.ts';
import type { KeptLists } from './kept-lists.ts';
import { type AnswerCall, isAnswerTool } from './taken-requests.ts';

const mostAnswers = 20;
const longestMs = 7 * 24 * 60 * 60 * 1_000;
const nobody = 'no active session has that address';

export const keptText =
  'kept: nobody can be reached there now. The answer goes out by itself if that address is there again. Do not send it again';

/** Without a tool it goes out with `dispatch_send`. It is stored: a field that you add is `orAbsent`, too. */
export const isKeptAnswer = record({ since: number, input: isRecord, tool: orAbsent(isAnswerTool) });
export type KeptAnswer = Checked<typeof isKeptAnswer>;

/** What the program says of that request by itself. */
const isWordOn =
  (request: unknown) =>
  ({ tool, input }: KeptAnswer) =>
    tool !== undefined && request !== undefined && input.reply_to === request;

export type KeptAnswersDeps = {
  kept: KeptLists<KeptAnswer>;
  /** Fails when it did not go out. */
  send(sessionId: string, answer: AnswerCall): Promise<unknown>;
  /** The message answers somebody who has asked: no address that a model has made up. */
  isAnswer(sessionId: string, message: PlainRecord): boolean;
  /** The sessions that are here. */
  sessions(): string[];
  everyMs?: number;
};

/** Answers that find nobody: whoever has asked, and is away for a while, gets them when he is back. */
export class KeptAnswers {
  private readonly deps: KeptAnswersDeps;
  private timer: NodeJS.Timeout | null = null;
  /** Those that are sent once more: they are kept already. */
  readonly again = new Set<PlainRecord>();
  /** The requests whose answers are on their way: what else there is to say of them waits, and is mostly no longer so. */
  private readonly answering = new Set<unknown>();

  constructor(deps: KeptAnswersDeps) {
    this.deps = deps;
  }

  /** Carries out a call of a dispatch tool. `isOut` tells whether the message may have left this computer. */
  async sent(
    sessionId: string | null,
    tool: string,
    input: PlainRecord,
    work: () => Promise<McpCallResult>,
    isOut: () => boolean,
  ): Promise<McpCallResult> {
    if (tool !== 'dispatch_send' || sessionId === null || this.again.has(input)) return work();
    if (!this.deps.isAnswer(sessionId, input)) return work();
    this.answering.add(input.reply_to);
    try {
      const answer = await work();
      if (!answer.isError || !answer.text.includes(nobody)) return answer;
    } catch (error) {
      const isStopped = error instanceof Error && error.name === 'AbortError';
      if (isOut() || isStopped) throw error;
    } finally {
      this.answering.delete(input.reply_to);
    }
    this.keep(sessionId, { input });
    return success({ recipients: [], oru_e2e: keptText });
  }

  /** What has not left this computer. For a group, that may also be a request. */
  keep(sessionId: string, message: Omit<KeptAnswer, 'since'>): void {
    const { kept } = this.deps;
    kept.set(sessionId, [...kept.of(sessionId), { since: Date.now(), ...message }].slice(-mostAnswers));
    this.look();
  }

  /** Whoever has asked gets an answer after all: what the program has yet to say of the end is no longer so. */
  answered(sessionId: string, request: string): void {
    const { kept } = this.deps;
    const isOver = isWordOn(request);
    if (kept.of(sessionId).some(isOver)) {
      kept.set(
        sessionId,
        kept.of(sessionId).filter(answer => !isOver(answer)),
      );
    }
  }

  /** At once, and again until it has gone out. Resolves after the first try. */
  send(sessionId: string, answer: AnswerCall): Promise<void> {
    // Killed before it knew that this was told, the program tells it again.
    const isTold = this.deps.kept.of(sessionId).some(isWordOn(answer.input.reply_to));
    if (!isTold) this.keep(sessionId, answer);
    return this.sendFrom(sessionId);
  }

  /** Tries again for as long as there are any. */
  look(): void {
    this.timer ??= setInterval(() => void this.sendAll(), this.deps.everyMs ?? 20_000).unref();
  }

  private async sendAll(): Promise<void> {
    const { kept, sessions } = this.deps;
    const waiting = sessions().filter(id => kept.of(id).length > 0);
    if (waiting.length === 0 && this.timer) {
      clearInterval(this.timer);
      this.timer = null;
    }
    await Promise.all(waiting.map(id => this.sendFrom(id)));
  }

  /** Each of them once: one that does not go out keeps back none of the others, which may be for somebody else. */
  async sendFrom(sessionId: string): Promise<void> {
    const { kept, send } = this.deps;
    const tried: KeptAnswer[] = [];
    for (;;) {
      const first = kept
        .of(sessionId)
        .find(answer => !tried.includes(answer) && !this.answering.has(answer.input.reply_to));
      if (!first || this.again.has(first.input)) return;
      tried.push(first);
      this.again.add(first.input);
      const isSent = await send(sessionId, { tool: 'dispatch_send', ...first }).then(
        () => true,
        () => false,
      );
      this.again.delete(first.input);
      if (!isSent && Date.now() - first.since <= longestMs) continue;
      // The session may go on under another id by now, or was closed, and its list is read anew.
      for (const id of [sessionId, ...this.deps.sessions()]) {
        const others = kept.of(id).filter(answer => JSON.stringify(answer) !== JSON.stringify(first));
        if (others.length < kept.of(id).length) kept.set(id, others);
      }
    }
  }
}
