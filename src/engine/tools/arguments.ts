import { isRecord, type PlainRecord } from '../../shared/checks.ts';
import { ToolError } from '../../shared/errors.ts';

/** The text as the model gave it, untrimmed; it must hold more than blanks. */
export function requiredStringArg(input: PlainRecord, key: string): string {
  const value = input[key];
  if (typeof value !== 'string' || value.trim() === '') throw new ToolError(`${key} is required`);
  return value;
}

/** Null also for the empty text. */
export function stringArg(input: PlainRecord, key: string): string | null {
  const value = input[key] ?? '';
  if (typeof value !== 'string') throw new ToolError(`${key} must be a string`);
  return value === '' ? null : value;
}

/** Models often write numbers as texts, so a text that is one number literal counts too. */
export function numberArg(input: PlainRecord, key: string): number | null {
  const value = input[key] ?? null;
  if (value === null) return null;
  const filled = typeof value === 'string' && value.trim() !== '';
  const number = filled ? Number(value) : value;
  if (typeof number !== 'number' || !Number.isFinite(number)) throw new ToolError(`${key} must be a number`);
  return number;
}

export function booleanArg(input: PlainRecord, key: string): boolean | null {
  const value = input[key] ?? null;
  if (value === null) return null;
  if (value === true || value === 'true') return true;
  if (value === false || value === 'false') return false;
  throw new ToolError(`${key} must be true or false`);
}

/** The hint for the first key of a call that differs from a property of the tool only in letter case. */
export function keySpellingError(parameters: PlainRecord, input: PlainRecord): string | null {
  if (!isRecord(parameters.properties)) return null;
  const names = Object.keys(parameters.properties);
  for (const key of Object.keys(input)) {
    if (names.includes(key)) continue;
    const name = names.find(name => name.toLowerCase() === key.toLowerCase());
    if (name !== undefined) return `invalid input: key "${key}" must be spelled "${name}"`;
  }
  return null;
}
