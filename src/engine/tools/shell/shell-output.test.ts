/*
 * Checks how a finished command becomes text or an error, and how PowerShell's serialised error
 * output becomes readable messages. The first two tables give shapeShellOutput one result each,
 * with defaults for the fields left out; the last test feeds the same serialised text to the
 * decoder whole and in pieces.
 */
import { expect, test } from 'vitest';
import { ToolError } from '../../../shared/errors.ts';
import type { TerminalCommandResult } from '../types.ts';
import { clixmlToText, ErrorOutput } from './clixml.ts';
import { shapeShellOutput } from './shell-output.ts';

/**
 * One such character is a single code point but two UTF-16 units, so 30000 of them stay whole only
 * if the limit counts code points.
 */
const emoji = (count: number) => '😀'.repeat(count);
const exited = { kind: 'exited', code: 0 } as const;

// In the cut case the last line adds 11 characters to 30000. The first 15000 stay, and the end
// keeps 14989 and those 11, again 15000. The words about a policy are marked only when the command
// ran in a sandbox.
test.each<[Partial<TerminalCommandResult>, string]>([
  [{ output: '' }, '(no output)'],
  [{ output: 'a\n' }, 'a\n'],
  [{ output: 'a', outcome: { kind: 'exited', code: 3 } }, 'a\n(exit code 3)'],
  [{ output: '', outcome: { kind: 'exited', code: -1 } }, '(exit code -1)'],
  [{ output: emoji(30_000) }, emoji(30_000)],
  [
    { output: `${emoji(30_000)}BUILD DONE\n`, outcome: { kind: 'exited', code: 2 } },
    `${emoji(15_000)}\n… (11 characters cut) …\n${emoji(14_989)}BUILD DONE\n\n(exit code 2)`,
  ],
  [
    { output: 'a\n\n', sandboxWarning: 'no job' },
    'a\n(sandbox unavailable: no job — ran without OS isolation)',
  ],
  [{ output: '', sandboxWarning: 'no job' }, '(sandbox unavailable: no job — ran without OS isolation)'],
  [
    { output: 'Operation not permitted', sandboxed: true },
    'Operation not permitted\n[sandbox: possible policy violation in output]',
  ],
  [{ output: 'Operation not permitted' }, 'Operation not permitted'],
])('%o becomes a result', (result, text) => {
  expect(shapeShellOutput({ output: '', outcome: exited, ...result }, 1_000)).toBe(text);
});

test.each<[TerminalCommandResult, string]>([
  [{ output: 'so far', outcome: { kind: 'timedOut' } }, 'timed out after 120s\nso far'],
  [{ output: '', outcome: { kind: 'cancelled' } }, 'cancelled'],
  [{ output: '', outcome: { kind: 'failedToStart', message: 'no shell' } }, 'no shell'],
])('%o becomes an error', (result, message) => {
  // The time is rounded to whole seconds: 119600 ms is told as 120s.
  expect(() => shapeShellOutput(result, 119_600)).toThrow(new ToolError(message));
});

/**
 * The debug entry is there to show that only error messages are read.
 */
const block = (...messages: string[]) =>
  `<Objs Version="1.1.0.1">${messages.map(message => `<S S="Error">${message}</S>`).join('')}<S S="debug">-</S></Objs>`;

test('reads the messages of a serialised error output, however it is cut', () => {
  // Entities are decoded once, so &amp;lt; must end as &lt; and not as a bare bracket. Two
  // documents follow each other, as one output may hold several.
  const output = `#< CLIXML\r\n${block('a &lt;b&gt; &amp;lt;_x000D__x000A_', '가')}${block('c_x000A_')}`;
  expect(clixmlToText(output)).toBe('a <b> &lt;\n가c\n');
  expect(clixmlToText('plain #< CLIXML')).toBe('plain #< CLIXML');
  // Pieces of one character cut through the header, tags and escapes; each size must give the same
  // text as the whole.
  for (const size of [1, 3, 50, 1_000]) {
    const errors = new ErrorOutput();
    const pieces = output.match(new RegExp(`[^]{1,${size}}`, 'g'))!.map(piece => errors.add(piece));
    expect(pieces.join('') + errors.rest()).toBe('a <b> &lt;\n가c\n');
  }
  // A lone # could begin the header and is held back until the next piece rules that out. The same
  // happens again later, and rest gives out what is still held.
  const plain = new ErrorOutput();
  expect([plain.add('#'), plain.add('!/bin/sh'), plain.add('#<'), plain.rest()]).toEqual([
    '',
    '#!/bin/sh',
    '',
    '#<',
  ]);
});
