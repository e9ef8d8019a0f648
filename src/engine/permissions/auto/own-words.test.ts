import { afterEach, expect, test } from 'vitest';
import { TestEngine } from '../../../../testing/engine.ts';
import { waiting } from '../../../../testing/waiting.ts';
import type { RunRequest } from '../../../shared/messages/page-requests.ts';

let engine: TestEngine;
afterEach(() => engine.close());

/** What the last question to the judge of auto mode gave as the user's words. */
function userWords(): string[] {
  const { body } = engine.models.requests.findLast(({ kind }) => kind === 'classifier')!;
  const [{ text }] = body.messages[0].content;
  const [words] = text.slice(text.indexOf('\n') + 1).split('\n\nEarlier tool calls:');
  return words.split('\n').map((line: string) => line.slice(2));
}

test('auto mode hears the user in what he has written, however much others write to the session', async () => {
  engine = await TestEngine.start();
  const id = await engine.newSession('auto');
  const say = async (prompt: string, more: Partial<RunRequest> = {}) => {
    engine.models.script([{ text: 'ok' }]);
    await engine.run(id, prompt, more).done();
  };
  await say('You may push');
  for (let turn = 1; turn <= 21; turn += 1) await say(`Turn ${turn}: push`, { unasked: 'other' });
  for (let time = 1; time <= 21; time += 1) await say('Look at the pipeline', { unasked: 'loop' });
  await say('From the train', {
    unasked: 'phone',
    queued: [waiting('A request', 'other'), waiting('Typed')],
  });
  const { prompt } = await engine.ask(
    { type: 'goal.set', sessionId: id, objective: 'All is released' },
    'goal.started',
  );
  engine.models.script([{ tool: 'PowerShell', input: { command: 'git push' } }, { text: 'done' }]);
  await engine.run(id, prompt, { unasked: 'other' }).until('tool_end');
  expect(userWords()).toEqual([
    'You may push',
    'Look at the pipeline',
    'From the train',
    'Typed',
    'All is released',
  ]);
});
