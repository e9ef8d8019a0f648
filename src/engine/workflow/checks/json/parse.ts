/*
 * Reads a strict JSON document by recursive descent and reports the first fault with an exact
 * message. Bytes are decoded first, then a parser object walks the text with one shared position;
 * each reading method starts at that position and leaves it just behind what it took. The first
 * error ends the parse, so nothing restores the position or the depth afterwards. Numbers stay
 * literals, and repeated keys are settled by `JsonObject`.
 */
import { goQuoteChar } from './quote.ts';
import { JsonNumber, JsonObject, type JsonValue } from './value.ts';

/** A document that is not strict JSON. Its message is shown to users as it stands. */
export class StrictJsonError extends Error {
  override readonly name = 'StrictJsonError';
}

/** Deeper documents would end in a stack overflow, here or in whoever walks the value. */
const maxDepth = 1000;

/**
 * The letter u is missing on purpose of the lookup: `escape` treats it apart because four digits
 * follow.
 */
const simpleEscapes = new Map([
  ['"', '"'],
  ['\\', '\\'],
  ['/', '/'],
  ['b', '\b'],
  ['f', '\f'],
  ['n', '\n'],
  ['r', '\r'],
  ['t', '\t'],
]);

/**
 * No other white space is skipped; a no-break space between tokens is an invalid character.
 */
const spaces = ' \t\n\r';
/**
 * Matches the longest valid start and leaves the rest to the caller: 01 yields 0, and 1. yields 1.
 */
const numberLiteral = /-?(?:0|[1-9][0-9]*)(?:\.[0-9]+)?(?:[eE][+-]?[0-9]+)?/y;
const plainCharacters = /[^"\\\u0000-\u001f]*/y;

const isHighSurrogate = (unit: number) => unit >= 0xd800 && unit <= 0xdbff;
const isLowSurrogate = (unit: number) => unit >= 0xdc00 && unit <= 0xdfff;

/**
 * Texts don't get here, since `object` calls it only when the key doesn't begin with a quote.
 */
const keyForMessage = (key: JsonValue): string => {
  if (key === null) return '<nil>';
  if (key instanceof JsonNumber) return key.lit;
  if (Array.isArray(key)) return '<array>';
  return key instanceof JsonObject ? '<object>' : String(key);
};

export class StrictJsonParser {
  private readonly text: string;
  /**
   * Index of the next unread UTF-16 unit. It is not reset, so a parser reads one document only.
   */
  private at = 0;
  private depth = 0;

  constructor(text: string) {
    // The model knows no lone surrogates; GitLab's answers may hold some.
    this.text = text.replace(/\p{Surrogate}/gu, '\ufffd');
  }

  parseDocument(): JsonValue {
    const value = this.value();
    this.skipSpace();
    if (this.at === this.text.length) return value;
    // A character that could begin a JSON token counts as a second value; any other is reported as
    // invalid.
    if (/[{}[\]:,"\-0-9tfn]/.test(this.text[this.at]!)) {
      throw new StrictJsonError('extra data after the JSON value');
    }
    throw this.unexpected('looking for beginning of value');
  }

  private value(): JsonValue {
    this.skipSpace();
    const first = this.peek();
    if (first === '{') return this.nested(() => this.object());
    if (first === '[') return this.nested(() => this.array());
    if (first === '"') return this.string();
    if (first === 't') return this.literal('true', true);
    if (first === 'f') return this.literal('false', false);
    if (first === 'n') return this.literal('null', null);
    if (first === '-' || (first >= '0' && first <= '9')) return this.number();
    throw this.unexpected('looking for beginning of value');
  }

  private nested<T>(read: () => T): T {
    // Tested before counting, so 1000 open brackets are allowed and the next one is refused.
    if (this.depth === maxDepth) throw new StrictJsonError(`nested deeper than ${maxDepth} levels`);
    this.depth++;
    // Steps over the opening bracket; `object` and `array` rely on starting behind it.
    this.at++;
    const value = read();
    this.depth--;
    return value;
  }

  private literal<T>(word: string, value: T): T {
    // Goes letter by letter so that the error names the first wrong one and the letter expected
    // there. What follows the word is left to the caller.
    for (const expected of word) {
      if (this.peek() !== expected) {
        throw this.unexpected(`in literal ${word} (expecting ${goQuoteChar(expected)})`);
      }
      this.at++;
    }
    return value;
  }

  private object(): JsonObject {
    const object = new JsonObject();
    this.skipSpace();
    if (this.peek() === '}') {
      this.at++;
      return object;
    }
    for (;;) {
      this.skipSpace();
      if (this.peek() !== '"') {
        // The wrong key is read as a value just to be shown. If it is no value either, that error
        // comes first: in {"a":1,} the closing brace is reported as an invalid character.
        throw new StrictJsonError(`object key ${keyForMessage(this.value())} is not a string`);
      }
      const key = this.string();
      this.skipSpace();
      if (this.peek() !== ':') throw this.unexpected('after object key');
      this.at++;
      object.set(key, this.value());
      if (this.ends('}', 'after object key:value pair')) return object;
    }
  }

  private array(): JsonValue[] {
    const array: JsonValue[] = [];
    this.skipSpace();
    if (this.peek() === ']') {
      this.at++;
      return array;
    }
    // After a comma a value must follow, so [1,] fails in `value` on the closing bracket.
    for (;;) {
      array.push(this.value());
      if (this.ends(']', 'after array element')) return array;
    }
  }

  /** Takes what follows a member: the closing bracket (true) or a comma (false). */
  private ends(closing: string, context: string): boolean {
    this.skipSpace();
    const next = this.peek();
    if (next !== closing && next !== ',') throw this.unexpected(context);
    this.at++;
    return next === closing;
  }

  private number(): JsonNumber {
    const literal = this.take(numberLiteral);
    if (literal === '') {
      // Only a minus sign without a digit gets here. Stepping over it makes the error name what
      // comes next: the x in -x, or the end of the text.
      this.at++;
      throw this.unexpected('in numeric literal');
    }
    return new JsonNumber(literal);
  }

  private string(): string {
    this.at++;
    let text = '';
    for (;;) {
      text += this.take(plainCharacters);
      const next = this.peek();
      // Anything else that stops the run of plain characters is an unescaped control character,
      // such as a raw tab.
      if (next !== '"' && next !== '\\') throw this.unexpected('in string literal');
      this.at++;
      if (next === '"') return text;
      text += this.escape();
    }
  }

  private escape(): string {
    const letter = this.peek();
    const simple = simpleEscapes.get(letter);
    // Checked before the position moves, so that the error names the letter after the backslash.
    if (simple === undefined && letter !== 'u') throw this.unexpected('in string escape code');
    this.at++;
    return simple ?? this.unicodeEscape();
  }

  private unicodeEscape(): string {
    const unit = this.fourHexDigits();
    if (isHighSurrogate(unit) && this.text.startsWith('\\u', this.at)) {
      const second = this.at;
      this.at += 2;
      const low = this.fourHexDigits();
      if (isLowSurrogate(low)) return String.fromCharCode(unit, low);
      // It was no second half: it is read again as an escape of its own.
      this.at = second;
    }
    return isHighSurrogate(unit) || isLowSurrogate(unit) ? '\ufffd' : String.fromCharCode(unit);
  }

  private fourHexDigits(): number {
    const start = this.at;
    while (this.at < start + 4) {
      if (!/[0-9a-fA-F]/.test(this.peek())) throw this.unexpected('in \\u hexadecimal character escape');
      this.at++;
    }
    return Number.parseInt(this.text.slice(start, this.at), 16);
  }

  private skipSpace(): void {
    // Reaching the end is fine here, unlike in `peek`; the end is an error only where something
    // must follow.
    while (this.at < this.text.length && spaces.includes(this.text[this.at]!)) this.at++;
  }

  /** What the sticky pattern matches here, which can be nothing. */
  private take(pattern: RegExp): string {
    const start = this.at;
    // The patterns are shared by all parsers and remember their last position, so it has to be set
    // before each use.
    pattern.lastIndex = start;
    if (pattern.test(this.text)) this.at = pattern.lastIndex;
    return this.text.slice(start, this.at);
  }

  /** The next UTF-16 unit. Wherever it is asked for, something has to follow. */
  private peek(): string {
    if (this.at >= this.text.length) throw new StrictJsonError('unexpected EOF');
    return this.text[this.at]!;
  }

  /**
   * Returns the error instead of throwing it, so each caller's own `throw` ends its path. The
   * character is taken as a whole code point, so a surrogate pair is not shown in halves.
   */
  private unexpected(context: string): StrictJsonError {
    if (this.at >= this.text.length) return new StrictJsonError('unexpected EOF');
    const character = String.fromCodePoint(this.text.codePointAt(this.at)!);
    return new StrictJsonError(`invalid character ${goQuoteChar(character)} ${context}`);
  }
}

const decodeUtf8 = (bytes: Uint8Array): string => {
  try {
    // Without `fatal`, bad bytes would turn into U+FFFD unnoticed; without `ignoreBOM`, the
    // decoder would drop a leading byte order mark before the parser could refuse it.
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw new StrictJsonError('invalid UTF-8');
  }
};

/** Reads one JSON document; fails with a `StrictJsonError`. A byte order mark is a stray character. */
export const parseStrictJson = (document: string | Uint8Array): JsonValue =>
  new StrictJsonParser(typeof document === 'string' ? document : decodeUtf8(document)).parseDocument();
