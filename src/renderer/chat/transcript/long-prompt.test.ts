/*
 * Checks where promptParts folds a prompt: a question stays visible on whichever side of a log it
 * stands, and a short prompt gives null.
 */
import { expect, test } from 'vitest';
import { promptParts } from './long-prompt.ts';

const log = Array.from({ length: 300 }, (_, at) => `line ${at}`).join('\n');
/**
 * That is 4,000 UTF-16 units, but 2,000 code points: less 400 and 300, 1,300 are folded.
 */
const oneLine = '😀'.repeat(2_000);

test.each([
  ['a short one', '고쳐 줘\n\n```\nlet a;\n```', null],
  [
    'a question below a log',
    `${log}\n\n왜 이래?`,
    [/^line 0\n.*line 5$/s, /^line 6\n.*line 295$/s, /왜 이래\?$/],
  ],
  [
    'a question above a log',
    `왜 이래?\n${log}`,
    [/^왜 이래\?\nline 0/, /^line 5\n/, /^line 294\n.*line 299$/s],
  ],
  ['one endless line', oneLine, [/^(😀){400}$/u, /^(😀){1300}$/u, /^(😀){300}$/u]],
])('%s', (_name, text, expected) => {
  const parts = promptParts(text);
  expect(parts && Object.values(parts)).toEqual(expected?.map(part => expect.stringMatching(part)) ?? null);
});
