/*
 * Turns a page into Markdown by pulling tokens from a reader and handing them to a writer, which
 * gathers loose text and tidies its blanks when flushed. Links, headings and code are taken whole
 * up to their closing tag, and a second reader goes over what they hold. The title is searched in
 * the raw page, because the token stream can pass over it together with the head. A page that
 * yields no text gives a note instead, with the addresses of its frames.
 */
import { decodeEntities } from './entities.ts';
import { attributeOf, HtmlReader } from './html-tags.ts';

/**
 * Opening and closing tags of these each add an empty line; flush later cuts the surplus, so
 * nesting them does no harm.
 */
const blocks = new Set(
  (
    'p div section article header footer main nav aside ul ol table tr blockquote figure figcaption ' +
    'dl dt dd form fieldset hr'
  ).split(' '),
);
/** Where the text of a heading, a link or a code block has a gap although its source may have none. */
const gaps = new Set([...blocks, 'br', 'li', 'td', 'th', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6']);
/**
 * The same sign is written for the opening and the closing tag.
 */
const marks: { [tag: string]: string } = { strong: '**', b: '**', em: '*', i: '*' };
const codes = new Set(['code', 'kbd', 'samp']);
/** Else ten to the 24th is 1024. */
const raised = '^';

/** Nothing, or the signs that empty tables, lists and headings leave behind. */
const noText = /^[\s|*`#^-]*$/;
/** Most such pages are drawn by scripts, or in a frame, and look full to a person. */
function noTextNote(frames: string[]): string {
  const where = frames.length > 0 ? `: ${frames.join(', ')}` : '';
  return `(the HTML of this page holds no text; scripts were not run, and frames were not loaded${where})`;
}

/** An HTML page as Markdown: what a person would read of it, and where its links lead. */
export function htmlToMarkdown(html: string, base: string): string {
  const reader = new HtmlReader(html);
  const writer = new Writer(base);
  const frames: string[] = [];
  // An unread token that is not a frame matches no branch below, so scripts and styles leave
  // nothing behind.
  for (let token = reader.next(); token; token = reader.next()) {
    if (token.kind === 'text') {
      // Entities are decoded only after the tags are split off, so that &lt;p&gt; ends up as text
      // and is not taken for a tag.
      writer.add(decodeEntities(token.text));
    } else if (token.kind === 'close') {
      writer.close(token.name);
    } else if (token.name === 'iframe' || token.name === 'frame') {
      // Frames are handled before the kind is looked at, because an iframe arrives as unread when
      // it has a closing tag and as open when it has none.
      const source = addressIn(token.attributes, 'src');
      // An empty source stays empty; resolved, it would give the address of the page itself.
      const address = source && absolute(source, base);
      if (/^https?:/.test(address)) frames.push(address);
    } else if (token.kind === 'open') {
      const { name, attributes } = token;
      // An element without its closing tag is only a tag.
      const inner = isWrittenWhole(name, attributes) ? reader.inner(name) : null;
      // With no closing tag the reader has not moved, so the content follows as ordinary tokens
      // and is not lost.
      if (inner === null) writer.open(name, attributes);
      else writer.whole(name, attributes, inner);
    }
  }
  const written = writer.end();
  const text = noText.test(written) ? noTextNote(frames) : written;
  const title = titleOf(html);
  const isThere = text.startsWith(`# ${title}`) || text.startsWith(`# [${title}`);
  return title === '' || isThere ? text : `# ${title}\n\n${text}`;
}

/** Elements that are written from all they hold at once. */
function isWrittenWhole(name: string, attributes: string): boolean {
  // An anchor that is only a target must not be read whole: <a name=top> without an end would
  // swallow everything up to the closing tag of the next link.
  if (name === 'a') return attributeOf(attributes, 'href') !== null;
  return name === 'pre' || codes.has(name) || /^h[1-6]$/.test(name);
}

type Link = (attributes: string, inner: string) => string;

/** Text between tags, entities decoded; links are left out of it unless `link` writes them. */
function bareText(html: string, link?: Link): string {
  const reader = new HtmlReader(html);
  const parts: string[] = [];
  for (let token = reader.next(); token; token = reader.next()) {
    if (token.kind === 'text') parts.push(decodeEntities(token.text));
    else if (gaps.has(token.name) && (token.kind === 'close' || token.name === 'br')) parts.push('\n');
    else if (token.kind === 'open' && token.name === 'sup') parts.push(raised);
    else if (token.kind === 'open' && token.name === 'a' && link) {
      const inner = reader.inner('a');
      if (inner !== null) parts.push(link(token.attributes, inner));
    }
  }
  return parts.join('');
}

/**
 * Headings and link texts must stay on one line, so every run of white space becomes one blank.
 */
const inlineText = (html: string, link?: Link) => bareText(html, link).replace(/\s+/g, ' ').trim();

/**
 * A missing attribute and an empty one both give an empty string. Decoding turns b?c&amp;d into
 * b?c&d.
 */
const addressIn = (attributes: string, name: string) =>
  decodeEntities(attributeOf(attributes, name) ?? '').trim();
/**
 * An address that cannot be parsed is kept as it stands, where the URL constructor would throw.
 */
const absolute = (address: string, base: string) =>
  URL.canParse(address, base) ? new URL(address, base).href : address;

/**
 * Empty when the tag, its ">" or its closing tag is missing. Only the first title in the page
 * counts.
 */
function titleOf(html: string): string {
  const start = /<title[\s>]/i.exec(html)?.index ?? -1;
  const from = start < 0 ? -1 : html.indexOf('>', start);
  if (from < 0) return '';
  const rest = html.slice(from + 1);
  const end = rest.search(/<\/title\s*>/i);
  return end < 0 ? '' : inlineText(rest.slice(0, end));
}

/**
 * Counts back from the end by hand, as a pattern anchored there could try again from each line
 * feed of a long run. Indentation at the start is kept.
 */
function withoutEndLines(text: string): string {
  let end = text.length;
  while (text[end - 1] === '\n' || text[end - 1] === '\r') end -= 1;
  return text.slice(0, end);
}

/**
 * Keeps two stores: parts holds loose text whose blanks may still be changed, finished holds
 * blocks that must stay as they are. Call end once, after the last token.
 */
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
      // Text from before the code block has to be finished first to keep the order. The block then
      // goes straight to the finished ones, so its blanks and indentation are not collapsed.
      this.flush();
      this.finished.push(`\`\`\`\n${withoutEndLines(bareText(inner))}\n\`\`\``);
    } else if (name === 'a') {
      this.add(this.link(attributes, inner));
    } else if (codes.has(name)) {
      this.add(`\`${bareText(inner)}\``);
    } else {
      // The level is the digit in the tag name, so h3 gives "###".
      this.add(`\n\n${'#'.repeat(Number(name[1]))} ${inlineText(inner, this.link)}\n\n`);
    }
  }

  open(name: string, attributes: string): void {
    if (name === 'li') this.add('\n- ');
    else if (name === 'br') this.add('\n');
    else if (blocks.has(name)) this.add('\n\n');
    else if (name === 'img') {
      // Only the alternative text is written, never the source, which may be a whole image as a
      // data address.
      const alt = decodeEntities(attributeOf(attributes, 'alt') ?? '');
      if (alt !== '') this.add(`[image: ${alt}]`);
    } else if (name === 'sup') this.add(raised);
    else if (marks[name]) this.add(marks[name]);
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
    // The order matters. Runs of blanks shrink to one first, so that one optional blank on each
    // side of a line feed is enough; only then do lines of mere blanks count as empty. "a \n \n\n
    // b" becomes "a\n\n\nb" and then "a\n\nb".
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

  /**
   * An arrow function in a field, because it is passed on as a plain function to inlineText and
   * still needs the base. Links without text, within the page or to a script leave only their
   * text.
   */
  private readonly link: Link = (attributes, inner) => {
    const text = inlineText(inner);
    const href = addressIn(attributes, 'href');
    if (text === '' || href === '' || href.startsWith('#') || /^javascript:/i.test(href)) return text;
    return `[${text}](${absolute(href, this.base)})`;
  };
}
