/*
 * Checks which prompts count as shell commands, and that a command and its output can be read back
 * from the message built of them.
 */
import { expect, test } from 'vitest';
import { parseShellRunMessage, shellCommandOf, shellRunMessage } from './shell-lines.ts';

test.each([
  ['!', ''],
  ['! dir ', 'dir'],
  ['!!', '!'],
  ['!7 things', null],
  [' !dir', null],
])('the command of %j', (prompt, command) => {
  expect(shellCommandOf(prompt)).toBe(command);
});

// Fences inside the output do no harm, because the closing one is looked for only at the very end
// of the message.
test.each([
  ['dir', 'a.txt\nb.txt'],
  ['dir', ''],
  ['', '```\nfenced\n```'],
  ['echo a\necho b', '\n```'],
])('a message of %j with %j reads back', (command, output) => {
  const message = shellRunMessage(command, output);
  expect(parseShellRunMessage(message)).toEqual({ command, output });
  expect(parseShellRunMessage(message.slice(0, -1))).toBeNull();
  expect(parseShellRunMessage(` ${message}`)).toBeNull();
});

test('a message whose output has no end of its own is none', () => {
  expect(parseShellRunMessage(shellRunMessage('dir', '').slice(0, -4))).toBeNull();
});
