import { parseStrictJson } from '../json/parse.ts';

/** Indentation can make much of little: a deep list of a megabyte would grow to a gigabyte. */
const maxLength = 16 * 1024 * 1024;

const token = /"[^"\\]*(?:\\.[^"\\]*)*"|[{}[\],:]|[^\s{}[\],:"]+/g;

/**
 * The same JSON with two blanks a level. Works on the text, not on its value, so that numbers, escapes, the
 * order of keys and repeated keys stay as they were written.
 */
export const prettyJson = (json: string): string => {
  parseStrictJson(json);
  const tokens = json.match(token) ?? [];
  const pieces: string[] = [];
  let length = 0;
  let level = 0;
  const put = (piece: string) => {
    length += piece.length;
    if (length > maxLength) throw new Error('too large when indented');
    pieces.push(piece);
  };
  const newLine = () => put(`\n${'  '.repeat(level)}`);
  for (let at = 0; at < tokens.length; at++) {
    const piece = tokens[at]!;
    if (piece === '{' || piece === '[') {
      const next = tokens[at + 1]!;
      if (next === '}' || next === ']') {
        put(piece + next);
        at++;
      } else {
        put(piece);
        level++;
        newLine();
      }
    } else if (piece === '}' || piece === ']') {
      level--;
      newLine();
      put(piece);
    } else if (piece === ',') {
      put(piece);
      newLine();
    } else {
      put(piece === ':' ? ': ' : piece);
    }
  }
  return pieces.join('');
};
