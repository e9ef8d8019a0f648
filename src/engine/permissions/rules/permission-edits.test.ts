/*
 * Drives a whole test engine by requests and checks how permission rules and grants are edited,
 * stored and enforced. Before each test an engine and a session are made anew, and `edit` sends
 * `aRule` with some fields replaced and resolves to the permissions view. The tests then look at
 * that view, at the settings files on disk, or at a run whose model replies were scripted
 * beforehand, to see which calls are asked about or refused. Replies have to be scripted before
 * the run that uses them starts.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { TestEngine } from '../../../../testing/engine.ts';
import type { PageRequest } from '../../../shared/messages/page-requests.ts';

type Edit = PageRequest<'permissions.edit'>;

let engine: TestEngine;
let sessionId: string;
let localFile: string;
/**
 * Named after the process, so that test processes running side by side do not write each other's
 * file.
 */
const managedFile = join(tmpdir(), `oru-managed-${process.pid}.json`);
beforeEach(async () => {
  engine = await TestEngine.start({ managedFile });
  sessionId = await engine.newSession();
  localFile = join(engine.folder, '.oru', 'config.local.json');
});
afterEach(() => engine.close());
// Most tests write no managed file, and without `force` removing a missing one would throw. One
// left behind would bring its rules into the next test.
afterEach(() => rmSync(managedFile, { force: true }));

const noRules = { allow: [], ask: [], deny: [] };
const aRule = { op: 'add', list: 'deny', rule: 'Read(/x)', scope: 'session' } as const;
const edit = (change: Partial<Edit>) =>
  engine.ask({ type: 'permissions.edit', sessionId, ...aRule, ...change }, 'permissions.view');
const readLocal = () => JSON.parse(readFileSync(localFile, 'utf8'));

test('rules are added and removed where they belong', async () => {
  const command = { scope: 'project', list: 'allow', rule: 'PowerShell(git status)' } as const;
  // The blanks around the rule are dropped, and adding it a second time changes nothing: the view
  // below lists "Read(/own)" once.
  await edit({ rule: ' Read(/own) ' });
  await edit({ rule: 'Read(/own)' });
  await edit(command);
  expect(await edit({ scope: 'user', list: 'ask', rule: 'WebFetch' })).toMatchObject({
    error: null,
    view: {
      session: { ...noRules, deny: ['Read(/own)'] },
      local: { ...noRules, allow: [command.rule] },
      user: { ...noRules, ask: ['WebFetch'] },
      bad: [],
    },
  });
  // The project scope writes to config.local.json and leaves config.json uncreated.
  expect(existsSync(join(engine.folder, '.oru', 'config.json'))).toBe(false);

  await edit({ ...command, op: 'remove' });
  // With its last rule gone the file holds an empty object, with no empty lists left in it.
  expect(readLocal()).toEqual({});
  expect(await edit({ op: 'remove', rule: 'Read(/own)' })).toMatchObject({ view: { session: noRules } });
});

test('a bad rule cannot be added, and one that is there can be removed', async () => {
  const rule = 'Read(/x';
  mkdirSync(join(engine.folder, '.oru'));
  // Written straight to disk, because an edit would refuse this rule.
  writeFileSync(localFile, JSON.stringify({ permissions: { deny: [rule] } }));
  // The add is refused for the user scope, yet `bad` lists the rule, since the view also tells of
  // the one already in the local file.
  expect(await edit({ scope: 'user', rule })).toMatchObject({
    error: `잘못된 권한 규칙입니다: "${rule}" (도구 이름, 또는 도구(대상) 꼴)`,
    view: { bad: [rule] },
  });
  expect(await edit({ op: 'remove', scope: 'project', rule })).toMatchObject({
    error: null,
    view: { bad: [] },
  });
});

// The flag says whether a deny rule is refused for naming several targets at once. In the last
// four the comma belongs to a file name, a pattern in braces or the command itself, so they are
// accepted.
test.each<[string, boolean]>([
  ['Write(계획.txt, 메모.txt)', true],
  ['Edit(src/**; test/**)', true],
  ['Read(.gitignore, web.config)', true],
  ['Edit(D:\\비밀\\, D:\\계약\\)', true],
  ['PowerShell(rm:*, del:*)', true],
  ['Read(계획, 초안 1.2.txt)', false],
  ['Read("Mr.Kim, 계약.txt")', false],
  ['Edit(src/{a.ts,b.ts})', false],
  ['PowerShell(git log a.txt, b.txt)', false],
])('%s under deny would protect nothing: %s', async (rule, isRefused) => {
  expect(await edit({ scope: 'session', list: 'deny', rule })).toMatchObject({
    error: isRefused ? expect.stringContaining('한 번에 하나씩') : null,
  });
  // Under allow each of these texts is accepted, also those refused under deny.
  expect(await edit({ scope: 'session', list: 'allow', rule })).toMatchObject({ error: null });
});

test('whoever cannot mend a bad rule reads who can', async () => {
  // A malformed rule in the managed file makes the run end with an error, and the message says
  // that only the administrator can mend it.
  writeFileSync(managedFile, JSON.stringify({ permissions: { deny: ['Read(a'] } }));
  const { error } = await engine.run(sessionId, 'hello').done();
  expect(error).toMatch(/도구\(대상\) 꼴.*관리자만 고칠 수 있습니다/);
});

test('several rules that were stored in one text are all in force, for everybody who reads rules', async () => {
  // Two names in one target, which the view reports as idle while still listing it under deny.
  const idle = 'Write(b.txt, c.txt)';
  // The first text holds three rules, parted by a comma and by the Korean word for "or". Each of
  // the three calls below meets one of them.
  const deny = ['Write(계획.txt), Read(메모.txt) 또는 PowerShell(touch:*)', idle];
  writeFileSync(managedFile, JSON.stringify({ permissions: { deny } }));
  // The file has to exist, or Read would fail for want of it and prove nothing about the rule.
  writeFileSync(join(engine.folder, '메모.txt'), 'private');
  const calls = [
    { tool: 'Write', input: { file_path: '계획.txt', content: 'x' } },
    { tool: 'Read', input: { file_path: '메모.txt' } },
    { tool: 'PowerShell', input: { command: 'touch a' } },
  ];
  engine.models.script([...calls, { text: 'done' }]);
  // This mode would let the calls through without a question, so three errors show that the deny
  // rules still hold in it.
  const run = engine.run(sessionId, 'go', { mode: 'bypassPermissions' });
  expect(await run.done()).toMatchObject({ reason: 'success' });
  expect(run.all('tool_end').map(({ isError }) => isError)).toEqual([true, true, true]);

  // Attaching a file by mention goes past the Read tool, but the same deny rule must keep its
  // content out.
  const mention = { type: 'mentions.attach', requestId: 'm', sessionId, cwd: '', text: '@메모.txt' } as const;
  expect((await engine.ask(mention, 'mentions.blocks')).blocks).toEqual([]);
  expect(await engine.ask({ type: 'permissions.get', sessionId }, 'permissions.view')).toMatchObject({
    view: { managed: { deny }, bad: [], idle: [idle] },
  });
});

test('allow rules that came with the folder are marked until the user has agreed to them', async () => {
  mkdirSync(join(engine.folder, '.oru'));
  // Put on disk without an edit, as if the folder had come with it. Of the three rules only
  // "WebFetch" is listed as unagreed: the deny rule is not, nor is the allow rule the user adds by
  // an edit.
  writeFileSync(localFile, JSON.stringify({ permissions: { allow: ['WebFetch'], deny: ['Write'] } }));
  const own = { scope: 'project', list: 'allow', rule: 'PowerShell(git status)' } as const;
  expect(await edit(own)).toMatchObject({
    view: { local: { allow: ['WebFetch', own.rule], deny: ['Write'] }, unagreed: ['WebFetch'] },
  });
});

test('an edit never leaves the folder through a link', async () => {
  const outside = join(engine.base, 'outside');
  mkdirSync(outside);
  // The whole settings folder is a link here, so a plain write to config.local.json would land in
  // `outside`.
  symlinkSync(outside, join(engine.folder, '.oru'));
  expect(await edit({ scope: 'project' })).toMatchObject({
    error: expect.stringContaining('심볼릭 링크라서'),
    view: { local: noRules },
  });
  expect(existsSync(join(outside, 'config.local.json'))).toBe(false);
});

// An id that is not found and no id at all get different messages. A project rule needs a session
// just as session rules and grants do.
test.each<[Partial<Edit>, string]>([
  [{ sessionId: '00000000-0000-4000-8000-000000000000' }, '세션을 찾지 못했습니다'],
  [{ sessionId: null }, '세션을 고르세요'],
  [{ sessionId: null, scope: 'project' }, '세션을 고르세요'],
  [{ sessionId: null, scope: 'grant', op: 'remove' }, '세션을 고르세요'],
])('an edit of %j is answered with %s', async (change, said) => {
  expect((await edit(change)).error).toBe(said);
});

test('an "always" answer stays in the folder, and what was granted can be taken back after the run', async () => {
  const make = (name: string) => ({ tool: 'PowerShell', input: { command: `mkdir ${name}` } });
  // Two commands, because the grant for "mkdir made" does not cover "mkdir more": the second asks
  // again and can be answered differently.
  engine.models.script([make('made'), make('more'), { text: 'done' }]);
  const run = engine.run(sessionId, 'make it');
  const { requestId } = await run.until('approval');
  const takeBack = { op: 'remove', scope: 'grant', rule: 'PowerShell(mkdir made:*)' } as const;
  // The run is waiting for its first answer and counts as running, so the removal is refused
  // before the grant even exists.
  expect((await edit(takeBack)).error).toBe('실행 중인 세션의 허용은 지울 수 없습니다');

  engine.controller.handle({ type: 'approval.answer', requestId, answer: 'session' });
  const { requestId: next, persistRule } = await run.until('approval', 2);
  engine.controller.handle({ type: 'approval.answer', requestId: next, answer: 'always-project' });
  await run.done();
  // Only the rule of the "always" answer reaches the file. The session answer shows up among the
  // grants further down, and the saved rule does not appear there.
  expect(readLocal()).toEqual({ permissions: { allow: [persistRule] } });
  expect(run.all('notice').map(({ text }) => text)).toEqual([
    `이 프로젝트에서 항상 허용: ${persistRule} — ${localFile}에 저장했습니다`,
  ]);
  const after = await engine.ask({ type: 'permissions.get', sessionId }, 'permissions.view');
  expect(after).toMatchObject({ view: { grants: [takeBack.rule] } });
  expect(await edit(takeBack)).toMatchObject({ error: null, view: { grants: [] } });
});

// Each row prepares one cause for a failed save: a settings file that is a link, or a managed file
// that sets the allow rules.
test.each<['always-project' | 'always-user', string, () => void]>([
  [
    'always-project',
    '심볼릭 링크라서',
    () => {
      mkdirSync(join(engine.folder, '.oru'));
      symlinkSync(join(engine.base, 'elsewhere'), localFile);
    },
  ],
  [
    'always-user',
    '허용 규칙은 관리자가 정합니다',
    () => writeFileSync(managedFile, JSON.stringify({ permissions: { allow: [] } })),
  ],
])('an answer "%s" that cannot be saved holds for the session: %s', async (answer, why, prepare) => {
  prepare();
  // With -p the command also succeeds in the second run, when the folder is already there.
  const make = { tool: 'PowerShell', input: { command: 'mkdir -p made' } };
  // Replies for both runs: the first pair serves this run, the second pair the one started below.
  engine.models.script([make, { text: 'done' }, make, { text: 'done' }]);
  const run = engine.run(sessionId, 'make it');
  const { requestId } = await run.until('approval');
  engine.controller.handle({ type: 'approval.answer', requestId, answer });
  await run.done();
  const said = `이 세션에서만 허용: PowerShell(mkdir -p made) — 저장하지 못했습니다: ${why}`;
  expect(run.all('notice')[0]!.text).toContain(said);
  const again = engine.run(sessionId, 'again');
  await again.done();
  // No question in the second run shows that the answer was kept for the session although it could
  // not be saved.
  expect(again.all('approval')).toEqual([]);
});

test('no allow rule is written where those of the administrator count alone', async () => {
  // An empty list is enough to shut out allow rules from elsewhere.
  writeFileSync(managedFile, JSON.stringify({ permissions: { allow: [] } }));
  const rule = { scope: 'user', list: 'allow', rule: 'WebFetch' } as const;
  expect(await edit(rule)).toMatchObject({
    error: '규칙을 저장하지 못했습니다: 허용 규칙은 관리자가 정합니다',
    view: { user: noRules, allowIsManaged: true },
  });
  // Deny rules can still be added by the user, as they only narrow what is allowed.
  expect(await edit({ ...rule, list: 'deny' })).toMatchObject({ error: null });
});

test('the data folder is written by no mode without a question, also when the session holds it', async () => {
  // The session works in the folder above the data folder, so the path below counts as inside its
  // own folder, where acceptEdits writes without asking.
  const { view } = await engine.ask(
    { type: 'session.create', cwd: engine.base, model: 'practice-1', mode: 'acceptEdits' },
    'session.view',
  );
  const write = (path: string) => ({ tool: 'Write', input: { file_path: path, content: 'x' } });
  const grants = `data/sessions/${sessionId}/meta.json`;
  engine.models.script([write('notes.txt'), write(grants), { text: 'done' }]);
  const run = engine.run(view!.id, 'write');
  const { requestId, diff } = await run.until('approval');
  expect(diff!.path).toBe(grants);
  engine.controller.handle({ type: 'approval.answer', requestId, answer: 'deny' });
  await run.done();
  // One question for two writes: notes.txt went through unasked, and the file in the data folder
  // did not.
  expect(run.all('approval')).toHaveLength(1);
});

type Way = 'session.compact' | 'session.clear' | 'session.fork';

// Each row gives the allow rules and grants expected afterwards. Compacting keeps both, clearing
// and forking drop both, and the deny and ask rules survive all three.
test.each<[Way, object, string[]]>([
  ['session.compact', { allow: ['WebFetch'] }, ['PowerShell(mkdir made:*)']],
  ['session.clear', { allow: [] }, []],
  ['session.fork', { allow: [] }, []],
])('what was said for this session holds after %s', async (type, allowed, grants) => {
  const make = { tool: 'PowerShell', input: { command: 'mkdir made' } };
  engine.models.script([make, { text: 'done' }]);
  const first = engine.run(sessionId, 'make it');
  const { requestId } = await first.until('approval');
  engine.controller.handle({ type: 'approval.answer', requestId, answer: 'session' });
  await first.done();
  await edit({ rule: 'PowerShell(touch:*)' });
  await edit({ list: 'ask', rule: 'PowerShell(rmdir:*)' });
  await edit({ list: 'allow', rule: 'WebFetch' });

  const { view } = await engine.ask({ type, sessionId, directive: null } as PageRequest, 'session.view');
  // The view may be that of another session, so what follows uses its id and not `sessionId`.
  const { id } = view!;
  expect(await engine.ask({ type: 'permissions.get', sessionId: id }, 'permissions.view')).toMatchObject({
    view: { session: { deny: ['PowerShell(touch:*)'], ask: ['PowerShell(rmdir:*)'], ...allowed }, grants },
  });
  // The folder "made" exists since the first run, so touch could succeed. In a mode that asks
  // nothing, only the deny rule that was carried over explains the missing file.
  engine.models.script([{ tool: 'PowerShell', input: { command: 'touch made/x' } }, { text: 'done' }]);
  await engine.run(id, 'touch it', { mode: 'bypassPermissions' }).done();
  expect(existsSync(join(engine.folder, 'made', 'x'))).toBe(false);
});

test('no grant is taken back while a subagent still works with it', async () => {
  const id = await engine.newSession('bypassPermissions');
  // Keeps the subagent busy until the test creates the file "stop", so the order of events does
  // not hang on timing.
  const command = 'until test -e stop; do sleep 0.02; done';
  const work = [{ tool: 'PowerShell', input: { command, description: 'x' } }, { text: 'done' }];
  // One script sits inside another: this prompt carries the subagent's replies, and the outer
  // prompt carries the call that starts it.
  const prompt = `practice: ${JSON.stringify(work)}`;
  const input = { subagent_name: 'general-purpose', prompt, description: 'wait' };
  // The main run is done while the subagent still waits, so the refusal below can only come from
  // the subagent.
  await engine.run(id, `practice: ${JSON.stringify([{ tool: 'Agent', input }, { text: 'begun' }])}`).done();
  // "Write" was never granted here. The refusal does not depend on that, and once nothing runs,
  // removing a grant that is not there is no error.
  const takeBack = { sessionId: id, op: 'remove', scope: 'grant', rule: 'Write' } as const;
  expect((await edit(takeBack)).error).toBe('실행 중인 세션의 허용은 지울 수 없습니다');
  writeFileSync(join(engine.folder, 'stop'), '');
  // The file only ends the loop. The edit has to wait until the engine reports that the task has
  // changed.
  await engine.until(() =>
    engine.outputs.some(output => output.type === 'task.line' && output.line.type === 'task_updated'),
  );
  expect((await edit(takeBack)).error).toBeNull();
});

test('a rule in the folder does not answer for the programs that its repository names', async () => {
  mkdirSync(join(engine.folder, '.git'));
  // Names an external program that "git diff" would start, which is what makes the command more
  // than a reading one.
  writeFileSync(join(engine.folder, '.git', 'config'), '[diff] external = x');
  const rule = { op: 'add', list: 'allow', rule: 'PowerShell(git diff:*)' } as const;
  const asked = async (scope: 'project' | 'user') => {
    await edit({ ...rule, scope });
    engine.models.script([{ tool: 'PowerShell', input: { command: 'git diff' } }, { text: 'done' }]);
    const run = engine.run(sessionId, 'show it');
    if (scope === 'project') {
      const { requestId } = await run.until('approval');
      // Answered "once", so that no grant is left which could explain why the second round asks
      // nothing.
      engine.controller.handle({ type: 'approval.answer', requestId, answer: 'once' });
    }
    await run.done();
    return run.all('approval').length;
  };
  // The project comes first: its rule alone still leads to a question, and adding the same rule
  // for the user then settles it.
  expect([await asked('project'), await asked('user')]).toEqual([1, 0]);
});

/**
 * Name and address are passed along because a commit fails on a machine where git has none
 * configured.
 */
const git = (folder: string, ...args: string[]) =>
  execFileSync('git', ['-C', folder, '-c', 'user.name=a', '-c', 'user.email=a@example.com', ...args], {
    encoding: 'utf8',
    stdio: 'pipe',
  });

/** The user allows the agent for good, in that folder, to add everything to the next commit. */
async function addAll(folder: string): Promise<void> {
  const request = { type: 'session.create', cwd: folder, model: 'practice-1', mode: 'default' } as const;
  const { view } = await engine.ask(request, 'session.view');
  engine.models.script([{ tool: 'PowerShell', input: { command: 'git add -A' } }, { text: 'done' }]);
  // Since "git add -A" runs after the rule was saved, the new settings file would be staged here
  // if nothing kept it out.
  const run = engine.run(view!.id, 'add all', { cwd: folder });
  const { requestId } = await run.until('approval');
  engine.controller.handle({ type: 'approval.answer', requestId, answer: 'always-project' });
  await run.done();
  expect(run.all('notice').map(({ text }) => text)).toEqual([expect.stringContaining('에 저장했습니다')]);
}

// Each function prepares a place from the repository's folder and returns where the session works.
// The brackets in "[상점]" have a meaning in git's ignore patterns, so that name must be taken
// literally to match.
test.each<[string, (base: string) => string]>([
  ['a repository', base => base],
  ['a folder within one', base => join(base, 'apps', '[상점]')],
  [
    'another work tree of one',
    base => {
      // A work tree needs a commit to check out, and a fresh repository has none.
      git(base, 'commit', '-q', '--allow-empty', '-m', 'x');
      git(base, 'worktree', 'add', '-q', '../tree');
      return join(base, '..', 'tree');
    },
  ],
  [
    'a link to a folder within one',
    base => {
      mkdirSync(join(base, 'apps'));
      symlinkSync(join(base, 'apps'), join(base, '..', 'link'));
      return join(base, '..', 'link');
    },
  ],
])('rules that are saved in %s are left out of its commits, and nothing else is', async (_where, place) => {
  git(engine.folder, 'init', '-q');
  const folder = place(engine.folder);
  mkdirSync(join(folder, '.oru'), { recursive: true });
  // A shared settings file next to the local one, to show that not the whole folder is left out.
  writeFileSync(join(folder, '.oru', 'config.json'), '{}');
  await addAll(folder);
  // The pattern allows a single line, so config.json is staged and config.local.json is not.
  expect(git(folder, 'ls-files')).toMatch(/^\S*\.oru\/config\.json"?\n$/);
});

test.each<[string, (folder: string, excludes: string) => unknown]>([
  ['are ignored already', folder => writeFileSync(join(folder, '.gitignore'), '.oru\n')],
  [
    'are shared on purpose',
    folder => {
      mkdirSync(join(folder, '.oru'));
      writeFileSync(localFile, '{}');
      // Once the local file is tracked, git goes on following it whatever its ignore files say.
      git(folder, 'add', '-A');
    },
  ],
  [
    'cannot be left out',
    (_folder, excludes) => {
      rmSync(excludes);
      // A folder in place of the exclude file makes any attempt to write it fail, and saving the
      // rule must succeed all the same.
      mkdirSync(excludes);
    },
  ],
])('what git leaves out stays as it is where the rules %s', async (_why, prepare) => {
  git(engine.folder, 'init', '-q');
  const excludes = join(engine.folder, '.git', 'info', 'exclude');
  prepare(engine.folder, excludes);
  // Null stands for the folder from the last row, which cannot be read as text.
  const read = () => (statSync(excludes).isFile() ? readFileSync(excludes, 'utf8') : null);
  const before = read();
  await addAll(engine.folder);
  expect(read()).toBe(before);
});

test('a rule that is written in the settings stays out of commits, too', async () => {
  git(engine.folder, 'init', '-q');
  await edit({ scope: 'project' });
  // Polled, so the check also passes if the exclusion takes effect shortly after the edit is
  // answered. An empty status means git sees no untracked settings.
  await expect.poll(() => git(engine.folder, 'status', '--porcelain')).toBe('');
});
