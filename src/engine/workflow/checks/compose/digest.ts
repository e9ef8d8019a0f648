import { compareCodePoints } from '../../../../shared/text/code-points.ts';
import { sha256Digest } from '../../pack/digest.ts';
import { pyFloatRepr } from '../json/python.ts';
import { JsonNumber, type JsonValue } from '../json/value.ts';

const shortEscapes = new Map([
  ['"', '\\"'],
  ['\\', '\\\\'],
  ['\n', '\\n'],
  ['\r', '\\r'],
  ['\t', '\\t'],
  ['\b', '\\b'],
  ['\f', '\\f'],
]);

const canonicalString = (text: string): string => {
  const escaped = text.replace(
    /["\\\u0000-\u001f]/g,
    character =>
      shortEscapes.get(character) ?? `\\u00${character.charCodeAt(0).toString(16).padStart(2, '0')}`,
  );
  return `"${escaped}"`;
};

const canonicalNumber = (number: JsonNumber): string => {
  if (number.isInt()) return number.lit === '-0' ? '0' : number.lit;
  const double = number.float();
  return Number.isFinite(double) ? pyFloatRepr(double) : String(double);
};

/** One text for every way to write the same document: keys in the order of their UTF-8 bytes, no blanks. */
export const contractCanonicalJson = (value: JsonValue): string => {
  if (value === null || typeof value === 'boolean') return String(value);
  if (typeof value === 'string') return canonicalString(value);
  if (value instanceof JsonNumber) return canonicalNumber(value);
  if (Array.isArray(value)) return `[${value.map(contractCanonicalJson).join()}]`;
  // Code points and their UTF-8 bytes stand in the same order.
  const members = [...value.keys]
    .sort(compareCodePoints)
    .map(key => `${canonicalString(key)}:${contractCanonicalJson(value.value(key))}`);
  return `{${members.join()}}`;
};

export const contractDigest = (value: JsonValue): string => sha256Digest(contractCanonicalJson(value));
