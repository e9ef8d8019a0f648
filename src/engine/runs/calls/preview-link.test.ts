/*
 * Table tests for finding a local server's address in text, and for turning a finished call into a
 * link for the browser pane.
 */
import { expect, test } from 'vitest';
import { localServerUrl, previewLink } from './preview-link.ts';

// Port 80 vanishes because `URL` drops a scheme's default port. Six digits give null instead of a
// match on the first five, and the million dots must be passed over quickly since a `b` follows
// them.
test.each([
  ['ready on http://localhost:5173/', 'http://localhost:5173/'],
  ['Listening at HTTP://0.0.0.0:8080.', 'http://localhost:8080/'],
  ['open (https://[::1]:8443/a?b=1), then http://localhost:1', 'https://localhost:8443/a?b=1'],
  ['see "http://127.0.0.1:3000/docs/intro.html".', 'http://127.0.0.1:3000/docs/intro.html'],
  ['http://localhost:3000/a;', 'http://localhost:3000/a'],
  [`http://localhost:80/a${'.'.repeat(1_000_000)}b`, `http://localhost/a${'.'.repeat(1_000_000)}b`],
  ['http://localhost:00', null],
  ['http://localhost:70000/', null],
  ['http://localhost:123456/', null],
  ['http://localhost/', null],
  ['http://localhost.example.com:3000/', null],
])('the local server in %.60j is %.60s', (text, url) => {
  expect(localServerUrl(text)).toBe(url);
});

// The result passed in names a server in each row, yet no link leads there: a written path decides
// alone, even when it gives null.
test.each([
  ['Write', 'out/a b.HTML', 'posix', { url: 'file:///work/out/a%20b.HTML', label: 'a b.HTML', file: true }],
  ['Edit', 'C:\\x\\a.htm', 'win32', { url: 'file:///C:/x/a.htm', label: 'a.htm', file: true }],
  ['Edit', 'css/색.css', 'posix', { url: 'file:///work/css/%EC%83%89.css', label: '색.css', file: true }],
  ['Write', 'a.html.txt', 'posix', null],
  ['Read', 'a.html', 'posix', null],
] as const)('%s of %s on %s', (tool, file_path, platform, link) => {
  const folder = platform === 'win32' ? 'C:\\work' : '/work';
  expect(previewLink(tool, { file_path }, 'http://localhost:80', folder, platform)).toEqual(link);
});
