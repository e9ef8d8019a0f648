import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import { FakeShell } from '../../../testing/fake-shell.ts';
import { answerPage, type PageAnswers } from '../bridge/page-answers.ts';
import { userTerminals } from './user-terminals.ts';

const own = 'its own folder';

test.skipIf(process.platform === 'win32').each<[args: unknown[], started: unknown[] | null]>([
  [
    [1, 80, 24, tmpdir()],
    [80, 24, tmpdir()],
  ],
  [
    [1_000_000, 80.9, 24.5, null],
    [80, 24, own],
  ],
  [
    [1, 5_000, 900, `${tmpdir()}/../etc`],
    [1_000, 500, own],
  ],
  [
    [1, 2, 1, 'tmp'],
    [2, 1, own],
  ],
  [
    [1, 80, 24, 7],
    [80, 24, own],
  ],
  [[1, 1, 24, null], null],
  [[1, 80, 0.9, null], null],
  [[1, '80', 24, null], null],
  [[1, Number.POSITIVE_INFINITY, 24, null], null],
  [[0, 80, 24, null], null],
  [[1_000_001, 80, 24, null], null],
  [[1.5, 80, 24, null], null],
])('the page starts a terminal with %j', (args, started) => {
  const shell = new FakeShell(tmpdir());
  const calls: unknown[] = [];
  const { answers } = userTerminals(
    { shell, log: () => {}, sendToWindow: () => true, managed: { blocked: false } },
    (_file, _args, { columns, rows, cwd }) => {
      calls.push([columns, rows, cwd === shell.home ? own : cwd]);
      // The call is recorded by now; the start handler catches this error, so no shell has to run.
      throw new Error('no terminal here');
    },
  );
  answerPage(shell, () => true, answers as PageAnswers);
  shell.message('terminal.start', args, null);
  expect(calls).toEqual(started ? [started] : []);
});
