export type HtmlToken =
  | { kind: 'text'; text: string }
  | { kind: 'open'; name: string; attributes: string; end: number }
  | { kind: 'close'; name: string; end: number };

/**
 * Takes a page apart from front to back. It never goes over the same stretch twice, however broken the page
 * is, so its time grows with the page's length alone.
 */
export class HtmlReader {
  private readonly html: string;
  private at = 0;
  /** A quote that never closes: from then on only ">" ends a tag. */
  private quotesCount = true;
  private readonly closings = new Map<string, number>();

  constructor(html: string) {
    this.html = html;
  }

  next(): HtmlToken | null {
    const { html, at } = this;
    if (at >= html.length) return null;
    if (html[at] !== '<') return this.text(html.indexOf('<', at));
    if (html.startsWith('<!--', at)) return this.skip(html.indexOf('-->', at + 4), 3);
    const end = this.tagEnd(at);
    const [, slash, name] = /^<(\/?)([a-z][^\s/>]*)/i.exec(html.slice(at, at + 64)) ?? [];
    if (end < 0) return this.text(-1);
    if (name === undefined)
      return /^<[!?/]/.test(html.slice(at, at + 2))
        ? this.skip(end, 1)
        : this.text(html.indexOf('<', at + 1));
    this.at = end + 1;
    const tag = name.toLowerCase();
    if (slash) return { kind: 'close', name: tag, end: this.at };
    return { kind: 'open', name: tag, attributes: html.slice(at + 1 + name.length, end), end: this.at };
  }

  /** Where the element's next closing tag begins; -1 when none follows. */
  closingOf(name: string): number {
    const known = this.closings.get(name);
    if (known !== undefined && (known < 0 || known >= this.at)) return known;
    const closing = new RegExp(`</${name}\\s*>`, 'gi');
    closing.lastIndex = this.at;
    const found = closing.exec(this.html)?.index ?? -1;
    this.closings.set(name, found);
    return found;
  }

  jumpTo(place: number): void {
    this.at = place;
  }

  private text(end: number): HtmlToken {
    const text = this.html.slice(this.at, end < 0 ? undefined : end);
    this.at = end < 0 ? this.html.length : end;
    return { kind: 'text', text };
  }

  private skip(end: number, length: number): HtmlToken {
    this.at = end < 0 ? this.html.length : end + length;
    return { kind: 'text', text: '' };
  }

  private tagEnd(start: number): number {
    if (this.quotesCount) {
      let quote = '';
      for (let at = start; at < this.html.length; at += 1) {
        const char = this.html[at]!;
        if (quote) quote = char === quote ? '' : quote;
        else if (char === '>') return at;
        else if (char === '"' || char === "'") quote = char;
      }
      this.quotesCount = false;
    }
    return this.html.indexOf('>', start);
  }
}

export function attributeOf(attributes: string, name: string): string | null {
  const found = new RegExp(`(?:^|\\s)${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)'|([^\\s"'>]+))`, 'i').exec(
    attributes.slice(0, 8_192),
  );
  return found ? (found[1] ?? found[2] ?? found[3] ?? '') : null;
}
