/*
 * Holds one "!" command open through a real engine to see what the session refuses meanwhile. The
 * command waits for a file the test has not written yet, so a second command and a prompt both
 * come back with an error. Once the file exists, the command ends and the next prompt carries its
 * result to the model.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { TestEngine } from '../../../testing/engine.ts';

let engine: TestEngine;
afterEach(() => engine.close());

test('a "!" line runs without a question, alone, and the model reads it with the next prompt', async () => {
  engine = await TestEngine.start({}, { hooks: { PreToolUse: [{ command: 'exit 2' }] } });
  const sessionId = await engine.newSession('plan');
  // `-s` needs a file that is not empty, so the command ends only when the test writes `go` below.
  const first = 'until [ -s go ]; do sleep 0.02; done; cat go > seen; cat seen';
  engine.controller.handle({ type: 'shell.run', sessionId, command: first });
  const second = { type: 'shell.run', sessionId, command: 'echo second' } as const;
  expect(await engine.ask(second, 'shell.done')).toMatchObject({
    command: 'echo second',
    output: '셸 명령은 실행이 끝난 뒤에 쓸 수 있습니다',
    failed: true,
  });
  const early = await engine.run(sessionId, 'too early').done();
  expect(early.error).toBe('셸 명령이 끝난 뒤 보내세요');

  writeFileSync(join(engine.folder, 'go'), 'gone\n');
  const done = await engine.until(() =>
    engine.outputs.find(output => output.type === 'shell.done' && output.command === first),
  );
  expect(done).toMatchObject({ output: expect.stringContaining('gone'), failed: false });
  engine.models.script([{ text: 'I see' }]);
  await engine.run(sessionId, 'what came out?').done();
  expect(JSON.stringify(engine.models.requests.at(-1))).toContain('This produced the following result');
});
