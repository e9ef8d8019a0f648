/*
 * Drives KeptAnswers with a scripted `send` and looks at what went out and in which case. An
 * answer is kept first and then tried, so the tests turn on what is still in the list after a try,
 * and on what is held back while another answer is on its way.
 */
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
      // Forgetting drops the list from memory but not its file. The next read gives an equal
      // answer that is another object, so it has to be found by its JSON: by identity it would
      // stay and go out twice.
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
  // The second call tries 'left' again first, as the older one. It fails, stays in the list and is
  // passed over, and the same loop reaches 'here'.
  for (const to of ['left', 'here']) await answers.send('s', { tool: 'dispatch_send', input: { to } });
  expect(sent).toEqual(['here']);
});

test.each([
  ['arrives', []],
  ['is refused', ['답 없이']],
])('whoever hears the answer does not hear afterwards that there is none: it %s', async (how, told) => {
  const sent: unknown[] = [];
  const answers = new KeptAnswers({
    kept: new KeptLists('answers.json', isKeptAnswer),
    send: async (_id, { input }) => sent.push(input.title),
    isAnswer: () => true,
    sessions: () => ['s'],
  });
  const input = { reply_to: 'r', title: '끝' };
  const work = async () => {
    // `sent` holds 'r' as being answered while the work runs, so this is kept but not tried yet.
    // Afterwards `answered` removes it, or `sendFrom` sends it.
    await answers.send('s', { tool: 'dispatch_send', input: { ...input, title: '답 없이' } });
    // The empty text does not say that nobody is there, so the refused answer comes back as it is
    // and is not kept.
    return { text: '', isError: how !== 'arrives' };
  };
  const { isError } = await answers.sent('s', 'dispatch_send', input, work, () => true);
  if (!isError) answers.answered('s', 'r');
  await answers.sendFrom('s');
  expect(sent).toEqual(told);
});
