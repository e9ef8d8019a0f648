import { copyText } from '../../dom/copy.ts';
import { makeElement } from '../../dom/elements.ts';
import { type ListItem, type MarkdownBlock, parseMarkdown } from './blocks.ts';
import { type InlineNode, parseInline } from './inline.ts';

type Rendered = { keys: string[]; nodes: HTMLElement[] };
const rendered = new WeakMap<HTMLElement, Rendered>();

/** Shows a text in an element; blocks at its beginning that did not change keep their nodes. */
export function applyMarkdown(element: HTMLElement, source: string): void {
  const blocks = parseMarkdown(source);
  const keys = blocks.map(block => JSON.stringify(block));
  const before = rendered.get(element);
  if (!before) {
    element.classList.add('md');
    element.replaceChildren();
  }
  const nodes = before?.nodes ?? [];
  let same = 0;
  while (same < keys.length && keys[same] === before?.keys[same]) same += 1;

  const grown = blocks[same];
  if (grown?.kind === 'code' && before && continuesCode(nodes[same], grown.text, before.keys[same], grown)) {
    same += 1;
  }
  for (const node of nodes.slice(same)) node.remove();
  const added = renderMarkdownBlocks(blocks.slice(same));
  element.append(...added);
  rendered.set(element, { keys, nodes: [...nodes.slice(0, same), ...added] });
}

type CodeBlock = Extract<MarkdownBlock, { kind: 'code' }>;

/**
 * Lets a code block grow in place while it streams: its scroll position and a selection in it stay.
 */
function continuesCode(
  node: HTMLElement | undefined,
  text: string,
  key: string | undefined,
  block: CodeBlock,
) {
  const body = node?.querySelector('pre')?.firstChild;
  if (!(body instanceof Text) || !key?.startsWith('{"kind":"code"') || !text.startsWith(body.data))
    return false;
  if (node?.querySelector('.md-code-lang')?.textContent !== block.lang) return false;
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
