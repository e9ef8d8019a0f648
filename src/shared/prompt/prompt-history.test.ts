/*
 * Checks that prompt history survives a round trip through its file and stays within its limit.
 */
import { expect, test } from 'vitest';
import { historyLine, parseHistory, pushHistory } from './prompt-history.ts';

// Junk lines take no place in the 500: the newest text and prompts 101 to 599 remain.
test('a history file gives its last 500 texts, whatever else stands in it', () => {
  const prompts = Array.from({ length: 600 }, (_, at) => `prompt\n"${at}"`);
  const file = `${prompts.map(historyLine).join('')}\n7\n{"a"\n""\nnull\n${historyLine('newest')}`;
  expect(parseHistory(file)).toEqual([...prompts.slice(101), 'newest']);
  expect(parseHistory('')).toEqual([]);
});

// Three additions to 499 entries make 502, so "0" and "1" go.
test('a prompt is kept once in a row, and the oldest go', () => {
  const entries = Array.from({ length: 499 }, (_, at) => `${at}`);
  expect(['', 'a', 'a', 'b', 'a'].map(text => pushHistory(entries, text))).toEqual([
    false,
    true,
    false,
    true,
    true,
  ]);
  expect(entries).toHaveLength(500);
  expect([entries[0], ...entries.slice(-3)]).toEqual(['2', 'a', 'b', 'a']);
});
