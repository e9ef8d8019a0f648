/*
 * Runs the setup tool from input to reply against git repositories in temporary folders and a
 * practice GitLab that is started anew for each test. A start repository with one commit is built
 * once and copied for each test. The helpers read the shared variables folder, gitlab and remote
 * when they are called, so they work on whatever the hooks have put there last. Tests compare the
 * reply with what is really on disk, in the stored record and on the practice server. Runs that
 * ended early are imitated by finishing an initialization and then taking parts of it back.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type PracticeGitLab, startGitLab } from '../../../../../practice/gitlab/server.ts';
import { quickGlab } from '../../../../../testing/glab.ts';
import { openedPack, packSources } from '../../../../../testing/workflow-packs.ts';
import type { ToolContext, ToolInput } from '../../../tools/types.ts';
import { recordPath } from '../../checks/gate/record.ts';
import { bindingPath, lockPath } from '../../checks/gate/seals.ts';
import { GitLabClient } from '../../gitlab/client.ts';
import { runGit } from '../../gitlab/git.ts';
import { makePackRecord } from '../../pack/seal.ts';
import { packProjectFiles } from '../install/pack-files.ts';
import { makeInitEnv } from './env.ts';
import { rewriteRecord } from './stored-record.ts';
import { workflowSetupTool } from './tool.ts';

// Each call of git and glab is a program of its own, on a machine that may be busy.
vi.setConfig({ testTimeout: 120_000, hookTimeout: 60_000 });

/**
 * Opened once when the module loads, so both tools and the template test, which writes the pack's
 * files itself, work with the same pack.
 */
const pack = openedPack(makePackRecord(packSources()));
/** Starts a program for each call of GitLab, as users have it. */
const realTool = workflowSetupTool(pack);
/**
 * Replaces only the init environment. The tool spreads these over its own factories, so labels,
 * protect and the others keep theirs.
 */
const quickTool = workflowSetupTool(pack, {
  // Called anew for each init call, which is why it may use gitlab and remote: both are still
  // unset when this module loads and get their values in beforeEach.
  init: (folder, signal, pack) => ({
    ...makeInitEnv(folder, signal, pack, new GitLabClient(quickGlab(gitlab, remote))),
    // Fixes the answer, so that it does not depend on the machine the test runs on.
    glabFound: async () => true,
  }),
});
let remote: string;
let gitlab: PracticeGitLab;
/**
 * Where git, put, read and call work. beforeAll points it at the start repository while that is
 * being built, beforeEach then at the fresh copy.
 */
let folder: string;
/** A repository with a commit, of which each test gets a copy. */
let start: string;

/**
 * The cast hides that only cwd and signal are given: code that reads another field of the context
 * gets undefined here. The signal is never aborted.
 */
const call = (input: ToolInput, tool = quickTool) =>
  tool.run(input, { cwd: folder, signal: new AbortController().signal } as ToolContext);
/**
 * Both are needed, since apply without confirm is refused. Tests spread this first and override
 * single keys after it, as in { ...init, mode: 'plan' }.
 */
const apply = { mode: 'apply', confirm: true };
/**
 * The agent ID is named because a fresh project has none: without it the tool refuses and only
 * suggests one, as the last table shows.
 */
const init = { action: 'init', session_agent: 'KI01', ...apply };

/**
 * Turns a non-zero exit code into an exception, so that a failed preparation ends the test at once
 * and does not show up later as a puzzling result.
 */
async function git(...args: string[]): Promise<string> {
  const { code, stdout, problem } = await runGit(folder, args);
  if (code !== 0) throw new Error(`git ${args.join(' ')}: ${problem}`);
  return stdout;
}
const put = (path: string, content: string | Uint8Array) => {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), content);
};
/**
 * "add -A" also stages deletions, which the case of files committed in between relies on. Ignored
 * files such as dist/built.js stay out.
 */
const commit = async () => {
  await git('add', '-A');
  await git('commit', '-q', '-m', 'work');
};
const read = (path: string) => readFileSync(join(folder, path), 'utf8');
const stored = () => JSON.parse(read(recordPath)).initialization;
/**
 * The API takes the project's path in place of its number when the slash is encoded, hence
 * team%2Fapp.
 */
const issues = () => gitlab.ask('GET', 'projects/team%2Fapp/issues') as Promise<{ description: string }[]>;

beforeAll(async () => {
  start = mkdtempSync(join(tmpdir(), 'oru-setup-start-'));
  folder = start;
  // Names a file that does not exist, so the global git settings of whoever runs the tests have no
  // effect. That also takes away the user's name and email, so they are set in the repository
  // itself, whose configuration is copied along.
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(folder, '.git', 'none'));
  await git('init', '-q', '-b', 'main');
  await git('config', 'user.name', 'Kim');
  await git('config', 'user.email', 'kim@example.com');
  put('AGENTS.md', '# 우리 규칙');
  put('.gitignore', 'dist\n');
  // On disk but ignored by git, so it does not hinder an initialization. One case below adds it
  // with -f and is then refused because of it.
  put('dist/built.js', '');
  await commit();
});
afterAll(() => rmSync(start, { recursive: true }));

beforeEach(async () => {
  gitlab = await startGitLab();
  folder = mkdtempSync(join(tmpdir(), 'oru-setup-'));
  cpSync(start, folder, { recursive: true });
  vi.stubEnv('PATH', gitlab.path);
  vi.stubEnv('GITLAB_HOST', undefined);
  // Stubbed again for each test, because unstubAllEnvs in afterEach also takes back the value from
  // beforeAll.
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(folder, '.git', 'none'));
  const project = await gitlab.ask('POST', 'projects', { name: 'app', path: 'app', namespace_id: 3 });
  remote = (project as { http_url_to_repo: string }).http_url_to_repo;
  await git('remote', 'add', 'origin', remote);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await gitlab.close();
  rmSync(folder, { recursive: true });
});

test('a project is planned, initialized after a yes, and left alone from then on', async () => {
  const plan = await call({ ...init, mode: 'plan' });
  expect(plan).toMatch(/^init plan: passed\nGitLab 프로젝트: team\/app \(사용자 kim\)\n/);
  // The start repository already has an AGENTS.md, so the plan appends to it.
  expect(plan).toContain('  append AGENTS.md — ');
  expect(await git('status', '--porcelain')).toBe('');
  await expect(call({ ...init, confirm: false })).rejects.toThrow("needs the user's explicit yes");
  expect(await issues()).toEqual([]);

  // The one call that goes through the real glab path; the rest of this file uses the quick client
  // for init.
  const done = await call(init, realTool);
  expect(done).toContain('Bootstrap Gate(AGENTS.md §3.1): bootstrap-complete — project_id app');
  expect(done).toContain('  초기화 Issue: #1\n  다음: ');
  // The user's own heading must stay on top, with the workflow's block after a blank line.
  expect(read('AGENTS.md')).toMatch(/^# 우리 규칙\n\n<!-- oru-workflow:start t3 -->\n/);
  expect(stored()).toMatchObject({ issue: 1, record: { state: 'bootstrap-complete' } });
  const [note] = (await gitlab.ask('GET', 'projects/team%2Fapp/issues/1/notes')) as { body: string }[];
  expect(note!.body).toContain('| read-back | passed |');

  // With -uall git lists new files one by one. Otherwise a whole new folder is one line, and a
  // file added to it later would not change the output.
  const before = await git('status', '--porcelain', '-uall');
  // A user's CI file without workflow: rules, which is what the warning expected below is about.
  // The s flag there lets the pattern run across lines, so the warning must come before the
  // human's task.
  put('.gitlab-ci.yml', 'test:\n  script: [make]\n');
  const ci = { action: 'ci', mode: 'plan' };
  expect(await call(ci)).toMatch(/주의: .*workflow: rules가 없다.*사람이 할 일: CI 변수 GITLAB_TOKEN: /s);
  const told = workflowSetupTool(pack, {}, () => 'https://repo.test/bin');
  expect(await call({ ...ci, ...apply }, told)).toContain(
    'ORU_INSTALL_BASE_URL이 있어야 돈다(값 https://repo.test/bin)',
  );
  // Takes away both the file put here and the one the ci action wrote; otherwise the comparison
  // with the earlier status could not hold.
  remove('.gitlab-ci.yml', '.gitlab/ci/workflow.yml');
  expect(await call(init)).toContain('바꿀 것이 없다');
  expect(await call({ action: 'bootstrap', ...apply })).toContain('두 파일을 그대로 둔다');
  expect(await git('status', '--porcelain', '-uall')).toBe(before);
  expect(await issues()).toHaveLength(1);
});

test('a result that never reached the Issue is told by the next run, once', async () => {
  const notes = async () =>
    (await gitlab.ask('GET', 'projects/team%2Fapp/issues/1/notes')) as { body: string }[];
  // The Issue and the files are done by then and only the result comment fails. The plan must
  // report the gap without posting, the next apply posts the comment, and the one after that finds
  // nothing to do, which leaves exactly one note.
  gitlab.refuse(/POST .*notes/, 502, '502 Bad Gateway');
  await expect(call(init)).rejects.toThrow('issue_comment_failed');
  const told = '초기화 Issue #1에 결과 댓글이 없다';
  expect(await call({ ...init, mode: 'plan' })).toContain(told);
  expect(await notes()).toEqual([]);
  expect(await call(init)).toContain(told);
  expect(await call(init)).toContain('바꿀 것이 없다');
  expect(await notes()).toMatchObject([{ body: expect.stringContaining('bootstrap-complete') }]);
});

test('a sealed project keeps its name, whatever its path on GitLab is', async () => {
  await call({ ...init, project_id: 'shop' });
  const policy = '.gitlab/label-projection-project-policy.json';
  expect(JSON.parse(read(policy)).project_id).toBe('shop');
  // No project_id is passed from here on and the GitLab path ends in app. The policy file still
  // comes back with shop, so the name is taken from the sealed project and not from the path.
  expect(await call(init)).toContain('바꿀 것이 없다');
  remove(policy);
  expect(await call(init)).toContain(`  쓴 것: ${policy}`);
  expect(JSON.parse(read(policy)).project_id).toBe('shop');
});

/**
 * Without force, rmSync throws on a missing file, so a test also fails here when a file it counts
 * on was never written.
 */
const remove = (...paths: string[]) => {
  for (const path of paths) rmSync(join(folder, path));
};
/**
 * Puts the record back to the moment before the seal was noted, while the seal files stay.
 * Object.assign replaces just state and bootstrap, so the mode and the other keys survive. Tests
 * that need an earlier moment remove the seal files as well.
 */
const unrecorded = () =>
  rewriteRecord(folder, ({ initialization }) => {
    Object.assign(initialization!.record as object, {
      state: 'materialized',
      bootstrap: { execution: 'not-run', project_binding_present: false, resolved_lock_present: false },
    });
  });

test.each<[string, () => unknown]>([
  ['the Issue', () => rmSync(join(folder, '.oru'), { recursive: true })],
  ['some files', () => remove(recordPath, 'PROJECT-INITIALIZATION.md', 'development/guide.md')],
  [
    'files that somebody has committed since',
    () => {
      remove(recordPath, 'development/guide.md');
      return commit();
    },
  ],
  [
    'all files, in an earlier build,',
    () => rewriteRecord(folder, ({ pack }) => (pack.version = '0.9.0+oru.1')),
  ],
])('a run that was ended behind %s is gone on with', async (_, undo) => {
  await call(init);
  unrecorded();
  remove(bindingPath, lockPath);
  // Some of these functions are synchronous and some give a promise; await covers both.
  await undo();
  expect(await call(init)).toContain('앞서 만들어 열려 있는 초기화 Issue를 이어서 쓴다: #1');
  expect(await issues()).toHaveLength(1);
  expect(stored().record).toMatchObject({
    mode: 'copy-into-existing-target',
    state: 'bootstrap-complete',
  });
  // A resumed run must recognise the block it appended before and not add a second one.
  expect(read('AGENTS.md').match(/oru-workflow:start/g)).toHaveLength(1);
  expect(existsSync(join(folder, 'development/guide.md'))).toBe(true);
});

test('a project made from the template keeps its files as they came, also after an ended run', async () => {
  for (const { path, content } of packProjectFiles(pack)) put(path, content);
  await commit();
  expect(await call(init)).toContain('  모드: template-derived-project\n');
  unrecorded();
  expect(await call(init)).toContain(`  쓴 것: ${recordPath}\n  커밋할 것: ${recordPath}`);
  expect(stored().record.state).toBe('bootstrap-complete');
  // Against HEAD, git diff shows changes of tracked files only: the new record and seal files do
  // not appear, and .gitignore is the one template file that was changed.
  expect(await git('diff', '--name-only', 'HEAD')).toBe('.gitignore\n');
});

test('whoever finds the seal completes the record; half a seal waits for a human', async () => {
  await call(init);
  // Both actions must be able to finish the record from an existing seal, so the same interruption
  // is imitated before each.
  for (const action of [init, { action: 'bootstrap', ...apply }]) {
    unrecorded();
    // What that run was writing when it was ended; no process has this number.
    put('.oru/.oru-record-4194999-1', 'half a rec');
    expect(await call(action)).toContain(`쓴 것: ${recordPath}`);
    expect(stored().record).toMatchObject({
      state: 'bootstrap-complete',
      bootstrap: { execution: 'complete' },
    });
    // The half-written temporary file must be gone, and nothing else may have been left behind.
    expect(readdirSync(join(folder, '.oru')).sort()).toEqual(['config.local.json', 'workflow.json']);
  }

  unrecorded();
  // Now the binding exists without its lock. Neither action may guess here: init points to
  // rebootstrap, and bootstrap without that flag refuses with seal_exists.
  remove(lockPath);
  await expect(call(init)).rejects.toThrow('/workflow bootstrap rebootstrap <사유>');
  await expect(call({ action: 'bootstrap', ...apply })).rejects.toThrow('seal_exists');
  const again = { action: 'bootstrap', rebootstrap: true, reason: '중단된 봉인' };
  expect(await call({ ...again, mode: 'plan' })).toContain('lock.yaml project_id: (없음) → app');
  expect(existsSync(join(folder, lockPath))).toBe(false);
  expect(await call({ ...again, ...apply })).toMatch(/^bootstrap apply \(rebootstrap\): passed/);
  expect(JSON.parse(read(recordPath)).rebootstraps).toMatchObject([
    { reason: '중단된 봉인', project_id: 'app' },
  ]);
  expect(stored().record.state).toBe('bootstrap-complete');
});

test.each<[string, () => unknown, string]>([
  ['an uncommitted change', () => put('AGENTS.md', '# 다른 규칙'), 'worktree_changed'],
  ['another BOOTSTRAP.md', () => put('BOOTSTRAP.md', '내 것'), 'target_conflict (BOOTSTRAP.md)'],
  [
    'built files that git keeps',
    () => git('add', '-f', 'dist').then(() => git('commit', '-qm', 'dist')),
    'forbidden_target_path:dist/built.js',
  ],
  ['no remote', () => git('remote', 'remove', 'origin'), 'no_remote'],
  ['a refusing GitLab', () => gitlab.refuse(/POST .*issues/, 403, '403 Forbidden'), 'issue_create_failed'],
])('%s stops an initialization before any file is written', async (_, prepare, reason) => {
  await prepare();
  // Taken after prepare, since several cases change the work tree themselves and only what init
  // adds may count.
  const before = await git('status', '--porcelain', '-uall');
  await expect(call(init)).rejects.toThrow(reason);
  // For the refusing GitLab this holds because the Issue is created before any project file is
  // written.
  expect(await git('status', '--porcelain', '-uall')).toBe(before);
  expect(await issues()).toEqual([]);
});

// The rows also pin the order of the checks: { action: 'ci' } fails on its missing mode before
// anything looks for a folder or a seal. The text 'false' for confirm must not pass as a yes.
test.each<[ToolInput, string]>([
  [{}, 'workflowsetup: unknown action "" (want init, ci, '],
  [{ action: 'status', mode: 'apply' }, 'workflowsetup: status only reads'],
  [{ action: 'ci' }, 'workflowsetup: unknown mode "" (want plan or apply)'],
  [{ ...init, confirm: 'false' }, "workflowsetup: apply needs the user's explicit yes"],
  [{ action: 'init', mode: 'plan', dir: '..' }, 'outside the session folder'],
  [{ action: 'init', mode: 'plan' }, '(제안: KI01)'],
  [{ action: 'bootstrap', mode: 'plan' }, 'not_initialized (.oru/workflow.json)'],
  [{ action: 'bootstrap', mode: 'plan', reason: 'x' }, 'bootstrap plan: reason은 rebootstrap과 함께만 쓴다'],
])('%j is refused', async (input, reason) => {
  await expect(call(input)).rejects.toThrow(reason);
});
