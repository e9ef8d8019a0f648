/*
 * Puts the page's questions to a host on a fake shell and checks the answers: consent to yolo
 * mode, kinds of attached paths, a picture of the window, and a restart. `shell.message` plays the
 * page, while queued buttons, picked files and pictures play the user and the system. Two tests
 * need no running host: the version line and the order of steps in a restart.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakeShell } from '../../testing/fake-shell.ts';
import { versionLine } from './app-facts.ts';
import { startHost } from './host.ts';
import { prepareRestart } from './restart.ts';

let folder: string;
let shell: FakeShell;
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'questions-'));
  shell = new FakeShell(folder);
  mkdirSync(join(folder, 'oru-windows'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * No file has this name, so no administrator's settings block the start.
 */
const start = () => startHost(shell, '/program', join(folder, 'none'));

// Only a real `true` skips the question. The string "true" does not count, nor does a file cut off
// before its closing brace.
test.each<[button: number, settings: string, answer: string]>([
  [0, '{}', 'cancel'],
  [1, '{}', 'yes'],
  [2, '{ "bypassPermissionsAccepted": "true" }', 'remember'],
  [1, '{ "bypassPermissionsAccepted": true }', 'skipped'],
  [0, '{ "bypassPermissionsAccepted": true', 'cancel'],
])('yolo mode: button %i with %s', async (button, settings, answer) => {
  writeFileSync(join(folder, 'oru-windows', 'settings.json'), settings);
  await start();
  shell.buttons.push(button);
  const asked = () => shell.boxes.filter(({ title }) => title === 'yolo mode').length;
  // With null as the third argument the answer is `cancel` without a box, and the queued button is
  // left for the next question.
  expect(await shell.message('confirmYolo', [], null)).toBe('cancel');
  expect(asked()).toBe(0);
  expect(await shell.message('confirmYolo', [])).toBe(answer);
  expect(asked()).toBe(answer === 'skipped' ? 0 : 1);
});

test('attached paths are told apart', async () => {
  await start();
  const file = join(folder, 'a.txt');
  writeFileSync(file, '');
  const kinds = (paths: unknown) => shell.message('images.kinds', [paths]);
  // True is a folder and false a file; null stands for a missing path, a relative one and a value
  // that is no string, so answers keep the order of the paths.
  expect(await kinds([folder, file, join(folder, 'b'), 'a.txt', 7])).toEqual([true, false, null, null, null]);
  // At most 200 paths are answered, and a value that is no list gets an empty one.
  expect(await kinds(Array(250).fill(folder))).toHaveLength(200);
  expect(await kinds(folder)).toEqual([]);
  shell.pickedFiles = [file];
  expect(await shell.message('images.pick', [''])).toEqual([file]);
});

test('a picture of the window, or none', async () => {
  await start();
  expect(await shell.message('captureWindow', [])).toBeNull();
  shell.windows[0]!.picture = Buffer.from('png');
  expect(await shell.message('captureWindow', [])).toBe(Buffer.from('png').toString('base64'));
});

// Empty parts leave no gap or stray comma, and with none at all the brackets go too. A build
// number such as "7b", not made of digits alone, is left out.
test.each([
  [['', '', ''], '', '1.2.3'],
  [
    ['abc1234', '2026-01-02', '77'],
    'school',
    '1.2.3 (commit abc1234, 2026-01-02, 빌드 77, institution school)',
  ],
  [['', '2026-01-02', '7b'], '', '1.2.3 (2026-01-02)'],
])('the version of a build %j', ([commit = '', date = '', number = ''], institution, line) => {
  expect(versionLine('1.2.3', { commit, date, number }, institution)).toBe(line);
});

test('a restart comes back to the session that was shown', async () => {
  await start();
  await shell.message('prefs.set', [{ openSession: 'a-1' }]);
  // Asked twice, the host still starts again only once.
  for (const _time of [1, 2]) shell.message('update.restart', []);
  await vi.waitFor(() => expect(shell.ended).toBe('quit'));
  expect(shell.restarts).toBe(1);
  const saved = JSON.parse(readFileSync(join(folder, 'oru-windows', 'preferences.json'), 'utf8'));
  // The session shown last is copied to `resumeSession`, where the next start can find it.
  expect(saved).toMatchObject({ openSession: 'a-1', resumeSession: 'a-1' });
});

test('a restart frees the next start from the job that ends with this one', () => {
  const steps: string[] = [];
  const step = (name: string) => () => void steps.push(name);
  // Replaces the shell's own methods with ones that only note their names, so nothing really ends.
  Object.assign(shell, { relaunchAfterQuit: step('relaunch'), quit: step('quit') });
  const { answers } = prepareRestart({
    shell,
    log: () => {},
    preferences: { resumeShownSession: step('save') },
    appJob: { releaseKillOnClose: step('release') },
  });
  answers['update.restart']();
  // The job must let go before the new host is arranged, or that one could end with this one;
  // quitting comes last. All four steps have run by the time the answer returns.
  expect(steps).toEqual(['save', 'release', 'relaunch', 'quit']);
});
