/*
 * Checks rules of the updater that need no server and no running installer: the order of versions,
 * the choice of a source, the pick from a list, the refusal of a list and the command for
 * quitting. Each function gets what it works on as arguments, so the cases are plain tables of
 * input and result.
 */
import { expect, test } from 'vitest';
import { parseVersion } from '../account/version.ts';
import { quitInstallCommand } from './installer.ts';
import { refuseList } from './list-signature.ts';
import { pickInstaller } from './prepare.ts';
import { chooseSource, type SourceFacts } from './source.ts';
import { isOlderVersion } from './versions.ts';

// Parts count as numbers: dev.7 is older than dev.12 and 1.9 older than 1.10, where comparing
// texts would say the opposite. A development build is older than the release with the same
// number.
test.each([
  ['1.4.0-dev.7', '1.4.0-dev.12', true],
  ['1.4.0-dev.7', '1.4.0', true],
  ['1.4.0', '1.4.0-dev.12', false],
  ['1.4.0', '1.4.0', false],
  ['1.9.0', '1.10.0', true],
  ['2.0.0', '1.10.5', false],
])('%s is older than %s: %s', (a, b, older) => {
  expect(isOlderVersion(parseVersion(a)!, parseVersion(b)!)).toBe(older);
});

const base = (server: string) => `${server}/repository/oru-bin/oru-windows`;
const organization = { address: 'http://org.test/', allowInsecure: false };

test.each<[what: string, version: string, facts: Partial<SourceFacts>, source: string]>([
  [
    'the first server that is one',
    '1.0.0-dev.1',
    { named: [7, 'http://own.test//'] },
    base('http://own.test'),
  ],
  ['a release heeds no setting', '1.0.0', { named: ['https://own.test'] }, 'none'],
  ['plain http is refused', '1.0.0', { organization, build: 'https://build.test/x' }, 'insecure'],
  [
    'unless the organisation allows it',
    '1.0.0',
    { organization: { ...organization, allowInsecure: true } },
    base('http://org.test'),
  ],
  [
    'or a development build has its own',
    '1.0.0-dev.1',
    { organization, named: ['https://own.test'] },
    base('https://own.test'),
  ],
  ['the folder of the build', '1.0.0', { build: 'https://build.test/x/' }, 'https://build.test/x'],
])('where updates come from: %s', (_what, version, facts, expected) => {
  // The facts of a case are spread last and replace the empty defaults, so a case names just what
  // matters to it.
  const source = chooseSource({
    version: parseVersion(version)!,
    named: [],
    organization: null,
    build: undefined,
    ...facts,
  });
  expect(typeof source === 'string' ? source : source.base).toBe(expected);
});

test('the installer is picked from the list', () => {
  // Capitals, because a list may write digests either way while pickInstaller returns small
  // letters.
  const digest = 'AB'.repeat(32);
  const unsigned = `${digest} \t*oru-windows-1.0.0-x64-setup-unsigned.exe \r\n`;
  const signed = `${'1'.repeat(64)}  oru-windows-1.0.0-x64-setup.exe\r\n`;
  const pick = (list: string, own: boolean) => pickInstaller(list, '1.0.0', 'x64', own)?.sha256;
  expect(pick(unsigned, false)).toBe(digest.toLowerCase());
  expect(pick(unsigned, true)).toBeUndefined();
  // The plain name wins although its line comes second.
  expect(pick(unsigned + signed, false)).toBe('1'.repeat(64));
});

// 204 characters are over the limit of 200. The seven bytes carry a fitting length of 5 but are
// fewer than 8. The last signature is well formed, so the refusal falls on the key.
test.each([
  ['', 'AAAA', 'emptySums'],
  ['x', 'A'.repeat(204), 'badSigFormat'],
  ['x', Buffer.from([0x30, 5, 0, 0, 0, 0, 0]).toString('base64'), 'badSigFormat'],
  ['x', Buffer.from([0x30, 6, 2, 1, 1, 2, 1, 1]).toString('base64'), 'badKey'],
])('a list %j with the signature %s: %s', (list, signature, refusal) => {
  expect(refuseList(Buffer.from(list), signature, ['AAAA'])).toBe(refusal);
});

test('at quit the system runs the installer a little later, by full paths', () => {
  const windows = process.platform === 'win32' ? 'C:\\Windows' : '/windows';
  const { program, args } = quitInstallCommand('C:\\Temp dir\\setup.exe', windows, 3);
  expect(program).toMatch(/System32.cmd\.exe$/);
  // Three seconds take four pings, as the first is sent at once. The installer's path has a blank
  // and keeps its own quotes inside the outer pair.
  expect(args.at(-1)).toMatch(
    /^""\S+ping\.exe" -n 4 127\.0\.0\.1 >nul & "C:\\Temp dir\\setup\.exe" --updated \/S"$/,
  );
  expect(() => quitInstallCommand('C:\\a&b\\setup.exe', windows, 3)).toThrow('installer path not usable');
});
