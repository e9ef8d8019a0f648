import type { ContentBlock, ModelMessage } from './types.ts';

const idLimit = 40;

/**
 * Gives every repeated or missing call id a new one. Some servers count their calls anew in each answer, and a
 * conversation that uses an id twice is refused by the next server it meets.
 */
export function withFreshCallIds(blocks: ContentBlock[], messages: ModelMessage[]): ContentBlock[] {
  if (!blocks.some(block => block.type === 'tool_use')) return blocks;
  const used = new Set(['']);
  for (const { content } of messages) {
    for (const block of content) if (block.type === 'tool_use') used.add(block.id);
  }
  return blocks.map(block => {
    if (block.type !== 'tool_use') return block;
    const id = used.has(block.id) ? freshId(block.id, used) : block.id;
    used.add(id);
    return id === block.id ? block : { ...block, id };
  });
}

function freshId(id: string, used: Set<string>): string {
  const base = id.replace(/[^A-Za-z0-9_-]/g, '_');
  for (let number = 2; ; number += 1) {
    const ending = `_${number}`;
    const fresh = base.slice(0, idLimit - ending.length) + ending;
    if (!used.has(fresh)) return fresh;
  }
}

const nameLimit = 64;

/**
 * Models mix marks of their own into the names of tools, or leave the name out. No offered tool is called like
 * that, and services refuse every request whose conversation holds such a name.
 */
export function withPlainNames(blocks: ContentBlock[]): ContentBlock[] {
  return blocks.map(block => {
    if (block.type !== 'tool_use') return block;
    const name = block.name.replace(/[^A-Za-z0-9_-]/g, '_').slice(0, nameLimit) || 'unnamed';
    return name === block.name ? block : { ...block, name };
  });
}
