import { expect, test } from 'vitest';
import { lineCount, shellExitCode } from './tool-output.ts';

test('output of nothing but blank lines is searched in no time', () => {
  const began = performance.now();
  expect(shellExitCode('PowerShell', `${'\n'.repeat(100_000)}x`)).toBeNull();
  expect(performance.now() - began).toBeLessThan(500);
});

test('lines are counted as they are seen', () => {
  expect(['', 'a', 'a\n', 'a\nb', 'a\r\nb\r\n', 'a\n\n'].map(lineCount)).toEqual([1, 1, 1, 2, 2, 2]);
});

test.each([
  ['PowerShell', 'no such file\n(exit code 1)\n', 1],
  ['PowerShell', 'done\n(exit code -1)\n[hook context] a\n[hook context] b', -1],
  ['PowerShell', '(exit code 3)\n\n(guidance: read files with Read)', 3],
  ['PowerShell', 'x\r\n(exit code 1)\r\n', 1],
  ['PowerShell', '(exit code 0)', null],
  ['PowerShell', '(exit code 1)\nx', null],
  ['PowerShell', '(exit code 1) and more', null],
  ['Read', '(exit code 1)', null],
])('%s result %j ends with code %s', (tool, result, code) => {
  expect(shellExitCode(tool, result)).toBe(code);
});
