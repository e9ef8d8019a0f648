/*
 * Builds the tool entry, the joined text and the shown blocks that protocol code needs in the same
 * form.
 */
import type { PlainRecord } from '../../../shared/checks.ts';
import type { ContentBlock, ToolSchema } from '../types.ts';

// What the OpenAI-compatible protocol and Ollama's have in common.

export function functionTool({ name, description, parameters }: ToolSchema): PlainRecord {
  return { type: 'function', function: { name, description, parameters } };
}

/**
 * Texts around a tool call run together without a separator: 'a', a call, 'b' gives 'ab'.
 */
export function joinedText(content: ContentBlock[]): string {
  return content.map(block => (block.type === 'text' ? block.text : '')).join('');
}

/**
 * Thinking stands before text, and an empty string gives no block.
 */
export function shownBlocks(thinking: string, text: string): ContentBlock[] {
  const blocks: ContentBlock[] = [];
  if (thinking) blocks.push({ type: 'thinking', text: thinking });
  if (text) blocks.push({ type: 'text', text });
  return blocks;
}
