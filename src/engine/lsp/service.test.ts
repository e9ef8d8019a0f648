/*
 * Runs the language service against a practice server, a real child process in a fresh folder for
 * each test. `startProgram` puts the service into the shared `service` and gathers what the user
 * would see in `rows` and `warnings`; `edit` writes a file and reports it, and `drain` waits for
 * the check and returns what the model would hear. Words on the command line choose how the server
 * behaves, and the text of the edited files decides which problems it reports. Two tests go
 * through `FolderDiagnostics` or the whole engine instead, and the last one reads frames directly.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { TestEngine } from '../../../testing/engine.ts';
import { plainLaunchSpec } from '../../node/programs/launch-spec.ts';
import { encodeText } from '../../node/text-encoding.ts';
import { FolderDiagnostics } from './folder-diagnostics.ts';
import { lspBodies } from './frames.ts';
import { LspService, type LspServiceOptions } from './service.ts';
import { fileUri, uriKey } from './uris.ts';

const program = join(import.meta.dirname, '../../../practice/language-server/server.cjs');
let cwd: string;
let service: LspService;
let rows: string[];
let warnings: string[];

beforeEach(() => {
  cwd = mkdtempSync(join(tmpdir(), 'oru-lsp-'));
  rows = [];
  warnings = [];
});
afterEach(async () => {
  await service.close();
  rmSync(cwd, { recursive: true, force: true });
});

const start = (...words: string[]) => startProgram([program, ...words]);

function startProgram(
  args: string[],
  startupTimeoutMs = 20_000,
  more: Partial<LspServiceOptions> = {},
  language = 'go',
): void {
  const settings = { [language]: { command: process.execPath, args, startupTimeoutMs } };
  service = LspService.make(settings, {
    cwd,
    windows: false,
    // Null tells the service that the program is not there. The node binary that runs the tests is
    // the one command that counts as found.
    launch: config => (config.command === process.execPath ? plainLaunchSpec(config, cwd) : null),
    diagWaitMs: 1_000,
    ...more,
  })!;
  service.onUpdate = (_path, row) => rows.push(row);
  service.onWarning = text => warnings.push(text);
}

/**
 * The file must be written before it is reported, since `afterEdit` starts to read it at once.
 */
function edit(text: string, file = 'main.go'): void {
  writeFileSync(join(cwd, file), text);
  service.afterEdit(file);
}

test('the problems after an edit reach the user at once and the model with its next turn, once', async () => {
  start();
  edit('fine\nan error here\na warning\nanother error');
  expect(await service.drain()).toBe(
    '[lsp diagnostics] main.go:2: an error here (error, practice) — 3 problem(s) (2 error(s), 1 warning(s))',
  );
  expect(rows).toEqual([
    'LSP main.go:2:  an error here  (error, practice) — 3 problem(s) (2 error(s), 1 warning(s))',
  ]);
  // An empty list takes away what was pending, so the model gets null and no word that all is
  // well.
  edit('all fine');
  expect(await service.drain()).toBeNull();
  edit('a warning again');
  expect(await service.drain()).toBe('[lsp diagnostics] main.go:1: a warning again (warning, practice)');
});

test('problems are told to who has edited the file, and to who has edited anything last', async () => {
  start('typescript');
  const write = async (session: string, file: string, text: string) => {
    writeFileSync(join(cwd, file), text);
    service.afterEdit(file, session);
    // Drains as session '', which has edited nothing here: this waits for the check but takes no
    // news away from `a` or `b`.
    await service.drain();
  };
  const told = async () => {
    const heard = await Promise.all(['a', 'b', 'reader'].map(each => service.drain(undefined, each)));
    return heard.map(text => text?.replaceAll('[lsp diagnostics] ', '') ?? null);
  };
  const wrong = 'a.go:1: an error (error, practice)';
  await write('a', 'a.go', 'an error');
  expect(await told()).toEqual([wrong, null, null]);
  await write('a', 'a.go', 'fine');
  // The edit of another file breaks it.
  writeFileSync(join(cwd, 'a.go'), 'an error');
  // Before `b.go` is checked, the server is sent what has changed on disk. The new error in `a.go`
  // is then meant for `a`, who has edited that file, and for `b`, whose edit was the last.
  await write('b', 'b.go', 'fine');
  // Puts `reader` in the place of `a` among those who have not heard yet, so `a` gets null below.
  service.moved('a', 'reader');
  expect(await told()).toEqual([null, wrong, wrong]);
});

test.each([
  ['an error', 'main.go:1: an error'],
  ['// formatted\nan error', 'main.go:2: an error'],
  ['fine', null],
  [null, null],
])('after a command that leaves %j, nobody hears of what stood there before', async (text, told) => {
  start();
  edit('an error');
  // Waits for the check as another session. The news stays unheard for '', so the later drain has
  // something to look at again.
  await service.drain(undefined, 'reader');
  const file = join(cwd, 'main.go');
  if (text === null) rmSync(file);
  else writeFileSync(file, text);
  // The drain compares time and size of the file with its last check and sends the new text first.
  // An added line moves the problem from 1 to 2, a mended text clears it, and a deleted file is
  // forgotten along with its news.
  const heard = await service.drain();
  expect(heard).toEqual(told && `[lsp diagnostics] ${told} (error, practice)`);
});

test('the run that has edited a file hears of what stands there after its hooks, by its place in the folder', async () => {
  // The engine has its own service; this one is there for `afterEach`, which closes `service`.
  start();
  const lsp = { go: { command: process.execPath, args: [program] } };
  const format = "sed -i '1i // formatted' packages/shop/main.go";
  const engine = await TestEngine.start(
    {},
    { lsp, hooks: { PostToolUse: [{ matcher: 'Write', command: format }] } },
  );
  onTestFinished(() => engine.close());
  const run = async (...steps: object[]) =>
    engine.run(await engine.newSession('bypassPermissions'), `practice: ${JSON.stringify(steps)}`);
  // Keeps a run inside a tool call until the file appears. With `go` and `end` the test makes sure
  // that the reading run is still busy while the other one edits.
  const wait = (file: string) => ({
    tool: 'PowerShell',
    input: { command: `until test -e ${file}; do sleep 0.02; done`, description: 'x' },
  });
  const input = { file_path: 'packages/shop/main.go', content: 'an error' };
  const editing = await run(wait('go'), { tool: 'Write', input }, { text: 'ok' });
  await editing.until('tool_running');
  const reading = await run(wait('end'), { text: 'ok' });
  await reading.until('tool_running');
  writeFileSync(join(engine.folder, 'go'), '');
  await editing.done();
  writeFileSync(join(engine.folder, 'end'), '');
  await reading.done();
  const text = expect.stringMatching(/^LSP packages\/shop\/main\.go:2: +an error/);
  expect(editing.all('lsp')).toEqual([{ kind: 'lsp', text, warning: false }]);
  expect([editing, reading].map(each => each.all('lsp_sent').length)).toEqual([1, 0]);
  expect(reading.all('lsp')).toEqual([]);
});

test('errors come first', async () => {
  start();
  // Severities 3, 2 and 1 come in this order; the lowest number is the worst and is named first.
  edit('info\na warning\nan error');
  expect(await service.drain()).toContain('main.go:3: an error (error, practice) — 3 problem(s)');
});

test.each([
  ['a.ts', 'typescript'],
  ['a.TSX', 'typescriptreact'],
  ['a.jsx', 'javascriptreact'],
  ['a.mjs', 'javascript'],
])('%s is sent as %s', async (file, language) => {
  startProgram([program], 20_000, {}, 'typescript');
  edit('info', file);
  // The server answers `info` with the language it was told. An ending outside the table, such as
  // `.ts`, goes by the configured language, and the ending's letter case does not matter.
  expect(await service.drain()).toBe(`[lsp diagnostics] ${file}:1: ${language} (info, practice)`);
});

test('of what a server repeats, only the edited file and what has changed is told', async () => {
  start('typescript');
  const write = (text: string) => writeFileSync(join(cwd, 'other.go'), text);
  const said = async (text: string, file?: string) => {
    edit(text, file);
    return (await service.drain())?.replaceAll('[lsp diagnostics] ', '') ?? null;
  };
  const other = 'other.go:1: an error (error, practice)';
  expect(await said('an error', 'other.go')).toBe(other);
  // The error in `other.go` still stands, but it was told and nobody has edited that file since,
  // so it is no news.
  expect(await said('fine')).toBeNull();
  // The same error is told again because the file was edited: silence would look as if it were
  // gone.
  expect(await said('an error', 'other.go')).toBe(other);
  // Somebody else mends it, breaks it again, and takes it away.
  write('all is fine');
  expect(await said('a warning')).toBe('main.go:1: a warning (warning, practice)');
  write('an error');
  // Sorted, because the lines come in the order in which the news of each file was taken in.
  expect((await said('a warning'))?.split('\n').sort()).toEqual([
    'main.go:1: a warning (warning, practice)',
    other,
  ]);
  rmSync(join(cwd, 'other.go'));
  expect(await said('fine')).toBeNull();
  // The deleted file was forgotten, so it is opened anew here.
  expect(await said('an error again', 'other.go')).toContain('other.go:1: an error again');
});

test('a server that keeps a list of the modules knows those of the folder, and hears of new and lost ones', async () => {
  writeFileSync(join(cwd, 'old.go'), 'fine');
  startProgram([program, 'modules'], 20_000);
  const said = async (text: string, file?: string) => {
    edit(text, file);
    return service.drain();
  };
  expect(await said('import old.go')).toBeNull();
  expect(await said('import new.go')).toContain('main.go:1: import new.go (error');
  expect(await said('fine', 'new.go')).toBeNull();
  // The first check of `new.go` has told the server that the file was created, so the import is
  // now found.
  expect(await said('import new.go')).toBeNull();
  rmSync(join(cwd, 'new.go'));
  // This edit makes the service notice the lost file and report it as deleted; without that the
  // server would go on finding the import.
  expect(await said('fine')).toBeNull();
  expect(await said('import new.go')).toContain('main.go:1: import new.go (error');
});

test('a server that is known to be quick is not waited for long', async () => {
  startProgram([program, 'typescript'], 20_000, { diagWaitMs: 20_000, drainWaitMs: 20_000 });
  edit('an error');
  await service.drain();
  const asked = performance.now();
  edit('fine', 'other.go');
  // Both limits are 20 seconds, so an end within 10 shows that neither ran out.
  expect(await service.drain()).toBeNull();
  expect(performance.now() - asked).toBeLessThan(10_000);
});

test('Windows has one file for every letter case of a path, and servers on its shares', async () => {
  startProgram([program], 20_000, { windows: true });
  edit('an error');
  // Where the disk tells letter cases apart this is a second file, but both have one key here, so
  // the second check takes the place of the first.
  edit('an error', 'MAIN.go');
  expect((await service.drain())?.split('\n')).toHaveLength(1);
  const share = fileUri('\\\\server\\share\\새 글.ts', true);
  expect(share).toBe('file://server/share/%EC%83%88%20%EA%B8%80.ts');
  expect(new URL(share).host).toBe('server');
  expect(fileUri('C:\\a b.ts', true)).toBe('file:///C:/a%20b.ts');
  // Neither the escaped colon nor the letter case of drive and folder may make a second key.
  expect(uriKey('file:///c%3A/A%20b.ts', true)).toBe(uriKey('file:///C:/a%20b.ts', true));
});

test('problems that come late are told at a later turn, and old ones are never told as new', async () => {
  start('late');
  edit('an error');
  expect(await service.drain()).toBeNull();
  await expect.poll(() => service.drain(), { timeout: 4_000 }).toContain('main.go:1: an error');
  edit('fine now');
  // Only news that is newer than the edit counts, so the error from before is not told again.
  expect(await service.drain()).toBeNull();
});

test('what a server still says of a replaced text is no answer', async () => {
  startProgram([program, 'behind', 'slow'], 20_000);
  edit('an error');
  await expect.poll(() => service.drain()).toContain('an error');
  edit('a warning');
  await expect.poll(() => service.drain()).toContain('a warning');
  // One row for each edit: a third would mean that a report on the old text had been taken for an
  // answer.
  expect(rows).toHaveLength(2);
});

test('a stop does not wait for the server, and loses nothing it says', async () => {
  start('late');
  edit('an error');
  const asked = performance.now();
  // The abort ends the wait, and `drain` returns before it marks anything as heard, so the news is
  // still there for the next call.
  expect(await service.drain(AbortSignal.timeout(50))).toBeNull();
  expect(performance.now() - asked).toBeLessThan(500);
  await expect.poll(() => service.drain(), { timeout: 4_000 }).toContain('main.go:1: an error');
});

test.each([
  ['refuses', 'go language server failed to start: lsp: \\S+ failed to initialize: no project here'],
  ['silent', 'go language server failed to start: lsp: \\S+: initialize handshake timed out after 1.5s'],
  ['dies', 'go language server exited'],
  ['asks', 'go language server exited'],
])('a server that %s is switched off with one warning', async (word, warning) => {
  // Each edit waits until the server has ended: what is written to it before breaks off with another warning.
  const waits = { diagWaitMs: 20_000, drainWaitMs: 20_000 };
  startProgram([program, word], word === 'silent' ? 1_500 : 20_000, waits);
  // A server that exits after its start is noticed at the second edit, which gives the warning.
  // The third is dropped, since the language is already off.
  for (const text of ['one error', 'two errors', 'three']) {
    edit(text);
    await service.drain();
  }
  expect(warnings).toEqual([expect.stringMatching(warning)]);
  expect(warnings[0]).toContain('오류 검사(go)를 껐습니다');
  expect(service.failedLanguages).toEqual(['go']);
});

test('what Windows says of a failed start is shown readably', async () => {
  // Sent as hex, so that the child writes exactly these cp949 bytes whatever happens to the
  // letters on a command line.
  const said = encodeText("'서버'은(는) 내부 또는 외부 명령이 아닙니다.", 'cp949').toString('hex');
  startProgram(['-e', `process.stderr.write(Buffer.from('${said}', 'hex')); process.exitCode = 1`], 20_000);
  edit('x');
  await service.drain();
  await vi.waitFor(() => expect(warnings).toHaveLength(1), { timeout: 10_000 });
  expect(warnings[0]).toContain("'서버'은(는) 내부 또는 외부 명령이 아닙니다.");
});

/** A program's first act, so that it is known to run: it writes down its id. */
const notePid = "require('fs').writeFileSync('pid', process.pid + '.')";
/**
 * The dot shows that the number was written to its end. Until then reading or matching throws, and
 * `waitFor` tries again.
 */
const notedPid = () =>
  vi.waitFor(() => Number(/^(\d+)\.$/.exec(readFileSync(join(cwd, 'pid'), 'utf8'))![1]), 10_000);

test.each([
  ['still starting', 20_000, []],
  ['late', 1, [expect.stringContaining('timed out')]],
])('a server that is %s ends with the service, and nobody hears of it', async (_, limit, before) => {
  startProgram(['-e', `${notePid}; process.stdin.resume()`], limit);
  edit('x');
  const pid = await notedPid();
  await vi.waitFor(() => expect(warnings).toEqual(before));
  await service.close();
  // Signal 0 ends nothing and only asks whether the process exists; ESRCH means that it is gone.
  expect(() => process.kill(pid, 0)).toThrow('ESRCH');
  await service.drain();
  expect(warnings).toEqual(before);
});

test('a server that installs itself at its first start is not killed for it, and ends once it answers', async () => {
  // Meanwhile nobody listens, not even for the end of the input.
  const install = `const pause = new Int32Array(new SharedArrayBuffer(4));
    while (!require('fs').existsSync('installed')) Atomics.wait(pause, 0, 0, 20);`;
  // The program blocks in its loop beyond the 500 ms allowed for the start, and becomes the
  // practice server once `installed` exists.
  startProgram(['-e', `${notePid}; ${install} require(${JSON.stringify(program)})`], 500);
  edit('x');
  await vi.waitFor(() => expect(warnings).toEqual([expect.stringContaining('timed out')]), 10_000);
  const pid = await notedPid();
  expect(process.kill(pid, 0)).toBe(true);
  writeFileSync(join(cwd, 'installed'), '');
  // The wait for the late start goes on after the warning, and closes the server when it answers.
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'), 10_000);
  expect(warnings).toHaveLength(1);
});

test('a program that is not there is named once for each start, whatever folders need it', async () => {
  const lsp = { python: { command: 'no-such-server' } };
  for (const folder of ['a', 'b']) mkdirSync(join(cwd, folder));
  for (const start of [1, 2]) {
    const diagnostics = new FolderDiagnostics({
      ...{ platform: 'posix', env: {}, post: () => {} },
      emit: (_run, event) => warnings.push((event as { text: string }).text),
    });
    for (const folder of ['a', 'b']) {
      // Without a session the run is filed under '', which is also the session of the edits below,
      // so the warning finds its run.
      service = diagnostics.take(join(cwd, folder), lsp, 'run')!;
      for (const text of ['x', 'y']) {
        writeFileSync(join(cwd, folder, 'app.py'), text);
        service.afterEdit('app.py');
      }
      await service.drain();
      expect(service.failedLanguages).toEqual(['python']);
    }
    // Folder `b` adds no warning though its language is off, too. A new `FolderDiagnostics` knows
    // nothing of the last one, so the second round brings the count to two.
    expect(warnings).toEqual(
      Array(start).fill(
        '고친 코드의 오류 검사(python)를 건너뜁니다. 쓰려면 no-such-server 프로그램을 설치한 뒤 oru를 다시 시작하세요. (LSP 진단을 쓰지 못합니다 — lsp: no-such-server not found on PATH — python diagnostics disabled for this session (set lsp.python.command to point at a server))',
      ),
    );
  }
});

test('frames are read however the stream is cut, and nonsense is refused', async () => {
  start();
  const read = async (...chunks: Buffer[]) => {
    const bodies: string[] = [];
    for await (const body of lspBodies(Readable.from(chunks))) bodies.push(body.toString());
    return bodies;
  };
  // The length counts bytes: the first body has three characters but five bytes, two quotes and
  // three for the syllable. The empty body in the middle yields nothing.
  const stream = Buffer.from(
    'Content-Length: 5\r\nX: y\r\n\r\n"가"Content-Length: 0\r\n\r\nContent-Length: 2\r\n\r\n{}',
  );
  // Single bytes cut the stream inside headers and inside the syllable.
  for (const chunks of [[stream], Array.from(stream, byte => Buffer.from([byte]))]) {
    expect(await read(...chunks)).toEqual(['"가"', '{}']);
  }
  // No body follows in these, so each must be refused by its header alone.
  for (const [text, problem] of [
    ['Content-Length: 12x\r\n\r\n', 'lsp: bad Content-Length "12x"'],
    ['content-length: 12\r\n\r\n', 'lsp: missing Content-Length header'],
    ['Content-Length: 99999999\r\n\r\n', 'lsp: message too large'],
    ['x'.repeat(65_537), 'lsp: header too long'],
  ] as const) {
    await expect(read(Buffer.from(text))).rejects.toThrow(problem);
  }
});
