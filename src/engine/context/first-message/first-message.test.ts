/*
 * Runs the first-message code against real files, real symlinks and a real git in a temporary
 * folder, so file reading and branch lookup are not mocked. The hooks give each test its own data
 * folder and a repository folder with a subfolder, held in shared variables that the helpers read
 * when called. A test first lays out files and git state, then builds the message and checks its
 * text, its notice or both. The repository folder is no git repository until a test runs init, and
 * the last test compares Windows paths without touching the disk.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { release, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { platformText } from './environment.ts';
import { makeFirstMessage } from './first-message.ts';
import { instructionFilePaths, listInstructionFiles } from './instruction-files.ts';

let base: string;
let dataDir: string;
let folder: string;
beforeEach(() => {
  // The temporary folder may itself lie behind a link; expected paths are compared as text, so
  // they must start from the resolved one.
  base = realpathSync(mkdtempSync(join(tmpdir(), 'oru-first-')));
  dataDir = join(base, 'data');
  folder = join(base, 'repository', 'src');
  for (const path of [dataDir, folder]) mkdirSync(path, { recursive: true });
});
afterEach(() => rmSync(base, { recursive: true }));

const write = (path: string, content: string | Buffer) => writeFileSync(join(base, path), content);
/**
 * Runs in the parent of the session folder and throws when git exits with an error. With piped
 * output the result is a Buffer, which the detached HEAD test reads.
 */
const git = (...args: string[]) =>
  execFileSync('git', ['-C', join(base, 'repository'), ...args], { stdio: 'pipe' });
/**
 * The default place is evaluated at each call, after the hook has set it. The clock stands at
 * 23:59 local time on 9 January (months count from 0), so a date taken in UTC would be a day off
 * west of Greenwich.
 */
const firstMessage = (place = folder, denied: string[] = []) =>
  makeFirstMessage({
    folder: place,
    dataDir,
    sessionId: 'a',
    autoMemory: false,
    platform: 'posix',
    architecture: 'x64',
    now: new Date(2025, 0, 9, 23, 59),
    readDenied: path => denied.some(name => path.endsWith(name)),
  });
const block = (path: string, text: string) =>
  `<instructions file="${join(base, path)}">\n${text}\n</instructions>`;

test('tells where the session works, then what the user, the project and the folder want', async () => {
  git('init', '-q', '-b', '가지');
  write('data/ORU.md', '\ufeffof the user\n');
  write('repository/AGENTS.md', 'of the project');
  // Only a byte order mark and white space: the file must yield neither a block nor a list entry.
  write('repository/ORU.md', '\ufeff \n');
  write('repository/src/ORU.md', 'of the folder');
  const { text, notice } = await firstMessage();
  const environment = [
    '<env>',
    `working directory: ${folder}`,
    `platform: ${platformText('posix', 'x64')}`,
    'date: 2025-01-09',
    'git branch: 가지 (when this was written; ask git for the current one)',
    '</env>',
  ].join('\n');
  expect(text).toBe(
    [
      environment,
      block('data/ORU.md', 'of the user\n'),
      block('repository/AGENTS.md', 'of the project'),
      block('repository/src/ORU.md', 'of the folder'),
    ].join('\n\n'),
  );
  expect(notice).toBeNull();
  // Sizes leave out the byte order mark: the user's file has 15 bytes on disk, 3 of them the mark,
  // and counts as 12.
  expect(await listInstructionFiles(folder, dataDir, 'posix')).toEqual([
    { path: join(dataDir, 'ORU.md'), bytes: 12 },
    { path: join(base, 'repository', 'AGENTS.md'), bytes: 14 },
    { path: join(folder, 'ORU.md'), bytes: 13 },
  ]);

  // Through the link the same project file has two paths, yet its text may appear only once.
  const link = join(base, 'link');
  symlinkSync(join(base, 'repository'), link);
  expect((await firstMessage(link)).text.match(/of the project/g)).toHaveLength(1);
});

test('a repository without a branch is one all the same', async () => {
  git('init', '-q');
  // The identity is passed along because a commit fails on a machine where none is configured.
  git('-c', 'user.name=a', '-c', 'user.email=a', 'commit', '-q', '--allow-empty', '-m', 'a');
  git('checkout', '-q', '--detach');
  const commit = git('rev-parse', '--short', 'HEAD').toString().trim();
  expect((await firstMessage()).text).toContain(`\ngit: detached HEAD at ${commit} (when this was written;`);
});

test('a repository that git refuses is called so, and the instructions at its root stay unread', async () => {
  git('init', '-q');
  write('repository/AGENTS.md', 'of somebody else');
  vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1');
  // Points to a file that does not exist, so a safe.directory entry in the developer's own
  // settings cannot let the repository through.
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(base, 'none'));
  onTestFinished(() => void vi.unstubAllEnvs());
  const { text } = await firstMessage();
  expect(text).toMatch(
    /\ngit: git refuses this repository, since it belongs to another user \(safe\.directory\)\n/,
  );
  expect(text).not.toContain('of somebody else');
});

test('a long file is cut between characters, and a folder outside of git says so', async () => {
  write('repository/src/AGENTS.md', `a${'가'.repeat(13_000)}`);
  const { text } = await firstMessage();
  expect(text).toMatch(/\ngit: not a git repository\n/);
  // 32 KiB are 32768 bytes: one for the "a" leaves 32767, and at 3 bytes each 10922 whole
  // characters fit. The spare byte must not become a broken character.
  expect(text).toMatch(/\na가{10922}\n\[truncated at 32 KiB\]\n<\/instructions>$/);
});

test('a file in the encoding that PowerShell writes is read', async () => {
  write('repository/src/AGENTS.md', Buffer.from('\ufeff# 규칙\r\n', 'utf16le'));
  expect((await firstMessage()).text).toContain(block('repository/src/AGENTS.md', '# 규칙\r\n'));
});

// Each row holds a name, the setup, the denied path endings and the file that the notice must
// name, or null where the rules must load.
test.each<[string, () => void, string[], string | null]>([
  [
    'a link out of the folder',
    () => symlinkSync(join(base, 'secret'), join(folder, 'AGENTS.md')),
    [],
    'AGENTS.md',
  ],
  ['a link to nothing', () => symlinkSync(join(folder, 'none'), join(folder, 'AGENTS.md')), [], 'AGENTS.md'],
  ['a folder', () => mkdirSync(join(folder, 'AGENTS.md')), [], 'AGENTS.md'],
  ['a denied file', () => write('repository/src/ORU.md', 'secret'), ['ORU.md'], 'ORU.md'],
  [
    'a link to a denied file',
    () => {
      write('repository/src/.env', 'secret');
      // Only the target's name is denied, so the check has to follow the link.
      symlinkSync('.env', join(folder, 'ORU.md'));
    },
    ['.env'],
    'ORU.md',
  ],
  ['a link inside the folder', () => symlinkSync('rules.md', join(folder, 'AGENTS.md')), [], null],
])('instructions from %s', async (_name, prepare, denied, skipped) => {
  write('secret', 'secret');
  write('repository/src/rules.md', 'the rules');
  prepare();
  const { text, notice } = await firstMessage(folder, denied);
  expect(text).not.toMatch('secret');
  expect(text.includes('the rules')).toBe(skipped === null);
  expect(notice).toBe(
    skipped && `instruction files not loaded (a link out of the folder, or a Read deny rule): ${skipped}`,
  );
});

test('a file with two paths is named once, whatever its spelling on Windows', () => {
  const paths = (root: string) => instructionFilePaths('C:\\data', root, 'C:\\Work', 'win32');
  // Slashes, case and a trailing separator differ, but root and folder are one place: one user
  // file plus two names. A separate root gives 1 + 2 + 2 = 5.
  expect(paths('c:/work/')).toEqual(['C:\\data\\ORU.md', 'c:\\work\\AGENTS.md', 'c:\\work\\ORU.md']);
  expect(paths('C:\\')).toHaveLength(5);
  expect(platformText('win32', 'arm64')).toBe(`Windows ${release()} arm64`);
});
