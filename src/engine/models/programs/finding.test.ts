/*
 * Checks the rules for finding and addressing the programs: where an executable is looked for,
 * which versions are accepted, which models are kept, where OLLAMA_HOST leads and how text is
 * quoted. Windows paths, environments and existing files are all passed in as values, so the cases
 * do not depend on the machine that runs them.
 */
import { expect, test } from 'vitest';
import { ollamaOrigin } from '../../../shared/addresses.ts';
import { claudeLoginCommand } from './claude/identity.ts';
import { newestClaudeModels } from './claude/models.ts';
import { claudeVersionProblem, locateClaude } from './claude/probe.ts';
import { codexDynamicTools, tomlString } from './codex/launch.ts';
import { ollamaBase } from './ollama-server.ts';
import { cliWrappers, locateWrapperCli, wrapperVersionProblem } from './wrappers.ts';

const [codex, copilot] = cliWrappers;
/**
 * Awkward on purpose: the variable is not spelled PATH, one folder is quoted with spaces around
 * it, one is relative, and an extension has a space before it.
 */
const env = { Path: ' "C:\\tools" ;relative;C:\\npm', PATHEXT: '.CMD; .exe' };
const having =
  (...files: string[]) =>
  (file: string) =>
    files.includes(file);

// An .exe in a later folder wins over a .cmd in an earlier one. A .cmd alone is reported as a
// problem, and a relative folder is not searched even though the file is there.
test.each([
  [['C:\\tools\\claude.cmd', 'C:\\npm\\claude.exe'], { path: 'C:\\npm\\claude.exe' }],
  [['C:\\tools\\claude.cmd'], { problem: expect.stringContaining('claude.cmd 파일은 찾았지만') }],
  [['relative\\claude.exe'], { problem: expect.stringContaining('찾을 수 없습니다') }],
])('on Windows, of %j', (files, found) => {
  expect(locateClaude(env, 'win32', having(...files))).toEqual(found);
});

const native =
  'C:\\npm\\node_modules\\@openai\\codex\\node_modules\\@openai\\codex-win32-x64\\vendor\\x86_64-pc-windows-msvc\\bin\\codex.exe';
// The command file only points the way: the result is the native program below its folder, and
// without that the search fails.
test.each([
  [codex, ['C:\\npm\\codex.cmd', native], { path: native }],
  [codex, ['C:\\npm\\codex.cmd'], { problem: expect.stringContaining('codex.cmd은(는) 찾았지만') }],
  [copilot, [], { problem: expect.stringContaining('copilot CLI를 찾을 수 없습니다') }],
])('the program behind a command file', (wrapper, files, found) => {
  expect(locateWrapperCli(wrapper!, env, 'win32', 'x64', having(...files))).toEqual(found);
});

// The lower bound belongs to the range, the upper does not: 2.1.305 passes, 2.2.0 fails. With two
// numbers only, 2.1 is no version at all.
test.each([
  ['2.1.305 (x)\n', null],
  [
    '2.2.0',
    expect.stringMatching(
      /^claude 2.2.0 버전은 시험하지 않은.* 2.1.305 이상 2.2.0 미만.* \(claude wrapper: claude 2.2.0 is outside the tested range \(2.1.305 to before 2.2.0\)\)$/,
    ),
  ],
  ['2.1', 'claude CLI의 버전을 알 수 없습니다 (claude wrapper: unknown claude version 2.1)'],
])('claude says %j', (output, problem) => {
  expect(claudeVersionProblem(output)).toEqual(problem);
});

test('a version stands somewhere in the first line, perhaps at the end of a sentence', () => {
  // The 9.9.9 would be out of range, but stands on the second line.
  expect(wrapperVersionProblem(copilot!, 'this is 1.0.80.\n9.9.9')).toBeNull();
  expect(wrapperVersionProblem(codex!, 'codex 0.143.0')).toContain(
    '(codex wrapper: codex 0.143.0 is outside the tested range (0.142.4 to before 0.143.0))',
  );
  // Here the good version is on the second line, so it does not count.
  expect(wrapperVersionProblem(codex!, 'codex\n0.142.4')).toBe(
    'Codex CLI의 버전을 알 수 없습니다 (codex wrapper: unknown codex version codex)',
  );
});

test('older models of a family are left out', () => {
  // Only 'Alpha 4' goes, because of 'Alpha 4.1'. 'Alpha 4 mini' is a family of its own, and a name
  // without a number stays.
  const names = ['Alpha 4', 'Alpha 4.1', 'Beta 4.5', 'Alpha 4 mini', 'Default'];
  const kept = newestClaudeModels(names.map(displayName => ({ displayName })));
  expect(kept.map(({ displayName }) => displayName)).toEqual(names.slice(1));
});

test.each([
  ['gpu:8080', 'http://gpu:8080'],
  ['gpu', 'http://gpu:11434'],
  ['0.0.0.0:1', 'http://127.0.0.1:1'],
  ['https://gpu:443/x/', 'https://gpu:443/x'],
  ['http://', ollamaOrigin],
  [' ', 'http://row'],
])('OLLAMA_HOST %j leads to %s', (host, base) => {
  expect(ollamaBase({ ollama_host: host }, [{ id: 'r', base: 'http://row/' }]).base).toBe(base);
});

test('what is quoted for another program stays one text there', () => {
  // PowerShell also takes the curly quote as the end of a quoted string, so both kinds are
  // doubled.
  expect(claudeLoginCommand("C:\\a'b\u2019c")).toBe("& 'C:\\a''b\u2019\u2019c' auth login");
  expect(tomlString('a"\\\n\u0001한')).toBe('"a\\"\\\\\\n\\u0001한"');
  const { names } = codexDynamicTools(
    ['mcp', 'mcp__x', 'a.b', 'a_b', 'x'.repeat(200)].map(name => ({ name, description: '', parameters: {} })),
  );
  // 'a.b' becomes 'a_b', so the real 'a_b' after it needs a hash to stay distinct. The long name
  // is cut from 200 to 128 characters.
  const given = [...names.keys()];
  expect(given.slice(0, 3)).toEqual(['oru_mcp', 'oru_mcp__x', 'a_b']);
  expect(given[3]).toMatch(/^a_b_[0-9a-f]{8}$/);
  expect(given[4]).toHaveLength(128);
});
