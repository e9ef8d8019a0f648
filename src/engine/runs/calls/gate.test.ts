import { symlinkSync, writeFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { startModelServer } from '../../../../practice/model-server/server.ts';
import { type Card, call, type Hook, type Setup, shell, start, tool } from '../../../../testing/calls.ts';
import { type ApprovalAnswer, permissionModes } from '../../../shared/messages/fields.ts';
import { trimLongStrings } from '../../context/compaction/shorten.ts';
import type { HookResult } from '../../hooks/result.ts';
import type { ModelInfo, ToolUseBlock } from '../../models/types.ts';
import { builtInTools } from '../../tools/built-in.ts';
import type { ToolContext } from '../../tools/types.ts';

const long = trimLongStrings({ content: ['x'.repeat(400)] });

test.each<[why: string, call: ToolUseBlock, setup: Setup, refusal: string | RegExp, record?: string]>([
  ['hidden', call('Read'), { rules: { deny: ['Read'] } }, 'unknown tool: Read'],
  ['broken JSON', call('Read', { _raw_arguments: '{' }), {}, /^tool arguments were not valid JSON/],
  ['a key in capitals', call('Read', { Path: '' }), {}, 'invalid input: key "Path" must be spelled "path"'],
  ['a copy of a shortened call', call('Read', long), {}, /^invalid input: it holds "…\[N chars trimmed/],
  [
    'blocked by a hook',
    call('Read'),
    { hooks: { PreToolUse: { blocked: true, reason: 'no', decisionReason: 'not this' } } },
    'denied by hook: no',
    'deny/hook',
  ],
  [
    'denied by a hook',
    call('Read'),
    { hooks: { PreToolUse: { decision: 'deny' } } },
    'denied by hook: denied by hook',
    'deny/hook',
  ],
  [
    'denied by a rule',
    call('Write', { file_path: 'a' }),
    { rules: { deny: ['Write(a)'] } },
    'permission denied: denied by rule Write(a)',
    'deny/rule',
  ],
  [
    'outside of a confined folder',
    call('Write', { file_path: '/x' }),
    { confined: true },
    /^permission denied: confined to the working folder/,
    'deny/protected',
  ],
  ['the mode', call('Other'), { mode: 'plan' }, 'permission denied: plan mode is read-only', 'deny/mode'],
  ['the user', call('Other'), { answer: 'deny' }, 'the user denied this tool call', 'ask/default/denied'],
])('a call refused for %s never runs, and says why', async (_, refused, setup, refusal, record) => {
  const { execute, events, steps, records } = start([tool('Read'), tool('Write'), tool('Other')], setup);
  const { results } = await execute(refused);
  expect(results).toEqual([
    {
      type: 'tool_result',
      tool_use_id: refused.id,
      content: typeof refusal === 'string' ? refusal : expect.stringMatching(refusal),
      is_error: true,
    },
  ]);
  expect(steps()[0]).toBe(`tool_start ${refused.id}`);
  expect(steps()).not.toContain(`tool_running ${refused.id}`);
  expect(events.at(-1)).toMatchObject({ kind: 'tool_end', isError: true, preview: results[0]!.content });
  expect(records()).toEqual(record ? [record] : []);
});

test.each<
  [call: ToolUseBlock, answer: ApprovalAnswer, record: string, grants: string[], saved: string[], hook?: Hook]
>([
  [shell('npm test'), 'once', 'ask/default/once', [], []],
  [shell('npm test'), 'session', 'ask/default/session', ['PowerShell(npm test:*)'], []],
  [shell('npm test'), 'always-project', 'ask/default/project', [], ['project: PowerShell(npm test)']],
  [shell('npm test'), 'always-user', 'ask/default/user', [], ['user: PowerShell(npm test)']],
  // Writing is never allowed for good.
  [call('Write', { file_path: 'a' }), 'always-project', 'ask/default/session', ['Write'], []],
  [call('Write', { file_path: '.git/config' }), 'always-user', 'ask/protected/session', [], []],
  [shell('npm test'), 'always-user', 'ask/hook/session', [], [], { decision: 'ask' }],
])('%j, answered with %s, is kept as %s', async (asked, answer, record, grants, saved, hook) => {
  const setup = { answer, ...(hook ? { hooks: { PreToolUse: hook } } : {}) };
  const kept = start([tool('PowerShell'), tool('Write')], setup);
  const { results } = await kept.execute(asked);
  expect(results[0]!.content).toBe('done');
  expect(kept.records()).toEqual([record]);
  expect(kept.grants()).toEqual(grants);
  expect(kept.saved).toEqual(saved);
  expect(kept.events.filter(({ kind }) => kind === 'notice')).toHaveLength(saved.length);
});

test('an "always" allows its own rule in the run that asked, and nothing else', async () => {
  const { execute, cards } = start([tool('PowerShell')], { answer: 'always-project' });
  for (const command of ['git push', 'git push', 'git push --force origin main'])
    await execute(shell(command));
  expect(cards().map(({ persistRule }) => persistRule)).toEqual([
    'PowerShell(git push)',
    'PowerShell(git push --force origin main)',
  ]);
});

const gitWarning = 'writes into .git, where git runs hooks and configured commands; always asks';

test.each<[hook: HookResult['decision'], call: ToolUseBlock, reason: string | null | 'no card']>([
  ['allow', call('Other'), 'no card'],
  ['allow', call('Asked'), 'ask rule Asked'],
  ['allow', call('Write', { file_path: '.git/config' }), gitWarning],
  [
    'allow',
    call('Write', { file_path: 'out/a' }),
    'leads through a link to /a, outside the working directory',
  ],
  ['allow', shell('npm test', { directory: '/' }), 'runs in /, outside the working directory'],
  ['ask', call('Allowed'), 'mind'],
  ['ask', call('Write', { file_path: '.git/config' }), `mind; ${gitWarning}`],
  [null, call('Allowed'), 'no card'],
  [null, call('Other'), null],
])('a hook that says %s for %j', async (decision, asked, reason) => {
  const names = ['Other', 'Asked', 'Allowed', 'Write', 'PowerShell'];
  const { execute, cards, path } = start(
    names.map(name => tool(name)),
    {
      answer: 'once',
      rules: { ask: ['Asked'], allow: ['Allowed'] },
      hooks: { PreToolUse: { decision, decisionReason: 'mind' } },
    },
  );
  symlinkSync('/', path('out'));
  const { results } = await execute(asked);
  expect(results[0]!.content).toBe('done');
  expect(cards().map(card => card.reason)).toEqual(reason === 'no card' ? [] : [reason]);
});

const edit = (file_path: string, old_string: string) =>
  call('Edit', { file_path, old_string, new_string: 'new' });

test.each<[asked: ToolUseBlock, refusal: string | RegExp, rules?: Setup['rules']]>([
  [edit('a', 'none'), /^old_string not found/],
  [edit('none', 'a'), /^file not found/],
  [call('Write', { file_path: '.', content: '' }), /is a directory$/],
  [shell('sleep 15; curl http://localhost'), /^refused a fixed wait \(sleep 15\)/],
  [shell('npm test', { directory: 'none' }), /^directory not found/],
  [call('WebFetch', { url: 'localhost:3000' }), /^unsupported URL/],
  [edit('a', 'none'), 'the user denied this tool call', { ask: ['Read(a)'] }],
  [edit('a', 'text'), 'the user denied this tool call'],
])(
  'nobody is asked about what fails in any case, unless the answer tells what may not be read: %j',
  async (asked, refusal, rules = {}) => {
    const { execute, cards, path } = start(builtInTools(), { answer: 'deny', rules });
    writeFileSync(path('a'), 'text');
    const { results } = await execute(asked);
    expect(results[0]!.content).toEqual(
      typeof refusal === 'string' ? refusal : expect.stringMatching(refusal),
    );
    expect(cards()).toHaveLength(typeof refusal === 'string' ? 1 : 0);
  },
);

test('a rule that asks takes no warning off the card, whatever the mode', async () => {
  const paths = ['.git/hooks/pre-commit', '.oru/config.json', 'package.json', 'out/a'];
  const calls = [
    ...paths.map(file_path => call('Write', { file_path })),
    ...[shell('cat /a'), shell('cat /a && npm test'), shell('npm test', { directory: '/' })],
    call('WorkflowIssue', { action: 'create' }),
  ];
  const tools = [tool('Write'), tool('PowerShell'), tool('WorkflowIssue')];
  const reasons = async (setup: Setup) => {
    const { execute, cards, path } = start(tools, { ...setup, answer: 'once' });
    symlinkSync('/', path('out'));
    for (const asked of calls) await execute(asked);
    return cards().map(({ reason }) => reason);
  };
  const warnings = await reasons({});
  expect(warnings).toHaveLength(calls.length);
  const rules = { ask: ['Edit', 'PowerShell', 'WorkflowIssue'] };
  for (const mode of permissionModes) expect(await reasons({ mode, rules })).toEqual(warnings);
});

test('a card shows the command as it runs', async () => {
  const { execute, cards } = start([tool('PowerShell')], { answer: 'once' });
  const command = 'echo \u202etxt.exe\u2066\n'.padEnd(100_001, 'x');
  await execute(shell(command));
  const [{ detail }] = cards() as [Card];
  expect(detail).not.toMatch(/[\u202a-\u202e\u2066-\u2069]/);
  expect(JSON.parse(detail)).toEqual({ command: `${command.slice(0, -1)}… (100001 chars)` });
});

test('a card shows what would go to GitLab from files, but reads none that asks itself', async () => {
  const { execute, cards, path } = start([tool('WorkflowMR')], {
    answer: 'once',
    rules: { ask: ['Read(asked.md)'] },
  });
  for (const name of ['a.md', 'mode', 'asked.md']) {
    writeFileSync(path(name), `text of ${name}`);
    await execute(call('WorkflowMR', { mode: 'create', body_file: name }, name));
  }
  expect(cards().map(({ detail }) => JSON.parse(detail))).toEqual([
    { mode: 'create', body_file: 'a.md', 'a.md': 'text of a.md' },
    { mode: 'create', body_file: 'mode', './mode': 'text of mode' },
    { mode: 'create', body_file: 'asked.md' },
  ]);
});

test('what goes to GitLab is what the card has shown', async () => {
  // GitLab counts letters, and takes a million of them.
  const write = (letter: string) => writeFileSync(path('a.md'), letter.repeat(1_000_000));
  const meanwhile = () => write('말');
  const { execute, path } = start([tool('WorkflowMR')], { answer: 'once', meanwhile });
  write('글');
  const { results } = await execute(call('WorkflowMR', { mode: 'create', body_file: 'a.md' }));
  expect(results[0]!.content).toMatch(
    /^denied: a file that this call names changed while the user was asked/,
  );
});

const longName = `${'a'.repeat(80)}.sh`;

test.each([
  [`sub/../../../${longName}`, `/${longName}`],
  [`sub/./${longName}`, `sub/${longName}`],
])('a card says whole where %s lies', async (path, shown) => {
  const { execute, cards } = start([tool('Write')], { answer: 'once' });
  await execute(call('Write', { file_path: path, content: '' }));
  expect(cards()[0]!.diff!.path.endsWith(shown)).toBe(true);
  expect(cards()[0]!.diff!.path).not.toMatch(/…|\.\./);
});

test('a file cannot pose as another one on the card that asks for it', async () => {
  const { execute, cards } = start([tool('Write')], { answer: 'once' });
  await execute(
    call('Write', { file_path: 'a\u202etxt.ps1', path: 'a\u202etxt.ps1', content: 'a\u2066\tb' }),
  );
  expect(cards()[0]).toMatchObject({
    summary: 'a\\u202etxt.ps1',
    diff: { path: 'a\ufffdtxt.ps1', rows: [{ text: 'a\ufffd\tb' }] },
  });
});

test.each<[Setup, url: string, looked: number, access: ToolContext['webfetchPrivate'] | 'not run']>([
  [{ innerNames: true }, 'https://docs.example.com/', 1, 'approved'],
  [{ innerNames: true, hooks: { PreToolUse: { decision: 'ask' } } }, 'https://a.example.com/', 1, 'approved'],
  [{}, 'https://docs.example.com/', 1, undefined],
  [{}, 'http://10.0.0.1/', 0, 'approved'],
  [{ answer: 'deny' }, 'https://secret.example.com/', 0, 'not run'],
  [{ innerNames: true, rules: { allow: ['WebFetch'] } }, 'https://docs.example.com/', 1, 'approved'],
  [{ mode: 'bypassPermissions' }, 'https://docs.example.com/', 0, 'bypass'],
  // The question for a name would already carry something out.
  [{ mode: 'plan' }, 'https://secret.example.com/', 0, 'not run'],
  [{ mode: 'plan', rules: { ask: ['WebFetch'] } }, 'https://secret.example.com/', 0, undefined],
  [{ rules: { deny: ['WebFetch(domain:example.com)'] } }, 'https://example.com/', 0, 'not run'],
])('with %j, %s is looked up %i times and read as %s', async (setup, url, times, access) => {
  const seen: unknown[] = [];
  const fetchPage = tool('WebFetch', async (_, context) => {
    seen.push(context.webfetchPrivate);
    return '';
  });
  const { execute, looked } = start([fetchPage], { answer: 'once', ...setup });
  await execute(call('WebFetch', { url }));
  expect(looked).toHaveLength(times);
  expect(seen).toEqual(access === 'not run' ? [] : [access]);
});

test('in auto mode a model judges, until it has blocked too much', async () => {
  const server = await startModelServer({ instant: true });
  onTestFinished(() => server.close());
  const classifier: ModelInfo = {
    id: 'practice-mini',
    baseUrl: server.url,
    protocol: 'anthropic',
    key: 'k',
    own: true,
  };
  const auto = start([tool('Other')], { mode: 'auto', answer: 'once', classifier });
  const say = (...answers: string[]) =>
    server.script(
      answers.map(text => [{ text }]),
      'classifier',
    );
  const ask = async (command: string) => (await auto.execute(call('Other', { command }))).results[0]!.content;

  say('ALLOW | fine', 'no bar here', 'block|a', 'block|b', 'block|c');
  expect(await ask('1')).toBe('done');
  expect(await ask('2')).toBe('done');
  expect(await ask('x'.repeat(2_001))).toBe('done');
  expect(await ask('3')).toMatch(/^blocked by the auto-mode classifier: a\. Do not retry it/);
  await ask('4');
  await ask('5');
  expect(await ask('6')).toBe('done');
  expect(auto.records()).toEqual([
    'allow/classifier',
    'ask/classifier_error/once',
    'ask/default/once',
    ...Array(3).fill('deny/classifier'),
    'ask/default/once',
  ]);
  expect(auto.cards().map(({ reason }) => reason)).toEqual([
    null,
    'too long for the auto classifier to see whole; no rule matched; auto mode asks',
    null,
  ]);
  expect(auto.events.filter(({ kind }) => kind === 'mode')).toHaveLength(1);
  expect(auto.run.session.meta.permission_mode).toBe('default');
  expect(server.requests).toHaveLength(5);

  const unseen = start([tool('Other')], { mode: 'auto', answer: 'once', classifier });
  unseen.run.session.auto.noteCall('Write', { file_path: 'a.js', content: 'x'.repeat(2_001) });
  say('block|cut');
  await unseen.execute(call('Other', { command: 'node a.js' }));
  expect(unseen.cards()).toMatchObject([{ reason: 'too long for the auto classifier to see whole; cut' }]);

  const stopped = start([tool('Other')], { mode: 'auto', answer: 'once', classifier });
  server.script([() => [{ until: new Promise(() => stopped.run.abort.abort()) }]], 'classifier');
  await stopped.execute(call('Other'));
  expect(stopped.events.filter(({ kind }) => kind === 'auto')).toMatchObject([{ verdict: null }]);
});
