import type { PlainRecord } from '../../../../shared/checks.ts';
import { parseRecord, recordOf, textOf } from '../../../../shared/loose-json.ts';
import type { ContentBlock, ModelUsage } from '../../types.ts';
import { inputOf, usageOf } from '../record-values.ts';
import type { TurnOptions } from '../sessions/cli-session.ts';

export const toolPrefix = 'mcp__oru__';

/** Null for a line that is no record, or that belongs to an agent of the program's own. */
export function readRecord(line: string): PlainRecord | null {
  const record = parseRecord(line);
  return record?.parent_tool_use_id ? null : record;
}

/** What has to be known of a turn that goes on with the next model call. */
export type CarriedTurn = {
  /** The current message has stopped for its tools. */
  stopWait: boolean;
  /** The blocks taken from each message, by its id. */
  seen: Map<string, string[]>;
  toolIds: Set<string>;
};

export type ToolUse = { id: string; name: string; input: PlainRecord };

/** Reads the program's records of one model call, until it has answered or waits for tools. */
export class ClaudeTurnReader {
  readonly blocks: ContentBlock[] = [];
  readonly usage: ModelUsage = { input: 0, output: 0 };
  readonly carried: CarriedTurn;
  private readonly options: TurnOptions;
  private readonly announce: (use: ToolUse) => void;
  private stop = '';
  private calls = 0;
  /** What the user has seen of blocks that have not come whole. */
  private text = '';
  private thinking = '';

  constructor(carried: CarriedTurn | null, options: TurnOptions, announce: (use: ToolUse) => void) {
    this.carried = carried ?? { stopWait: false, seen: new Map(), toolIds: new Set() };
    this.options = options;
    this.announce = announce;
  }

  /** True when the program now waits for its tools. */
  take(record: PlainRecord): boolean {
    if (record.type === 'stream_event') return this.takeEvent(recordOf(record.event));
    if (record.type !== 'assistant') return false;
    const before = this.calls;
    this.takeMessage(recordOf(record.message));
    return this.calls > before && this.carried.stopWait;
  }

  /** What is kept of a turn that was stopped. */
  partial(): ContentBlock[] {
    const { text, thinking } = this;
    return [
      ...this.blocks.filter(({ type }) => type !== 'tool_use'),
      ...(thinking ? [{ type: 'thinking', text: thinking } as const] : []),
      ...(text ? [{ type: 'text', text } as const] : []),
    ];
  }

  private takeEvent(event: PlainRecord): boolean {
    const delta = recordOf(event.delta);
    switch (event.type) {
      case 'content_block_delta':
        if (delta.type === 'text_delta') this.takeText(textOf(delta.text));
        if (delta.type === 'thinking_delta') this.takeThinking(textOf(delta.thinking));
        return false;
      case 'message_start':
        this.stop = '';
        this.carried.stopWait = false;
        return false;
      case 'message_delta': {
        this.stop = textOf(delta.stop_reason) || this.stop;
        const { input, output } = usageOf(event.usage);
        this.usage.input += input;
        this.usage.output += output;
        return false;
      }
      case 'message_stop':
        if (this.stop !== 'tool_use') return false;
        this.carried.stopWait = true;
        return this.calls > 0;
      default:
        return false;
    }
  }

  private takeText(piece: string): void {
    if (!piece) return;
    this.text += piece;
    this.options.onText?.(piece);
  }

  private takeThinking(piece: string): void {
    if (!piece) return;
    this.thinking += piece;
    this.options.onThinking?.(piece);
  }

  private takeMessage({ id, content }: PlainRecord): void {
    const blocks = (Array.isArray(content) ? content : []).map(recordOf);
    const seen = this.carried.seen.get(textOf(id)) ?? [];
    this.carried.seen.set(textOf(id), seen);
    // A message may come again with everything it had before and something new.
    const repeats = blocks.length > 1 && seen.every((key, at) => blocks[at] && keyOf(blocks[at]) === key);
    for (const block of repeats ? blocks.slice(seen.length) : blocks) {
      seen.push(keyOf(block));
      this.takeBlock(block);
    }
  }

  private takeBlock(block: PlainRecord): void {
    if (block.type === 'text') {
      this.text = '';
      this.blocks.push({ type: 'text', text: textOf(block.text) });
    }
    if (block.type === 'thinking') {
      this.thinking = '';
      const text = textOf(block.thinking);
      if (text) this.blocks.push({ type: 'thinking', text });
    }
    const id = textOf(block.id);
    if (block.type !== 'tool_use' || this.carried.toolIds.has(id)) return;
    this.carried.toolIds.add(id);
    const given = textOf(block.name);
    const name = given.startsWith(toolPrefix) ? given.slice(toolPrefix.length) : given;
    const use = { id, name, input: inputOf(block.input) };
    this.announce(use);
    this.blocks.push({ type: 'tool_use', ...use });
    this.calls += 1;
  }
}

function keyOf(block: PlainRecord): string {
  if (block.type === 'tool_use') return `tool_use\0${textOf(block.id)}`;
  if (block.type === 'thinking') return `thinking\0${textOf(block.thinking)}`;
  return `${textOf(block.type)}\0${textOf(block.text)}`;
}
