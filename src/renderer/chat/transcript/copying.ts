import { putText } from '../../dom/copy.ts';
import { makeElement } from '../../dom/elements.ts';

/** What is there to be pressed, or counts lines. */
const unread = 'button, .md-code-bar, .diff-num, :is(.prompt-rest, .diff-rest)[open] > summary';
const code = 'pre:not(.thinking-text), .diff, .peek-lines';
const line = '.md-para, .md-h, .md-item-text, th, td';
const inLine = 'span:not(.auto-note), bdi, strong, em, code, img, th, td';
/** The page holds them apart without a blank. */
const words = 'summary > span:not(.auto-note), .approval-head > :is(.diff-count, .approval-answer)';
/** With an empty line around them. */
const blocks = '.part > *, .md-part > *, .md-quote > *, .md-item-text > div';

/**
 * What is marked in the conversation is copied, or dragged away, as one reads it. The browser itself would break the
 * line wherever the page lays things out beside each other, and give a document the colours of the page.
 */
export function copyAsRead(view: HTMLElement): void {
  const put = (data: DataTransfer): boolean => {
    const range = markedIn(view.querySelector('.transcript'));
    if (!range) return putPaths(data);
    const copy = new Copy(range);
    const html = copy.whole();
    if (!html) return putPaths(data);
    putText(data, copy.text);
    data.setData('text/html', html);
    return true;
  };
  document.addEventListener('copy', event => {
    if (put(event.clipboardData!)) event.preventDefault();
  });
  document.addEventListener('dragstart', event => {
    // A picture can be dragged, too.
    if (event.target instanceof Text) put(event.dataTransfer!);
  });
}

/** Elsewhere the browser reads what is marked. It breaks no path whose parts it finds in one line. */
function putPaths(data: DataTransfer): boolean {
  const selection = document.getSelection()!;
  const paths = [...document.querySelectorAll<HTMLElement>('.path')];
  const marked = selection.isCollapsed ? [] : paths.filter(path => selection.containsNode(path, true));
  if (marked.length === 0) return false;
  for (const path of marked) path.style.display = 'inline';
  putText(data, selection.toString());
  for (const path of marked) path.style.display = '';
  return true;
}

/** What is marked of an element, without what the ends of the marking only touch. */
function markedIn(element: HTMLElement | null): Range | null {
  const selection = document.getSelection();
  if (!element || !selection || selection.isCollapsed) return null;
  const range = selection.getRangeAt(0).cloneRange();
  if (!range.intersectsNode(element)) return null;
  if (!element.contains(range.startContainer)) range.setStart(element, 0);
  if (!element.contains(range.endContainer)) range.setEnd(element, element.childNodes.length);
  const size = (node: Node) => (node instanceof Text ? node.length : node.childNodes.length);
  while (!range.collapsed && range.startOffset > 0 && range.startOffset === size(range.startContainer)) {
    range.setStartAfter(range.startContainer);
  }
  while (!range.collapsed && range.endOffset === 0 && size(range.endContainer) > 0) {
    range.setEndBefore(range.endContainer);
  }
  return range;
}

class Copy {
  text = '';
  /** What stands between the text and whatever comes next. */
  private gap = '';
  private readonly range: Range;
  /** Large pictures take their time, and the page waits. */
  private readonly drawsUntil = performance.now() + 500;

  constructor(range: Range) {
    this.range = range;
  }

  /** All of it as HTML. What is marked within one line, or one cell, goes into the line where it is pasted. */
  whole(): string {
    const inmost = this.inmost(this.range.commonAncestorContainer);
    const around = inmost.closest<HTMLElement>(`${code}, table, .md-list, ${line}`) ?? inmost;
    if (around.matches('table, .md-list')) return this.block(around);
    const html = this.inside(around);
    if (around.matches(code)) {
      return this.text.includes('\n') ? asCode(this.text) : `<code>${asLine(this.text)}</code>`;
    }
    if (around.matches('.md-h') && this.text === around.textContent) return tagged(around, html);
    return html.replace(/<br>$/, '');
  }

  /** The element that holds all that is marked, and nothing else that holds all of it. */
  private inmost(node: Node): HTMLElement {
    const [only, other] = this.marked(node);
    if (only?.firstChild && !other) return this.inmost(only);
    return node instanceof HTMLElement ? node : node.parentElement!;
  }

  private isMarked(node: Node | null): boolean {
    return node !== null && this.range.intersectsNode(node);
  }

  private marked(node: Node): Node[] {
    return [...node.childNodes].filter(child => this.isMarked(child));
  }

  private inside(node: Node): string {
    return this.marked(node)
      .map(child => this.read(child))
      .join('');
  }

  /** Adds what is marked of a node to the text, and gives it as HTML. */
  private read(node: Node): string {
    if (node instanceof Text) {
      const { startContainer, startOffset, endContainer, endOffset } = this.range;
      const end = node === endContainer ? endOffset : node.length;
      return this.write(node.data.slice(node === startContainer ? startOffset : 0, end));
    }
    if (!(node instanceof HTMLElement) || node.matches(unread)) return '';
    if (!node.checkVisibility({ visibilityProperty: true })) return '';
    if (node instanceof HTMLImageElement) return performance.now() < this.drawsUntil ? picture(node) : '';
    if (node.matches(words)) {
      const blank = this.text && !this.gap ? ' ' : '';
      this.gap += blank;
      return blank + this.inside(node);
    }
    if (node.matches('td, th') && this.isMarked(node.previousSibling)) this.gap += '\t';
    if (node.matches(inLine)) return this.block(node);
    const lines = node.matches(blocks) ? 2 : 1;
    this.breakLine(lines);
    const html = this.block(node);
    this.breakLine(lines);
    return html;
  }

  private block(element: HTMLElement): string {
    if (element.matches('.md-list')) return this.list(element);
    if (!element.matches(code)) return tagged(element, this.inside(element));
    const copy = new Copy(this.range);
    copy.inside(element);
    this.write(copy.text);
    return copy.text && asCode(copy.text);
  }

  /** Its items stand one below the other; only their indents tell which belong to which. */
  private list(list: HTMLElement): string {
    const open: { indent: number; tag: string; number: number }[] = [];
    let html = '';
    const close = () => {
      html += `</li></${open.pop()!.tag}>`;
    };
    for (const item of list.querySelectorAll<HTMLElement>(':scope > .md-items > .md-item')) {
      if (!this.isMarked(item)) continue;
      const [marker, text] = item.children;
      const indent = Number.parseInt(item.style.marginInlineStart, 10);
      const number = Number.parseInt(marker!.textContent!, 10);
      const tag = Number.isNaN(number) ? 'ul' : 'ol';
      while (open.length > 0 && open.at(-1)!.indent > indent) close();
      if (open.at(-1)?.indent === indent && open.at(-1)!.tag !== tag) close();
      const above = open.at(-1);
      let leap = '';
      if (above?.indent === indent) {
        html += '</li>';
        if (number > 0 && number !== above.number + 1) leap = ` value="${number}"`;
        above.number = number;
      } else {
        html += number > 1 ? `<ol start="${number}">` : `<${tag}>`;
        open.push({ indent, tag, number });
      }
      this.breakLine(1);
      if (this.isMarked(marker!)) {
        this.write('   '.repeat(open.length - 1));
        this.inside(marker!);
        this.gap = ' ';
      }
      html += `<li${leap}>${this.inside(text!)}`;
    }
    while (open.length > 0) close();
    return html;
  }

  /** Line feeds at the end of a text wait for what follows. */
  private write(text: string): string {
    let end = text.length;
    while (text[end - 1] === '\n') end -= 1;
    if (end > 0) {
      this.text += (this.text ? this.gap : this.gap.replace(/[ \n]/g, '')) + text.slice(0, end);
      this.gap = '';
    }
    this.gap += text.slice(end);
    return asLine(text);
  }

  private breakLine(lines: number): void {
    const there = this.gap.split('\n').length - 1;
    if (there < lines) this.gap = this.gap.replace(/ $/, '') + '\n'.repeat(lines - there);
  }
}

/** As documents know it, without the names and colours of the page. */
function tagged(element: HTMLElement, html: string): string {
  const wrap = (tag: string, attributes = '') => `<${tag}${attributes}>${html}</${tag}>`;
  if (element.matches('hr')) return '<hr>';
  if (!html && !element.matches('th, td')) return '';
  if (element.matches('table')) return wrap('table', ' border="1" style="border-collapse: collapse"');
  if (element.matches('strong, em, code, thead, tbody, tr, th, td')) return wrap(element.localName);
  if (element.matches('.md-para')) return wrap('p');
  if (element.matches('.md-h')) return wrap(`h${element.ariaLevel}`);
  if (element.matches('.md-quote')) return wrap('blockquote');
  if (element.matches('.md-link-open')) return wrap('a', ` href="${escaped(element.title)}"`);
  const isInLines = /^<(?!span|strong|em|code|a |img)/.test(html);
  return isInLines || element.matches(inLine) ? html : wrap('div');
}

const escaped = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;');

/** A line feed at its beginning is no part of a `pre`. */
const asCode = (text: string) => `<pre>${escaped(text).replace(/^\n/, '\n\n')}</pre>`;

const asLine = (text: string) =>
  escaped(text)
    .replaceAll('\n', '<br>')
    .replace(/ {2,}|(?<=<br>) |\t/g, blanks => `<span style="white-space: pre">${blanks}</span>`);

const mostPixels = 1_000_000;
/** What a sheet of paper has room for: documents let a larger picture stick out. */
const paper = { width: 600, height: 800 };

/** The address of a picture leads nowhere outside of the page. */
function picture(image: HTMLImageElement): string {
  const { complete, naturalWidth, naturalHeight, alt } = image;
  if (!complete || naturalWidth === 0) return '';
  const scale = Math.min(1, Math.sqrt(mostPixels / (naturalWidth * naturalHeight)));
  const canvas = makeElement('canvas');
  canvas.width = naturalWidth * scale;
  canvas.height = naturalHeight * scale;
  canvas.getContext('2d')!.drawImage(image, 0, 0, canvas.width, canvas.height);
  const fit = Math.min(1, paper.width / canvas.width, paper.height / canvas.height);
  const [width, height] = [canvas.width, canvas.height].map(length => Math.round(length * fit));
  return `<img src="${canvas.toDataURL()}" alt="${escaped(alt)}" width="${width}" height="${height}">`;
}
