/*
 * Checks how a command name is resolved on Windows, how an argument is quoted for a batch file,
 * and what git and PowerShell are started with. The functions take environment, folder and file
 * check as arguments, so the cases work with made-up Windows paths.
 */
import { expect, test } from 'vitest';
import { findWindowsCommand } from './find-command.ts';
import { hardenedGitEnv } from './git-env.ts';
import { quoteForCmd } from './launch-spec.ts';
import { powerShellLaunch, shellEnvironment } from './powershell.ts';

/**
 * Quotes, blanks, empty and relative entries are deliberate. `git` gives null although `C:\work`
 * and its `bin` hold one: `.` and `bin` in the path are not searched.
 */
const env = { Path: ' "C:\\Program Files\\nodejs" ;;.;bin;D:\\tools', pathext: '.exe;.cmd' };
const files = [
  'C:\\Program Files\\nodejs\\npm.cmd',
  'C:\\Program Files\\nodejs\\node.exe',
  'D:\\tools\\npm.exe',
  'D:\\tools\\run.exe.cmd',
  'C:\\work\\git.exe',
  'C:\\work\\bin\\git.exe',
  'C:\\work\\bin\\own.cmd',
];

test.each([
  ['npm', files[0]],
  ['NPM.EXE', 'D:\\tools\\NPM.EXE'],
  ['run.exe', null],
  ['git', null],
  ['.\\git', files[4]],
  ['bin/own', files[6]],
  ['D:\\tools\\npm', files[2]],
  ['', null],
])('Windows starts %s as %s', (command, file) => {
  // Case is ignored, so `NPM.EXE` hits `npm.exe`, and the result keeps the spelling that was asked
  // for.
  const exists = (path: string) => files.some(file => file.toLowerCase() === path.toLowerCase());
  expect(findWindowsCommand(command, env, 'C:\\work', exists)).toBe(file);
});

test.each([
  ['', '""'],
  ['C:\\x\\', 'C:\\x\\'],
  ['C:\\My Files\\', '"C:\\My Files\\\\"'],
  ['a\\b "c\\"', '"a\\b ""c\\\\"""'],
])('a batch file is given %s as %s', (argument, quoted) => {
  // Backslashes double only before a quote: in `a\b "c\"` the first stays single, the last becomes
  // two, and each inner quote is doubled.
  expect(quoteForCmd(argument)).toBe(quoted);
});

test('without PATHEXT, programs and batch files are found', () => {
  expect(findWindowsCommand('a', { PATH: 'C:\\b' }, 'C:\\', path => path.endsWith('BAT'))).toBe(
    'C:\\b\\a.BAT',
  );
});

test.each([
  [{ git_config_count: '2', Git_Pager: 'less', A: 'b', unset: undefined }, 2, { A: 'b' }],
  [{ GIT_CONFIG_COUNT: '-1' }, 0, {}],
])('git in the environment %o runs nothing of the repository', (given, first, kept) => {
  // New entries follow those already counted: a count of 2 puts them at 2, 3 and 4 and makes the
  // count 5. A count of -1 starts at 0.
  expect(hardenedGitEnv(given)).toEqual({
    ...kept,
    [`GIT_CONFIG_KEY_${first}`]: 'safe.bareRepository',
    [`GIT_CONFIG_VALUE_${first}`]: 'explicit',
    [`GIT_CONFIG_KEY_${first + 1}`]: 'core.fsmonitor',
    [`GIT_CONFIG_VALUE_${first + 1}`]: 'false',
    [`GIT_CONFIG_KEY_${first + 2}`]: 'core.pager',
    [`GIT_CONFIG_VALUE_${first + 2}`]: 'cat',
    GIT_CONFIG_COUNT: String(first + 3),
    GIT_PAGER: 'cat',
  });
});

test('PowerShell is started by its full path', () => {
  const system = 'System32\\WindowsPowerShell\\v1.0\\powershell.exe';
  expect(powerShellLaunch({ SYSTEMROOT: 'D:\\Win', userprofile: 'D:\\me' }, 'C:\\home')).toEqual({
    file: `D:\\Win\\${system}`,
    args: ['-NoLogo'],
    cwd: 'D:\\me',
  });
  expect(powerShellLaunch({}, 'C:\\home')).toMatchObject({ file: `C:\\Windows\\${system}`, cwd: 'C:\\home' });
  expect(shellEnvironment({ electron_a: '1', ORU_WINDOWS_B: '1', ORU: '1', C: undefined })).toEqual({
    ORU: '1',
  });
});
