import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { isKeptAnswer, KeptAnswers } from './kept-answers.ts';
import { KeptLists } from './kept-lists.ts';

test('an answer that goes out while its session closes is not sent once more', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'oru-answers-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const kept = new KeptLists('answers.json', isKeptAnswer, () => folder);
  let sent = 0;
  const answers = new KeptAnswers({
    kept,
    send: async id => {
      sent += 1;
      if (sent === 1) kept.forget(id);
    },
    isAnswer: () => true,
    sessions: () => [],
  });
  await answers.send('s', { tool: 'dispatch_send', input: { title: '끝' } });
  expect([sent, kept.of('s')]).toEqual([1, []]);
});

test('an answer that nobody takes any more keeps back none that comes after it', async () => {
  const sent: unknown[] = [];
  const answers = new KeptAnswers({
    kept: new KeptLists('answers.json', isKeptAnswer),
    send: async (_id, { input }) => {
      if (input.to === 'left') throw new Error('no active session has that address');
      sent.push(input.to);
    },
    isAnswer: () => true,
    sessions: () => [],
  });
  for (const to of ['left', 'here']) await answers.send('s', { tool: 'dispatch_send', input: { to } });
  expect(sent).toEqual(['here']);
});
