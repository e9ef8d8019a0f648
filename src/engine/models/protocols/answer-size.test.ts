/*
 * Floods each stream reader with one kind of content and checks that it stops with an error while
 * what had come stays readable. Each row gives the kind, a maker for a new reader and a function
 * from the round's number to its event. The number matters where a block has to be opened in round
 * 0 before deltas can fill it, or where each round opens another block.
 */
import { expect, test } from 'vitest';
import type { ContentBlock, StreamReader } from '../types.ts';
import { AnthropicStreamReader } from './anthropic.ts';
import { OllamaStreamReader } from './ollama.ts';
import { OpenAiStreamReader } from './openai.ts';

/**
 * At 1,000 characters a round, the limit of a million is passed after about a thousand rounds,
 * well within the 5,000 of the loop.
 */
const long = 'x'.repeat(1_000);
const started = (index: number, type: string) => ({
  type: 'content_block_start',
  index,
  content_block: { type },
});
const delta = (fields: object) => ({ type: 'content_block_delta', index: 0, delta: fields });
const choice = (fields: object) => ({ choices: [{ delta: fields }] });
const call = (fields: object) => choice({ tool_calls: [fields] });
const anthropic = () => new AnthropicStreamReader({});
const openAi = () => new OpenAiStreamReader({});
const ollama = () => new OllamaStreamReader({});

test.each<[string, () => StreamReader, (count: number) => object]>([
  ['text', anthropic, n => (n === 0 ? started(0, 'text') : delta({ type: 'text_delta', text: long }))],
  [
    'signature',
    anthropic,
    n => (n === 0 ? started(0, 'thinking') : delta({ type: 'signature_delta', signature: long })),
  ],
  [
    'tool input',
    anthropic,
    n => (n === 0 ? started(0, 'tool_use') : delta({ type: 'input_json_delta', partial_json: long })),
  ],
  ['blocks', anthropic, n => started(n, 'tool_use')],
  ['text', openAi, () => choice({ content: long })],
  ['thinking', openAi, () => choice({ reasoning: long })],
  ['tool input', openAi, () => call({ index: 0, function: { arguments: long } })],
  ['calls', openAi, index => call({ index })],
  ['text', ollama, () => ({ message: { content: long } })],
  ['thinking', ollama, () => ({ message: { thinking: long } })],
  ['calls', ollama, () => ({ message: { tool_calls: [{}] } })],
  ['tool input', ollama, () => ({ message: { tool_calls: [{ function: { arguments: { long } } }] } })],
])('an answer with %s without end is stopped, and what had come is kept', (_what, make, event) => {
  const reader = make();
  // The Ollama reader is fed bare JSON lines, the other two get server-sent event lines.
  const prefix = reader instanceof OllamaStreamReader ? '' : 'data: ';
  const flood = () => {
    for (let n = 0; n < 5_000; n += 1) reader.line(prefix + JSON.stringify(event(n)));
  };
  expect(flood).toThrow('the answer was stopped because it grew too large');
  // Blocks without text, such as tool calls, count as 0 here; the check of the number of blocks
  // covers them.
  const length = (block: ContentBlock) => ('text' in block ? block.text.length : 0);
  expect(reader.partial().reduce((sum, block) => sum + length(block), 0)).toBeLessThanOrEqual(1_000_000);
  // A block costs 2,000 even when empty, so 500 of them use up the whole million.
  expect(reader.result().blocks.length).toBeLessThanOrEqual(500);
});
