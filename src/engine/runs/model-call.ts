/*
 * Sends one model request for a run and books what comes back. Streamed pieces and notices go out
 * as run events, while usage is added to the run from within the ask callback, so tokens already
 * spent still count when the call fails later. Success and failure both tell the joined parts
 * about the call and then emit the new usage figures; a failure is thrown on to the caller.
 */
import { messageOf } from '../../shared/errors.ts';
import type { RunEvent } from '../../shared/messages/run-events.ts';
import { compactionPlan } from '../context/compaction-plan.ts';
import { contextTokens } from '../context/request-messages.ts';
import type { AskModel } from '../models/ask.ts';
import { imagesIn, isOfTools } from '../models/refusals/fewer-images.ts';
import type { ModelCallResult, ModelInfo, ModelRequest, ModelUsage } from '../models/types.ts';
import { addTokens, modelCost } from '../models/usage.ts';
import type { SessionState } from '../sessions/state.ts';
import type { ModelCallFacts } from './parts.ts';
import type { RunState } from './run-state.ts';

export type ModelCallDeps = {
  ask: AskModel;
  emit: (runId: string, event: RunEvent) => void;
};

/** What users were told of a session since they last attached images: the same is left out of each of its requests. */
const told = new WeakMap<SessionState, Set<string>>();

/** One model call of a run, its answer streamed to the page and its tokens counted into the run. */
export async function callForRun(
  deps: ModelCallDeps,
  run: RunState,
  model: ModelInfo,
  request: ModelRequest,
  streaming: boolean,
): Promise<ModelCallResult> {
  const started = Date.now();
  let firstPiece: number | null = null;
  const stream = (kind: 'text' | 'thinking') => (delta: string) => {
    // Both streams share this variable, so whichever of thinking or text arrives first sets the
    // time.
    firstPiece ??= Date.now();
    deps.emit(run.id, { kind, delta });
  };
  const onNotice = (text: string) => {
    const { messages } = run.session;
    // The id of the latest user message with images is part of the key, so the same text is news
    // again once other images are attached.
    const attached = messages.findLast(each => imagesIn([each]).length > 0 && !isOfTools(each));
    const news = `${attached?.id} ${text}`;
    const before = told.get(run.session) ?? new Set();
    if (before.has(news)) return;
    told.set(run.session, before.add(news));
    deps.emit(run.id, { kind: 'notice', text });
  };
  const called = (answer: ModelCallFacts['answer']) =>
    run.parts.tell('modelCalled', { model, started, firstPiece, answer });
  let used: ModelUsage | undefined;
  const result = await deps
    .ask(model, request, {
      signal: run.abort.signal,
      onNotice,
      conversation: run.session.meta,
      onUsage: usage => {
        // Kept for the failure branch, which has no result to read the usage from.
        used = usage;
        countUsage(run, model, usage);
      },
      ...(streaming ? { onText: stream('text'), onThinking: stream('thinking') } : {}),
    })
    .catch(error => {
      called({ error: messageOf(error), ...(used ? { usage: used } : {}) });
      emitUsage(deps, run, model);
      throw error;
    });
  called(result);
  const tokens = result.usage.input + result.usage.output;
  // With 4 messages at indices 0 to 3, the answer takes index 4 and `from` becomes 5. Calls that
  // do not stream leave the earlier count as it was.
  if (streaming && tokens > 0) {
    // The answer itself is the next message; what comes after it is not in this count yet.
    run.session.lastCall = { tokens, from: run.session.messages.length + 1 };
    run.lastCallTokens = tokens;
  }
  emitUsage(deps, run, model);
  return result;
}

export function countUsage(run: RunState, model: ModelInfo, usage: ModelUsage): void {
  addTokens(run.usage, usage);
  run.cost += modelCost(model, usage);
  run.reported += usage.cost ?? 0;
}

export function emitUsage({ emit }: Pick<ModelCallDeps, 'emit'>, run: RunState, model: ModelInfo): void {
  const { session, settings } = run;
  // A copy, because addTokens changes its first argument and the session's total must not grow
  // with each event.
  const used = { ...session.total };
  addTokens(used, run.usage);
  emit(run.id, {
    kind: 'usage',
    ...used,
    cost: run.cost,
    reported: used.reported + run.reported,
    contextTokens: contextTokens(session, model),
    contextWindow: model.contextWindow ?? null,
    turn: run.turn,
    maxTurns: run.maxTurns,
    compact: compactionPlan(session, settings, model),
  });
}
