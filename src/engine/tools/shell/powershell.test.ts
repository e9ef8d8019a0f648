/*
 * Checks the PowerShell tool without starting a shell: a recorded runner stands in, keeps every
 * request and answers with prepared results. The tests compare the text the tool returns with the
 * requests it made, so they cover limits, refusals before any run, and the repeated runs of until.
 * Those repeats use the real clock, and the matching of expressions needs the built workers.
 */
import { afterAll, expect, test } from 'vitest';
import { testProject } from '../../../../testing/project.ts';
import { buildWorkers } from '../../../../testing/workers.ts';
import type { ShellRunner, ShellRunRequest, TerminalCommandResult } from '../types.ts';
import { powerShellTool } from './powershell.ts';

// The inner call runs at once and builds the workers; what it returns is the clean-up for
// afterAll.
afterAll(buildWorkers());

/** Answers each command with the next result, the last one again and again. */
function recordedRunner(...results: TerminalCommandResult[]) {
  const requests: ShellRunRequest[] = [];
  const runner: ShellRunner = {
    interactive: true,
    // The push returns the new count of requests. With two results the first request gets index 0,
    // the second index 1, and the third again index 1.
    run: async request => results[Math.min(requests.push(request), results.length) - 1]!,
  };
  return { requests, tool: powerShellTool({ runner }) };
}
const exited = (output: string, code = 0): TerminalCommandResult => ({
  output,
  outcome: { kind: 'exited', code },
});

test.each([
  [{}, 120_000],
  [{ timeout_ms: 50 }, 1_000],
  [{ timeout_ms: '2500.9' }, 2_500],
  [{ timeout_ms: 10_000_000 }, 600_000],
])('%o runs for %i ms at most', async (input, timeoutMs) => {
  const { cwd, call } = testProject({ 'sub/file': '' });
  const { tool, requests } = recordedRunner(exited('x', 3));
  const output = () => {};
  const result = await call(
    tool,
    { command: 'ls', directory: 'sub', ...input },
    { output, sandbox: () => false },
  );
  expect(result).toBe('x\n(exit code 3)');
  expect(requests).toMatchObject([
    { command: 'ls', cwd: `${cwd}/sub`, timeoutMs, sessionId: 'session', sandbox: false, onOutput: output },
  ]);
});

test.each([
  [{}, 'command is required'],
  [{ command: 'ls', directory: 'none' }, 'directory not found: none'],
  [{ command: 'ls', until: '(' }, 'invalid until: Invalid regular expression: /(/: Unterminated group'],
  [{ command: 'Start-Sleep 30' }, 'refused a fixed wait (Start-Sleep 30)'],
])('%o is refused', async (input, message) => {
  const { tool, requests } = recordedRunner(exited(''));
  expect(await testProject().call(tool, input)).toContain(`ToolError: ${message}`);
  // No request may have reached the runner: a refusal comes before the command has any effect.
  expect(requests).toEqual([]);
});

test("the user's own command may wait, and sends no output to the run", async () => {
  const { tool, requests } = recordedRunner(exited(''));
  const context = { userShell: true, output: () => {} };
  expect(await testProject().call(tool, { command: 'Start-Sleep 30' }, context)).toBe('(no output)');
  // The key itself must be absent, not merely undefined.
  expect(requests[0]).not.toHaveProperty('onOutput');
  expect(requests[0]).toMatchObject({ userShell: true });
});

test('until runs the command again, each time with what is left of the time', async () => {
  const { call } = testProject();
  const { tool, requests } = recordedRunner(exited('no\n', 1), exited('ready\n\n'));
  const input = { command: 'check', until: '^ready', interval_s: 1, timeout_ms: 5_000 };
  expect(await call(tool, input)).toMatch(/^ready\n\(until matched after 2 run\(s\), \ds\)$/);
  expect(requests[0]!.timeoutMs).toBeGreaterThan(4_000);
  // The first run and the pause of one second come out of the same 5 seconds, so at most 4000 ms
  // are left.
  expect(requests[1]!.timeoutMs).toBeLessThanOrEqual(4_000);

  // With 1.5 seconds the runs start at about 0 and 1 second; the last pause is cut to the
  // remaining half second, and no third run follows.
  const never = recordedRunner(exited('no\n'));
  expect(await call(never.tool, { ...input, timeout_ms: 1_500 })).toBe(
    'no\n(until: no match after 2 run(s), timed out after 1.5s)',
  );
});

test('until finds what it waits for anywhere in a long output', async () => {
  // Each log is 50000 characters long, so the middle line is cut from what is shown. It can only
  // be found in the whole output.
  const log = 'compiling\n'.repeat(5_000);
  const { tool } = recordedRunner(exited(`${log}BUILD DONE\n${log}`));
  const input = { command: 'build', until: 'BUILD DONE', timeout_ms: 1_000 };
  expect(await testProject().call(tool, input)).toMatch(/\(until matched after 1 run/);
});

test('until ends with a stop and with a failure, and its expression cannot run for ever', async () => {
  const { call } = testProject();
  const stop = new AbortController();
  const waiting = call(
    recordedRunner(exited('no')).tool,
    { command: 'check', until: 'x' },
    { signal: stop.signal },
  );
  // The stop falls into the pause after the first run, which would otherwise last the default 10
  // seconds.
  setTimeout(() => stop.abort(), 50);
  expect(await waiting).toBe('ToolError: cancelled');

  const broken = recordedRunner({ output: '', outcome: { kind: 'failedToStart', message: 'no shell' } });
  expect(await call(broken.tool, { command: 'check', until: 'x' })).toBe('ToolError: no shell');

  // The exclamation mark makes the nested repeats try every split of 60 letters, which would
  // practically never end.
  const endless = recordedRunner(exited(`${'a'.repeat(60)}!`));
  expect(await call(endless.tool, { command: 'check', until: '^(a+)+$' })).toMatch(
    /^ToolError: until took too long/,
  );
});

// A dollar sign as an anchor must match before the final line break, while an escaped one or one
// in brackets stays a plain character. An expression that names the line break itself must still
// find it.
test.each(['ready$', '^costs 5\\$ [$]: ready$', 'ready\\n', 'ready\\n$'])(
  '%s matches at the end',
  async until => {
    const { tool } = recordedRunner(exited('costs 5$ $: ready\n'));
    expect(await testProject().call(tool, { command: 'check', until, timeout_ms: 1_000 })).toContain(
      '(until matched',
    );
  },
);
