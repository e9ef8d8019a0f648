/*
 * Builds DOM elements from parsed markdown. Blocks are dispatched by kind, and quotes and the
 * blocks inside list items come back through the same dispatch, so nesting goes as deep as the
 * parsed blocks do. Prose and table cells run through parseInline and then renderInline, while
 * code blocks keep their text as written. Long lists and code are cut into parts of a fixed size,
 * and the functions that cut and draw a part are exported beside the one that renders whole
 * blocks.
 */
import { copyText } from '../../dom/copy.ts';
import { makeElement } from '../../dom/elements.ts';
import type { Alignment, ItemBlock, ListItem, MarkdownBlock } from './blocks.ts';
import { type InlineNode, parseInline } from './inline.ts';

type CodeBlock = Extract<MarkdownBlock, { kind: 'code' }>;

export function renderMarkdownBlocks(blocks: MarkdownBlock[]): HTMLElement[] {
  return blocks.map(renderBlock);
}

function renderBlock(block: MarkdownBlock): HTMLElement {
  switch (block.kind) {
    case 'para':
      return withInline(makeElement('div', 'md-para'), block.text);
    case 'heading': {
      // The class stops at 4 while the ARIA level keeps the real one: a level 6 heading is styled
      // as md-h4 but announced as level 6.
      const heading = withInline(makeElement('div', `md-h md-h${Math.min(block.level, 4)}`), block.text);
      heading.role = 'heading';
      heading.ariaLevel = String(block.level);
      return heading;
    }
    case 'code':
      return renderCode(block);
    case 'table':
      return renderTable(block);
    case 'rule':
      return makeElement('hr', 'md-rule');
    case 'quote': {
      const quote = makeElement('div', 'md-quote');
      quote.append(...renderMarkdownBlocks(block.blocks));
      return quote;
    }
    case 'list': {
      const list = makeElement('div', 'md-list');
      list.role = 'list';
      list.append(...itemParts(block.items).map(renderItemPart));
      return list;
    }
  }
}

/**
 * Cuts fall at fixed indexes, so items added at the end leave full parts as they were: 85 items
 * make parts of 40, 40 and 5, and an empty list makes none.
 */
const partItems = 40;

/** Items stand in parts, as blocks do. */
export const itemParts = (items: ListItem[]): ListItem[][] =>
  Array.from({ length: Math.ceil(items.length / partItems) }, (_, at) =>
    items.slice(at * partItems, (at + 1) * partItems),
  );

export function renderItemPart(items: ListItem[]): HTMLElement {
  const part = makeElement('div', 'md-items');
  part.append(...items.map(renderItem));
  return part;
}

const levelIndent = 18;

/**
 * Nested items are no children of their parents; nesting shows only as a margin, so depth 2 stands
 * 36px in. Blocks in `rest` go inside the text span and share that indent.
 */
export function renderItem(item: ListItem): HTMLElement {
  const row = makeElement('div', 'md-item');
  row.role = 'listitem';
  row.style.marginInlineStart = `${item.depth * levelIndent}px`;
  const text = withInline(makeElement('span', 'md-item-text'), item.text);
  text.append(...(item.rest ?? []).map(renderItemBlock));
  row.append(makeElement('span', 'md-marker', item.marker), text);
  return row;
}

export function renderItemBlock(block: ItemBlock): HTMLElement {
  const element = renderBlock(block);
  // Takes back whole levels of the item's indent: `out` 1 gives -18px. The step must be the one
  // renderItem uses, or the two would not cancel.
  if (block.out) element.style.marginInlineStart = `${-block.out * levelIndent}px`;
  return element;
}

function renderCode(block: CodeBlock): HTMLElement {
  const body = makeElement('pre');
  body.append(...codeParts(block.text).map(renderCodePart));
  const copy = makeElement('button', 'md-code-copy', '복사');
  copy.type = 'button';
  copy.addEventListener('click', () => {
    // Read from the element at click time, not from `block.text`, so parts added or replaced since
    // then are copied too.
    if (!copyText(body.textContent ?? '')) return;
    copy.textContent = '복사됨';
    setTimeout(() => {
      copy.textContent = '복사';
    }, 1200);
  });
  const bar = makeElement('div', 'md-code-bar');
  bar.append(makeElement('span', 'md-code-lang', block.lang), copy);
  const code = makeElement('div', 'md-code');
  code.append(bar, body);
  return code;
}

/** Code stands in parts of so many lines: of a long one that grows, only the last is laid out again. */
const codePart = /(?:[^\n]*\n){100}|.+$/gs;

/**
 * Joined, the parts give back the code exactly: 250 lines become 100, 100 and 50. Empty code
 * matches nothing and falls back to one empty part.
 */
export const codeParts = (code: string): string[] => code.match(codePart) ?? [''];

export function renderCodePart(code: string): HTMLElement {
  const part = makeElement('span', 'md-code-part');
  part.append(document.createTextNode(code));
  return part;
}

function renderTable({ head, align, rows }: Extract<MarkdownBlock, { kind: 'table' }>): HTMLElement {
  const table = makeElement('table', 'md-table');
  table.createTHead().append(renderRow(head, align, 'th'));
  table.createTBody().append(...rows.map(cells => renderRow(cells, align)));
  return table;
}

export function renderRow(cells: string[], align: Alignment[], tag: 'th' | 'td' = 'td'): HTMLElement {
  const row = makeElement('tr');
  cells.forEach((text, column) => {
    const cell = withInline(makeElement(tag), text);
    // A cell beyond the end of `align` gets an empty value, which sets no alignment of its own.
    cell.style.textAlign = align[column] ?? '';
    row.append(cell);
  });
  return row;
}

function withInline<T extends HTMLElement>(element: T, text: string): T {
  element.append(...renderInline(parseInline(text)));
  return element;
}

export function renderInline(nodes: InlineNode[]): Node[] {
  return nodes.map(node => {
    switch (node.kind) {
      case 'text':
        return document.createTextNode(node.text);
      case 'code':
        return makeElement('code', 'md-code-span', node.text);
      case 'link':
        return renderLink(node.url, node.children);
      default: {
        const element = makeElement(node.kind === 'bold' ? 'strong' : 'em');
        element.append(...renderInline(node.children));
        return element;
      }
    }
  });
}

function renderLink(url: string, children: InlineNode[]): HTMLElement {
  const link = makeElement('span', 'md-link');
  link.title = url;
  link.append(...renderInline(children));
  // Only http and https addresses can be opened; for others, such as a relative path, the tooltip
  // shows the address and nothing reacts to a click.
  if (!/^https?:\/\//i.test(url)) return link;
  link.classList.add('md-link-open');
  link.role = 'link';
  link.tabIndex = 0;
  // The shell refuses the new window and opens the address in the system's browser instead.
  const open = () => void window.open(url, '_blank', 'noopener');
  link.addEventListener('click', ({ detail }) => {
    // A double click opens it once.
    if (detail < 2) open();
  });
  link.addEventListener('keydown', event => {
    if (event.key === 'Enter') open();
  });
  return link;
}
