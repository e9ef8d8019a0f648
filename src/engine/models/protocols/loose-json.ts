import { isRecord, isShallow, type PlainRecord } from '../../../shared/checks.ts';

// Reading what another maker's server sent: a missing or foreign member counts as an empty one.

export function recordIn(from: PlainRecord, key: string): PlainRecord {
  const value = from[key];
  return isRecord(value) ? value : {};
}

export function recordsIn(from: PlainRecord, key: string): PlainRecord[] {
  const value = from[key];
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

export function textIn(from: PlainRecord, key: string): string {
  const value = from[key];
  return typeof value === 'string' ? value : '';
}

export function countIn(from: PlainRecord, key: string): number {
  const value = from[key];
  return typeof value === 'number' ? value : 0;
}

/** Null for text that is not one JSON record. */
export function parseRecord(text: string): PlainRecord | null {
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
