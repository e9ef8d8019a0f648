/*
 * Calls the model for one run and turns what happens into a `LoopOutcome`. Each pass checks for an
 * abort and the turn limit, takes in queued prompts, then builds the request from the session and
 * calls the model. Only a rate-limit retry goes round again; the other paths return. Model
 * failures are caught here, while an error from `takeQueued` or `push` passes to `Runs.start`,
 * which catches it.
 */
import type { DoneReason } from '../../../shared/messages/run-events.ts';
import { ProviderError } from '../../models/errors.ts';
import { classifyModelError, isContextOverflow, isRateLimited, retryDelay } from '../../models/failures.ts';
import type { ContentBlock, ModelInfo, ModelMessage } from '../../models/types.ts';
import { requestMessages } from '../context/request-messages.ts';
import { messageOf } from '../sessions/sessions.ts';
import { callForRun, emitUsage, type ModelCallDeps } from './model-call.ts';
import type { RunState } from './run-state.ts';

const overflowPrefix =
  '컨텍스트 한도에 도달했습니다 — /compact로 대화를 줄이거나 /clear로 새 세션에서 다시 요청하세요';
const rateLimitedText =
  '모델 사용량 한도에 도달했습니다. 잠시 뒤 다시 시도하거나 다른 모델을 골라 주세요.';
const maxTokensNotice =
  '응답이 출력 한도에 걸려 잘렸습니다 — 이어서 쓰라고 하거나 /compact 뒤 다시 요청하세요';
/**
 * Counted over the whole run, so a rate-limited request is sent at most three times.
 */
const maxRateLimitRetries = 2;

export type LoopOutcome = {
  reason: DoneReason;
  error: string | null;
  turns: number;
  errorKind?: string;
  stopReason?: 'max_tokens';
};

export type LoopDeps = ModelCallDeps & {
  push: (run: RunState, message: ModelMessage) => void;
  takeQueued: (run: RunState) => void;
  sleep: (ms: number, signal: AbortSignal) => Promise<void>;
};

/** Drives a run turn by turn until an answer calls no tool. It never throws for a failing model. */
export async function runLoop(deps: LoopDeps, run: RunState, model: ModelInfo): Promise<LoopOutcome> {
  let turns = 0;
  let rateLimitRetries = 0;
  const end = (reason: DoneReason, error: string | null = null, more: Partial<LoopOutcome> = {}): LoopOutcome => ({
    reason,
    error,
    turns,
    ...more,
  });

  for (;;) {
    if (run.abort.signal.aborted) return end('interrupted');
    // Null or 0 means no limit.
    if (run.maxTurns && turns >= run.maxTurns) {
      return end('max_turns', `stopped after ${run.maxTurns} turns (maxTurns)`);
    }
    // Must come before the request is built, so that queued prompts are part of it; on a retry
    // this also picks up what was queued during the wait.
    deps.takeQueued(run);
    turns += 1;
    run.turn = turns;
    emitUsage(deps, run, model);

    let blocks: ContentBlock[];
    let finishReason: string | null;
    try {
      const request = {
        system: run.system,
        messages: requestMessages(run.session, model, run.startContext),
        reasoning: run.settings.reasoning,
      };
      ({ blocks, finishReason } = await callForRun(deps, run, model, request, true));
    } catch (error) {
      if (run.abort.signal.aborted || (error instanceof ProviderError && error.aborted)) {
        const partial = error instanceof ProviderError ? error.partial : [];
        // What had arrived before the abort is kept in the conversation; an empty part adds no
        // message.
        if (partial.length > 0) deps.push(run, { role: 'assistant', content: partial });
        deps.emit(run.id, { kind: 'assistant_end' });
        return end('interrupted');
      }
      if (isRateLimited(error)) {
        const { streamed, retryAfter } = error as ProviderError;
        if (!streamed && rateLimitRetries < maxRateLimitRetries) {
          // An abort during the wait makes the sleep reject; that is swallowed, and the check at
          // the top of the loop then ends the run as interrupted.
          await deps.sleep(retryDelay(retryAfter, rateLimitRetries), run.abort.signal).catch(() => {});
          rateLimitRetries += 1;
          // Gives the turn back: the first call sets `turns` to 1, this returns it to 0, and the
          // retry is turn 1 again, so a `maxTurns` of 1 still allows it.
          turns -= 1;
          continue;
        }
        deps.emit(run.id, { kind: 'assistant_end' });
        return end('error', rateLimitedText, { errorKind: 'rate_limited' });
      }
      deps.emit(run.id, { kind: 'assistant_end' });
      // Can hold only on the first turn with nothing streamed; `finish` uses it to offer the
      // prompt for a resend.
      run.unsent = error instanceof ProviderError && error.unsent && !error.streamed && turns === 1;
      const message = isContextOverflow(error) ? `${overflowPrefix}: ${messageOf(error)}` : messageOf(error);
      return end('error', message, { errorKind: classifyModelError(error) });
    }

    deps.emit(run.id, { kind: 'assistant_end' });
    if (blocks.length > 0) deps.push(run, { role: 'assistant', content: blocks });
    else if (run.session.lastCall) run.session.lastCall.from = run.session.messages.length;

    // A truncated answer still ends as success; the notice and `stopReason` tell it apart.
    if (finishReason === 'length' || finishReason === 'max_tokens') {
      deps.emit(run.id, { kind: 'notice', text: maxTokensNotice });
      return end('success', null, { stopReason: 'max_tokens' });
    }
    return end('success');
  }
}
