import { isRecord, isShallow, type PlainRecord } from '../../../shared/checks.ts';
import { recordOf } from '../../../shared/loose-json.ts';
import type { ModelUsage } from '../types.ts';

// What programs write of a model call. Whatever is missing or odd counts as nothing.

export const numberOf = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : 0;

/** The arguments of a tool call. */
export const inputOf = (value: unknown): PlainRecord => (isRecord(value) && isShallow(value) ? value : {});

/** What a call has used, with what it took from a cache. */
export function usageOf(value: unknown): ModelUsage {
  const usage = recordOf(value);
  const { input_tokens, cache_read_input_tokens, cache_creation_input_tokens, output_tokens } = usage;
  const input = [input_tokens, cache_read_input_tokens, cache_creation_input_tokens].map(numberOf);
  return { input: input.reduce((sum, part) => sum + part), output: numberOf(output_tokens) };
}
