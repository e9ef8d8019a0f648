/*
 * Starts a whole engine, delivers a loop's prompt to an open session and checks the order of what
 * the page is sent.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { TestEngine } from '../../../testing/engine.ts';

test('the page knows which models there are now before it has to say who answers a prompt that nobody typed', async () => {
  const engine = await TestEngine.start();
  onTestFinished(() => engine.close());
  const id = await engine.newSession();
  writeFileSync(join(engine.dataDir, 'settings.json'), '{}');
  engine.controller.handle({ type: 'loop.deliver', sessionId: id, text: 'again' });
  const at = () => engine.outputs.findIndex(({ type }) => type === 'remote.input');
  await engine.until(() => at() >= 0);
  // The latest rows before the prompt count: a list sent earlier could predate the settings file
  // that was just emptied.
  const known = engine.outputs.slice(0, at()).findLast(output => output.type === 'models.rows');
  expect(known).toMatchObject({ models: [] });
});
