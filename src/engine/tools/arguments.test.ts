/*
 * Checks how tool arguments are read from loose model input, how a miscased key is hinted at, and
 * how a summary is cut to one line.
 */
import { expect, test } from 'vitest';
import { ToolError } from '../../shared/errors.ts';
import { booleanArg, keySpellingError, numberArg, requiredStringArg, stringArg } from './arguments.ts';
import { oneLine } from './one-line.ts';

/**
 * Each row reads the key file_path, so the expected messages start with it.
 */
const required = new ToolError('file_path is required');
const text = new ToolError('file_path must be a string');
const number = new ToolError('file_path must be a number');
const boolean = new ToolError('file_path must be true or false');

// Missing and null give null for optional arguments. An empty text does so only for stringArg:
// numberArg must refuse it, since Number('') would yield 0.
test.each([
  [requiredStringArg, ' a ', ' a '],
  [requiredStringArg, ' \n', required],
  [requiredStringArg, undefined, required],
  [requiredStringArg, 5, required],
  [stringArg, ' ', ' '],
  [stringArg, '', null],
  [stringArg, null, null],
  [stringArg, 5, text],
  [stringArg, false, text],
  [numberArg, 0, 0],
  [numberArg, '42', 42],
  [numberArg, ' 4.5e1 ', 45],
  [numberArg, '0x10', 16],
  [numberArg, undefined, null],
  [numberArg, null, null],
  [numberArg, '', number],
  [numberArg, ' ', number],
  [numberArg, '1,000', number],
  [numberArg, '5s', number],
  [numberArg, 'Infinity', number],
  [numberArg, true, number],
  [numberArg, [5], number],
  [booleanArg, false, false],
  [booleanArg, 'true', true],
  [booleanArg, null, null],
  [booleanArg, 'TRUE', boolean],
  [booleanArg, 1, boolean],
  [booleanArg, '', boolean],
])('%o of %j', (read, value, expected) => {
  const reading = () => read({ file_path: value }, 'file_path');
  // toBe keeps null, 0 and false apart.
  if (expected instanceof ToolError) expect(reading).toThrow(expected);
  else expect(reading()).toBe(expected);
});

test('a key in the wrong letter case gets a hint, an unknown one none', () => {
  const parameters = { type: 'object', properties: { file_path: {}, limit: {} } };
  // The unknown key and the correctly spelled one are passed over before File_Path is reached.
  expect(keySpellingError(parameters, { other: 1, limit: 2, File_Path: 'a' })).toBe(
    'invalid input: key "File_Path" must be spelled "file_path"',
  );
  expect(keySpellingError(parameters, { file_path: 'a', other: 1 })).toBeNull();
  expect(keySpellingError({ type: 'object' }, { File_Path: 'a' })).toBeNull();
});

test('a summary is one line and never longer than its limit', () => {
  expect(oneLine('  git\r\n\tstatus ')).toBe('git status');
  expect(oneLine('x'.repeat(120))).toBe('x'.repeat(120));
  // The ellipsis counts towards the limit: 121 characters become 119 plus the mark, which makes
  // 120.
  expect(oneLine('x'.repeat(121))).toBe(`${'x'.repeat(119)}…`);
  expect(oneLine('abcd', 3)).toBe('ab…');
});
