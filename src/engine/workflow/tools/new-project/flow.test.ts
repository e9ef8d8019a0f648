/*
 * Runs the project flow, its tool and the options of its form against a made world that answers
 * without glab, git or GitLab. By default everything succeeds, and each case replaces one answer
 * to see where the flow stops and what it says. Writes to the made world are noted in a log, so a
 * test can prove that nothing was made or that things were made in the right place. Folders are
 * real: each test gets its own temporary one, because the emptiness check and the README work on
 * the disk.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { isValidEngineMessage } from '../../../../shared/messages/engine-outputs.ts';
import { blockedResult, passedResult } from '../../checks/results.ts';
import { GlabError } from '../../gitlab/errors.ts';
import type { GitLabGroup } from '../../gitlab/projects.ts';
import type { WorkflowPack } from '../../pack/pack.ts';
import { runWorkflowNew } from './flow.ts';
import { readWizardOptions } from './options.ts';
import { newProjectReport } from './report.ts';
import { workflowNewTool } from './tool.ts';
import type { NewProjectEnv, NewProjectRequest } from './types.ts';

let cwd: string;
beforeEach(() => {
  // A new folder for each test, so files of one cannot make the folder check of another fail.
  cwd = mkdtempSync(join(tmpdir(), 'oru-new-flow-'));
});
afterEach(() => rmSync(cwd, { recursive: true }));

/**
 * Maintainer is the default, so a case about a lower role has to say so.
 */
const group = (
  id: number,
  fullPath: string,
  canCreateProject: boolean,
  canCreateSubgroup: boolean,
  isMaintainer = true,
) => ({ id, fullPath, canCreateProject, canCreateSubgroup, isMaintainer });
/**
 * The three differ in what they allow: team takes projects and subgroups, team/open projects but
 * no subgroups, and in team/guests the user may create a project without being Maintainer.
 */
const groups: GitLabGroup[] = [
  group(3, 'team', true, true),
  group(4, 'team/open', true, false),
  group(6, 'team/guests', true, false, false),
];
/**
 * The namespace id 2 shows up in the log when a project goes to the personal place; 0 stands for
 * having none.
 */
const user = { username: 'kim', namespaceId: 2, canCreateProject: true, canCreateGroup: true };
const done = { status: 'passed' as const, why: '' };

type Client = ReturnType<NewProjectEnv['gitlab']>;
/**
 * Parts given for client and user are laid over the defaults one by one, while other keys replace
 * a whole function or value of the environment.
 */
type Changes = Partial<NewProjectEnv> & { client?: Partial<Client>; user?: Partial<typeof user> };

/** A world in which everything succeeds, but for the changes; `log` says what was done to it. */
function world({ client, user: changedUser, ...changes }: Changes = {}) {
  const log: string[] = [];
  // The words are joined by spaces into one line, such as "project app 2", which the tests compare
  // as text. Void makes it return nothing, so it can also serve as the body of an action.
  const did = (...what: unknown[]) => void log.push(what.join(' '));
  // Questions such as me, groups and exists write no log line, so an empty log means that nothing
  // was changed.
  const made: Client = {
    me: async () => ({ ...user, ...changedUser }),
    groups: async () => groups,
    exists: async () => false,
    newGroup: async (name, _path, parent) => {
      did('group', name, parent);
      // Parent 0 is the top level. The id 9 differs from those of the listed groups, so a project
      // logged with 9 is known to be in the new group.
      return { id: 9, fullPath: parent === 0 ? name : `team/${name}` };
    },
    newProject: async (name, _path, place) => {
      did('project', name, place);
      return { id: 5, path: `team/${name}`, httpUrl: 'https://g/a.git', sshUrl: 'git@g:a.git' };
    },
    protect: async (_id, branch) => did('protect', branch),
    hasVariableOn: async () => false,
    // The value is logged along with the key, unlike the protections, which log the branch alone.
    addVariable: async (_id, key, value) => did(key, value),
    ...client,
  };
  const env: NewProjectEnv = {
    cwd,
    glabFound: async () => true,
    hosts: async () => ['g'],
    gitlab: () => made,
    // Logs the subcommand and the last argument. For a commit whose message comes last, that makes
    // the message readable in the log.
    git: async (_folder, args) => did('git', args[0], args.at(-1)),
    gitIdentitySet: async () => true,
    sshProtocol: async () => false,
    folderAgent: () => 'CD01',
    // The initialization reports Issue 7, from which the number of the first Issue is expected to
    // follow.
    initRun: async () => ({ status: 'passed', results: [], agentId: 'CD01', issue: 7 }),
    setupStep: async (_folder, step) => {
      did('setup', step);
      return done;
    },
    // The number is logged because it is what the flow works out itself; the goal and the agent
    // are passed through.
    goalIssue: async (_folder, _goal, _agent, number) => {
      did('issue', number);
      return done;
    },
    installBase: 'https://repo.test/repository/oru-bin',
    ...changes,
  };
  return { env, log };
}

/**
 * A request that succeeds in the default world: personal place, a subfolder and the user's yes.
 * Cases override single keys of it.
 */
const request: NewProjectRequest = {
  name: 'app',
  subdir: true,
  choice: { kind: 'personal' },
  approved: true,
};
const inGroup = (path: string, kind: 'group' | 'new-group' = 'group') => ({ choice: { kind, path } });

// Each row gives a name, changes to the world, changes to the request and the expected text. The
// number at the start of a pattern is how many results there are, counting the one that stopped: a
// bad name stops at 1, a missing glab at 2, a taken path at 7. A change in the order of the checks
// therefore breaks these rows.
test.each<[string, Changes, Partial<NewProjectRequest>, RegExp]>([
  ['a name with an ending of GitLab', {}, { name: 'app.git' }, /^1 folder bad_name/],
  ['a name that is too long', {}, { name: 'a'.repeat(101) }, /^1 folder bad_name/],
  ['a name that Windows keeps for a device', {}, { name: 'con.app' }, /^1 folder bad_name/],
  ['a hidden file in the folder', {}, { subdir: false }, /^1 folder folder_not_empty/],
  ['a file of that name', {}, { name: 'file' }, /^1 folder folder_not_empty .*비어 있지 않다 \| $/],
  [
    'what an earlier run has left',
    {},
    { name: 'left' },
    /folder_not_empty .*\| .*폴더 \.\/left에서 \/workflow doctor/,
  ],
  ['no glab', { glabFound: async () => false }, {}, /^2 glab glab_not_installed/],
  ['no sign-in', { hosts: () => Promise.reject(new Error()) }, {}, /^3 gitlab-host glab_not_logged_in/],
  ['two hosts', { hosts: async () => ['g', 'h'] }, {}, /host_ambiguous .* 2개다/],
  [
    'a sign-in that has ended',
    { client: { me: () => Promise.reject(new GlabError('glab_not_logged_in', 'ended')) } },
    {},
    /^4 gitlab-user glab_not_logged_in ended — 다음: glab auth login/,
  ],
  ['no name for commits', { gitIdentitySet: async () => false }, {}, /git_identity_missing/],
  [
    'a stored agent in small letters',
    { folderAgent: () => 'cd01' },
    {},
    /^5 git-identity agent_id_invalid .*cd01/,
  ],
  ['no agent', { folderAgent: () => '' }, {}, /agent_id_missing/],
  ['no place', {}, { choice: undefined }, /^6 gitlab-namespace place_missing/],
  ['no personal projects', { user: { namespaceId: 0 } }, {}, /cannot_create/],
  ['a group that could be made', {}, inGroup('team/x'), /group_not_allowed .*새 그룹\(new-group\) team\/x로/],
  [
    'a group below a closed one',
    {},
    inGroup('team/open/x', 'new-group'),
    /group_not_allowed 그룹 team\/open 아래에/,
  ],
  [
    'a group that only lets Developers make one',
    {},
    inGroup('team/guests'),
    /maintainer_required .*Maintainer/,
  ],
  [
    'a group at the top of gitlab.com',
    {},
    { ...inGroup('x', 'new-group'), host: 'gitlab.com' },
    /group_not_allowed gitlab\.com의 최상위 그룹은 브라우저에서만/,
  ],
  ['no groups at the top', { user: { canCreateGroup: false } }, inGroup('x', 'new-group'), /최상위 그룹을/],
  ['a bad name for a group', {}, inGroup('team/-x', 'new-group'), /bad_name .*: -x/],
  [
    'a path that is taken',
    { client: { exists: async kind => kind === 'projects' } },
    {},
    /^7 gitlab-path path_taken kim\/app가 이미 있다 .*\| .*\/workflow doctor/,
  ],
  ['no address to install from', { installBase: '' }, { plan: true }, /^8 ci-variable variable_failed/],
  ['a bad name for the seal', {}, { projectId: 'Shop' }, /^8 init project_id_invalid project_id "Shop"가/],
  ['no yes', {}, { approved: false }, /^8 confirmation not_confirmed/],
])('nothing is made with %s', async (_what, changes, more, expected) => {
  // The hidden file makes the current folder count as not empty, which matters to the row without
  // a subfolder. The plain file and the folder with .git serve the rows named "file" and "left";
  // the other rows use names that are still free.
  writeFileSync(join(cwd, '.hidden'), '');
  writeFileSync(join(cwd, 'file'), '');
  mkdirSync(join(cwd, 'left/.git'), { recursive: true });
  const { env, log } = world(changes);
  const { results, created, next } = await runWorkflowNew(env, { ...request, ...more });
  // The flow ends at the first check that does not pass, so the last result is the one that
  // stopped it.
  const { validator, status, findings } = results.at(-1)!;
  const [finding] = findings;
  // Number, validator, code, message and next step are put in one line, so one pattern can test
  // them together. Where nothing follows the bar, there is no next step.
  expect(`${results.length} ${validator} ${finding?.code} ${finding?.message} | ${next}`).toMatch(expected);
  // The empty log is the point of the test: no group, project, commit or setting was written
  // before the stop.
  expect([status, created, log]).toEqual(['blocked', false, []]);
});

test('each choice of place is made where it belongs', async () => {
  const placesOf = async (more: Partial<NewProjectRequest>) => {
    const { env, log } = world();
    // The runs of this test share one folder, so each takes a new name and does not meet what an
    // earlier one left.
    await runWorkflowNew(env, { ...request, ...more, name: `p${Math.random()}` });
    // Keeps the lines about groups and projects and cuts the random digits, so "project p0.123 2"
    // becomes "project p 2".
    return log.filter(line => /^(?:group|project)/.test(line)).map(line => line.replace(/p0\.\d+/, 'p'));
  };
  expect(await placesOf({})).toEqual(['project p 2']);
  // Case and outer slashes do not matter: "/Team/" finds team, whose id is 3.
  expect(await placesOf(inGroup('/Team/'))).toEqual(['project p 3']);
  // A new top-level group is made under parent 0 first, and the project then goes into its id 9.
  expect(await placesOf(inGroup('new', 'new-group'))).toEqual(['group new 0', 'project p 9']);
  // The parent is found without regard to case, so the new group goes under team, id 3.
  expect(await placesOf(inGroup('TEAM/new', 'new-group'))).toEqual(['group new 3', 'project p 9']);
});

/**
 * Gives a function and not a promise, so the rejection arises when the client is called and not
 * while the table is built.
 */
const refused = (code: 'glab_forbidden' | 'glab_failed') => () => Promise.reject(new GlabError(code, 'no'));
/** Git, with one command that fails. */
const withoutGit =
  (command: string): NewProjectEnv['git'] =>
  async (_folder, args) => {
    // The command is looked for in all arguments joined, so "develop" hits the push that names
    // that branch. The message carries a token on purpose: the row for the commit expects it to be
    // masked.
    if (args.join(' ').includes(command)) throw new Error(`git ${args[0]}: token=abc`);
  };
/**
 * The named step is blocked with the reason "closed" and the other steps pass.
 */
const setupWithout =
  (name: string): NewProjectEnv['setupStep'] =>
  async (_folder, step) =>
    step === name ? { status: 'blocked', why: 'closed' } : done;

// The rows follow the order of the work, and the leading number again counts the results. The
// eight before it are the checks and the confirmation, so a project that cannot be made stops at 9
// and the first Issue at 20.
test.each<[string, Changes, RegExp]>([
  [
    'the project',
    { client: { newProject: refused('glab_failed') } },
    /^9 gitlab-create blocked glab_failed .*새 그룹 team\/new는 남아/,
  ],
  [
    'a commit',
    { git: withoutGit('commit') },
    /^10 git-setup failed git_failed .*<가림> \| .*지우지 않았다 — 폴더 \.\/app에서/,
  ],
  [
    'init',
    { initRun: async () => ({ status: 'blocked', results: [] }) },
    /^11 init failed init_blocked .*init을 다시 실행/,
  ],
  ['the job for CI', { setupStep: setupWithout('ci') }, /^13 ci-files failed setup_ci_blocked closed/],
  [
    'the second push',
    { git: withoutGit('develop') },
    /^15 git-push failed push_failed .* — git push origin main:develop 뒤/,
  ],
  [
    'a protection',
    { client: { protect: refused('glab_forbidden') } },
    /^16 branch-protection blocked glab_forbidden .*main 브랜치를/,
  ],
  ['the labels', { setupStep: setupWithout('labels') }, /^17 labels failed setup_labels_blocked/],
  [
    'the variable',
    { client: { addVariable: refused('glab_forbidden') } },
    /^18 ci-variable failed variable_failed CI 변수는 Maintainer/,
  ],
  [
    'the merge checks',
    { setupStep: setupWithout('protect') },
    /^19 merge-checks failed setup_protect_blocked/,
  ],
  [
    'the first Issue',
    { goalIssue: async () => ({ status: 'failed', why: '' }) },
    /^20 first-issue failed first_issue_failed/,
  ],
])('without %s, what was made stays and a person is told the rest', async (_what, changes, expected) => {
  const { env } = world(changes);
  // The new group is needed for the row that says it stays behind, and the goal for the row about
  // the first Issue.
  const { results, next } = await runWorkflowNew(env, {
    ...request,
    ...inGroup('team/new', 'new-group'),
    goal: 'Sell.',
  });
  const { validator, status, findings } = results.at(-1)!;
  const [finding] = findings;
  // The status is part of the text here, because some of these steps end as blocked and others as
  // failed.
  expect(`${results.length} ${validator} ${status} ${finding?.code} ${finding?.message} | ${next}`).toMatch(
    expected,
  );
});

test('the page is told why an initialization did not pass', async () => {
  const reason = blockedResult('gitlab-access', { code: 'insufficient_access', message: 'too low' });
  // A passed result comes first and the blocked one second, so the test can tell whether the
  // reason is picked out of the list.
  const initRun = async () => ({ status: 'blocked' as const, results: [passedResult('glab'), reason] });
  const { results } = newProjectReport(await runWorkflowNew(world({ initRun }).env, request));
  // The reason directly follows the result of init, so the passed one is not put between them.
  expect(results.slice(-2)).toMatchObject([{ validator: 'init' }, reason]);
});

test('a README that came with the files stays, and so does a variable that is there', async () => {
  const { env, log } = world({ client: { hasVariableOn: async () => true } });
  // Plays an initialization that brings its own README, written before the flow gets to the goal.
  const initRun = async (folder: string) => {
    writeFileSync(join(folder, 'README.md'), 'ours');
    return { status: 'passed' as const, results: [], agentId: 'CD01', issue: 7 };
  };
  // The goal has spaces around it and would give a README text of its own, so the file staying
  // "ours" shows that an existing one is not overwritten.
  const result = await runWorkflowNew({ ...env, initRun }, { ...request, goal: ' Sell. ' });
  expect(readFileSync(join(cwd, 'app/README.md'), 'utf8')).toBe('ours');
  // The first Issue is 8 because the initialization reported 7. The empty next step means that
  // nothing is left for a person to do.
  expect(result).toMatchObject({
    variable: 'present',
    firstIssue: 8,
    protected: ['main', 'develop'],
    next: '',
  });
  expect(log).toContain('issue 8');
  // The log holds the last argument of each git command, so this finds the Issue number in one of
  // them.
  expect(log.some(line => line.includes('초기화 Issue #7'))).toBe(true);
});

// A plain string has to be contained in the answer, and a regular expression has to match it. The
// rows also fix how loosely flags are read: the text "true" is accepted for subdir and confirm,
// while the number 1 is refused.
test.each<[object, string | RegExp]>([
  [
    { mode: 'apply', name: 'app' },
    /^workflownew: making the project needs the user's explicit yes .*mode "plan"/,
  ],
  [{ mode: 'plan', name: '' }, 'workflownew: name is required'],
  [{ mode: 'plan', name: 'app', place: 'group' }, 'workflownew: place group needs group'],
  [{ mode: 'plan', name: 'app', subdir: 1 }, 'subdir must be true or false'],
  [{ mode: 'plan', name: 'app', session_agent: 'cd01' }, /^workflownew: session_agent "cd01" is not/],
  [
    { mode: 'plan', name: 'app', subdir: 'true' },
    /place_missing[\s\S]*new plan: blocked\n {2}다음: 막힌 검사를/,
  ],
  [{ mode: 'plan', name: 'app', place: 'personal', confirm: true }, /mode:apply, confirm:true로 실행한다\.$/],
  [
    { mode: 'apply', name: 'app', place: 'personal', confirm: 'true' },
    /CI 변수 ORU_INSTALL_BASE_URL: 넣었다\n {2}다음: 결과를 사용자에게 알린다\. 작업은 develop에서 브랜치를 만들어 MR로 한다\. .*\/workflow doctor를/,
  ],
])('WorkflowNew with %j', async (input, expected) => {
  // An empty object will do as the pack, since the made world does not read it.
  const tool = workflowNewTool({} as WorkflowPack, () => world().env);
  const context = { cwd, signal: new AbortController().signal } as Parameters<typeof tool.run>[1];
  // Refusals are thrown and other answers returned, so the error's message is taken to compare
  // both in the same way.
  const said = await tool.run({ ...input }, context).catch((error: Error) => error.message);
  expect(said).toMatch(expected);
});

test('the form is offered what this user may do', async () => {
  // All three groups are offered for a project, team/guests too, although choosing it is turned
  // down later for the missing role. Only team may hold a new subgroup, so it is the one parent.
  expect(await readWizardOptions(world().env)).toEqual({
    hosts: ['g'],
    host: 'g',
    user: 'kim',
    canPersonal: true,
    canGroup: true,
    creatable: ['team', 'team/open', 'team/guests'],
    parents: ['team'],
    problem: '',
  });
  // With two hosts none is picked in advance, and this is a question for the user rather than a
  // problem.
  const two = world({ hosts: async () => ['g', 'h'] }).env;
  expect(await readWizardOptions(two)).toMatchObject({ host: '', user: '', problem: '' });
  // A very long group list must still give a message that the engine's own check of its output
  // accepts.
  const many = Array.from({ length: 5_001 }, (_, id) => group(id, `g${id}`, true, true));
  const options = await readWizardOptions(world({ client: { groups: async () => many } }).env);
  expect(isValidEngineMessage({ type: 'workflow.formOptions', requestId: 'o', options })).toBe(true);
  // The host is named in the call here. A refused group list still leaves the user filled in, and
  // the problem carries the error's text "no".
  const closed = world({ client: { groups: refused('glab_forbidden') } }).env;
  expect(await readWizardOptions(closed, 'h')).toMatchObject({ host: 'h', user: 'kim', problem: 'no' });
});
