/*
 * Turns a drawn block into its newer version by comparing old and new data, touching the page only
 * from where they differ. growBlock chooses by kind the element and the parts it was drawn from;
 * growParts keeps the equal parts at the beginning, lets the next one grow if it can, and draws
 * the rest anew. Lists, items and quotes pass through growParts again on the way down, and
 * growText does the final appending. This holds only while an element has one child node for each
 * part, in the same order.
 */
import type { ItemBlock, ListItem, MarkdownBlock } from './blocks.ts';
import { type InlineNode, parseInline } from './inline.ts';
import {
  codeParts,
  itemParts,
  renderCodePart,
  renderInline,
  renderItem,
  renderItemBlock,
  renderItemPart,
  renderMarkdownBlocks,
  renderRow,
} from './render.ts';

/**
 * Lets a drawn block become another of its kind in place: whatever they share keeps its nodes, and with them what is
 * laid out, scrolled or selected there. False when nothing can be kept.
 */
export function growBlock(node: Node, before: MarkdownBlock, after: MarkdownBlock): boolean {
  const element = node as HTMLElement;
  if (before.kind === 'para' && after.kind === 'para') {
    return growParts(element, parseInline(before.text), parseInline(after.text), {
      render: inline => renderInline([inline])[0]!,
      grow: growInline,
    });
  }
  if (before.kind === 'code' && after.kind === 'code') {
    // The language is not among the parts compared below, so a change of it makes the caller draw
    // the block anew. `open` is not looked at: a fence that merely closes keeps its nodes.
    if (before.lang !== after.lang) return false;
    return growParts(element.querySelector('pre')!, codeParts(before.text), codeParts(after.text), {
      render: renderCodePart,
      grow: (part, _, text) => growText(part.firstChild, text),
    });
  }
  if (before.kind === 'list' && after.kind === 'list') {
    return growParts(element, itemParts(before.items), itemParts(after.items), {
      render: renderItemPart,
      grow: (part, drawn, items) => growParts(part, drawn, items, { render: renderItem, grow: growItem }),
    });
  }
  if (before.kind === 'table' && after.kind === 'table') {
    const { head, align, rows } = after;
    // The alignment goes into the drawing of each row, so old rows may stay only under an equal
    // one. With no `grow` given, a row that gains a cell is replaced whole.
    if (!same([before.head, before.align], [head, align])) return false;
    const render = (cells: string[]) => renderRow(cells, align);
    return growParts(element.querySelector('tbody')!, before.rows, rows, { render });
  }
  if (before.kind === 'quote' && after.kind === 'quote') {
    const render = (block: MarkdownBlock) => renderMarkdownBlocks([block])[0]!;
    return growParts(element, before.blocks, after.blocks, { render, grow: growBlock });
  }
  return false;
}

/** The blocks of an item stand behind its text, in the same element. */
function growItem(row: Node, before: ListItem, after: ListItem): boolean {
  if (before.marker !== after.marker || before.depth !== after.depth) return false;
  const parts = ({ text, rest = [] }: ListItem): ItemPart[] => [
    ...parseInline(text).map(inline => ({ inline })),
    ...rest.map(block => ({ block })),
  ];
  return growParts(row.lastChild!, parts(before), parts(after), {
    render: part => (part.block ? renderItemBlock(part.block) : renderInline([part.inline])[0]!),
    grow: (node, drawn, next) => {
      if (drawn.block && next.block) {
        // growBlock does not compare `out`, so a block that moves to another level must be refused
        // here.
        return drawn.block.out === next.block.out && growBlock(node, drawn.block, next.block);
      }
      return !!drawn.inline && !!next.inline && growInline(node, drawn.inline, next.inline);
    },
  });
}

type ItemPart = { inline: InlineNode; block?: never } | { block: ItemBlock; inline?: never };

const growInline = (node: Node, _: InlineNode, next: InlineNode): boolean =>
  next.kind === 'text' && growText(node, next.text);

type Parts<T> = { render(part: T): Node; grow?(node: Node, before: T, after: T): boolean };

/** Each part has one node. The first that differs may grow in place; all after it are drawn anew. */
function growParts<T>(parent: Node, before: T[], after: T[], { render, grow }: Parts<T>): true {
  // Old `a **b**` has two parts, new `a **b** c` three: the third meets undefined in `before` and
  // counts as different, then is appended. If `after` is merely shorter, none differs and the
  // surplus nodes are removed below.
  const different = after.findIndex((part, at) => !same(part, before[at]));
  let kept = different < 0 ? after.length : different;
  if (kept < Math.min(before.length, after.length)) {
    if (grow?.(parent.childNodes[kept]!, before[kept]!, after[kept]!)) kept += 1;
  }
  while (parent.childNodes.length > kept) parent.lastChild!.remove();
  (parent as Element).append(...after.slice(kept).map(render));
  return true;
}

function growText(node: Node | null, text: string): boolean {
  // Compared with what the node holds, not with the old data: `Hel` takes `lo` to become `Hello`,
  // but cannot shrink to `He`.
  if (!(node instanceof Text) || !text.startsWith(node.data)) return false;
  node.appendData(text.slice(node.length));
  return true;
}

export function same(one: unknown, other: unknown): boolean {
  if (one === other) return true;
  if (Array.isArray(one) && Array.isArray(other)) {
    return one.length === other.length && one.every((part, at) => same(part, other[at]));
  }
  if (!(one instanceof Object && other instanceof Object)) return false;
  // Entries are compared in order, so records must be built with their fields in the same order to
  // count as equal.
  return same(Object.entries(one), Object.entries(other));
}
