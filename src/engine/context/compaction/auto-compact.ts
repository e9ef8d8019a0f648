import { manualCompactPoint } from '../../../shared/compaction-point.ts';
import type { RunEvent } from '../../../shared/messages/run-events.ts';
import { failedCallText } from '../../models/failed-call.ts';
import { isBusy } from '../../models/failures.ts';
import { imagesIn, isOfTools, leftOutNotice } from '../../models/refusals/fewer-images.ts';
import type { ModelCallResult, ModelInfo, ModelMessage, ModelRequest } from '../../models/types.ts';
import type { RunState } from '../../runs/run-state.ts';
import { compactedRecord } from '../../sessions/transcript/transcript.ts';
import { unread } from '../../sessions/withdraw.ts';
import { maxCompactFailures } from '../compaction-plan.ts';
import { contextTokensInSlices } from '../request-messages.ts';
import { countInSlices } from '../tokens.ts';
import { compactMessages } from './compact-messages.ts';
import { trimmedFrom } from './shorten.ts';

const shownMessage = 200;

export type AutoCompactDeps = {
  /** One model call of the run, without streaming. */
  call: (run: RunState, model: ModelInfo, request: ModelRequest) => Promise<ModelCallResult>;
  fireHook: (
    run: RunState,
    event: 'PreCompact',
    input: { trigger: 'auto' | 'overflow' },
  ) => Promise<{ blocked: boolean }>;
  emit: (runId: string, event: RunEvent) => void;
};

/**
 * Compacts the conversation of a run that has reached its limit, or any when `forced`. A failure is told to the user
 * and changes nothing; only the end of the run goes on to the caller.
 */
export async function autoCompact(
  deps: AutoCompactDeps,
  run: RunState,
  model: ModelInfo,
  limit: number,
  forced: boolean,
): Promise<'compacted' | 'unchanged' | 'vetoed'> {
  const { session } = run;
  const counted = await countInSlices(session.messages);
  const context = await contextTokensInSlices(session, model);
  const before = Math.max(counted, context);
  if (!forced && before < limit) return 'unchanged';

  const trigger = forced ? 'overflow' : 'auto';
  if ((await deps.fireHook(run, 'PreCompact', { trigger })).blocked) return forced ? 'vetoed' : 'unchanged';
  try {
    const outcome = await compactMessages(session.messages, {
      limit: forced ? 1 : limit,
      reported: context >= limit ? context : 0,
      room: forced ? refusedRoom(before, model) : acceptedRoom(limit, context - counted),
      call: request => deps.call(run, model, request),
    });
    if (!outcome) return 'unchanged';
    const { messages, stage } = outcome;
    const after = await countInSlices(messages);
    const whole = session.messages;
    session.store.append(session.meta.id, {
      type: 'compact',
      compact_messages: messages.map(message => compactedRecord(message, whole)),
      payload: { trigger },
    });
    session.compactFailures = 0;
    session.messages = messages;
    if (messages !== whole) session.seen.shortened(sparedResults(messages, whole));
    session.lastCall = null;
    run.lastCallTokens = 0;
    deps.emit(run.id, { kind: 'compact', stage, before, after });
    const missing = trimmedPromptText(messages, whole);
    if (missing) deps.emit(run.id, { kind: 'notice', text: missing });
    return 'compacted';
  } catch (error) {
    if (run.abort.signal.aborted) throw error;
    // A busy moment says nothing about the next time.
    if (!isBusy(error)) session.compactFailures += 1;
    deps.emit(run.id, {
      kind: 'notice',
      text: failureText(session.compactFailures, failedCallText(error, model)),
    });
    return 'unchanged';
  }
}

/** Says what is missing in a prompt: whoever has written it would take the answer for one about all of it. */
export function trimmedPromptText(
  after: readonly ModelMessage[],
  before: readonly ModelMessage[],
): string | null {
  const images = waitingImages(before) - waitingImages(after);
  const count = newlyTrimmed(after, before);
  const missing = [
    images > 0 && leftOutNotice(images),
    count > 0 &&
      `메시지가 모델이 읽을 수 있는 것보다 길어 가운데 ${count.toLocaleString('en-US')}자를 빼고 보냅니다. 긴 글은 파일로 두고 @로 가리키면 나누어 읽습니다.`,
  ];
  return missing.filter(Boolean).join('\n') || null;
}

/** Those that tools have shown the model can look at again. */
const waitingImages = (messages: readonly ModelMessage[]): number =>
  imagesIn(unread({ messages }).filter(message => !isOfTools(message))).length;

/** How much was taken out of the prompts that wait for an answer. */
function newlyTrimmed(after: readonly ModelMessage[], before: readonly ModelMessage[]): number {
  const texts = (messages: readonly ModelMessage[]) =>
    unread({ messages }).flatMap(({ content }) =>
      content.flatMap(block => (block.type === 'text' ? [block.text] : [])),
    );
  const known = new Set(texts(before));
  return texts(after).reduce((sum, text) => sum + (known.has(text) ? 0 : trimmedFrom(text)), 0);
}

/** The calls whose results are as whole as before. */
function sparedResults(after: readonly ModelMessage[], before: readonly ModelMessage[]): string[] {
  const results = (messages: readonly ModelMessage[]) =>
    messages.flatMap(({ content }) => content.filter(block => block.type === 'tool_result'));
  const texts = new Map(results(before).map(({ tool_use_id: id, content }) => [id, content]));
  return results(after).flatMap(({ tool_use_id: id, content }) => (texts.get(id) === content ? [id] : []));
}

/** The system prompt, the tools and the first-message context take their part of the window as well. */
function acceptedRoom(limit: number, beside: number): number {
  return Math.max(limit / 4, limit - Math.max(0, beside));
}

/** The model has just called this size too much, whatever its window is said to be. */
function refusedRoom(size: number, { contextWindow = 0 }: ModelInfo): number {
  return Math.min(size / 2, manualCompactPoint(contextWindow) || size);
}

function failureText(failures: number, message: string): string {
  const shown = message.slice(0, shownMessage);
  return failures >= maxCompactFailures
    ? `자동 압축이 연속 ${failures}번 실패해 이 세션에서는 끕니다. 대화 압축 메뉴로 직접 압축할 수 있고, 세션을 다시 열면 켜집니다.\n${shown}`
    : `자동 압축에 실패해 그대로 계속합니다: ${shown}`;
}
