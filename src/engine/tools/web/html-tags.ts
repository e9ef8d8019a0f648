export type HtmlToken =
  | { kind: 'text'; text: string }
  | { kind: 'open'; name: string; attributes: string }
  /** All that the element holds is passed. */
  | { kind: 'unread'; name: string; attributes: string }
  | { kind: 'close'; name: string };

/** Nothing in them is for reading. The title is taken from the whole page. */
const unread = new Set('script style noscript svg template iframe noframes head title'.split(' '));

/**
 * Takes a page apart from front to back. It never goes over the same stretch twice, however broken the page
 * is, so its time grows with the page's length alone.
 */
export class HtmlReader {
  private readonly html: string;
  private at = 0;
  /** False after a quote that never closes: from then on only ">" ends a tag. */
  private quotesCount = true;
  private readonly closings = new Map<string, number>();

  constructor(html: string) {
    this.html = html;
  }

  next(): HtmlToken | null {
    const { html, at } = this;
    if (at >= html.length) return null;
    if (html[at] !== '<') return this.textTo(html.indexOf('<', at));
    if (html.startsWith('<!--', at)) return this.skipPast('-->', at + 2);
    const [start, slash, name] = /^<(\/?)([a-z][^\s/>]*)/i.exec(html.slice(at, at + 64)) ?? [];
    if (start === undefined || name === undefined) {
      return /[!?/]/.test(html[at + 1] ?? '')
        ? this.skipPast('>', at)
        : this.textTo(html.indexOf('<', at + 1));
    }
    const end = this.tagEnd(at + start.length);
    if (end < 0) return this.textTo(-1);
    this.at = end + 1;
    const tag = name.toLowerCase();
    if (slash) return { kind: 'close', name: tag };
    const attributes = html.slice(at + start.length, end);
    if (unread.has(tag) && !attributes.endsWith('/') && this.inner(tag) !== null) {
      return { kind: 'unread', name: tag, attributes };
    }
    return { kind: 'open', name: tag, attributes };
  }

  /** All that the element just opened holds; it is passed. Null when its closing tag is missing. */
  inner(name: string): string | null {
    const closing = this.closingOf(name);
    if (closing < 0) return null;
    const inner = this.html.slice(this.at, closing);
    this.at = this.html.indexOf('>', closing) + 1;
    return inner;
  }

  private closingOf(name: string): number {
    const known = this.closings.get(name);
    if (known !== undefined && (known < 0 || known >= this.at)) return known;
    const closing = new RegExp(`</${name}\\s*>`, 'gi');
    closing.lastIndex = this.at;
    const found = closing.exec(this.html)?.index ?? -1;
    this.closings.set(name, found);
    return found;
  }

  private textTo(end: number): HtmlToken {
    const text = this.html.slice(this.at, end < 0 ? undefined : end);
    this.at = end < 0 ? this.html.length : end;
    return { kind: 'text', text };
  }

  private skipPast(mark: string, from: number): HtmlToken {
    const found = this.html.indexOf(mark, from);
    this.at = found < 0 ? this.html.length : found + mark.length;
    return { kind: 'text', text: '' };
  }

  /** A ">" inside a quoted value ends no tag. Only after "=" does a quote begin a value. */
  private tagEnd(start: number): number {
    if (this.quotesCount) {
      let quote = '';
      let valueNext = false;
      for (let at = start; at < this.html.length; at += 1) {
        const char = this.html[at]!;
        if (quote !== '') {
          if (char === quote) quote = '';
        } else if (char === '>') {
          return at;
        } else if (valueNext && (char === '"' || char === "'")) {
          quote = char;
          valueNext = false;
        } else if (char === '=') {
          valueNext = true;
        } else if (char > ' ') {
          valueNext = false;
        }
      }
      this.quotesCount = false;
    }
    return this.html.indexOf('>', start);
  }
}

const attribute = /([^\s"'>/=][^\s>/=]*)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+)))?/g;

export function attributeOf(attributes: string, name: string): string | null {
  for (const [, found, double, single, bare] of attributes.matchAll(attribute)) {
    if (found!.toLowerCase() === name) return double ?? single ?? bare ?? '';
  }
  return null;
}
