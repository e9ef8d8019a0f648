import { makeElement } from '../../dom/elements.ts';
import { type MarkdownBlock, readBlocks } from './blocks.ts';
import { growBlock } from './grow.ts';
import { renderMarkdownBlocks } from './render.ts';
import { steadyMarkdown } from './steady.ts';

/** A block as it was drawn, and where it begins in the text. */
type Drawn = { block: MarkdownBlock; key: string; node: HTMLElement; start: number };
type Rendered = { text: string; blocks: Drawn[] };
const rendered = new WeakMap<HTMLElement, Rendered>();

/**
 * Shows a text in an element; blocks at its beginning that did not change keep their nodes. A text that still `grows`
 * is shown without what would jump.
 */
export function applyMarkdown(element: HTMLElement, source: string, grows = false): void {
  const text = source.replace(/\r\n?/g, '\n');
  const before = rendered.get(element);
  if (!before) {
    element.classList.add('md');
    element.replaceChildren();
  }
  const { kept, from } = keptBlocks(before, text);
  const rest = text.slice(from);
  const { blocks, starts } = readBlocks(grows ? steadyMarkdown(rest) : rest);
  const offsets = lineOffsets(rest, starts);
  const keys = blocks.map(block => JSON.stringify(block));
  const old = before?.blocks.slice(kept.length) ?? [];
  let same = 0;
  while (same < keys.length && keys[same] === old[same]?.key) same += 1;

  const last = old[same];
  if (last && same < blocks.length && growBlock(last.node, last.block, blocks[same]!)) same += 1;
  for (const { node } of old.slice(same)) removeBlock(node);
  const added = renderMarkdownBlocks(blocks.slice(same));
  for (const node of added) addBlock(element, node);
  const drawn = keys.map((key, at) => ({
    block: blocks[at]!,
    key,
    node: at < same ? old[at]!.node : added[at - same]!,
    start: from + offsets[at]!,
  }));
  kept.push(...drawn);
  rendered.set(element, { text, blocks: kept });
}

const partBlocks = 40;

/** Blocks stand in parts: of a long text only what is in sight is laid out. */
function addBlock(element: HTMLElement, node: HTMLElement): void {
  let part = element.lastElementChild;
  if (!part || part.childElementCount >= partBlocks) {
    part = makeElement('div', 'md-part');
    element.append(part);
  }
  part.append(node);
}

function removeBlock(node: HTMLElement): void {
  const part = node.parentElement!;
  node.remove();
  if (part.childElementCount === 0) part.remove();
}

/** What is drawn of the text already. Whatever follows a text can only change its last two blocks. */
function keptBlocks(before: Rendered | undefined, text: string): { kept: Drawn[]; from: number } {
  const from = before?.blocks.at(-2)?.start ?? 0;
  if (from === 0 || !text.startsWith(before!.text.slice(0, from))) return { kept: [], from: 0 };
  return { kept: before!.blocks.slice(0, -2), from };
}

/** Where these lines begin; they come in order. */
function lineOffsets(text: string, lines: number[]): number[] {
  let line = 0;
  let offset = 0;
  return lines.map(wanted => {
    for (; line < wanted; line += 1) offset = text.indexOf('\n', offset) + 1;
    return offset;
  });
}
