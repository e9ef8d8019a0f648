/*
 * Closes a real shell that never reads its input, and checks that the pending write fails and the
 * output ends.
 */
import { expect, test } from 'vitest';
import { linesOf } from './output.ts';
import { PipedProgram } from './piped-program.ts';

test.skipIf(process.platform === 'win32')(
  'a program that does not listen ends with all it has started, and so does what waits for it',
  async () => {
    const args = ['-c', 'sleep 60 & echo started; wait'];
    const program = new PipedProgram({ file: '/bin/sh', args, cwd: '/', env: process.env, verbatim: false });
    const lines = linesOf(program.output);
    expect((await lines.next()).value).toBe('started');
    // A million characters are more than the pipe holds, so this write stays pending. Its failure
    // is caught right here because it comes while `close` is still awaited.
    const written = program.write('x'.repeat(1_000_000)).catch(() => 'failed');
    expect([program.backedUp, program.listening]).toEqual([true, true]);
    await program.close(100);
    expect(await written).toBe('failed');
    expect([program.running, program.listening, program.exitSignal]).toEqual([false, false, 'SIGKILL']);
    // As long as anything it has started lives, the output has no end.
    expect((await lines.next()).done).toBe(true);
  },
);
