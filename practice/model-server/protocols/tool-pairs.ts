import type { ModelMessage } from '../../../src/engine/models/types.ts';

export type ToolFault = {
  kind: 'unanswered' | 'unasked' | 'repeated';
  /** Where it is: message and block. */
  at: number;
  block: number;
  ids: string;
};

/** Every call has its one result at the start of the very next message, and no result is without a call. */
export function findToolFault(messages: ModelMessage[]): ToolFault | null {
  const used = new Set<string>();
  let calls: string[] = [];
  for (const [at, { content }] of messages.entries()) {
    const answered = new Set<string>();
    const others = content.findIndex(block => block.type !== 'tool_result');
    const leading = others < 0 ? content.length : others;
    for (const [index, block] of content.entries()) {
      if (block.type !== 'tool_result') continue;
      const id = block.tool_use_id;
      if (!calls.includes(id) || answered.has(id)) return { kind: 'unasked', at, block: index, ids: id };
      if (index < leading) answered.add(id);
    }
    const missing = calls.filter(id => !answered.has(id));
    if (missing.length > 0) return { kind: 'unanswered', at: at - 1, block: 0, ids: missing.join(', ') };
    calls = [];
    for (const [index, block] of content.entries()) {
      if (block.type !== 'tool_use') continue;
      if (used.has(block.id)) return { kind: 'repeated', at, block: index, ids: block.id };
      used.add(block.id);
      calls.push(block.id);
    }
  }
  return null;
}
