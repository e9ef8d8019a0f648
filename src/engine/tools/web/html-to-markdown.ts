import { decodeEntities } from './entities.ts';
import { attributeOf, HtmlReader } from './html-tags.ts';

const dropped = new Set(['script', 'style', 'noscript', 'svg', 'template', 'iframe', 'head']);
const blocks = new Set(
  (
    'p div section article header footer main nav aside ul ol table tr blockquote figure figcaption ' +
    'dl dt dd form fieldset hr'
  ).split(' '),
);
const marks: { [tag: string]: string } = { strong: '**', b: '**', em: '*', i: '*' };
const codes = new Set(['code', 'kbd', 'samp']);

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
      // An element without its closing tag is only a tag.
      const closing = writer.takesWhole(token.name) ? reader.closingOf(token.name) : -1;
      if (closing < 0) {
        writer.open(token.name, token.attributes);
        continue;
      }
      const inner = dropped.has(token.name) ? '' : html.slice(token.end, closing);
      writer.whole(token.name, token.attributes, inner);
      reader.jumpTo(html.indexOf('>', closing) + 1);
    }
  }
  const text = writer.end();
  const title = titleOf(html);
  return title === '' || text.startsWith(`# ${title}`) ? text : `# ${title}\n\n${text}`.trim();
}

/** Text between tags, entities decoded. */
function bareText(html: string): string {
  const reader = new HtmlReader(html);
  const parts: string[] = [];
  for (let token = reader.next(); token; token = reader.next()) {
    if (token.kind === 'text') parts.push(token.text);
  }
  return decodeEntities(parts.join(''));
}

const inlineText = (html: string) => bareText(html).replace(/\s+/g, ' ').trim();

function titleOf(html: string): string {
  const start = /<title[^>]{0,1000}>/i.exec(html);
  if (!start) return '';
  const from = start.index + start[0].length;
  const end = html.slice(from, from + 10_000).search(/<\/title/i);
  return end < 0 ? '' : inlineText(html.slice(from, from + end));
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

  /** Elements that are written from all they hold at once. */
  takesWhole(name: string): boolean {
    return dropped.has(name) || name === 'pre' || name === 'a' || codes.has(name) || /^h[1-6]$/.test(name);
  }

  whole(name: string, attributes: string, inner: string): void {
    if (dropped.has(name)) return;
    if (name === 'pre') {
      this.flush();
      this.finished.push(`\`\`\`\n${bareText(inner).replace(/[\r\n]+$/, '')}\n\`\`\``);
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
