import { isRecord } from '../../shared/checks.ts';

/**
 * The `hooks` of several layers as one: lists are joined, and an entry that stands in two layers runs once.
 * A value of the wrong kind stays in the result, for the parser to refuse: were it dropped or replaced, a
 * folder's file could switch off the hooks of the layers before it.
 */
export function mergeHookLayers(layers: unknown[]): unknown {
  const given = layers.filter(layer => layer !== undefined && layer !== null);
  if (given.length === 0) return undefined;
  const merged = new Map<string, unknown>();
  for (const layer of given) {
    if (!isRecord(layer)) return layer;
    for (const [event, entries] of Object.entries(layer)) {
      merged.set(event, joined(merged.get(event) ?? [], entries));
    }
  }
  return Object.fromEntries(merged);
}

function joined(before: unknown, entries: unknown): unknown {
  if (!Array.isArray(before)) return before;
  if (!Array.isArray(entries)) return entries;
  const byText = new Map([...before, ...entries].map(entry => [JSON.stringify(entry), entry]));
  return [...byText.values()];
}
