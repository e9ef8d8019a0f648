import { copyText } from '../../dom/copy.ts';
import { makeElement } from '../../dom/elements.ts';
import { type ListItem, type MarkdownBlock, readBlocks } from './blocks.ts';
import { type InlineNode, parseInline } from './inline.ts';
import { steadyMarkdown } from './steady.ts';

/** A block as it was drawn, and where it begins in the text. */
type Drawn = { key: string; node: HTMLElement; start: number };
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

  const grown = blocks[same];
  if (grown?.kind === 'code' && continuesCode(old[same], grown)) same += 1;
  for (const { node } of old.slice(same)) removeBlock(node);
  const added = renderMarkdownBlocks(blocks.slice(same));
  for (const node of added) addBlock(element, node);
  const drawn = keys.map((key, at) => ({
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

type CodeBlock = Extract<MarkdownBlock, { kind: 'code' }>;

/**
 * Lets a code block grow in place while it streams: its scroll position and a selection in it stay.
 */
function continuesCode(drawn: Drawn | undefined, { lang, text }: CodeBlock): boolean {
  const body = drawn?.node.querySelector('pre')?.firstChild;
  if (!(body instanceof Text) || !drawn!.key.startsWith('{"kind":"code"')) return false;
  if (!text.startsWith(body.data) || drawn!.node.querySelector('.md-code-lang')?.textContent !== lang)
    return false;
  body.appendData(text.slice(body.data.length));
  return true;
}

export function renderMarkdownBlocks(blocks: MarkdownBlock[]): HTMLElement[] {
  return blocks.map(renderBlock);
}

function renderBlock(block: MarkdownBlock): HTMLElement {
  switch (block.kind) {
    case 'para':
      return withInline(makeElement('div', 'md-para'), block.text);
    case 'heading': {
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
      list.append(...block.items.map(renderItem));
      return list;
    }
  }
}

function renderItem(item: ListItem): HTMLElement {
  const row = makeElement('div', 'md-item');
  row.role = 'listitem';
  row.style.marginInlineStart = `${item.depth * 18}px`;
  const text = withInline(makeElement('span', 'md-item-text'), item.text);
  text.append(...renderMarkdownBlocks(item.rest ?? []));
  row.append(makeElement('span', 'md-marker', item.marker), text);
  return row;
}

function renderCode(block: CodeBlock): HTMLElement {
  const body = makeElement('pre');
  body.append(document.createTextNode(block.text));
  const copy = makeElement('button', 'md-code-copy', '복사');
  copy.type = 'button';
  copy.addEventListener('click', () => {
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

function renderTable({ head, align, rows }: Extract<MarkdownBlock, { kind: 'table' }>): HTMLElement {
  const row = (tag: 'th' | 'td', cells: string[]) => {
    const line = makeElement('tr');
    cells.forEach((text, column) => {
      const cell = withInline(makeElement(tag), text);
      cell.style.textAlign = align[column] ?? '';
      line.append(cell);
    });
    return line;
  };
  const table = makeElement('table', 'md-table');
  table.createTHead().append(row('th', head));
  table.createTBody().append(...rows.map(cells => row('td', cells)));
  return table;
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
  if (!/^https?:\/\//i.test(url)) return link;
  link.classList.add('md-link-open');
  link.role = 'link';
  link.tabIndex = 0;
  // The shell refuses the new window and opens the address in the system's browser instead.
  const open = () => void window.open(url, '_blank', 'noopener');
  link.addEventListener('click', open);
  link.addEventListener('keydown', event => {
    if (event.key === 'Enter') open();
  });
  return link;
}
