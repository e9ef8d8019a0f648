import { activeAutoCompactPoint } from '../../shared/compaction-point.ts';
import { messageOf } from '../../shared/errors.ts';
import type { DoneReason } from '../../shared/messages/run-events.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { type AutoCompactDeps, autoCompact } from '../context/compaction/auto-compact.ts';
import { compactionPlan } from '../context/compaction-plan.ts';
import { contextTokensInSlices, requestMessages } from '../context/request-messages.ts';
import { countMessagesTokens, countTokens } from '../context/tokens.ts';
import { withFreshCallIds, withPlainNames } from '../models/call-ids.ts';
import { ProviderError } from '../models/errors.ts';
import { failedCallText } from '../models/failed-call.ts';
import {
  classifyModelError,
  isBusy,
  isContextOverflow,
  isRateLimited,
  isToolsNotSupported,
  takesNoTools,
} from '../models/failures.ts';
import type {
  ContentBlock,
  ImageBlock,
  ModelCallResult,
  ModelInfo,
  ModelMessage,
  ModelRequest,
  ToolResultBlock,
  ToolUseBlock,
} from '../models/types.ts';
import { closeDanglingToolCalls } from '../sessions/transcript/transcript.ts';
import { offeredToolSchemas } from '../tools/built-in.ts';
import { callForRun, emitUsage, type ModelCallDeps } from './model-call.ts';
import type { Said } from './parts.ts';
import { brokenOff, type Patience } from './patience.ts';
import type { RunState } from './run-state.ts';
import { looksLikePseudoToolCall } from './take-answer.ts';

const overflowPrefix =
  '컨텍스트 한도에 도달했습니다 — /compact로 대화를 줄이거나 /clear로 대화를 비우고 다시 요청하세요';
const tooSmallPrefix =
  '모델 서버의 컨텍스트가 지침과 도구만으로 가득 찹니다 — 서버에서 컨텍스트 길이를 늘리거나 다른 모델을 골라 주세요';
/** To cut one of so few tokens would make no room. */
const shortPrompt = 1_000;
const maxTokensNotice =
  '응답이 출력 한도에 걸려 잘렸습니다 — 이어서 쓰라고 하거나 /compact 뒤 다시 요청하세요';
const windowFullNotice = '대화가 모델의 컨텍스트를 가득 채워 응답이 잘렸습니다';
const busyPrefix = '모델 서비스가 지금 바쁩니다. 잠시 뒤 다시 시도하거나 다른 모델을 골라 주세요';
const toollessText = '이 모델은 도구를 쓰지 못해 답할 수 없습니다. 다른 모델을 골라 주세요';
const compactedNotice = '모델이 대화가 너무 길다고 해서 압축하고 다시 보냈습니다';
const askedAnewNotice = '응답이 끝나기 전에 끊겨 처음부터 다시 받습니다';
const windowFull = 'model_context_window_exceeded';
/** Of an answer that was not at its end. */
const limitReasons = new Set<string | null>(['length', 'max_tokens', windowFull]);

export type LoopOutcome = {
  reason: DoneReason;
  error: string | null;
  turns: number;
  errorKind?: string;
  stopReason?: 'max_tokens';
  /** The prompt never entered the conversation. */
  refused?: true;
  /** The run has waited for the model's service as long as it may. */
  gaveUp?: true;
  /** It was stopped while its prompt waited for a service that had read nothing of it. */
  unread?: true;
};

export type LoopDeps = ModelCallDeps &
  AutoCompactDeps & {
    push: (run: RunState, message: ModelMessage) => void;
    /** Resolves when they are recorded: there may be pictures among them. */
    pushResults: (run: RunState, message: ModelMessage) => Promise<void>;
    takeQueued: (run: RunState) => Promise<void>;
    /** Gates and runs the calls of one answer. */
    executeCalls: (
      run: RunState,
      calls: ToolUseBlock[],
    ) => Promise<{ results: ToolResultBlock[]; images: ImageBlock[] }>;
    patience: Pick<Patience, 'outlast' | 'answered' | 'isWaiting'>;
  };

/** Drives a run turn by turn until an answer calls no tool. It never throws for a failing model. */
export async function runLoop(deps: LoopDeps, run: RunState, model: ModelInfo): Promise<LoopOutcome> {
  try {
    return await new Loop(deps, run, model).go();
  } catch (error) {
    // Something broke between a call and its result: left open, it would have every later prompt refused.
    run.session.messages = closeDanglingToolCalls(run.session.messages);
    throw error;
  }
}

/** What every request of a run has in common. */
export const standingRequest = ({
  system,
  tools,
  checker,
  settings,
}: RunState): Omit<ModelRequest, 'messages'> => ({
  system,
  tools: offeredToolSchemas(tools, name => checker?.hides(name) ?? false),
  reasoning: settings.reasoning,
});

/** What instructions and tools take of a model's window, whatever is said. */
export function standingTokens(run: RunState): number {
  const { system, tools } = standingRequest(run);
  const needed = [system, JSON.stringify(tools), run.session.firstMessage ?? ''].map(countTokens);
  return needed.reduce((sum, tokens) => sum + tokens);
}

class Loop {
  private readonly deps: LoopDeps;
  private readonly run: RunState;
  private readonly model: ModelInfo;
  private turns = 0;
  /** Since the last whole answer. */
  private forcedCompaction = false;
  private gaveUp = false;
  /** Looks again whether the run may end. Set while it has waited for more to tell the model. */
  private rest: (() => Promise<LoopOutcome | null>) | null = null;

  constructor(deps: LoopDeps, run: RunState, model: ModelInfo) {
    this.deps = deps;
    this.run = run;
    this.model = model;
  }

  async go(): Promise<LoopOutcome> {
    const { deps, run, model } = this;
    for (;;) {
      run.tools = run.parts.toolsOf(run);
      if (this.aborted) return this.end('interrupted');
      if (run.maxTurns && this.turns >= run.maxTurns) {
        return this.end(
          'max_turns',
          `stopped after ${run.maxTurns} turns${run.listener ? '' : ' (maxTurns)'}`,
        );
      }
      const { length } = run.session.messages;
      const last = run.session.messages.at(-1);
      await deps.takeQueued(run);
      for await (const said of run.parts.beforeTurn(this.turns + 1)) this.hear(said);
      const { rest } = this;
      this.rest = null;
      // It had only waited for a message that a hook refuses: there is nothing that the model could answer.
      if (rest && run.session.messages.at(-1) === last) {
        const outcome = await rest();
        if (outcome) return outcome;
        continue;
      }
      const isSame = deps.patience.isWaiting(run) && run.session.messages.length === length;
      const limit = this.compactLimit();
      const isFull = run.session.lastCall?.full === true;
      // Asked again after a failure, the same turn would have to wait for another summary each time.
      if (limit !== null && !isSame) await autoCompact(deps, run, model, limit, isFull);
      this.turns += 1;
      run.turn = this.turns;
      await contextTokensInSlices(run.session, model);
      emitUsage(deps, run, model);

      let answer: ModelCallResult;
      try {
        answer = await this.callModel();
      } catch (error) {
        const outcome = await this.failed(error);
        if (outcome) return outcome;
        continue;
      }
      const outcome = await this.take(answer);
      if (outcome) return outcome;
    }
  }

  private hear({ text, event }: Said) {
    const { deps, run } = this;
    deps.push(run, { role: 'user', content: [{ type: 'text', text }] });
    deps.emit(run.id, event);
  }

  private get aborted(): boolean {
    return this.run.abort.signal.aborted;
  }

  private compactLimit(): number | null {
    const { run, model } = this;
    return activeAutoCompactPoint(
      compactionPlan(run.session, run.settings, model),
      model.contextWindow ?? null,
    );
  }

  private end(
    reason: DoneReason,
    error: string | null = null,
    more: Pick<LoopOutcome, 'errorKind' | 'stopReason' | 'unread'> = {},
  ): LoopOutcome {
    return { reason, error, turns: this.turns, ...more, ...(this.gaveUp ? { gaveUp: true } : {}) };
  }

  private callModel(): Promise<ModelCallResult> {
    const { deps, run, model } = this;
    const request = {
      ...standingRequest(run),
      messages: requestMessages(run.session, model, run.startContext),
      hasContext: !!run.session.firstMessage,
    };
    return callForRun(deps, run, model, request, true);
  }

  /** Null when the run goes on with another turn. */
  private async take({ blocks, finishReason, complete }: ModelCallResult): Promise<LoopOutcome | null> {
    const { deps, run } = this;
    // Whatever it was about to call is not whole: it may not run, and nothing may wait for its result.
    if (!complete) return this.failed(brokenOff(blocks.filter(({ type }) => type !== 'tool_use')));
    deps.emit(run.id, { kind: 'assistant_end' });
    deps.patience.answered(run);
    this.forcedCompaction = false;
    const { lastCall } = run.session;
    if (finishReason === windowFull && lastCall) lastCall.full = true;
    const taken = withFreshCallIds(withPlainNames(blocks), run.session.messages);
    this.keepAnswer(taken);
    const calls = taken.filter(block => block.type === 'tool_use');
    if (calls.length === 0) {
      this.warnOfWrittenCall(taken);
      return this.finished(finishReason);
    }

    run.cutCall = limitReasons.has(finishReason) ? calls.at(-1)!.id : undefined;
    run.parts.tell('calling', calls);
    const { results, images } = await deps.executeCalls(run, calls);
    run.parts.tell('calling', []);
    const hasWorkflow = run.tools.some(({ name }) => name === 'WorkflowIssue');
    run.hints?.annotate(calls, results, hasWorkflow ? run.session.workflowHint : null);
    await deps.pushResults(run, { role: 'user', content: [...results, ...images] });
    return this.aborted ? this.end('interrupted') : null;
  }

  private keepAnswer(blocks: ContentBlock[]) {
    const { lastCall, messages } = this.run.session;
    if (blocks.length > 0) this.deps.push(this.run, { role: 'assistant', content: blocks });
    // The call's own count expects an answer, and there may be none to keep.
    if (lastCall) lastCall.from = Math.min(lastCall.from, messages.length);
  }

  private warnOfWrittenCall(blocks: ContentBlock[]) {
    const { deps, run } = this;
    const text = blocks.map(block => (block.type === 'text' ? block.text : '')).join('');
    if (run.tools.length > 0 && looksLikePseudoToolCall(text)) {
      deps.emit(run.id, { kind: 'notice', text: catalogText('desktop.chat.pseudoToolCall') });
    }
  }

  private async finished(finishReason: string | null): Promise<LoopOutcome | null> {
    const { deps, run } = this;
    if (await run.parts.hasMore()) {
      this.rest = () => this.finished(finishReason);
      return null;
    }
    if (this.aborted) return this.end('interrupted');
    const more = await run.parts.atStop();
    if (this.aborted) return this.end('interrupted');
    if (more) {
      this.hear(more);
      return null;
    }
    if (!limitReasons.has(finishReason)) return this.end('success');
    const isFull = finishReason === windowFull;
    const next = this.compactLimit() === null ? '/compact로 줄이세요' : '다음 요청 전에 압축합니다';
    const notice = isFull ? `${windowFullNotice} — ${next}` : maxTokensNotice;
    deps.emit(run.id, { kind: 'notice', text: notice });
    return this.end('success', null, { stopReason: 'max_tokens' });
  }

  /** Null when the same turn is sent again. */
  private async failed(error: unknown): Promise<LoopOutcome | null> {
    const { deps, run } = this;
    run.parts.noteFault(error);
    const failure = error instanceof ProviderError ? error : null;
    const stopped = () => this.aborted || failure?.aborted === true;
    const isKept = failure?.streamed && !run.parts.mustGoOn();
    const remedy = stopped() || isKept ? 'none' : await this.remedy(error);
    if (remedy === 'again') {
      this.turns -= 1;
      this.keepAnswer([]);
      if (failure?.streamed) {
        deps.emit(run.id, { kind: 'assistant_end' });
        deps.emit(run.id, { kind: 'notice', text: askedAnewNotice });
      }
      return null;
    }
    // The user has read it; the next prompt may speak of it.
    if (failure) this.keepAnswer(failure.partial);
    deps.emit(run.id, { kind: 'assistant_end' });
    if (stopped()) {
      const waited = this.turns === 1 && failure !== null && !failure.aborted && !failure.streamed;
      const isUnread = waited && (failure.unsent || isBusy(failure));
      return this.end('interrupted', null, isUnread ? { unread: true } : {});
    }
    if (remedy === 'vetoed') return this.end('error', 'compaction vetoed by hook');
    if (isRateLimited(error)) {
      return this.end('error', catalogText('desktop.chat.rateLimited'), { errorKind: 'rate_limited' });
    }
    if (failure && isToolsNotSupported(failure.status, failure.body)) return this.toolsRefused();
    if (takesNoTools(error)) {
      return this.end('error', `${toollessText}: ${this.model.id}`, { errorKind: 'tools_not_supported' });
    }
    run.unsent = this.turns === 1 && failure !== null && failure.unsent && !failure.streamed;
    const tooLong = () => (this.lacksRoom ? tooSmallPrefix : overflowPrefix);
    const prefix = isBusy(error) ? busyPrefix : isContextOverflow(error) ? tooLong() : null;
    const message = prefix ? `${prefix}: ${messageOf(error)}` : failedCallText(error, this.model);
    return this.end('error', message, { errorKind: classifyModelError(error) });
  }

  /** Not even a first prompt fits, and instructions and tools are longer than that. */
  private get lacksRoom(): boolean {
    const { messages } = this.run.session;
    const isFirst = messages.every(({ role }) => role === 'user');
    return isFirst && countMessagesTokens(messages) < standingTokens(this.run);
  }

  /** Waits, or makes the conversation shorter, so that the same turn can be sent again. */
  private async remedy(error: unknown): Promise<'again' | 'none' | 'vetoed'> {
    // A service that is asked too often may say "too many tokens", too: shortening would not help there.
    if (isBusy(error) || !isContextOverflow(error)) {
      const outcome = await this.deps.patience.outlast(this.run, error);
      this.gaveUp = outcome === 'spent';
      return outcome === 'again' ? 'again' : 'none';
    }
    const limit = this.compactLimit();
    const isInVain = () => this.lacksRoom && countMessagesTokens(this.run.session.messages) < shortPrompt;
    if (limit === null || this.forcedCompaction || isInVain()) return 'none';
    this.forcedCompaction = true;
    const outcome = await autoCompact(this.deps, this.run, this.model, limit, true);
    if (outcome !== 'compacted') return outcome === 'vetoed' ? 'vetoed' : 'none';
    this.deps.emit(this.run.id, { kind: 'notice', text: compactedNotice });
    return 'again';
  }

  /** The connection may only be out of date: it is renewed once for a session. */
  private async toolsRefused(): Promise<LoopOutcome> {
    const { session } = this.run;
    let renewed = false;
    if (this.model.renewSession && !session.sessionRenewed) {
      session.sessionRenewed = true;
      renewed = await this.model.renewSession().then(
        () => true,
        () => false,
      );
    }
    const text = catalogText(renewed ? 'desktop.chat.sessionRefreshed' : 'desktop.chat.toolsNotSupported');
    return this.end('error', text, { errorKind: 'tools_not_supported' });
  }
}
