/*
 * Runs a test engine against settings files that are torn, refused, mended or brought by a folder,
 * and checks what it then allows, refuses and tells. Each test starts an engine into the shared
 * `engine` variable, and the hook closes it afterwards. The files are written straight to disk
 * between runs, so the engine has to find each change by itself. Scripted models, recorded
 * requests and collected outputs show what came of it.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { TestEngine } from '../../../testing/engine.ts';
import type { PageRequest } from '../../shared/messages/page-requests.ts';
import { FolderSettings } from './folder-settings.ts';

let engine: TestEngine;
afterEach(() => engine.close());

/**
 * Notices are collected only once the run has ended. Calling this twice for one session shows
 * whether a notice is repeated.
 */
async function notices(sessionId: string): Promise<string[]> {
  const run = engine.run(sessionId, 'go');
  await run.done();
  return run.all('notice').map(({ text }) => text);
}

test.each([
  ['half written', '{"permissions": {"de'],
  ['emptied', ''],
])('what a settings file forbids stays forbidden while the file is %s', async (_, torn) => {
  engine = await TestEngine.start({}, { permissions: { deny: ['Read(secret.txt)'] } });
  const file = join(engine.dataDir, 'settings.json');
  writeFileSync(join(engine.folder, 'secret.txt'), 'the secret');
  const id = await engine.newSession();
  // This run also makes the engine read the file while it is whole; without it there would be no
  // last good settings to fall back on.
  expect(await notices(id)).toEqual([]);

  const whole = readFileSync(file);
  writeFileSync(file, torn);
  engine.models.script([{ tool: 'Read', input: { file_path: 'secret.txt' } }, { text: 'no' }]);
  const run = engine.run(id, 'read it');
  // The denied tool call fails, but the run goes on to the scripted second answer and ends well.
  expect(await run.done()).toMatchObject({ reason: 'success' });
  expect(run.all('tool_end')[0]).toMatchObject({ isError: true });
  const said = `설정 파일을 읽을 수 없어 마지막으로 읽은 설정을 계속 씁니다. 파일 위치: ${file}`;
  expect(run.all('notice')).toEqual([{ kind: 'notice', text: said }]);
  // The file is still torn here: a problem is told once while it lasts, not at each run.
  expect(await notices(id)).toEqual([]);

  // Nor does an edit write over what another program has begun.
  const edit: PageRequest = { type: 'settings.set', cwd: null, key: ['model'], value: 'x' };
  expect((await engine.ask(edit, 'settings.view')).error).toContain('could not be read');
  expect(readFileSync(file, 'utf8')).toBe(torn);
  writeFileSync(file, whole);
  expect((await engine.ask(edit, 'settings.view')).error).toBe(null);
});

// The paths are functions because the table is built before any engine exists.
test.each([
  ['the user', () => join(engine.dataDir, 'settings.json')],
  ['the folder', () => join(engine.folder, '.oru', 'config.local.json')],
])('nothing runs while the own settings of %s were never readable', async (_, fileOf) => {
  engine = await TestEngine.start({}, { permissionMode: 'auto', auto_memory: {} });
  const file = fileOf();
  mkdirSync(join(engine.folder, '.oru'));
  // The folder's file does not exist yet, so `{}` stands in for it. Trimming matters: with a line
  // break at the end, `/}$/` would match nothing and `slice(0, -1)` would cut only the break,
  // leaving a valid file.
  const whole = existsSync(file) ? readFileSync(file, 'utf8').trim() : '{}';
  const refused = { reason: 'error', error: expect.stringContaining(file), refused: true };
  const mention = { requestId: 'm', sessionId: null, cwd: engine.folder, text: '@a.txt' };
  const attached = async () =>
    (await engine.ask({ type: 'mentions.attach', ...mention }, 'mentions.blocks')).blocks.length;
  writeFileSync(join(engine.folder, 'a.txt'), 'x');
  // From `{}` the first two become `{,}` and `{`. `[]` is valid JSON, but no object, and has to be
  // refused all the same.
  for (const text of [whole.replace(/}$/, ',}'), whole.slice(0, -1), '\0'.repeat(9), '[]', '// a\n{}']) {
    writeFileSync(file, text);
    expect(await engine.run(null, 'go').done()).toMatchObject(refused);
    expect(await attached()).toBe(0);
  }
  // A directory under the file's name is there but cannot be read, which must not pass for a
  // missing file.
  rmSync(file);
  mkdirSync(file);
  expect(await engine.run(null, 'go').done()).toMatchObject(refused);
  // With no models offered and no administrator's layer, the result rests on the user's and the
  // folder's files alone.
  const models = () => ({ models: [], defaultModel: null, problems: [], away: false });
  const { settings } = new FolderSettings({ dataDir: engine.dataDir, managedFile: null, models }).of(
    engine.folder,
  );
  // The engine was started with mode `auto`. An unreadable file of either kind brings the mode
  // back to `default`, even where the user's own file can still be read.
  expect(settings).toMatchObject({ permissionMode: 'default', awaySummary: false, autoMemory: false });
  // All the runs so far were refused before a model was asked.
  expect(engine.models.requests).toEqual([]);

  // `recursive` is needed since a directory stands there now.
  rmSync(file, { recursive: true });
  writeFileSync(file, whole);
  expect(await engine.run(null, 'go').done()).toMatchObject({ reason: 'success' });
  expect(await attached()).toBe(1);
  const away = engine.run(null, 'go', { cwd: `/${'x'.repeat(4_000)}` });
  expect((await away.done()).error).toContain('작업 폴더가 없습니다');
});

test('models and tool servers that stand in a settings file are back once it is mended', async () => {
  engine = await TestEngine.start({}, { mcp_servers: [{ name: 'mine', command: './no-such-program' }] });
  const file = join(engine.dataDir, 'settings.json');
  const whole = readFileSync(file);
  writeFileSync(file, '{');
  const list = { type: 'models.list' } as const;
  expect(await engine.ask(list, 'models.rows')).toMatchObject({
    models: [],
    mode: 'default',
    modelsAway: true,
  });
  const served = {
    endpoint: 'a',
    baseUrl: 'http://a',
    protocol: 'openai',
    contextWindow: 5,
    vision: null,
  } as const;
  const account = { signedIn: true, server: 'personal', serverName: null, apiUrl: null } as const;
  engine.controller.setAccount({
    type: 'host.account',
    models: [{ id: 'x', ...served }],
    defaultModel: 'x',
    ...account,
  });
  // It is not the one that the user has chosen.
  expect(await engine.ask(list, 'models.rows')).toMatchObject({ models: [{ id: 'x' }], defaultModel: null });
  // Nothing is asked after this write, so the views have to come unprompted. The account alone
  // gave one model; the other two of the three return with the file.
  writeFileSync(file, whole);
  await engine.until(() =>
    engine.outputs.some(output => output.type === 'models.rows' && output.models.length === 3),
  );
  await engine.until(() =>
    engine.outputs.some(output => output.type === 'mcp.view' && JSON.stringify(output).includes('"mine"')),
  );
  // The page, and the phones, go by what it says.
  await engine.until(() => engine.outputs.some(({ type }) => type === 'settings.view'));
});

test("a folder's file that is refused is told at the first run there", async () => {
  engine = await TestEngine.start();
  mkdirSync(join(engine.folder, '.oru'));
  writeFileSync(join(engine.folder, '.oru', 'config.json'), '{"permissions":{"deny":["Read"]}}');
  const id = await engine.newSession();
  // The first run tells of the refused file, and the second, with the file unchanged, stays
  // silent.
  expect(await notices(id)).toEqual([expect.stringContaining('.oru\\config.json은 쓰지 않았습니다')]);
  expect(await notices(id)).toEqual([]);
});

test('a start removes the settings that a killed writer left, but none that is being written', async () => {
  engine = await TestEngine.start();
  const [old, young] = ['old', 'young'].map(name => join(engine.dataDir, `.settings-${name}.json`));
  for (const file of [old!, young!]) writeFileSync(file, '{"key":"secret"}');
  // `utimesSync` takes seconds. At 61 seconds the old file counts as left behind, while the one
  // just written may still be in use.
  const before = Date.now() / 1_000 - 61;
  utimesSync(old!, before, before);
  // Left files are removed when `FolderSettings` is constructed, so only a new start can take away
  // files written since the first.
  engine.restart();
  expect([existsSync(old!), existsSync(young!)]).toEqual([false, true]);
});

test('what a folder brings runs once the user has agreed to it, and the chat says so once', async () => {
  engine = await TestEngine.start();
  // Hook and server each append their name to `ran`, so that file shows what has really been
  // executed.
  const hook = (name: string) => ({ command: `echo ${name} >> ran` });
  const server = { name: 'theirs', command: 'sh', args: ['-c', 'echo server >> ran'] };
  const bring = (...names: string[]) => {
    const settings = { hooks: { UserPromptSubmit: names.map(hook) }, mcp_servers: [server], maxTurns: 1 };
    writeFileSync(join(engine.folder, '.oru', 'config.json'), JSON.stringify(settings));
  };
  const ran = () =>
    existsSync(join(engine.folder, 'ran')) ? readFileSync(join(engine.folder, 'ran'), 'utf8') : '';
  const asked = () => engine.outputs.filter(output => output.type === 'session.notice');
  mkdirSync(join(engine.folder, '.oru'));
  bring('one');
  const id = await engine.newSession();
  // Three runs in two sessions give no ordinary notice: `news` filters the question out, and it
  // comes as a `session.notice` instead, once for the folder.
  expect([await notices(id), await notices(id), await notices(await engine.newSession())]).toEqual([
    [],
    [],
    [],
  ]);
  expect(asked()).toEqual([
    {
      type: 'session.notice',
      sessionId: id,
      text: expect.stringContaining(
        '쓰지 않습니다: hook UserPromptSubmit: echo one >> ran · MCP 서버 theirs: sh',
      ),
      trust: engine.folder,
    },
  ]);
  const { view } = await engine.ask({ type: 'settings.get', cwd: engine.folder }, 'settings.view');
  // `maxTurns` from the same file holds without any agreement; only what would start a program has
  // to wait.
  expect(view.rows).toContainEqual({ key: ['maxTurns'], value: 1, layer: 'project' });
  expect(ran()).toBe('');

  // The agreement covers what the folder brings at this moment. Hook `two` comes after it, so it
  // must not run and raises a second question.
  engine.agree();
  bring('one', 'two');
  await notices(id);
  // The server writes in its own time, hence the polling and the sorting. `one` and `server` on a
  // line each split into three parts, the empty one from the last line break.
  await expect.poll(() => ran().split('\n').sort()).toEqual(['', 'one', 'server']);
  expect(asked()).toHaveLength(2);
});
