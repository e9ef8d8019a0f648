/*
 * Runs preview, open and create back to back against one engine shared by the file, and checks
 * that the views come out in that order, with the opened session no longer a preview.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { TestEngine } from '../../../../tests/test-engine.ts';

let engine: TestEngine;
beforeAll(async () => {
  engine = await TestEngine.start();
});
afterAll(() => engine.close());

test('a session that is looked at and then opened ends up open', async () => {
  const sessionId = await engine.newSession();
  await engine.run(sessionId, 'a long conversation').done();
  await engine.ask({ type: 'session.close', sessionId }, 'session.closed');
  const from = engine.outputs.length;
  engine.controller.handle({ type: 'session.preview', sessionId });
  engine.controller.handle({ type: 'session.open', sessionId });
  engine.controller.handle({ type: 'session.create', cwd: engine.folder, model: null, mode: null });
  const views = () =>
    engine.outputs.slice(from).flatMap(output => (output.type === 'session.view' ? [output.view!] : []));
  // The ended conversation has items, so a last view without any must belong to the new session,
  // which was asked for last.
  await engine.until(() => views().at(-1)?.items.length === 0);
  expect(views().map(({ id, preview = false }) => [id === sessionId, preview])).toEqual([
    [true, false],
    [false, false],
  ]);
});
