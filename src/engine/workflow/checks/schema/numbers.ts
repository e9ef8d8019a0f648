/*
 * Orders two JSON numbers exactly, comparing as bigint wherever an integer is involved so that
 * none is rounded to a double.
 */
import type { JsonNumber } from '../json/value.ts';

const compare = <T extends number | bigint>(a: T, b: T): number => (a < b ? -1 : Number(a > b));

const compareIntToDouble = (integer: bigint, double: number): number => {
  // BigInt throws on an infinity, so 1e400 is settled here, above every integer.
  if (!Number.isFinite(double)) return double > 0 ? -1 : 1;
  const floor = Math.floor(double);
  // For 2 against 2.5 the floors tie, and the leftover fraction gives -1.
  return compare(integer, BigInt(floor)) || (double > floor ? -1 : 0);
};

/** Exact order, also between integers that no double can hold. */
export const compareJsonNumbers = (a: JsonNumber, b: JsonNumber): number => {
  if (a.isInt() && b.isInt()) return compare(a.big(), b.big());
  if (a.isInt()) return compareIntToDouble(a.big(), b.float());
  if (b.isInt()) return -compareIntToDouble(b.big(), a.float());
  return compare(a.float(), b.float());
};
