/**
 * Reads the markup within a paragraph or item into nested nodes, going from left to right. A
 * reader first finds where code lies and makes a copy of the text in which markers inside code are
 * blanked; then it jumps from one special character to the next, gathers plain text between them,
 * and turns it into a node just before another node is added. The content of links and emphasis
 * goes to a new reader one level deeper. What a failed search has learned holds for one reader
 * only, and relies on positions that only rise.
 */
export type InlineNode =
  | { kind: 'text'; text: string }
  | { kind: 'code'; text: string }
  | { kind: 'bold'; children: InlineNode[] }
  | { kind: 'italic'; children: InlineNode[] }
  | { kind: 'link'; children: InlineNode[]; url: string };

/** Emphasis inside emphasis beyond this is shown as text. */
const maxDepth = 16;

const escapable = new Set('\\`*_[]()#|>-');
/**
 * Shared by all readers, nested ones too, and a global pattern keeps its position between calls:
 * set `lastIndex` before each use.
 */
const special = /[\\`*_[]/g;
/**
 * `$` stands for the end of the whole text here, so a search from within the text finds something
 * even without a blank or ")".
 */
const addressEnd = /[)\s]|$/g;
const wordCharacter = /[A-Za-z0-9_]/;

/** The first "]" after some position, where its line begins, and the address behind it if there is one. */
type LabelEnd = { bracket: number; lineStart: number; url: string | null; end: number };

type Found = { node: InlineNode; end: number };

export function parseInline(text: string, depth = 0): InlineNode[] {
  const reader = new InlineReader(text, depth);
  return reader.read();
}

/** The code in a text: where it begins behind its backticks, and where these come again. */
function codesIn(text: string): Map<number, number> {
  // Later runs overwrite earlier ones, which leaves the last position of each length of run.
  const last = new Map(Array.from(text.matchAll(/`+/g), ({ 0: run, index }) => [run, index]));
  const codes = new Map<number, number>();
  // An escaped backtick is consumed here and opens nothing. `closing` has no such case, since a
  // backslash within code is an ordinary character.
  const opening = /\\[\\`]|`+/g;
  const closing = /`+/g;
  for (let found = opening.exec(text); found; found = opening.exec(text)) {
    const [run] = found;
    // Without a later run of the same length there is no code. This also guarantees that the loop
    // below ends, and spares a scan to the end for each lone run.
    if ((last.get(run) ?? 0) <= found.index) continue;
    closing.lastIndex = opening.lastIndex;
    let close = closing.exec(text)!;
    while (close[0] !== run) close = closing.exec(text)!;
    // In "`` a ` b ``" the single backtick at 5 is passed over and the pair at 9 closes, so 2 maps
    // to 9.
    codes.set(opening.lastIndex, close.index);
    opening.lastIndex = closing.lastIndex;
  }
  return codes;
}

class InlineReader {
  private readonly text: string;
  private readonly codes: Map<number, number>;
  /** The text with its code blanked: nothing in there closes emphasis. */
  private readonly prose: string;
  private readonly depth: number;
  private readonly nodes: InlineNode[] = [];
  private plain = '';
  // What was searched for once is remembered: a long line of lone markers would cost its square.
  private readonly unclosed = new Set<string>();
  /**
   * For each marker, the position up to which a search for its end has already failed.
   */
  private readonly barren: { [marker: string]: number } = {};
  private addressEnd = -1;
  /**
   * The bracket at -1 lies before any position, so the first link makes a search.
   */
  private label: LabelEnd = { bracket: -1, lineStart: 0, url: null, end: 0 };

  constructor(text: string, depth: number) {
    this.text = text;
    this.codes = codesIn(text);
    let end = 0;
    let prose = '';
    for (const [start, close] of this.codes) {
      // One character replaces one, so a position in `prose` is valid in `text` too. In "*`a*`*"
      // the star at 3 becomes a dot and the one at 5 closes.
      prose += text.slice(end, start) + text.slice(start, close).replace(/[*_]/g, '.');
      end = close;
    }
    this.prose = prose + text.slice(end);
    this.depth = depth;
  }

  read(): InlineNode[] {
    const { text } = this;
    let at = 0;
    while (at < text.length) {
      special.lastIndex = at;
      const next = special.exec(text)?.index ?? text.length;
      this.plain += text.slice(at, next);
      if (next === text.length) break;
      at = this.readSpecial(next);
    }
    this.flush();
    return this.nodes;
  }

  /** Reads what begins at a special character and gives the position after it. */
  private readSpecial(at: number): number {
    const { text } = this;
    const character = text[at]!;
    if (character === '\\') {
      const next = text[at + 1];
      const escaped = next !== undefined && escapable.has(next);
      // A backslash before any other character, or at the end of the text, is shown itself.
      this.plain += escaped ? next : character;
      return at + (escaped ? 2 : 1);
    }
    if (character === '`') return this.readCode(at);
    const found = character === '[' ? this.link(at) : this.emphasis(at, character);
    if (!found) {
      this.plain += character;
      return at + 1;
    }
    this.flush();
    this.nodes.push(found.node);
    return found.end;
  }

  private readCode(at: number): number {
    const { text } = this;
    let start = at;
    while (text[start] === '`') start += 1;
    const run = text.slice(at, start);
    const close = this.codes.get(start);
    if (close === undefined) {
      this.plain += run;
      return start;
    }
    let code = text.slice(start, close);
    // One blank on each side goes, so that code can begin or end with a backtick. Code of one or
    // two characters stays as it is.
    if (code.length > 2 && code.startsWith(' ') && code.endsWith(' ')) code = code.slice(1, -1);
    this.flush();
    this.nodes.push({ kind: 'code', text: code });
    return close + run.length;
  }

  private link(at: number): Found | null {
    // As long as the remembered "]" is not behind us it is still the first one, so a row of "["
    // shares one search. When there is none, the length of the text stands in and no search
    // follows.
    if (this.label.bracket < at) this.label = this.nextLabelEnd(at);
    const { bracket, lineStart, url, end } = this.label;
    // A line that begins after the "[" means that the label contains a line break.
    if (url === null || lineStart > at || this.depth >= maxDepth) return null;
    const children = parseInline(this.text.slice(at + 1, bracket), this.depth + 1);
    return { node: { kind: 'link', children, url }, end };
  }

  private nextLabelEnd(from: number): LabelEnd {
    const { text } = this;
    const bracket = text.indexOf(']', from);
    if (bracket < 0) return { bracket: text.length, lineStart: 0, url: null, end: 0 };
    const lineStart = from + text.slice(from, bracket).lastIndexOf('\n') + 1;
    const start = bracket + 2;
    if (text[bracket + 1] !== '(') return { bracket, lineStart, url: null, end: 0 };
    // An end found earlier that still lies ahead is also the first one from here, as nothing
    // between could have ended the address.
    if (this.addressEnd < start) {
      addressEnd.lastIndex = start;
      this.addressEnd = addressEnd.exec(text)!.index;
    }
    const url = text[this.addressEnd] === ')' ? text.slice(start, this.addressEnd) : null;
    return { bracket, lineStart, url, end: this.addressEnd + 1 };
  }

  private emphasis(at: number, marker: string): Found | null {
    const { text } = this;
    const double = text[at + 1] === marker;
    const start = at + (double ? 2 : 1);
    const first = text[start];
    // A marker before a blank or at the end opens nothing, so `2 * 3 * 4` stays text. When a pair
    // fails, its second marker is tried alone: `**a*` becomes a star and an italic a.
    if (this.depth >= maxDepth || first === undefined || /\s/.test(first)) return null;
    // `_` within a word opens nothing, as in `snake_case_name`; `*` may, as in `2*3*4`.
    if (marker === '_' && at > 0 && wordCharacter.test(text[at - 1]!)) return null;
    const close = double ? this.closingPair(marker, start) : this.closingMarker(marker, start);
    if (close < 0) return null;
    const children = parseInline(text.slice(start, close), this.depth + 1);
    return { node: { kind: double ? 'bold' : 'italic', children }, end: close + (double ? 2 : 1) };
  }

  private closingPair(marker: string, start: number): number {
    const { text } = this;
    const pair = marker + marker;
    // Begins one further on, so that the content is never empty. In `***both***` the pair is found
    // at 7 and moved to 8, which leaves `*both*` to the inner reader.
    let close = this.find(pair, start + 1);
    while (close >= 0) {
      // In "***both***" the inner marker belongs to the content.
      if (text[start] === marker && text[close + 2] === marker) close += 1;
      if (this.endsWord(marker, close + 2)) return close;
      close = this.find(pair, close + 2);
    }
    this.unclosed.add(pair);
    return -1;
  }

  private closingMarker(marker: string, start: number): number {
    const text = this.prose;
    // This start lies in a stretch already searched in vain.
    if (start < (this.barren[marker] ?? 0)) return -1;
    let at = start;
    for (; at < text.length && text[at] !== '\n'; at += 1) {
      if (text[at] !== marker) continue;
      // Two markers together belong to bold text inside and are stepped over as one.
      if (text[at + 1] === marker) {
        at += 1;
        continue;
      }
      // A marker behind a blank may open but not close. In `*a *b*` the search from the first star
      // stops at 3, and the star there finds its end at 5.
      if (/\s/.test(text[at - 1]!)) break;
      if (this.endsWord(marker, at + 1)) return at;
    }
    this.barren[marker] = at;
    return -1;
  }

  private endsWord(marker: string, after: number): boolean {
    // Only ASCII letters, digits and "_" count as part of a word, so `_a_` also closes right
    // before a Korean syllable.
    return marker !== '_' || !wordCharacter.test(this.text[after] ?? '');
  }

  private find(what: string, from: number): number {
    if (this.unclosed.has(what)) return -1;
    const at = this.prose.indexOf(what, from);
    if (at < 0) this.unclosed.add(what);
    return at;
  }

  private flush(): void {
    if (this.plain) this.nodes.push({ kind: 'text', text: this.plain });
    this.plain = '';
  }
}
