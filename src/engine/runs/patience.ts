import { awakeNow } from '../../node/awake.ts';
import type { RunEvent } from '../../shared/messages/run-events.ts';
import { contextTokensInSlices } from '../context/request-messages.ts';
import type { AskModel } from '../models/ask.ts';
import { ProviderError } from '../models/errors.ts';
import { askedDelay, isBusy, isPassing, retryDelay } from '../models/failures.ts';
import { unlessOff } from '../models/reasoning.ts';
import type { ContentBlock, ModelUsage } from '../models/types.ts';
import { countUsage, emitUsage } from './model-call.ts';
import type { RunState } from './run-state.ts';

/** How often in a row an ordinary run asks a busy service again. */
const fewTries = 2;
const longestMs = 600_000;
/**
 * How services name a quota that is used up for longer, unless they say when to ask again. "Per hour" and "per month" also
 * stand in answers that pass in a moment.
 */
const longQuota = /per.?(?:day|week)|daily|weekly|monthly|(?<![\d.])5[ _-]?hours?(?![a-z])/i;
/** Networks change: a run that nobody has to keep going only gets over that. */
const cutOffMs = 30_000;
const leastMs = 2_000;
/** A connection may be back at any moment, and a look for it troubles nobody. */
const reconnectMs = 10_000;
const waitingText = (ms: number, busy: boolean) =>
  `모델 서비스가 ${busy ? '바빠' : '답하지 않아'} 기다립니다. 다시 답하면 이어 가고, ${ms === cutOffMs ? '30초가' : '10분이'} 지나면 멈춥니다.`;

/** Who is to wait longer may rather choose another model. */
const longMs = 5_000;
const busyText = (ms: number) =>
  `모델 서비스가 바쁘다고 합니다. ${Math.round(ms / 1_000)}초 뒤에 다시 묻습니다.`;

/** Puts a question of a run to a model, beside its conversation. */
export type AskInRun = (run: RunState, ...call: Parameters<AskModel>) => ReturnType<AskModel>;

export type PatienceDeps = {
  ask: AskModel;
  emit: (runId: string, event: RunEvent) => void;
  sleep: (ms: number, signal: AbortSignal) => Promise<void>;
};

/**
 * A run that has asked again and got no whole answer yet: how often, how long ago it began, when it last did, and how
 * long it may wait in all.
 */
type Trouble = { tries: number; ms: number; wentOn: number; longest: number };

/** Has runs wait for a service that cannot answer now: those that must go on much longer than others. */
export class Patience {
  private readonly deps: PatienceDeps;
  private readonly troubles = new WeakMap<RunState, Trouble>();
  /** Their model has answered. */
  private readonly begun = new WeakSet<RunState>();

  constructor(deps: PatienceDeps) {
    this.deps = deps;
  }

  /** Waits before the run asks `again`. `spent`: it has waited as long as it may. */
  async outlast(run: RunState, error: unknown): Promise<'again' | 'spent' | 'failed'> {
    const none = { tries: 0, ms: 0, wentOn: awakeNow(), longest: 0 };
    const { tries, ms, wentOn, longest: before } = this.troubles.get(run) ?? none;
    const failure = error instanceof ProviderError ? error : null;
    const busy = isBusy(error);
    const waited = ms + awakeNow() - wentOn;
    // Whatever comes next begins a new count.
    this.troubles.delete(run);
    const isAtWork = this.isAtWork(run);
    const { retryAfter = '', body = '' } = failure ?? {};
    const isOver = (askedDelay(retryAfter) ?? (longQuota.test(body) ? Infinity : 0)) > longestMs;
    let longest = 0;
    if (run.parts.mustGoOn(failure?.unsent) || (isAtWork && busy && !isOver)) longest = longestMs;
    // It only has to ask again: nobody has read its question, as a gateway says with 502. A busy service may also be
    // gone for a moment.
    else if (isAtWork && (failure?.unsent || failure?.status === 502)) longest = Math.max(cutOffMs, before);
    if (longest === 0) {
      if (!busy || failure?.streamed || tries >= fewTries) return 'failed';
    } else if (!isPassing(error)) return 'failed';
    else if (waited >= longest) return 'spent';

    // A service may say "at once" again and again.
    const least = tries < fewTries ? 0 : leastMs;
    // Sessions that were refused together may not come back together.
    const uneven = 1 + Math.random() / 4;
    const asked = Math.max(least, retryDelay(retryAfter, tries)) * uneven;
    const wait = busy ? asked : Math.min(asked, reconnectMs, longest - waited);
    const isNews = tries === fewTries || longest !== before;
    const text = tries < fewTries ? wait > longMs && busyText(wait) : isNews && waitingText(longest, busy);
    if (text) this.deps.emit(run.id, { kind: 'notice', text, awaits: 'service' });
    const { signal } = run.abort;
    const trouble = { tries: tries + 1, ms: waited + wait, wentOn: awakeNow() + wait, longest };
    this.troubles.set(run, trouble);
    await this.deps.sleep(wait, signal).catch(() => {});
    // Not by the clock: the machine may have slept, too.
    trouble.wentOn = awakeNow();
    return signal.aborted ? 'failed' : 'again';
  }

  /** It asks again and again, and has no whole answer yet. */
  isWaiting(run: RunState): boolean {
    return this.troubles.has(run);
  }

  /** Its conversation has a whole answer more. */
  answered(run: RunState): void {
    this.troubles.delete(run);
    this.begun.add(run);
  }

  /** What a subagent is asked for is part of a work that has begun. */
  private isAtWork(run: RunState): boolean {
    return this.begun.has(run) || run.listener !== null;
  }

  readonly ask: AskInRun = (run, model, request, options) => {
    const call = async () => {
      const onUsage = (usage: ModelUsage) => countUsage(run, model, usage);
      try {
        return await this.deps.ask(
          model,
          { ...unlessOff(run.settings), ...request },
          { ...options, onUsage },
        );
      } finally {
        await contextTokensInSlices(run.session, run.model);
        emitUsage(this.deps, run, run.model);
      }
    };
    return this.through(run, call, model.id === run.model.id);
  };

  /**
   * A call beside the conversation. Only runs that must go on wait for its answer: others can do without. But while
   * their own model is busy, their next turn would have to wait, too.
   */
  async through<T extends { complete: boolean }>(
    run: RunState,
    call: () => Promise<T>,
    asksOwnModel = true,
  ): Promise<T> {
    const waits = (error: unknown) =>
      run.parts.mustGoOn() || (asksOwnModel && this.isAtWork(run) && isBusy(error));
    const again = async (error: unknown) => {
      if (waits(error)) return (await this.outlast(run, error)) === 'again';
      // The time until the next call is no waiting.
      this.troubles.delete(run);
      return false;
    };
    for (;;) {
      try {
        const answer = await call();
        if (answer.complete) this.troubles.delete(run);
        if (answer.complete || !(await again(brokenOff([])))) return answer;
      } catch (error) {
        if (!(await again(error))) throw error;
      }
    }
  }
}

/** The answer came without its end. */
export const brokenOff = (partial: ContentBlock[]): ProviderError =>
  new ProviderError('stream failed: the answer broke off before its end', {
    status: 200,
    streamed: true,
    partial,
  });
