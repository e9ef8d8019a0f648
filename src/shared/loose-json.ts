import { isRecord, isShallow, type PlainRecord } from './checks.ts';

// Reading what another maker's server sent: a missing or foreign member counts as an empty one.

export const recordOf = (value: unknown): PlainRecord => (isRecord(value) ? value : {});
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

export const recordIn = (from: PlainRecord, key: string): PlainRecord => recordOf(from[key]);
export const textIn = (from: PlainRecord, key: string): string => textOf(from[key]);

export function recordsIn(from: PlainRecord, key: string): PlainRecord[] {
  const value = from[key];
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

export function countIn(from: PlainRecord, key: string): number {
  const value = from[key];
  return typeof value === 'number' ? value : 0;
}

/** Null for text that is not one JSON record. */
export function parseRecord(text: string): PlainRecord | null {
  // A failed parse is dear, and some programs write their whole log between their records.
  if (!/^\s*\{/.test(text)) return null;
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}

/** What a model wrote as a tool's arguments; text that is no usable JSON record is kept for the tool to refuse. */
export function parseToolArguments(text: string): PlainRecord {
  if (text.trim() === '') return {};
  const input = parseRecord(text);
  return input && isShallow(input) ? input : { _raw_arguments: text };
}
