import type { PlainRecord } from './checks.ts';

// What a service says of a model in the list that most of them give.

/** Providers have not agreed on a name for it. */
const windowNames = [
  'max_model_len',
  'context_length',
  'context_window',
  'max_context_length',
  'max_input_tokens',
];

export function contextWindowOf(entry: PlainRecord): number | null {
  const given = windowNames.map(name => entry[name]);
  const size = given.find(value => Number.isFinite(value) && Math.trunc(value as number) > 0);
  return size === undefined ? null : Math.trunc(size as number);
}

export function visionOf({ supports_vision: vision, capabilities }: PlainRecord): boolean | null {
  if (typeof vision === 'boolean') return vision;
  return Array.isArray(capabilities) ? capabilities.includes('vision') : null;
}
