/*
 * Tests hooks from three sides: `HookRunner.fire` with real bash commands in a temporary folder,
 * `foldHookResults` alone on made-up outcomes, and `findBash` on a made-up set of files. What a
 * hook was told or saw is read from the result, since the reason, the context and the errors carry
 * its output back. The real shells make the tests depend on `/bin/bash`.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { findBash } from './find-bash.ts';
import { foldHookResults, type HookOutcome, noHookResult } from './result.ts';
import { HookRunner } from './runner.ts';

let cwd: string;
beforeEach(() => {
  cwd = mkdtempSync(join(tmpdir(), 'oru-hooks-'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(cwd, { recursive: true, force: true });
});

/**
 * Nobody keeps the controller, so this signal cannot be aborted.
 */
const never = new AbortController().signal;
/**
 * A plain string becomes a hook for every tool, a pair brings its own matcher. Without `timeoutMs`
 * the key is left out, so that the runner's own limit holds.
 */
const runner = (
  commands: (string | [matcher: string, command: string])[],
  timeoutMs?: number,
  shell = '/bin/bash',
) =>
  new HookRunner({
    config: {
      PreToolUse: commands.map(entry =>
        typeof entry === 'string'
          ? { matcher: '', command: entry }
          : { matcher: entry[0], command: entry[1] },
      ),
    },
    sessionId: 's',
    cwd,
    shell,
    ...(timeoutMs ? { timeoutMs } : {}),
  });

// Matchers are searched for anywhere in the name: 'Writ' fits "Write", while '^rite' does not, so
// its exit 2 blocks nothing. The later "allow" cannot weaken "deny", and the second context is
// dropped. The last hook prints what the first has saved, which also needs the hooks to run in
// order.
test('a hook hears what happens, and the hooks that match answer together', async () => {
  const hooks = runner([
    `cat > seen.json; echo '{"additionalContext":"first"}'`,
    ['Writ', `echo '{"permissionDecision":"deny","permissionDecisionReason":"no"}'`],
    ['^rite', 'exit 2'],
    `echo '{"permissionDecision":"allow","additionalContext":"second"}'`,
    'cat seen.json >&2; exit 7',
  ]);
  const result = await hooks.fire('PreToolUse', { tool_name: 'Write' }, 'Write', never);
  expect(result).toEqual({
    blocked: false,
    reason: '',
    decision: 'deny',
    decisionReason: 'no',
    context: 'first',
    errors: [
      {
        cause: 'PreToolUse cat seen.json >&2; exit 7 7',
        text: `hook exited 7: {"tool_name":"Write","session_id":"s","hook_event_name":"PreToolUse","cwd":"${cwd}"}`,
      },
    ],
  });
});

// The long text has 5 + 300,000 + 4 = 300,009 characters. With 30,000 kept, 270,009 are cut and
// 15,000 stay at each end: "first" with 14,995 dots, and 14,996 dots with "last".
test.each<[string, HookOutcome[], object]>([
  [
    'exit 2 blocks with its error text',
    [out(2, '{"decision":"x"}', ' no \n')],
    { blocked: true, reason: 'no' },
  ],
  ['the first reason stays', [out(2), out(2, '', 'late')], { reason: 'blocked by hook' }],
  ['block by answer', [out(0, '{"decision":"block","reason":"r"}')], { blocked: true, reason: 'r' }],
  [
    'the inner form',
    [out(0, '{"hookSpecificOutput":{"permissionDecision":"ask","permissionDecisionReason":"why"}}')],
    { decision: 'ask', decisionReason: 'why' },
  ],
  [
    'of a long text both ends stay',
    [out(2, '', `first${'.'.repeat(300_000)}last`)],
    { reason: expect.stringMatching(/^first\.{14995}\n… \(270009 characters cut\) …\n\.{14996}last$/) },
  ],
  [
    'also of a long answer',
    [out(0, JSON.stringify({ additionalContext: `first${'.'.repeat(300_000)}last` }))],
    { context: expect.stringMatching(/^first.*cut\) …\n\.{14996}last$/s) },
  ],
  ['anything else is talk', [out(0, 'hello'), out(0, '[1]'), out(0, '{"decision":5}')], { decision: null }],
])('%s', (_name, outcomes, expected) => {
  const result = noHookResult();
  for (const outcome of outcomes) foldHookResults(result, outcome, 'hook');
  expect(result).toMatchObject(expected);
});

function out(code: number, stdout = '', stderr = ''): HookOutcome {
  return { code, stdout, stderr };
}

// The nested repeats can split the name in exponentially many ways before the missing "!" makes
// each fail. As the guard must not drop out for that, its exit 2 is expected to block.
test('a matcher that would search for hours holds up nothing, and its hook runs', async () => {
  const tool = 'mcp__oru-dispatch__dispatch_workgroups';
  const started = performance.now();
  const { blocked } = await runner([['([\\w-]+)+!', 'exit 2']]).fire('PreToolUse', {}, tool, never);
  expect(blocked).toBe(true);
  expect(performance.now() - started).toBeLessThan(2_000);
});

// The background `sleep` inherits the output of its shell, so ending the shell alone could leave
// that output open for 30 seconds. A hook cut short has the code -1, which counts as a failure and
// not as a block.
test('a hook ends with its time and with the run, whatever it has started', async () => {
  const slow = runner(['sleep 30 & sleep 30'], 200);
  const timedOut = await slow.fire('PreToolUse', {}, '', never);
  expect(timedOut.errors).toMatchObject([{ text: 'hook exited -1: hook timed out after 0.2s' }]);
  const stop = new AbortController();
  setTimeout(() => stop.abort(), 100);
  // One error for two commands: after the stop the second hook neither runs nor reports.
  const ended = await runner(['sleep 30', 'touch never']).fire('PreToolUse', {}, '', stop.signal);
  expect(ended.errors).toMatchObject([{ text: 'hook exited -1: hook stopped: the run was stopped' }]);
});

test('a guard guards also where bash halves the back slashes of its command line', async () => {
  // As Git's does on Windows.
  const shell = join(cwd, 'bash');
  const halving = String.raw`exec /bin/bash "$1" "$2" "$(sed 's/\\\\/\\/g' <<<"$3")"`;
  writeFileSync(shell, `#!/bin/bash\n${halving}\n`);
  chmodSync(shell, 0o700);
  // In JSON the path has two back slashes, and this pattern needs four to match them. Halved, it
  // would look for a single one before "secret", find nothing, and the decision would be null.
  const guard = String.raw`grep -q 'C:\\\\secret' && echo '{"permissionDecision":"deny"}'`;
  const { decision } = await runner([guard], undefined, shell).fire(
    'PreToolUse',
    { file_path: 'C:\\secret' },
    '',
    never,
  );
  expect(decision).toBe('deny');
});

test("the start files of the user's own shell are not read", async () => {
  const startFile = join(cwd, '.bashrc');
  // If this file were read, the shell would end with 9 before the command, and that would show up
  // in `errors`. HOME leads to it as `.bashrc`, BASH_ENV as the file bash reads for scripts and
  // commands.
  writeFileSync(startFile, 'exit 9');
  const errors = async () => (await runner(['exit 0']).fire('PreToolUse', {}, '', never)).errors;
  // As an application finds it that was not started from a shell.
  vi.stubEnv('SHLVL', undefined);
  vi.stubEnv('HOME', cwd);
  expect(await errors()).toEqual([]);
  vi.stubEnv('BASH_ENV', startFile);
  expect(await errors()).toEqual([]);
});

test.each([
  [undefined, 'utf-8'],
  ['cp949', 'cp949'],
])('where the user has set %s, Python reads what a hook is told as %s', async (set, used) => {
  vi.stubEnv('PYTHONIOENCODING', set);
  const { reason } = await runner(['echo "$PYTHONIOENCODING" >&2; exit 2']).fire('PreToolUse', {}, '', never);
  expect(reason).toBe(used);
});

// In the first row both files exist but lie in folders that are passed over. In the third,
// `git.exe` lies in `C:\Git\mingw64\bin`; two steps up is `C:\Git`, where `usr\bin\bash.exe` is
// found after `bin\bash.exe` was not. Relative entries are dropped, and the last row works without
// any PATH.
test.each([
  [{ Path: 'C:\\Windows\\System32;C:\\Users\\k\\AppData\\Local\\Microsoft\\WindowsApps' }, null],
  [{ Path: 'C:\\Windows\\System32;"D:\\tools"' }, 'D:\\tools\\bash.exe'],
  [{ Path: 'C:\\Git\\mingw64\\bin' }, 'C:\\Git\\usr\\bin\\bash.exe'],
  [{ Path: '.;tools' }, null],
  [{ ProgramFiles: 'D:\\Programs', LOCALAPPDATA: 'D:\\own' }, 'D:\\own\\Programs\\Git\\bin\\bash.exe'],
])('with %j, bash is %s', (env, found) => {
  const files = new Set([
    'C:\\Windows\\System32\\bash.exe',
    'C:\\Users\\k\\AppData\\Local\\Microsoft\\WindowsApps\\bash.exe',
    'D:\\tools\\bash.exe',
    'C:\\Git\\mingw64\\bin\\git.exe',
    'C:\\Git\\usr\\bin\\bash.exe',
    'D:\\own\\Programs\\Git\\bin\\bash.exe',
  ]);
  expect(findBash('win32', { ...env, SystemRoot: 'C:\\Windows' }, path => files.has(path))).toBe(found);
});
