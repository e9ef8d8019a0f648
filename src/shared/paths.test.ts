import { posix, win32 } from 'node:path';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { comparablePath, isInside, type PlatformKind, resolvePath, resolveToolPath } from './paths.ts';

afterEach(() => vi.restoreAllMocks());

describe('the rules are those of the system', () => {
  const names = '|.|..|a|a b|..a|한글|x/y|x//y/|./x|../x|../../../x|/|/x/../y/'.split('|');
  const windowsNames = String.raw`C:\|C:\x\..|c:x|D:\x|D:x|D:|\x|x\..\..|x/..\y|\\server`.split('|');
  const farNames = String.raw`\\server\share|//server//share/../x|\\?\C:\x|\\.\pipe\x`.split('|');

  test.each([
    ['posix' as const, posix, ['/', '/work', '/work/a/'], names],
    [
      'win32' as const,
      win32,
      ['C:\\', 'c:/Work', 'C:\\Work\\a\\', '\\\\server\\share\\a'],
      [...names, ...windowsNames, ...farNames],
    ],
  ])('%s', (platform, system, bases, paths) => {
    // Only Windows has a current folder to fall back on for "D:x".
    vi.spyOn(process, 'cwd').mockReturnValue(platform === 'win32' ? 'C:\\' : '/');
    for (const base of bases) {
      for (const path of paths) {
        expect(resolvePath(base, path, platform), `${path} in ${base}`).toBe(system.resolve(base, path));
      }
    }
  });
});

test.each<[string, PlatformKind, string]>([
  ['C:\\Work\\', 'win32', 'c:/work'],
  ['C:/', 'win32', 'c:/'],
  ['C:\\A/..\\..//b\\.', 'win32', 'c:/b'],
  ['\\\\Server\\Share\\', 'win32', '//server/share'],
  ['/Work//a/../', 'posix', '/Work'],
  ['/', 'posix', '/'],
  ['../a/..', 'posix', '..'],
  ['', 'win32', '.'],
])('the comparable form of %j on %s', (path, platform, expected) => {
  expect(comparablePath(path, platform)).toBe(expected);
});

test.each<[string, string, PlatformKind, boolean]>([
  ['C:\\Work', 'c:/work/src/a.txt', 'win32', true],
  ['c:/work', 'c:/workspace', 'win32', false],
  ['c:/work', 'C:\\WORK\\', 'win32', true],
  ['c:/work', 'c:/work/../secret', 'win32', false],
  ['C:\\', 'c:/anything', 'win32', true],
  ['C:\\', 'd:/anything', 'win32', false],
  ['/Work', '/work/a', 'posix', false],
  ['/', '/work', 'posix', true],
])('is inside %j: %j on %s', (parent, child, platform, expected) => {
  expect(isInside(parent, child, platform)).toBe(expected);
});

test.each<[string, PlatformKind, string]>([
  ['src/**', 'win32', 'C:/repo/src/**'],
  ['/src/**', 'win32', 'C:/repo/src/**'],
  ['src\\a', 'win32', 'C:/repo/src/a'],
  ['//d:/data/**', 'win32', 'd:/data/**'],
  ['d:\\data', 'win32', 'd:/data'],
  ['//share/x', 'win32', '/share/x'],
  ['~', 'win32', 'C:/Users/me'],
  ['~/x', 'win32', 'C:/Users/me/x'],
  ['~x', 'win32', 'C:/repo/~x'],
  ['//etc/**', 'posix', '/etc/**'],
  ['d:/data', 'posix', 'C:/repo/d:/data'],
])('the rule path %j on %s', (pattern, platform, expected) => {
  expect(resolveToolPath(pattern, 'C:\\repo\\', 'C:\\Users\\me', platform)).toBe(expected);
});
