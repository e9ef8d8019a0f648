import { afterEach, expect, test } from 'vitest';
import type { Answer } from '../../../practice/model-server/steps.ts';
import { TestEngine } from '../../../testing/engine.ts';

let engine: TestEngine;
afterEach(() => engine.close());

const look: Answer = [{ tool: 'Glob', input: { pattern: '*' } }];
const lost: typeof fetch = async () => {
  throw new TypeError('fetch failed', { cause: Object.assign(new Error('no host'), { code: 'ENOTFOUND' }) });
};

const aside = {
  subagent_name: 'general-purpose',
  prompt: 'look',
  description: 'x',
  run_in_background: false,
};

test.each<[string, before: Answer[], waits: number]>([
  ['a run', [], 1],
  ['a subagent, and then its run,', [[{ tool: 'Agent', input: aside }]], 2],
])('%s asks for half a minute when the connection is gone in the middle', async (_, before, waits) => {
  let modelFetch = fetch;
  let waited = 0;
  engine = await TestEngine.start({
    modelFetch: (...call) => modelFetch(...call),
    rateLimitSleep: async ms => {
      waited += ms;
    },
  });
  const id = await engine.newSession('bypassPermissions');
  const last = () => {
    modelFetch = lost;
    return look;
  };
  engine.models.script([...before, last]);
  const run = engine.run(id, 'go');
  expect(await run.done()).toMatchObject({ reason: 'error', errorKind: 'connection' });
  expect(waited / waits).toBeGreaterThan(25_000);
  expect(waited / waits).toBeLessThanOrEqual(30_000);
  expect(run.all('notice')).toMatchObject([{ text: expect.stringContaining('30초가 지나면 멈춥니다') }]);
});

test('a round of a loop waits in the run that goes on, but not in one that waits for its service', async () => {
  const round = (text: string) =>
    engine.controller.handle({ type: 'loop.deliver', sessionId: id, text: `${text} round` });
  engine = await TestEngine.start({ rateLimitSleep: async () => round('late') });
  const id = await engine.newSession();
  const first = () => {
    round('first');
    return look;
  };
  engine.models.script([first, [{ status: 429 }], [{ status: 529 }], { text: 'ok' }]);
  const run = engine.run(id, 'go');
  expect(await run.done()).toMatchObject({ reason: 'success' });
  expect(run.all('queued_prompt')).toMatchObject([{ text: 'first round' }]);
});
