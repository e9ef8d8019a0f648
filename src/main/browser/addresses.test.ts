/*
 * Checks how typed text becomes an address for the browser pane, and which files count as only
 * shown when the system opens them. The set of existing files is a fixed list, so no case depends
 * on the disk of the computer that runs the tests.
 */
import { expect, test } from 'vitest';
import type { PlatformKind } from '../../shared/paths.ts';
import { isOnlyShown, resolveBrowserAddress } from './addresses.ts';

/**
 * A relative text counts as a file only when its resolved path is in the list: "a b" is there and
 * becomes a file, while "a c" is not, and its space makes it no valid host either, hence null.
 */
const places = {
  posix: { folder: '/work/shop', home: '/home/kim', there: ['/work/shop/index.html', '/work/shop/a b'] },
  win32: { folder: 'C:\\Work\\shop', home: 'C:\\Users\\kim', there: ['C:\\Work\\shop\\쪽\\index.html'] },
};

test.each<[PlatformKind, string, string | null]>([
  ['posix', '  ', null],
  ['posix', ' /srv/../tmp/a.html ', 'file:///tmp/a.html'],
  ['posix', '~/a.html', 'file:///home/kim/a.html'],
  ['posix', '~kim', 'https://~kim/'],
  ['win32', 'D:/sites\\a.html', 'file:///D:/sites/a.html'],
  ['win32', '\\\\server\\share\\a.html', 'file://server/share/a.html'],
  ['win32', '~\\a.html', 'file:///C:/Users/kim/a.html'],
  ['win32', ' "D:\\my sites\\a.html" ', 'file:///D:/my%20sites/a.html'],
  ['win32', '쪽/index.html', 'file:///C:/Work/shop/%EC%AA%BD/index.html'],
  ['posix', 'index.html', 'file:///work/shop/index.html'],
  ['posix', 'a b', 'file:///work/shop/a%20b'],
  ['posix', 'a c', null],
  ['posix', 'missing.html', 'https://missing.html/'],
  ['posix', 'HTTP://Example.com', 'http://example.com/'],
  ['posix', 'ftp://example.com', null],
  ['posix', 'javascript://%0aalert(1)', null],
  ['posix', 'LocalHost:5173/a', 'http://localhost:5173/a'],
  ['posix', '127.0.0.1:80', 'http://127.0.0.1/'],
  // What only begins like this computer's own name is somebody else's, and gets no plain http.
  ['posix', 'localhost.example.com', 'https://localhost.example.com/'],
  ['posix', '127.0.0.1.example.com', 'https://127.0.0.1.example.com/'],
  ['posix', 'localhost:80@example.com', 'https://localhost:80@example.com/'],
])('%s: "%s" means %s', (platform, typed, address) => {
  const { folder, home, there } = places[platform];
  const exists = (path: string) => there.includes(path);
  expect(resolveBrowserAddress(typed, { folder, home, platform, exists })).toBe(address);
});

// The last extension decides, so page.html.lnk is a link. A colon rules the name out, as Windows
// may read run.bat:page.html as a stream of run.bat, and a bare "html" has no extension.
test.each([
  ['C:\\Work\\index.HTML', true],
  ['C:\\Work\\plan.pdf', true],
  ['C:\\Work\\photo.jpeg', true],
  ['C:\\Work\\setup.exe', false],
  ['C:\\Work\\page.html.lnk', false],
  ['C:\\Work\\run.hta', false],
  ['C:\\Work\\run.bat:page.html', false],
  ['C:\\Work\\html', false],
])('opening %s only shows it: %s', (file, shown) => {
  expect(isOnlyShown(file, 'win32')).toBe(shown);
});
