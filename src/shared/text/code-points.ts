export function codePointLength(text: string): number {
  return [...text].length;
}

/** Most texts have none: taking them apart into characters would be the longest part of showing a long conversation. */
const hasPairs = (text: string) => /[\ud800-\udfff]/.test(text);

export function firstCodePoints(text: string, count: number): string {
  if (text.length <= count) return text;
  const start = text.slice(0, count);
  if (!hasPairs(start)) return start;
  return [...text.slice(0, 2 * count)].slice(0, count).join('');
}

export function lastCodePoints(text: string, count: number): string {
  if (text.length <= count) return text;
  const end = text.slice(-count);
  if (!hasPairs(end)) return end;
  return [...text.slice(-2 * count)].slice(-count).join('');
}

/** Orders texts by code point, for `sort`. Plain comparison orders by UTF-16 unit, which puts emoji too early. */
export function compareCodePoints(a: string, b: string): number {
  const shorter = Math.min(a.length, b.length);
  for (let at = 0; at < shorter; at += 1) {
    const one = a.charCodeAt(at);
    const other = b.charCodeAt(at);
    if (one !== other) return rank(one) - rank(other);
  }
  return a.length - b.length;
}

/** Lifts the halves of surrogate pairs above all other units. */
const rank = (unit: number) => (unit >= 0xd800 && unit <= 0xdfff ? unit + 0x2800 : unit);
