/*
 * Checks when hints are added to tool results and when none comes. The helper builds matching
 * calls and results, lets annotate change the results in place, and gives what was added to each.
 * The counts in one RunHints carry over from answer to answer until newRun, so the order of the
 * calls within a test matters. The last test runs a whole engine to see that the workflow hint
 * stands once in the requests of a session.
 */
import { expect, test } from 'vitest';
import { TestEngine } from '../../../testing/engine.ts';
import { packSources, writePackFile } from '../../../testing/workflow-packs.ts';
import type { ToolResultBlock, ToolUseBlock } from '../models/types.ts';
import { packPlace } from '../workflow/pack/load.ts';
import { makePackRecord } from '../workflow/pack/seal.ts';
import { runHintTexts } from './prompts.ts';
import { RunHints, type WorkflowHint } from './run-hints.ts';

/** Gives the hints that an answer with these commands gets, one text for each of its results. */
function answer(hints: RunHints, commands: string[], workflow: WorkflowHint | null = null): string[] {
  const calls = commands.map((command, n): ToolUseBlock => {
    return { type: 'tool_use', id: `${n}`, name: 'PowerShell', input: { command } };
  });
  const results = calls.map(({ id }): ToolResultBlock => {
    return { type: 'tool_result', tool_use_id: id, content: 'output\r\n\n' };
  });
  hints.annotate(calls, results, workflow);
  // An untouched result still ends in its own line breaks, while addHint cuts those and puts two
  // line feeds before the hint. Stripping either form leaves an empty string or the bare hint.
  return results.map(({ content }) => content.replace(/^output(\r\n\n$|\n\n)/, ''));
}

const reading = process.platform === 'win32' ? 'Get-Content a.txt' : 'cat a.txt';

test('the fifth command that reads files gets a hint, and so does the third answer with one call', () => {
  const hints = new RunHints();
  expect(answer(hints, [reading, reading, 'npm test', reading])).toEqual(['', '', '', '']);
  // Three reading commands were counted before, as npm test is none, so these are the fourth,
  // fifth and sixth.
  expect(answer(hints, [reading, reading, reading])).toEqual(['', runHintTexts.shellReading(5), '']);
  const single = () => answer(hints, ['npm test'])[0];
  expect([single(), single(), single(), single()]).toEqual(['', '', runHintTexts.parallelCalls, '']);

  hints.newRun();
  expect([single(), single()]).toEqual(['', '']);
  // Two calls in one answer set the streak back to 0, so three more single calls are needed.
  answer(hints, ['npm test', 'npm test']);
  expect([single(), single(), single()]).toEqual(['', '', runHintTexts.parallelCalls]);
  expect(answer(hints, Array(5).fill(reading)).at(-1)).toBe(runHintTexts.shellReading(5));
});

test.each([
  ['glab issue list', true],
  ['cd a; glab  mr view 3', true],
  ['glab api "projects/1/pipelines"', true],
  ['glab api user | findstr issues', false],
  ['glab api user; glab api projects/1/jobs', true],
  ['glab release list', false],
  ['GLAB issue list', false],
])('the workflow tools instead of %s: %s', (command, hinted) => {
  const workflow = { shown: false };
  const hint = hinted ? runHintTexts.workflowTools : '';
  expect(answer(new RunHints(), ['npm test', command, command], workflow)).toEqual(['', hint, '']);
  expect(workflow.shown).toBe(hinted);
  expect(answer(new RunHints(), [command, command])).toEqual(['', '']);
});

test('a session is told once of the workflow tools, also over several runs', async () => {
  const shipped = packPlace.file;
  const engine = await TestEngine.start();
  packPlace.file = writePackFile(engine.base, makePackRecord(packSources()));
  try {
    const session = await engine.newSession('bypassPermissions');
    const told = async () => {
      const command = 'echo glab issue list';
      engine.models.script([{ tool: 'PowerShell', input: { command } }, { text: 'Done.' }]);
      await engine.run(session, 'look').done();
      // Splitting gives one part more than there are matches, so 2 means that the hint stands
      // there once. A second hint in the same conversation would give 3.
      return JSON.stringify(engine.models.requests.at(-1)!.body).split('instead of glab in PowerShell')
        .length;
    };
    expect([await told(), await told()]).toEqual([2, 2]);
  } finally {
    packPlace.file = shipped;
    await engine.close();
  }
});
