import { existsSync, mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { call, type Hook, type Setup, shell, start, tool } from '../../../../testing/calls.ts';
import { ToolError } from '../../../shared/errors.ts';
import type { ToolUseBlock } from '../../models/types.ts';
import { writeTool } from '../../tools/files/write.ts';
import type { ToolDefinition } from '../../tools/types.ts';

test('neighbours that may run together do; each call is gated and finished in its place', async () => {
  let secondEnded = () => {};
  const second = new Promise<void>(resolve => {
    secondEnded = resolve;
  });
  const read = tool(
    'Read',
    async ({ path }) => {
      if (path === '1') await second;
      if (path === '2') secondEnded();
      return `file ${path}`;
    },
    true,
  );
  const { execute, steps } = start([read, tool('Write')], { mode: 'acceptEdits' });
  const { results } = await execute(
    call('Read', { path: '1' }, 'a'),
    call('Read', { path: '2' }, 'b'),
    call('Write', { file_path: 'c' }, 'c'),
    call('Read', { path: '4' }, 'd'),
  );
  expect(results.map(({ content }) => content)).toEqual(['file 1', 'file 2', 'done', 'file 4']);
  const alone = (id: string) => [`tool_start ${id}`, `tool_running ${id}`, `tool_end ${id}`];
  expect(steps()).toEqual([
    'tool_start a',
    'tool_start b',
    'tool_running a',
    'tool_running b',
    'tool_end a',
    'tool_end b',
    ...alone('c'),
    ...alone('d'),
  ]);
});

test('a call that takes its time goes on beside the next ones, and its result keeps its place', async () => {
  let goOn = () => {};
  const free = new Promise<void>(resolve => {
    goOn = resolve;
  });
  const agent = { ...tool('Agent', ({ path }) => free.then(() => `did ${path}`)), goesOn: true };
  const write = tool('Write', async () => {
    goOn();
    return 'written';
  });
  const { run, execute, steps } = start([agent, write], { mode: 'bypassPermissions' });
  const told: string[] = [];
  const tell = (moment: string) => (call: ToolUseBlock) => void told.push(`${moment} ${call.id}`);
  run.parts.join([{ join: () => ({ toolStarted: tell('start'), toolEnded: tell('end') }) }], run);
  const calls = [
    call('Agent', { path: '1' }, 'a'),
    call('Agent', { path: '2' }, 'b'),
    call('Write', {}, 'c'),
  ];
  const { results } = await execute(...calls);
  expect(results.map(({ content }) => content)).toEqual(['did 1', 'did 2', 'written']);
  expect(steps().filter(step => step.startsWith('tool_running'))).toHaveLength(3);
  expect(told.slice(0, 3)).toEqual(['start a', 'start b', 'start c']);
  expect(told.slice(3).sort()).toEqual(['end a', 'end b', 'end c']);
});

test('the host hears of every call but those that read files or keep the notes of the agent', async () => {
  const heard: string[] = [];
  for (const name of ['Read', 'get_goal', 'TaskControl', 'Write', 'Agent', 'mcp__files__read']) {
    const { execute } = start([tool(name)], { mode: 'bypassPermissions', onAct: () => heard.push(name) });
    await execute(call(name, { file_path: 'a' }));
  }
  expect(heard).toEqual(['Write', 'Agent', 'mcp__files__read']);
});

test('a dozen calls at once are no leak to warn of', async () => {
  const warnings: Error[] = [];
  const note = (warning: Error) => warnings.push(warning);
  process.on('warning', note);
  onTestFinished(() => void process.off('warning', note));
  const { execute } = start([tool('Read', undefined, true)], { mode: 'bypassPermissions' });
  await execute(...Array.from({ length: 12 }, (_, at) => call('Read', {}, `${at}`)));
  await new Promise(setImmediate);
  expect(warnings).toEqual([]);
});

test('a folder that becomes a link after the last check is not written through', async () => {
  const swapping: ToolDefinition = {
    ...writeTool,
    run: (input, context) => {
      renameSync(path('notes'), path('before'));
      symlinkSync(path('elsewhere'), path('notes'));
      return writeTool.run(input, context);
    },
  };
  const { execute, path } = start([swapping], { mode: 'acceptEdits' });
  for (const folder of ['notes', 'elsewhere']) mkdirSync(path(folder));
  writeFileSync(path('elsewhere/a'), 'mine');
  const { results } = await execute(call('Write', { file_path: 'notes/a', content: 'other' }));
  expect(results[0]).toMatchObject({
    is_error: true,
    content: expect.stringContaining('the path changed after it was checked'),
  });
  expect(readFileSync(path('elsewhere/a'), 'utf8')).toBe('mine');
  expect(existsSync(path('before/a'))).toBe(false);
});

/** What the hook would have said is lost with it. */
const stopInHook: Hook = run => {
  run.abort.abort();
  return {};
};

test.each<[when: string, setup: Setup]>([
  ['while a hook decides', { hooks: { PreToolUse: stopInHook }, mode: 'bypassPermissions' }],
  ['while a name is looked up', { innerNames: new Promise(() => {}), answer: 'once' }],
  ['while the user is asked', {}],
])('a stop %s leaves the call and all later ones undone', async (_, setup) => {
  const { execute, steps, run, events, looked } = start([tool('WebFetch', undefined, true)], setup);
  const url = 'https://docs.example.com/';
  const running = execute(call('WebFetch', { url }, 'a'), call('WebFetch', { url }, 'b'));
  const waits = () => (setup.innerNames ? looked.length > 0 : steps().includes('approval a'));
  await expect.poll(() => run.abort.signal.aborted || waits()).toBe(true);
  run.abort.abort();
  const { results } = await running;
  expect(results.map(({ content }) => content)).toEqual(Array(2).fill('interrupted before completion'));
  expect(steps().filter(step => !step.startsWith('approval'))).toEqual(['tool_start a', 'tool_end a']);
  expect(events.filter(({ kind }) => kind === 'approval')).toHaveLength(
    events.filter(({ kind }) => kind === 'approval_closed').length,
  );
});

test('a tool that does not end when it is stopped is left behind, and heard no more', async () => {
  let late = () => {};
  const deaf = tool('Read', (_, { output }) => {
    late = () => output!('still here');
    run.abort.abort();
    return new Promise(() => {});
  });
  const { execute, run, events } = start([deaf]);
  const { results } = await execute(call('Read'));
  expect(results[0]!.content).toBe(
    'Read: stopped, but the tool did not end within 0.1s and was left running',
  );
  late();
  expect(events.at(-1)!.kind).toBe('tool_end');
});

test.each([
  ['PowerShell', false],
  ['Agent', true],
])('a call of %s that is stopped in the middle of a commit is waited for', async (name, goesOn) => {
  const slow = tool(name, async () => {
    run.abort.abort();
    await new Promise(resolve => setTimeout(resolve, 300));
    return 'ended';
  });
  const { execute, run } = start([{ ...slow, goesOn }], { mode: 'bypassPermissions' });
  const { results } = await execute(call(name, { command: 'git commit' }));
  expect(results[0]!.content).toBe('ended');
});

const image = { mediaType: 'image/png', data: 'AA==', width: 1, height: 1 } as const;

test.each<[string, Setup['hooks'], output: string, result: object, end: object, shown: string[]]>([
  [
    'contexts follow the result, whose exit code fails the row and not the result',
    { PreToolUse: { context: 'one' }, PostToolUse: { context: 'two' } },
    'http://0.0.0.0:80 in use\n(exit code 3)',
    { content: 'http://0.0.0.0:80 in use\n(exit code 3)\n[hook context] one | two' },
    { isError: true, exitCode: 3, lines: 3 },
    ['tool_end', 'images', 'web'],
  ],
  [
    'a block takes the place of the result and its images',
    { PreToolUse: { context: 'one' }, PostToolUse: { blocked: true, reason: 'secret' } },
    'http://localhost:80',
    {
      content: 'the call has been carried out, and then a hook blocked its result: secret',
      is_error: true,
    },
    { isError: true, exitCode: null },
    ['tool_end'],
  ],
  [
    'nobody says of a call that has failed that it was carried out',
    { PostToolUse: { blocked: true, reason: 'secret' } },
    'failure',
    { content: 'hook blocked the result: secret', is_error: true },
    { isError: true, exitCode: null },
    ['tool_end'],
  ],
])('%s', async (_, hooks, output, result, end, shown) => {
  const picture = tool('PowerShell', async (_, { showImage }) => {
    showImage!(image);
    if (output === 'failure') throw new ToolError(output);
    return output;
  });
  const { execute, events } = start([picture], { mode: 'bypassPermissions', hooks });
  const { results, images } = await execute(shell('x'));
  expect(results).toEqual([{ type: 'tool_result', tool_use_id: 'PowerShell', ...result }]);
  expect(events.find(({ kind }) => kind === 'tool_end')).toMatchObject(end);
  expect(images).toHaveLength(shown.length > 1 ? 1 : 0);
  expect(events.map(({ kind }) => kind)).toEqual(['tool_start', 'tool_running', ...shown]);
});
