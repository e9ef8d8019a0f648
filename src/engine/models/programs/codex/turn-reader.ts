/*
 * Turns the notifications of one model call into content blocks and token counts. `take` gets them
 * in order and returns true at a tool call or a completed turn; failures are thrown. Text and
 * thinking gather in two strings until `result` moves them into the blocks, which happens before a
 * tool call is added and when the caller collects the outcome.
 */
import type { PlainRecord } from '../../../../shared/checks.ts';
import { recordOf, textOf } from '../../../../shared/loose-json.ts';
import { WrapperError } from '../../errors.ts';
import type { ContentBlock, ModelUsage } from '../../types.ts';
import { inputOf, numberOf } from '../record-values.ts';
import type { TurnOptions } from '../sessions/cli-session.ts';

/** Reads the program's notifications of one model call, until it has answered or calls a tool. */
export class CodexTurnReader {
  readonly usage: ModelUsage = { input: 0, output: 0 };
  private readonly blocks: ContentBlock[] = [];
  private readonly options: TurnOptions;
  /**
   * From the names the program uses to the engine's; a name not found here is passed on as it is.
   */
  private readonly names: ReadonlyMap<string, string>;
  private text = '';
  private thinking = '';

  constructor(options: TurnOptions, names: ReadonlyMap<string, string>) {
    this.options = options;
    this.names = names;
  }

  /** True when the call has ended. */
  take(method: string, params: PlainRecord): boolean {
    switch (method) {
      case 'item/agentMessage/delta':
        this.text += textOf(params.delta);
        if (textOf(params.delta)) this.options.onText?.(textOf(params.delta));
        return false;
      case 'item/reasoning/textDelta':
      case 'item/reasoning/summaryTextDelta':
        this.thinking += textOf(params.delta);
        if (textOf(params.delta)) this.options.onThinking?.(textOf(params.delta));
        return false;
      case 'thread/tokenUsage/updated': {
        const { inputTokens, outputTokens } = recordOf(recordOf(params.tokenUsage).last);
        // Each update adds its `last` counts: 100 and then 50 input tokens make 150.
        this.usage.input += numberOf(inputTokens);
        this.usage.output += numberOf(outputTokens);
        return false;
      }
      case 'item/tool/call':
        return this.takeCall(params);
      case 'error':
        // The program tries again by itself, so the call goes on.
        if (params.willRetry === true) return false;
        throw new WrapperError(`codex wrapper: ${textOf(recordOf(params.error).message) || 'failed'}`);
      case 'turn/completed': {
        const { status, error } = recordOf(params.turn);
        // Any status but "failed" ends the call normally, an interrupted turn included.
        if (status !== 'failed') return true;
        throw new WrapperError(`codex wrapper: ${textOf(recordOf(error).message) || 'the turn failed'}`);
      }
      default:
        return false;
    }
  }

  /** All that has come, whole or not. */
  result(): ContentBlock[] {
    // The strings are emptied as they are moved, so a second call adds nothing twice. The array
    // returned is the reader's own, which `takeCall` relies on when it pushes to it.
    const { thinking, text } = this;
    this.thinking = '';
    this.text = '';
    if (thinking) this.blocks.push({ type: 'thinking', text: thinking });
    if (text) this.blocks.push({ type: 'text', text });
    return this.blocks;
  }

  private takeCall({ callId, tool, arguments: input }: PlainRecord): boolean {
    const id = textOf(callId);
    // Without an id no result could be matched to the call, so it does not end the turn.
    if (!id) return false;
    const name = textOf(tool);
    this.result().push({
      type: 'tool_use',
      id,
      name: this.names.get(name) ?? name,
      input: inputOf(input),
    });
    return true;
  }
}
