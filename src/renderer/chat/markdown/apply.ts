import { makeElement } from '../../dom/elements.ts';
import { type ListSoFar, type MarkdownBlock, readBlocks } from './blocks.ts';
import { growBlock, same } from './grow.ts';
import { renderMarkdownBlocks } from './render.ts';
import { steadyMarkdown } from './steady.ts';

/** A block as it was drawn, and from where in the text it is read again when more comes. */
type Drawn = { block: MarkdownBlock; node: HTMLElement; from: number; soFar?: ListSoFar };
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
    element.classList.toggle('grown', grows);
    element.replaceChildren();
  }
  const { kept, from, soFar } = keptBlocks(before, text);
  const rest = text.slice(from);
  const read = readBlocks(grows ? steadyMarkdown(rest) : rest, 0, soFar);
  const blocks = read.map(({ block }) => block);
  const offsets = lineOffsets(
    rest,
    read.map(({ line }) => line),
  );
  const old = before?.blocks.slice(kept.length) ?? [];
  let unchanged = 0;
  while (unchanged < blocks.length && same(blocks[unchanged], old[unchanged]?.block)) unchanged += 1;

  const last = old[unchanged];
  if (last && unchanged < blocks.length && growBlock(last.node, last.block, blocks[unchanged]!))
    unchanged += 1;
  for (const { node } of old.slice(unchanged)) removeBlock(node);
  const added = renderMarkdownBlocks(blocks.slice(unchanged));
  for (const node of added) addBlock(element, node);
  const drawn = read.map(({ block, soFar }, at) => ({
    block,
    node: at < unchanged ? old[at]!.node : added[at - unchanged]!,
    from: from + offsets[at]!,
    soFar,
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

/**
 * What is drawn of the text already. Whatever follows a text can only change its last two blocks, and of a list the
 * last two of its outermost items.
 */
function keptBlocks(
  before: Rendered | undefined,
  text: string,
): { kept: Drawn[]; from: number; soFar?: ListSoFar } {
  const changing = before?.blocks.at(-1)?.soFar ? 1 : 2;
  const first = before?.blocks.at(-changing);
  if (!first || !text.startsWith(before!.text)) return { kept: [], from: 0 };
  return { kept: before!.blocks.slice(0, -changing), from: first.from, soFar: first.soFar };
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
