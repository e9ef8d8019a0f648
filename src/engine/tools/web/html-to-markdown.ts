import { decodeEntities } from './entities.ts';
import { attributeOf, HtmlReader } from './html-tags.ts';

const blocks = new Set(
  (
    'p div section article header footer main nav aside ul ol table tr blockquote figure figcaption ' +
    'dl dt dd form fieldset hr'
  ).split(' '),
);
/** Where the text of a heading, a link or a code block has a gap although its source may have none. */
const gaps = new Set([...blocks, 'br', 'li', 'td', 'th', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6']);
const marks: { [tag: string]: string } = { strong: '**', b: '**', em: '*', i: '*' };
const codes = new Set(['code', 'kbd', 'samp']);

/** Nothing, or the signs that empty tables, lists and headings leave behind. */
const noText = /^[\s|*`#-]*$/;
/** Most such pages are drawn by scripts, or in a frame, and look full to a person. */
const noTextNote = '(the HTML of this page holds no text; scripts were not run, and frames were not loaded)';

/** An HTML page as Markdown: what a person would read of it, and where its links lead. */
export function htmlToMarkdown(html: string, base: string): string {
  const reader = new HtmlReader(html);
  const writer = new Writer(base);
  for (let token = reader.next(); token; token = reader.next()) {
    if (token.kind === 'text') {
      writer.add(decodeEntities(token.text));
    } else if (token.kind === 'close') {
      writer.close(token.name);
    } else {
      const { name, attributes } = token;
      // An element without its closing tag is only a tag.
      const inner = isWrittenWhole(name, attributes) ? reader.inner(name) : null;
      if (inner === null) writer.open(name, attributes);
      else writer.whole(name, attributes, inner);
    }
  }
  const written = writer.end();
  const text = noText.test(written) ? noTextNote : written;
  const title = titleOf(html);
  return title === '' || text.startsWith(`# ${title}`) ? text : `# ${title}\n\n${text}`;
}

/** Elements that are written from all they hold at once. */
function isWrittenWhole(name: string, attributes: string): boolean {
  if (name === 'a') return attributeOf(attributes, 'href') !== null;
  return name === 'pre' || codes.has(name) || /^h[1-6]$/.test(name);
}

/** Text between tags, entities decoded. */
function bareText(html: string): string {
  const reader = new HtmlReader(html);
  const parts: string[] = [];
  for (let token = reader.next(); token; token = reader.next()) {
    if (token.kind === 'text') parts.push(token.text);
    else if (gaps.has(token.name) && (token.kind === 'close' || token.name === 'br')) parts.push('\n');
  }
  return decodeEntities(parts.join(''));
}

const inlineText = (html: string) => bareText(html).replace(/\s+/g, ' ').trim();

function titleOf(html: string): string {
  const start = /<title[\s>]/i.exec(html)?.index ?? -1;
  const from = start < 0 ? -1 : html.indexOf('>', start);
  if (from < 0) return '';
  const rest = html.slice(from + 1);
  const end = rest.search(/<\/title\s*>/i);
  return end < 0 ? '' : inlineText(rest.slice(0, end));
}

function withoutEndLines(text: string): string {
  let end = text.length;
  while (text[end - 1] === '\n' || text[end - 1] === '\r') end -= 1;
  return text.slice(0, end);
}

class Writer {
  private readonly base: string;
  private readonly finished: string[] = [];
  private parts: string[] = [];

  constructor(base: string) {
    this.base = base;
  }

  add(text: string): void {
    this.parts.push(text);
  }

  whole(name: string, attributes: string, inner: string): void {
    if (name === 'pre') {
      this.flush();
      this.finished.push(`\`\`\`\n${withoutEndLines(bareText(inner))}\n\`\`\``);
    } else if (name === 'a') {
      this.add(this.link(attributes, inlineText(inner)));
    } else if (codes.has(name)) {
      this.add(`\`${bareText(inner)}\``);
    } else {
      this.add(`\n\n${'#'.repeat(Number(name[1]))} ${inlineText(inner)}\n\n`);
    }
  }

  open(name: string, attributes: string): void {
    if (name === 'li') this.add('\n- ');
    else if (name === 'br') this.add('\n');
    else if (blocks.has(name)) this.add('\n\n');
    else if (name === 'img') {
      const alt = decodeEntities(attributeOf(attributes, 'alt') ?? '');
      if (alt !== '') this.add(`[image: ${alt}]`);
    } else if (marks[name]) this.add(marks[name]);
  }

  close(name: string): void {
    if (name === 'td' || name === 'th') this.add(' | ');
    else if (blocks.has(name)) this.add('\n\n');
    else if (marks[name]) this.add(marks[name]);
  }

  end(): string {
    this.flush();
    return this.finished.join('\n\n');
  }

  private flush() {
    const text = this.parts
      .join('')
      .replace(/\r\n?/g, '\n')
      .replace(/[ \t\f\v]+/g, ' ')
      .replace(/ ?\n ?/g, '\n')
      .replace(/\n{3,}/g, '\n\n')
      .trim();
    this.parts = [];
    if (text !== '') this.finished.push(text);
  }

  private link(attributes: string, text: string): string {
    const href = decodeEntities(attributeOf(attributes, 'href') ?? '').trim();
    if (text === '' || href === '' || href.startsWith('#') || /^javascript:/i.test(href)) return text;
    return `[${text}](${URL.canParse(href, this.base) ? new URL(href, this.base).href : href})`;
  }
}
