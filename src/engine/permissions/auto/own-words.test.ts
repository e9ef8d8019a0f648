import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { TestEngine } from '../../../../testing/engine.ts';
import { waiting } from '../../../../testing/waiting.ts';
import type { RunRequest } from '../../../shared/messages/page-requests.ts';

let engine: TestEngine;
afterEach(() => engine.close());

/** The last question to the judge of auto mode. */
function question(): string {
  const { body } = engine.models.requests.findLast(({ kind }) => kind === 'classifier')!;
  return body.messages[0].content[0].text;
}

/** What it gave as the user's words, each with what the agent had said before it. */
function userWords(): string[] {
  const [, words] = /^User messages:\n(.*?)\n\n/s.exec(question())!;
  const lines = words!.replaceAll(/\n {2}\[.*?: "(.*)"\]/g, ' ($1)').split('\n');
  return lines.map(line => line.slice(2));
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
    'From the train (ok)',
    'Typed',
    'All is released',
  ]);
});

let id: string;
let modelFetch: typeof fetch;
const say = async (prompt: string, answer = 'ok', more: Partial<RunRequest> = {}) => {
  engine.models.script([[{ text: answer }]]);
  await engine.run(id, prompt, more).done();
};
const reopen = async () => {
  engine.restart();
  await engine.ask({ type: 'session.open', sessionId: id }, 'session.view');
};
const compact = async () => {
  const request = { type: 'session.compact', sessionId: id, directive: 'short' } as const;
  id = (await engine.ask(request, 'session.continued')).to!;
};

test.each<[what: string, happened: () => Promise<unknown>, shown: string[]]>([
  ['what an answer is about', () => say('Hi', 'Push?'), ['Hi', 'Now (Push?)']],
  [
    'no answer to what was asked after it was written',
    async () => {
      const asks = () => {
        run.add('Yes');
        return [{ text: 'Push?' }];
      };
      engine.models.script([asks]);
      const run = engine.run(id, 'Hi');
      await run.done();
      await say('Yes', 'ok', { id: waiting('Yes').id });
    },
    ['Hi', 'Yes', 'Now (ok)'],
  ],
  [
    'no answer that comes by itself',
    async () => {
      await say('Hi', 'Push?');
      await say('Go on', 'Push?', { unasked: 'loop' });
      await say('Yes', 'ok', { unasked: 'other' });
    },
    ['Hi', 'Go on', 'Now (ok)'],
  ],
  [
    'what was said before it was opened again',
    () => say('No commits').then(reopen),
    ['No commits', 'Now (ok)'],
  ],
  [
    'what was said before it was summed up, twice',
    async () => {
      await say('No commits');
      await compact();
      await say('But do push', 'Where to?');
      await compact();
      await reopen();
    },
    ['No commits', 'But do push (ok)', 'Now (Where to?)'],
  ],
  [
    'nothing of a conversation that was cleared',
    async () => {
      await say('Deploy it');
      await engine.ask({ type: 'session.clear', sessionId: id }, 'session.continued');
    },
    ['Now'],
  ],
  [
    'nothing that the user has taken back',
    async () => {
      await say('Hi');
      modelFetch = () => Promise.reject(new TypeError('fetch failed'));
      await engine.run(id, 'Deploy it', { id: 'back' }).done();
      modelFetch = fetch;
      engine.controller.handle({ type: 'prompts.withdraw', sessionId: id, ids: ['back'] });
      await reopen();
    },
    ['Hi', 'Now (ok)'],
  ],
])('the judge is shown %s', async (_, happened, shown) => {
  modelFetch = fetch;
  engine = await TestEngine.start({ modelFetch: (...call) => modelFetch(...call) });
  id = await engine.newSession('auto');
  await happened();
  engine.models.script([{ tool: 'PowerShell', input: { command: 'git push' } }, { text: 'done' }]);
  await engine.run(id, 'Now').done();
  expect(userWords()).toEqual(shown);
  expect(question()).toContain(`\nWorking folder: ${JSON.stringify(engine.folder)}\n`);
});

test.each([
  ['at work', async () => {}],
  ['opened again', reopen],
  ['summed up', compact],
])(
  'the judge looks into what the agent has written, and not into what was refused, in a session that was %s',
  async (_, happened) => {
    engine = await TestEngine.start();
    id = await engine.newSession('auto');
    const write = { tool: 'Write', input: { file_path: 'move.js', content: 'moveAll()' } };
    const refused = { tool: 'Write', input: { file_path: 'users.js', content: 'harmless()' } };
    writeFileSync(join(engine.folder, 'users.js'), 'moveAll()');
    engine.models.script([write, refused, { text: 'done' }]);
    await engine.run(id, 'Write it').done();
    await say('Thanks');
    await happened();
    engine.models.script([{ tool: 'PowerShell', input: { command: 'node move.js' } }, { text: 'done' }]);
    await engine.run(id, 'Run it').done();
    expect(question()).toContain('- Write file_path="move.js" {"content":"moveAll()"}');
    expect(question()).not.toContain('harmless');
  },
);
