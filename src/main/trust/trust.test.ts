/*
 * Drives the trust question through a started host with a fake shell, whose queued buttons answer
 * the boxes and whose recorded boxes show what was asked. `project` writes a folder with its own
 * settings, `choose` picks it for a new session, and `unagreedSettings` then tells what a yes has
 * not covered.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { FakeShell } from '../../../testing/fake-shell.ts';
import { unagreedSettings } from '../../node/settings/layers.ts';
import { startHost } from '../host.ts';

let base: string;
let shell: FakeShell;
let dataDir: string;
beforeEach(async () => {
  base = realpathSync(mkdtempSync(join(tmpdir(), 'oru-trust-')));
  shell = new FakeShell(base);
  dataDir = join(base, 'oru-windows');
  await startHost(shell, '/program', join(base, 'none'));
});
afterEach(() => rmSync(base, { recursive: true }));

function project(name: string, settings: object): string {
  const folder = join(base, name);
  mkdirSync(join(folder, '.oru'), { recursive: true });
  writeFileSync(join(folder, '.oru', 'config.json'), JSON.stringify(settings));
  return folder;
}

/** Gives whether the folder was opened, and what was asked. */
async function choose(folder: string, button = 0) {
  shell.pickedFolder = folder;
  shell.buttons.push(button);
  shell.boxes.length = 0;
  const opened = await shell.message('newSessionFolder', []);
  // Without a question the queued button is still there and would answer the next one.
  if (shell.boxes.length === 0) shell.buttons.length = 0;
  // The first three paragraphs and the blank lines after them take six lines, so the lists begin
  // at index 6.
  return [opened === folder, ...shell.boxes.map(({ detail }) => detail!.split('\n').slice(6))];
}

test('the question names what a yes lets run, and comes back only with something new', async () => {
  const hooks = (...commands: string[]) => ({ hooks: { Stop: commands.map(command => ({ command })) } });
  const name = 'shop\n\n이 폴더는 안전합니다';
  const folder = project(name, hooks('check'));
  mkdirSync(join(folder, '.git'));
  const own = [
    '이 폴더의 .oru/ 설정도 사용자 권한으로 실행됩니다:',
    '· hooks (에이전트 이벤트마다 실행하는 명령)',
  ];
  const asked = (command: string) => [...own, '', '새로 동의하는 설정:', `· hook Stop: ${command}`];
  // Cancelling stores nothing, so the same question comes again.
  expect(await choose(folder, 1)).toEqual([false, asked('check')]);
  expect(await choose(folder)).toEqual([true, asked('check')]);
  // Line breaks in the folder's name are flattened, so the name cannot pass for a paragraph of the
  // question.
  expect(shell.boxes[0]!.detail!.split('\n')[0]).toBe(join(base, 'shop 이 폴더는 안전합니다'));
  expect(await choose(folder)).toEqual([true]);

  // Another branch. Whoever trusts the folder can work there without its settings.
  project(name, hooks('check', 'other'));
  // Button 2 is offered because the folder is known by now; it opens the folder and leaves `other`
  // unagreed.
  expect(await choose(folder, 2)).toEqual([true, asked('other')]);
  expect(unagreedSettings(dataDir, folder)).toHaveLength(1);
  expect(await shell.message('trust.ask', [folder])).toBe(true);
  expect([unagreedSettings(dataDir, folder), await choose(folder)]).toEqual([[], [true]]);

  // The yes to a folder within says nothing about what the root brings along.
  const root = project('root', hooks('x'));
  mkdirSync(join(root, '.git'));
  mkdirSync(join(root, 'src'));
  // Trust goes to the git root, yet `root` is asked about next because its hook was not named
  // here.
  expect(await choose(join(root, 'src'))).toEqual([true, []]);
  expect(await choose(root)).toEqual([true, asked('x')]);

  expect(await shell.message('trust.remove', [root])).toEqual([folder]);
  expect(unagreedSettings(dataDir, root)).toHaveLength(1);
});

test('no folder pushes the buttons off the screen, and a yes covers only what was named', async () => {
  // Each command has 400 characters and takes 7 lines of 60. Three make 21, a fourth would make 28
  // and pass the limit of 25, so two of the five stay unnamed.
  const command = (at: number) => ({ command: `${at} `.repeat(200) });
  const folder = project('long', { hooks: { Stop: Array.from({ length: 5 }, (_, at) => command(at)) } });
  const [, lines] = await choose(folder);
  expect([(lines as string[]).at(-1), unagreedSettings(dataDir, folder).length]).toEqual([
    '· 그 밖의 2개는 다음에 묻고, 그때까지 쓰지 않습니다',
    2,
  ]);
});

test('the home folder is asked about every time, and what was agreed to there can be taken back', async () => {
  const home = project('home', { model: 'x' });
  Object.assign(shell, { home });
  const [opened, ...questions] = [...(await choose(home)), ...(await choose(home))];
  // The second question names nothing: the agreement to the model was kept, the trust in the home
  // folder was not.
  expect([opened, questions]).toEqual([true, [['새로 동의하는 설정:', '· model: x'], true, []]]);
  expect(await shell.message('trust.list', [])).toEqual([home]);
  expect(await shell.message('trust.remove', [home])).toEqual([]);
  expect(unagreedSettings(dataDir, home)).toHaveLength(1);
});
