const hex = (code: number, digits: number) => code.toString(16).padStart(digits, '0');

const jsonEscapes = new Map([
  ['"', '\\"'],
  ['\\', '\\\\'],
  ['\n', '\\n'],
  ['\r', '\\r'],
  ['\t', '\\t'],
]);

/**
 * The text as a JSON string literal. Digests are made of it, so it may never change: other than
 * `JSON.stringify` it writes \u0008 and \u000c, escapes the two line separators and replaces lone surrogates.
 */
export const goJsonQuote = (text: string): string => {
  const escaped = text.replace(/["\\\u0000-\u001f\u2028\u2029]|\p{Surrogate}/gu, character => {
    const code = character.charCodeAt(0);
    return jsonEscapes.get(character) ?? `\\u${hex(code >= 0xd800 && code <= 0xdfff ? 0xfffd : code, 4)}`;
  });
  return `"${escaped}"`;
};

const characterEscapes = new Map([
  ["'", "\\'"],
  ['\\', '\\\\'],
  ['\x07', '\\a'],
  ['\b', '\\b'],
  ['\t', '\\t'],
  ['\n', '\\n'],
  ['\v', '\\v'],
  ['\f', '\\f'],
  ['\r', '\\r'],
]);

/** One character between apostrophes, as the parser's error texts show it. */
export const goQuoteChar = (character: string): string => {
  const code = character.codePointAt(0)!;
  const shown = code < 32 || code === 127 ? `\\x${hex(code, 2)}` : character;
  return `'${characterEscapes.get(character) ?? shown}'`;
};
