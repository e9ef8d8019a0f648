/*
 * Plays one evening, night and morning against an engine whose clock is pushed forward by hand.
 * Each shell command costs an hour, a lost connection hides twelve more, and the run with its goal
 * must still end without an error. A second run a day later shows that the date told to the model
 * follows the clock.
 */
import { spawn } from 'node:child_process';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import { TestEngine, type TestRun } from '../../../testing/engine.ts';
import { sleepyMachine } from '../../../testing/sleep.ts';
import { buildWorkers } from '../../../testing/workers.ts';
import { PipeCommandRunner } from '../../main/commands/pipe-runner.ts';
import { killProcessTree } from '../../node/programs/process-tree.ts';
import type { ShellRunner } from '../tools/types.ts';

afterAll(buildWorkers());

const hour = 3_600_000;

/** The engine itself would wait by the clock that jumps. */
const endsWell = (run: TestRun) =>
  vi.waitFor(() => expect(run.all('done')).toMatchObject([{ error: null }]), { timeout: 15_000 });

test.skipIf(process.platform === 'win32')(
  'work that goes on in the evening ends well in the morning, though the machine has slept',
  async () => {
    const sleep = sleepyMachine(new Date(2026, 2, 2, 17));
    const host = new PipeCommandRunner({
      ...{ spawn, env: process.env, homedir: '/', killTree: killProcessTree, log: () => {} },
    });
    let commands = 0;
    const runner: ShellRunner = {
      interactive: false,
      run: request =>
        new Promise(resolve => {
          commands += 1;
          host.run({ id: `c${commands}`, ...request }, (output, outcome) => resolve({ output, outcome }));
          // The hour passes right after the command was started, so a time limit measured by the
          // clock would seem long overdue.
          sleep(hour);
        }),
    };
    const lost = () => {
      throw new TypeError('fetch failed', { cause: Object.assign(new Error(), { code: 'ENOTFOUND' }) });
    };
    const asleep = () => {
      sleep(12 * hour);
      return lost();
    };
    // Two requests get through, then three fail in a row, the middle one after twelve hours of
    // sleep. Once the list is empty, the real fetch answers.
    const connections = [fetch, fetch, lost, asleep, lost];
    const engine = await TestEngine.start(
      {
        tools: { shell: { runner } },
        modelFetch: async (...call) => (connections.shift() ?? fetch)(...call),
      },
      { goal: { activeTimeMinutes: 60 } },
    );
    onTestFinished(() => engine.close());
    const shell = (command: string, more = {}) => ({ tool: 'PowerShell', input: { command, ...more } });
    // The second command finds no file on its first try and writes it, so only its second try
    // prints a line that matches `^up`.
    engine.models.script([
      [shell('sleep 0.1; echo built')],
      [shell('cat ready || echo up > ready', { until: '^up', interval_s: 1 })],
      [{ thinking: 'It should be up' }, { text: 'done' }],
      [{ text: 'really done' }],
      [{ text: 'reported' }],
    ]);
    const verdict = (decision: string) => [{ text: JSON.stringify({ decision, reason: 'I have looked' }) }];
    // The first verdict sends the run back to work, which is why the script holds a second closing
    // answer.
    engine.models.script([verdict('not_met'), verdict('met')], 'verifier');

    const id = await engine.newSession('bypassPermissions');
    const set = { type: 'goal.set', sessionId: id, objective: 'it is up' } as const;
    const run = engine.run(id, (await engine.ask(set, 'goal.started')).prompt);
    await endsWell(run);
    // Three commands and the night make fifteen hours on the clock, yet a goal limited to 60
    // active minutes has to be complete.
    const goal = engine.outputs.findLast(({ type }) => type === 'goal.view');
    expect(goal).toMatchObject({ view: { record: { status: 'complete' } } });
    expect(run.all('tool_end').map(({ preview }) => preview)).toEqual([
      'built\n',
      expect.stringMatching(/^up\n\(until matched after 2 run\(s\), /),
    ]);

    sleep(24 * hour);
    await endsWell(engine.run(id, 'write a report'));
    const asked = engine.models.requests.filter(({ kind }) => kind === 'turn');
    const dates = asked.map(({ body }) => /date: 2026-03-(\d+)/.exec(JSON.stringify(body.messages))?.[1]);
    // The third request was begun on the evening of the 2nd and keeps that date, though it got
    // through only after the night.
    expect(dates).toEqual(['02', '02', '02', '03', '04']);
  },
);
