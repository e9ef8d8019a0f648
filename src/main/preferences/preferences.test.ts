/*
 * Runs the window's preferences and the move of the start mode against real files, in a new
 * temporary folder for each test. The save cases put a file on disk, open WindowPreferences on it
 * and compare what the page gets back with what the file then holds. The others cover files that
 * cannot be read or written, and a mode that passes from the preferences to the settings.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { uiPrefsDefaults } from '../../shared/settings/preferences.ts';
import { WindowPreferences } from './preferences.ts';
import { moveStartMode } from './start-mode.ts';

let dataDir: string;
let logged: unknown[];

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'preferences-'));
  logged = [];
});
afterEach(() => rmSync(dataDir, { recursive: true }));

/**
 * Keeps the message alone, so the tests compare plain strings and not the errors logged with them.
 */
const log = (...args: unknown[]) => void logged.push(args[0]);
const open = () => new WindowPreferences({ dataDir, log });
const startMode = () => {
  // moveStartMode logs a label and then its result, so the result is the second argument
  // collected.
  const said: unknown[] = [];
  moveStartMode({ dataDir, log: (...args) => void said.push(...args) });
  return said[1];
};
const file = (name = 'preferences.json') => join(dataDir, name);
const read = (name?: string) => JSON.parse(readFileSync(file(name), 'utf8'));

const before = {
  ...uiPrefsDefaults,
  terminalWidth: 300,
  browserWidth: 400,
  chatFont: { family: 'Gulim', size: 20 },
  openSession: 'a-1',
  sessionFolds: ['week'],
};

// The second column holds what differs from `before`. A width out of range leaves the old one: 279
// is refused and 300 stays, while 280 is taken. A font is replaced as a whole, so a bad part falls
// back to its default and not to Gulim 20. Sizes are rounded and capped: 8.6 gives 9, 99 gives 32.
// The family's length counts before trimming, so a space and 128 letters are too many.
test.each<[changes: unknown, taken: object]>([
  [{ terminalWidth: 279, browserWidth: 300 }, {}],
  [
    { terminalWidth: 280, browserWidth: 320 },
    { terminalWidth: 280, browserWidth: 320 },
  ],
  [
    { terminalWidth: 4_000, browserWidth: null },
    { terminalWidth: 4_000, browserWidth: null },
  ],
  [{ terminalWidth: 4_000.5, browserWidth: '400', other: 1 }, {}],
  [{ chatFont: 'Gulim' }, { chatFont: { family: '', size: 13 } }],
  [{ terminalFont: { family: ' D2Coding ', size: 8.6 } }, { terminalFont: { family: 'D2Coding', size: 9 } }],
  [{ chatFont: { family: '@Gulim', size: 20.5 } }, { chatFont: { family: '', size: 21 } }],
  [{ chatFont: { family: 'x'.repeat(128), size: 99 } }, { chatFont: { family: 'x'.repeat(128), size: 32 } }],
  [{ terminalFont: { family: ` ${'x'.repeat(128)}` } }, { terminalFont: { family: '', size: 12 } }],
  [{ chatFont: { family: 'a\nb', size: null } }, { chatFont: { family: '', size: 13 } }],
  [{ sessionFolds: ['month', 'month', 'bogus', 'older'] }, { sessionFolds: ['month', 'older'] }],
  [{ sessionFolds: null }, { sessionFolds: null }],
  [{ sessionFolds: 'month', openSession: 'a_b', resumeSession: '' }, {}],
  [
    { openSession: null, resumeSession: 'b' },
    { openSession: null, resumeSession: 'b' },
  ],
  [null, {}],
  [['terminalWidth'], {}],
])('the page saves %j', async (changes, taken) => {
  writeFileSync(file(), JSON.stringify({ ...before, unknown: true }));
  const { answers } = open();
  expect(await answers['prefs.set'](changes)).toEqual({ ...before, ...taken });
  expect(await answers['prefs.get']()).toEqual({ ...before, ...taken });
  expect(read()).toEqual({ ...before, ...taken });
  expect(readdirSync(dataDir)).toEqual(['preferences.json']);
});

test('what cannot be saved does not hold, and what cannot be read is told', async () => {
  writeFileSync(file(), '{ "terminalWidth": 300');
  const { answers } = open();
  expect(logged).toEqual(['preferences unread, starting with the defaults', 'panes']);
  expect(await answers['prefs.get']()).toEqual(uiPrefsDefaults);
  rmSync(file());
  // A folder under the file's name makes the write fail, so the old values have to stay in memory.
  mkdirSync(file());
  expect(await answers['prefs.set']({ terminalWidth: 500 })).toEqual(uiPrefsDefaults);
  expect(logged.at(-1)).toBe('preferences save failed');
  rmSync(file(), { recursive: true });
  // JSON.parse refuses a leading byte order mark, so the reader has to take it off first.
  writeFileSync(file(), `\uFEFF${JSON.stringify(before)}`);
  expect(await open().answers['prefs.get']()).toEqual(before);
});

// Null settings mean that the file does not exist beforehand; a null at the end means that none
// was created.
test.each<[mode: unknown, settings: string | null, result: string, after: object | null]>([
  ['plan', null, 'moved', { permissionMode: 'plan' }],
  ['acceptEdits', '{ "model": "m" }', 'moved', { model: 'm', permissionMode: 'acceptEdits' }],
  ['plan', '{ "permissionMode": "auto" }', 'kept', { permissionMode: 'auto' }],
  ['auto', null, 'kept', null],
  [7, '{}', 'kept', {}],
])('a start mode %j of an older version', (mode, settings, result, after) => {
  writeFileSync(file(), JSON.stringify({ ...before, defaultMode: mode }));
  if (settings !== null) writeFileSync(file('settings.json'), settings);
  expect(startMode()).toBe(result);
  expect(readdirSync(dataDir).includes('settings.json') ? read('settings.json') : null).toEqual(after);
  expect(read()).toEqual(before);
  expect(startMode()).toBe('none');
});

test('a start mode waits for settings that cannot be read now', () => {
  writeFileSync(file(), '{ "defaultMode": "plan" }');
  writeFileSync(file('settings.json'), '{ "model":');
  expect(startMode()).toBe('none');
  // The mode stays where it was, so a later start can still move it.
  expect(read()).toEqual({ defaultMode: 'plan' });
});
