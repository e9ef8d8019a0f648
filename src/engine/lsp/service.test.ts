import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { plainLaunchSpec } from '../../node/programs/launch-spec.ts';
import { LspFrames } from './frames.ts';
import { LspService } from './service.ts';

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

function start(...words: string[]): void {
  const settings = {
    go: { command: process.execPath, args: [program, ...words], startupTimeoutMs: 1_500 },
  };
  service = LspService.make(settings, {
    cwd,
    windows: false,
    launch: config => (config.command === process.execPath ? plainLaunchSpec(config, cwd) : null),
    diagWaitMs: 1_000,
  })!;
  service.onUpdate = (_path, row) => rows.push(row);
  service.onWarning = text => warnings.push(text);
}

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
  edit('all fine');
  expect(await service.drain()).toBeNull();
  edit('a warning again');
  expect(await service.drain()).toBe('[lsp diagnostics] main.go:1: a warning again (warning, practice)');
});

test('problems that come late are told at a later turn, and old ones are never told as new', async () => {
  start('late');
  edit('an error');
  expect(await service.drain()).toBeNull();
  await expect.poll(() => service.drain(), { timeout: 4_000 }).toContain('main.go:1: an error');
  edit('fine now');
  expect(await service.drain()).toBeNull();
});

test('a stop does not wait for the server, and loses nothing it says', async () => {
  start('late');
  edit('an error');
  const asked = performance.now();
  expect(await service.drain(AbortSignal.timeout(50))).toBeNull();
  expect(performance.now() - asked).toBeLessThan(500);
  await expect.poll(() => service.drain(), { timeout: 4_000 }).toContain('main.go:1: an error');
});

test.each([
  ['refuses', 'failed to start: lsp: .* failed to initialize: no project here'],
  ['silent', 'initialize handshake timed out after 1.5s'],
  ['dies', 'go language server exited'],
])('a server that %s is switched off with one warning', async (word, warning) => {
  start(word);
  for (const text of ['one error', 'two errors', 'three']) {
    edit(text);
    await service.drain();
  }
  expect(warnings).toEqual([expect.stringMatching(warning)]);
  expect(warnings[0]).toContain('— go diagnostics disabled for this session');
  expect(service.failedLanguages).toEqual(['go']);
});

test('a program that is not there is named once', async () => {
  start();
  edit('x', 'app.py');
  edit('y', 'app.py');
  await service.drain();
  expect(warnings).toEqual([
    'lsp: pylsp not found on PATH — python diagnostics disabled for this session ' +
      '(set lsp.python.command to point at a server)',
  ]);
});

test('frames are read however the stream is cut, and nonsense is refused', () => {
  start();
  const stream = Buffer.from(
    'Content-Length: 4\r\nX: y\r\n\r\n"가"Content-Length: 2\r\n\r\n{}'.replace('4', '5'),
  );
  const frames = new LspFrames();
  const bodies: string[] = [];
  for (const byte of stream) {
    frames.add(Buffer.from([byte]));
    const body = frames.read();
    if (body) bodies.push(body.toString());
  }
  expect(bodies).toEqual(['"가"', '{}']);
  for (const [text, problem] of [
    ['Content-Length: 12x\r\n\r\n', 'lsp: bad Content-Length "12x"'],
    ['content-length: 12\r\n\r\n', 'lsp: missing Content-Length header'],
    ['Content-Length: 99999999\r\n\r\n', 'lsp: message too large'],
    ['x'.repeat(65_537), 'lsp: header too long'],
  ] as const) {
    const broken = new LspFrames();
    broken.add(Buffer.from(text));
    expect(() => broken.read()).toThrow(problem);
  }
});
