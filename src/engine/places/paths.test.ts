/*
 * Tests the path helpers on a real temporary folder, because links, second names and the stored
 * spelling of a name exist only on a disk. The folder is filled once while the module loads, and
 * the tests share it, so none may remove or rename what the others rely on. System errors that
 * cannot be brought about at will are put in with `withFault`, and Windows rules are tested on any
 * system by passing the platform along.
 */
import {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { withFault } from '../../../testing/file-system.ts';
import { isHardLinkedFile, isNetworkPath, realPathThroughAncestor, storedPath } from './paths.ts';

/**
 * The temporary folder may itself lie behind a link, as it does on macOS. The expected paths are
 * built from `root`, so it has to be a real path already, or right answers would compare as wrong.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), 'oru-paths-')));
// The folder is not empty, so without `recursive` the removal would fail. Links in it are removed
// as links, and their targets are not followed.
afterAll(() => rmSync(root, { recursive: true }));
mkdirSync(join(root, 'real'));
writeFileSync(join(root, 'real', 'one'), '');
// A hard link needs a file that exists, so this comes after the write. From here on `real/one` and
// `two` are equal names of one file.
linkSync(join(root, 'real', 'one'), join(root, 'two'));
symlinkSync(join(root, 'real'), join(root, 'link'));
// `gone` is never created. A symbolic link may point at nothing, and later tests count on the name
// staying free.
symlinkSync(join(root, 'gone'), join(root, 'dangling'));

// What exists is resolved, and the names that do not exist yet are put behind it: `link` becomes
// `real`, then `deep/er` follows. `join` takes out `new/..` before the function sees the path, so
// that row arrives as `link/deep/er`. The last row goes on below a plain file, where nothing can
// exist, and still comes back as written instead of throwing.
test.each([
  ['real/one', 'real/one'],
  ['link/one', 'real/one'],
  ['link/new/../deep/er', 'real/deep/er'],
  ['real/one/below-a-file', 'real/one/below-a-file'],
])('%s lies at %s', (path, real) => {
  expect(realPathThroughAncestor(join(root, path))).toBe(join(root, real));
});

test('A link to nowhere has no real path, and an unknown drive is taken as written', () => {
  // This differs from a name that is merely missing: the link itself is there, but its target is
  // not. Handing the path back as written would hide that it leads to `gone`.
  expect(realPathThroughAncestor(join(root, 'dangling'))).toBeNull();
  // The platform is given, so the Windows path is read as such on every system, and its
  // backslashes must survive.
  expect(realPathThroughAncestor('Q:\\a\\b', 'win32')).toBe('Q:\\a\\b');
});

test.each(['EISDIR', 'EPERM', 'UNKNOWN'])(
  'where the system says %s for a real path, links are followed',
  code => {
    // The callback ignores the path and answers with the code each time, so no path in this test
    // gets an answer from the native call. What `withFault` returns is run when the test ends,
    // also when it fails, so that the fault does not reach later tests.
    onTestFinished(withFault('realpathSync.native', () => code));
    // The folder above may not even be looked at.
    onTestFinished(withFault('lstatSync', path => (path === tmpdir() ? 'EPERM' : null)));
    const paths = ['real/one', 'link/one', 'link/new/er', 'dangling'].map(path => join(root, path));
    // The same answers as without the fault, including null for the dangling link: the way by hand
    // must not be laxer than the system's own.
    expect(paths.map(path => realPathThroughAncestor(path))).toEqual([
      join(root, 'real/one'),
      join(root, 'real/one'),
      join(root, 'real/new/er'),
      null,
    ]);
  },
);

// Hangul can be stored as whole syllables or as their pieces. Both look the same but are different
// strings, so a plain comparison of names misses the file. The third row names a file that does
// not exist in a folder that does.
test.each([
  // Named on a Mac; and there, but copied on Windows.
  ['비밀/각본.txt', true],
  ['비밀/각본 - 복사본.txt', true],
  ['비밀/새 글.txt', false],
])('%s is taken as the disk names it', (given, isThere) => {
  // NFD takes each syllable apart into its letters, which gives the spelling to put on the disk.
  const pieces = (name: string) => name.normalize('NFD');
  // Each row runs this set-up again in the same `root`. With `recursive`, a folder that is already
  // there is no error, and the files are simply written over.
  mkdirSync(join(root, pieces('비밀')), { recursive: true });
  // The second name is mixed: its stem is in pieces, while the ending about the copy stays as
  // typed. Converting the whole given name to either form would not produce it, so the stored name
  // has to be found by comparing normalized names.
  for (const name of [pieces('각본.txt'), `${pieces('각본')} - 복사본.txt`]) {
    writeFileSync(join(root, pieces('비밀'), name), '');
  }
  const stored = storedPath(join(root, given));
  // Only the spelling may change. Composed again, the result must be the path that was given.
  expect(stored.normalize()).toBe(join(root, given));
  // Holds for the missing file too: the folder above it is still taken in the disk's spelling, so
  // that a new file would land in the folder that exists.
  expect(stored.startsWith(join(root, pieces('비밀')))).toBe(true);
  expect(existsSync(stored)).toBe(isThere);
  // A path already in the disk's spelling stays as it is, so applying the function twice does no
  // harm.
  expect(storedPath(stored)).toBe(stored);
});

test('Only files with a second name are hard-linked', () => {
  // `two` shares its file with `real/one`. A folder can have a link count above one on many file
  // systems without any hard link made by a user, so `real` must still give false. `gone` does not
  // exist and gives false instead of an error.
  expect(['two', 'real', 'gone'].map(name => isHardLinkedFile(join(root, name)))).toEqual([
    true,
    false,
    false,
  ]);
});

// In these literals each pair of backslashes is one. Two leading slashes of either kind, even
// mixed, begin a share. The prefixes `\\?\` and `\\.\` need a closer look: followed by a drive the
// path is local, but `UNC` leads to a host, also when `..` first steps back out of the drive.
// Pipes count as network paths as well. A single leading backslash is only the root of the current
// drive.
test.each([
  ['\\\\host\\share', true],
  ['//host/share', true],
  ['/\\host\\share', true],
  ['\\\\?\\UNC\\host\\share', true],
  ['\\\\.\\pipe\\x', true],
  ['\\\\.\\C:\\..\\UNC\\host\\share', true],
  ['\\\\?\\C:\\x', false],
  ['C:\\x', false],
  ['\\x', false],
])('%s reaches another machine: %s', (path, expected) => {
  expect(isNetworkPath(path, 'win32')).toBe(expected);
  // The same strings are all local on POSIX, where a backslash is an ordinary character of a name
  // and `//host/share` is a path from the root.
  expect(isNetworkPath(path, 'posix')).toBe(false);
});
