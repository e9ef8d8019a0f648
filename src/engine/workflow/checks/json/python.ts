/*
 * Prints JSON values and strips text the way Python does. `pyRepr` walks a value recursively and
 * leaves floats and texts to their own printers, while integers keep their literal at any size.
 * Whether a number is an int or a float depends on how it was written, not on its value.
 */
import { JsonNumber, type JsonValue } from './value.ts';

// The findings read word for word like those of the workflow's reference validators, which are Python programs.

export const pyTypeName = (value: JsonValue): string => {
  if (value === null) return 'NoneType';
  if (typeof value === 'boolean') return 'bool';
  if (typeof value === 'string') return 'str';
  if (value instanceof JsonNumber) return value.isInt() ? 'int' : 'float';
  return Array.isArray(value) ? 'list' : 'dict';
};

export const pyFloatRepr = (double: number): string => {
  if (Number.isNaN(double)) return 'nan';
  const sign = double < 0 ? '-' : '';
  if (!Number.isFinite(double)) return `${sign}inf`;
  // Without an argument, `toExponential` gives as many digits as the double needs. For 123.456
  // that is 1.23456e+2, so the digits are 123456, the exponent is 2, and the point goes behind the
  // third digit.
  const [mantissa, exponentText] = Math.abs(double).toExponential().split('e') as [string, string];
  const digits = mantissa.replace('.', '');
  const exponent = Number(exponentText);
  // Exponents from -4 to 15 print as decimals. Outside, the exponent has a sign and at least two
  // digits, as in 1e-05.
  if (exponent < -4 || exponent >= 16) {
    const exponentSign = exponent < 0 ? '-' : '+';
    return `${sign}${mantissa}e${exponentSign}${String(Math.abs(exponent)).padStart(2, '0')}`;
  }
  if (exponent < 0) return `${sign}0.${'0'.repeat(-exponent - 1)}${digits}`;
  // Missing places are filled with zeros: 1E2 has the single digit 1, padded to 100, and the empty
  // rest becomes 0, giving 100.0.
  const whole = digits.slice(0, exponent + 1).padEnd(exponent + 1, '0');
  return `${sign}${whole}.${digits.slice(exponent + 1) || '0'}`;
};

const shortEscapes = new Map([
  ['\\', '\\\\'],
  ['\t', '\\t'],
  ['\n', '\\n'],
  ['\r', '\\r'],
]);

const codeEscape = (character: string): string => {
  const code = character.codePointAt(0)!;
  const hex = code.toString(16);
  if (code < 0x100) return `\\x${hex.padStart(2, '0')}`;
  return code < 0x10000 ? `\\u${hex.padStart(4, '0')}` : `\\U${hex.padStart(8, '0')}`;
};

export const pyStrRepr = (text: string): string => {
  const quote = text.includes("'") && !text.includes('"') ? '"' : "'";
  // Letters, marks, numbers, punctuation, symbols and the plain space stand as they are; other
  // spaces such as U+00A0 are escaped. The u flag keeps characters beyond U+FFFF in one piece.
  const escaped = text.replace(/['"\\]|[^ \p{L}\p{M}\p{N}\p{P}\p{S}]/gu, character => {
    if (character === quote) return `\\${character}`;
    if (character === "'" || character === '"') return character;
    return shortEscapes.get(character) ?? codeEscape(character);
  });
  return quote + escaped + quote;
};

export const pyRepr = (value: JsonValue): string => {
  if (value === null) return 'None';
  if (typeof value === 'boolean') return value ? 'True' : 'False';
  if (typeof value === 'string') return pyStrRepr(value);
  if (value instanceof JsonNumber) {
    if (!value.isInt()) return pyFloatRepr(value.float());
    // An integer has no negative zero in Python, so the sign is dropped.
    return value.lit === '-0' ? '0' : value.lit;
  }
  if (Array.isArray(value)) return `[${value.map(pyRepr).join(', ')}]`;
  return `{${value.keys.map(key => `${pyStrRepr(key)}: ${pyRepr(value.value(key))}`).join(', ')}}`;
};

/** A text unchanged, any other value as `pyRepr` prints it. */
export const pyText = (value: JsonValue): string => (typeof value === 'string' ? value : pyRepr(value));

/**
 * Looking at single UTF-16 units is enough, because none of these characters needs a surrogate
 * pair.
 */
export const isPySpace = (unit: number): boolean =>
  (unit >= 0x09 && unit <= 0x0d) ||
  (unit >= 0x1c && unit <= 0x20) ||
  (unit >= 0x2000 && unit <= 0x200a) ||
  [0x85, 0xa0, 0x1680, 0x2028, 0x2029, 0x202f, 0x205f, 0x3000].includes(unit);

/** Strips what Python counts as white space, which is neither JSON's set nor that of `trim`. */
export const pyStrip = (text: string): string => {
  let start = 0;
  let end = text.length;
  while (start < end && isPySpace(text.charCodeAt(start))) start++;
  // The bound at `start` stops the second loop on a text of nothing but white space, which becomes
  // empty.
  while (end > start && isPySpace(text.charCodeAt(end - 1))) end--;
  return text.slice(start, end);
};
