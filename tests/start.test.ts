/*
 * Starts the practice program as a child process and talks to it through its standard input and
 * output. All starts share one temporary root, which has links to the built folders of the
 * checkout and a data folder of its own. The tests therefore build on each other: what the first
 * start signs in and writes is still there for the later ones. beforeAll must have bundled
 * start.cjs before start() can run.
 */
import { spawn, spawnSync } from 'node:child_process';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { connect } from '../practice/application.ts';
import type { DesktopApi } from '../src/shared/messages/desktop-api.ts';

/**
 * Exists only for the type checker: the function given to page.evaluate runs in the window, where
 * oru is a global.
 */
declare const oru: DesktopApi;

const checkout = dirname(dirname(fileURLToPath(import.meta.url)));
const root = mkdtempSync(join(tmpdir(), 'oru-start-'));
const data = join(root, '.data', 'oru-windows');

beforeAll(async () => {
  mkdirSync(data, { recursive: true });
  // The program gets the temporary root as its place, so it has to find these folders there. Links
  // save copying them.
  for (const name of ['dist', 'node_modules', 'practice'])
    symlinkSync(join(checkout, name), join(root, name));
  await build({
    entryPoints: [join(checkout, 'practice/start.ts')],
    outfile: join(root, 'start.cjs'),
    bundle: true,
    platform: 'node',
    packages: 'external',
  });
});
afterAll(() => rmSync(root, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 }));

/** What `npm start` does without a display, once everything is built. */
function start() {
  const program = `require('./start.cjs').start(${JSON.stringify(root)}, true).then(code => { process.exitCode = code; })`;
  const child = spawn(process.execPath, ['-e', program], { cwd: root });
  // Ends the child also when an expectation fails before it has ended by itself.
  onTestFinished(() => void child.kill('SIGKILL'));
  const said = { text: '' };
  // Both streams go into one text, kept in an object so that callers see it grow after start() has
  // returned.
  for (const stream of [child.stdout, child.stderr]) stream.on('data', text => (said.text += text));
  const ended = new Promise(resolve => child.on('exit', resolve));
  return { child, said, ended };
}

test('what builds is installed for whoever works for production, too', () => {
  const fresh = join(root, 'fresh');
  mkdirSync(join(fresh, 'scripts'), { recursive: true });
  // Only these three files are there, without node_modules, so nothing already installed can
  // influence the answer.
  for (const name of ['package.json', 'package-lock.json', 'scripts/prepare.mjs'])
    copyFileSync(join(checkout, name), join(fresh, name));
  // It only says what it would do.
  const env = {
    ...process.env,
    NODE_ENV: 'production',
    npm_config_dry_run: 'true',
    npm_config_offline: 'true',
  };
  const program = "import('./scripts/prepare.mjs').then(({ installPackages }) => installPackages())";
  const { stdout } = spawnSync(process.execPath, ['-e', program], { cwd: fresh, env, encoding: 'utf8' });
  expect(stdout).toContain('add esbuild ');
});

test('typed lines are answered, questions too, and the end of the input ends everything', async () => {
  const own = { id: 'mine', provider: 'anthropic', base_url: 'http://127.0.0.1:9', key: 'practice' };
  // The model that earlier starts have written there.
  const former = { ...own, id: 'practice-1' };
  const settings = { permissionMode: 'default', models: [former, own] };
  writeFileSync(join(data, 'settings.json'), JSON.stringify(settings));
  const { child, said, ended } = start();
  // The lines are typed ahead, and the "y" answers the question that "write a file" raises.
  // Closing the input is what lets the program end.
  child.stdin.end('hello\n! echo shell$((6 * 7))\n/help\nwrite a file\ny\n');
  expect(await ended).toBe(0);
  expect(said.text).toContain('I am the practice model');
  // The typed line holds only the sum, so 42 can come from nowhere but a shell that worked it out.
  expect(said.text).toContain('shell42');
  expect(said.text).toContain('Allow this once? (y/n)');
  expect(existsSync(join(root, '.data', 'scratch', 'practice-note.md'))).toBe(true);
  expect(said.text).toContain('Signing in');
  // The entry left by earlier starts is gone again, and the user's own model is unchanged.
  expect(JSON.parse(readFileSync(join(data, 'settings.json'), 'utf8')).models).toEqual([own]);
});

test('a restart keeps the practice services, and the next line is answered', async () => {
  const { child, said, ended } = start();
  // Splitting at the text gives one piece more than there are matches: two matches give three
  // pieces, hence 2.
  const times = (text: string) => said.text.split(text).length - 1;
  await expect.poll(() => times('oru is ready'), { timeout: 20_000 }).toBe(1);
  const { browser, page } = await connect(join(root, '.data'), child);
  await page.evaluate(() => oru.update.restart());
  await browser.close();
  // The text is never cleared, so the second start shows as a count of two on the same child.
  await expect.poll(() => times('oru is ready'), { timeout: 20_000 }).toBe(2);
  child.stdin.end('hello\n');
  expect(await ended).toBe(0);
  expect(times('I am the practice model')).toBe(1);
  expect(said.text).not.toContain('Error');
});

test.each([
  ['while the window opens', () => existsSync(join(data, 'logs', 'main.log'))],
  ['while it waits for a line', (text: string) => text.includes('oru is ready')],
])('Ctrl+C ends everything: %s', async (_name, reached) => {
  // The log of an earlier start would otherwise satisfy the first condition at once, before this
  // window begins to open.
  rmSync(join(data, 'logs'), { recursive: true, force: true });
  const { child, said, ended } = start();
  await expect.poll(() => reached(said.text), { interval: 5, timeout: 20_000 }).toBe(true);
  child.kill('SIGINT');
  expect(await ended).toBe(0);
  expect(said.text).not.toContain('Error');
});

test('a settings file that somebody broke is named, and left alone', async () => {
  const broken = '{ "models": [], }';
  // The comma before the closing brace makes this invalid JSON.
  writeFileSync(join(data, 'settings.json'), broken);
  const { child, said, ended } = start();
  child.stdin.end('hello\n');
  expect(await ended).toBe(0);
  // The dot does not match a line break, so the file must be named in the very first line of
  // output.
  expect(said.text).toMatch(/^.*settings\.json/);
  expect(said.text).toContain('고칠 때까지 아무것도 실행하지 않습니다');
  // The start before has done that for all.
  expect(said.text).not.toContain('Signing in');
  expect(readFileSync(join(data, 'settings.json'), 'utf8')).toBe(broken);
});
