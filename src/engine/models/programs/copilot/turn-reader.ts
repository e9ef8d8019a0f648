/*
 * Folds the session events of one model call into content blocks and token counts. Events go
 * through `take` one by one until it returns true. Deltas are passed to the caller at once and
 * also gathered, so that `partial` can still give them when the turn is cut off; a whole message
 * then takes their place.
 */
import type { PlainRecord } from '../../../../shared/checks.ts';
import { recordOf, textOf } from '../../../../shared/loose-json.ts';
import { WrapperError } from '../../errors.ts';
import type { ContentBlock, ModelUsage } from '../../types.ts';
import { inputOf, numberOf } from '../record-values.ts';
import type { TurnOptions } from '../sessions/cli-session.ts';

/** Reads the session's events of one model call, until it has answered or calls tools. */
export class CopilotTurnReader {
  readonly blocks: ContentBlock[] = [];
  readonly usage: ModelUsage = { input: 0, output: 0 };
  private readonly options: TurnOptions;
  /** What the user has seen of a message that has not come whole. */
  private text = '';
  private thinking = '';

  constructor(options: TurnOptions) {
    this.options = options;
  }

  /** True when the call has ended. */
  take(type: string, data: PlainRecord): boolean {
    const piece = textOf(data.deltaContent);
    switch (type) {
      case 'assistant.message_delta':
        this.text += piece;
        if (piece) this.options.onText?.(piece);
        return false;
      case 'assistant.reasoning_delta':
        this.thinking += piece;
        if (piece) this.options.onThinking?.(piece);
        return false;
      case 'assistant.usage':
        // Added rather than set, so several usage events within one call sum up.
        this.usage.input += numberOf(data.inputTokens);
        this.usage.output += numberOf(data.outputTokens);
        return false;
      case 'assistant.message':
        return this.takeMessage(data);
      case 'session.error':
        throw new WrapperError(`copilot wrapper: ${textOf(data.message)}`);
      default:
        // Idle ends a call that asked for no tool; unknown events are passed over.
        return type === 'session.idle';
    }
  }

  /** What is kept of a turn that was stopped. */
  partial(): ContentBlock[] {
    // Finished blocks come first, then the pieces of the message that was still under way.
    return [...this.blocks.filter(({ type }) => type !== 'tool_use'), ...said(this.thinking, this.text)];
  }

  private takeMessage({
    reasoningText,
    content,
    toolRequests,
    chunkIndex,
    chunkCount,
  }: PlainRecord): boolean {
    // The whole message repeats its deltas; without this `partial` would give them twice.
    this.text = '';
    this.thinking = '';
    this.blocks.push(...said(textOf(reasoningText), textOf(content)));
    const calls = (Array.isArray(toolRequests) ? toolRequests : []).map(recordOf);
    for (const { toolCallId, name, arguments: input } of calls) {
      this.blocks.push({
        type: 'tool_use',
        id: textOf(toolCallId),
        name: textOf(name),
        input: inputOf(input),
      });
    }
    // The index counts from zero: 0 of 2 gives 1 < 2, so more follows; 1 of 2 gives 2 < 2 and is
    // the last. Without both numbers a message counts as the last.
    const hasMore =
      typeof chunkIndex === 'number' && typeof chunkCount === 'number' && chunkIndex + 1 < chunkCount;
    // Looks at the blocks of earlier chunks too, so a tool call in the first chunk ends the call
    // at the last one.
    return this.blocks.some(({ type }) => type === 'tool_use') && !hasMore;
  }
}

const said = (thinking: string, text: string): ContentBlock[] => [
  ...(thinking ? [{ type: 'thinking', text: thinking } as const] : []),
  ...(text ? [{ type: 'text', text } as const] : []),
];
