import { isRecord } from '../../shared/checks.ts';

/** Names through which a file could reach into the objects that its settings are copied to. */
const reservedNames = new Set(['__proto__', 'constructor', 'prototype']);
const maxDepth = 100;

export function isReservedName(name: string): boolean {
  return reservedNames.has(name);
}

/** A copy without the reserved names at any depth. Fails for nesting that no honest file has. */
export function cleanCopy<T>(value: T, depth = 0): T {
  if (depth > maxDepth) throw new Error('nested too deeply');
  if (Array.isArray(value)) return value.map(item => cleanCopy(item, depth + 1)) as T;
  if (!isRecord(value)) return value;
  const kept = Object.entries(value).filter(([name]) => !isReservedName(name));
  return Object.fromEntries(kept.map(([name, item]) => [name, cleanCopy(item, depth + 1)])) as T;
}

export function getKeyPath(path: string[], settings: unknown): unknown {
  let value = settings;
  for (const name of path) {
    if (!isRecord(value) || !Object.hasOwn(value, name)) return undefined;
    value = value[name];
  }
  return value;
}
