/*
 * Runs the GitLab client against a practice server that is started anew for each test, with real
 * git commands in a temporary folder. The parts meet in `beforeEach`: the server reads the shared
 * `time`, the stubbed PATH comes from the server, and the client works from the folder.
 * `newProject` has to come before calls about the folder's own project, because it sets `origin`
 * and pushes `main`. Where a pipeline has to get on, the test raises `time` instead of waiting.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { GitLabClient } from '../../src/engine/workflow/gitlab/client.ts';
import { currentBranch, folderRemoteHost, runGit } from '../../src/engine/workflow/gitlab/git.ts';
import { glabLoggedInHosts, glabRunner } from '../../src/engine/workflow/gitlab/glab.ts';
import { type PracticeGitLab, startGitLab } from './server.ts';

// Each call is a program of its own, on a machine that may be busy.
vi.setConfig({ testTimeout: 60_000 });

let gitlab: PracticeGitLab;
let folder: string;
/**
 * Not set back between tests, which does no harm: a pipeline's status depends on the time since
 * its start, not on the date.
 */
let time = Date.parse('2030-01-01T00:00:00Z');
let client: GitLabClient;

beforeEach(async () => {
  gitlab = await startGitLab({ now: () => time });
  folder = mkdtempSync(join(tmpdir(), 'oru-gitlab-folder-'));
  vi.stubEnv('PATH', gitlab.path);
  // `glab` sends this variable along as the host, so a value from the developer's own shell would
  // get into the calls.
  vi.stubEnv('GITLAB_HOST', undefined);
  // The host is handed over as a function because the folder has no remote yet; `newProject` adds
  // it later.
  client = new GitLabClient(glabRunner(folder), { remoteHost: () => folderRemoteHost(folder) });
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await gitlab.close();
  rmSync(folder, { recursive: true });
});

/**
 * Turns a nonzero exit code into an exception, so that a failed setup step ends the test there and
 * not at some later expectation.
 */
async function git(...args: string[]) {
  const { code, problem } = await runGit(folder, args);
  if (code !== 0) throw new Error(`git ${args.join(' ')}: ${problem}`);
}

async function newProject() {
  const team = (await client.groups()).find(group => group.fullPath === 'team');
  const project = await client.newProject('App', 'app', team!.id);
  await git('init', '-q', '-b', 'main');
  // A commit needs a name and an address, and the machine may have none configured; these hold for
  // this repository alone.
  await git('config', 'user.name', 'Kim');
  await git('config', 'user.email', 'kim@example.com');
  await git('remote', 'add', 'origin', project.httpUrl);
  await commit('first');
  await git('push', '-q', '-u', 'origin', 'main');
  return project;
}

/**
 * The message is also the whole content of `a.md`, so reading the file tells which commit a branch
 * is at. The same message twice in a row would leave git nothing to commit, and fail.
 */
async function commit(message: string) {
  writeFileSync(join(folder, 'a.md'), message);
  await git('add', '-A');
  await git('commit', '-q', '-m', message);
}

test('a new project is pushed to, protected and set up', async () => {
  expect(await glabLoggedInHosts(client.run)).toEqual(['gitlab.test']);
  expect(await client.me()).toMatchObject({ username: 'kim', canCreateProject: true });
  expect(await client.exists('projects', 'team/app')).toBe(false);
  const { id } = await newProject();
  expect(await client.exists('projects', 'team/app')).toBe(true);
  expect(await client.projectInfo()).toMatchObject({ path: 'team/app', access: 50 });

  // GitLab has protected the branch by itself; a refusal in between is made up for.
  expect(await client.protectedBranches()).toMatchObject([{ name: 'main', forcePush: false }]);
  gitlab.refuse(/POST .*protected_branches/, 409, "Protected branch 'main' already exists");
  await client.protect(id, 'main');
  // `toMatchObject` compares the length of arrays too, so a second entry for `main` would fail
  // here.
  expect(await client.protectedBranches()).toMatchObject([{ name: 'main', pushLevels: [40] }]);

  await client.updateMergeChecks(true, true);
  expect(await client.projectSettings()).toMatchObject({ id, pipelineMustSucceed: true });
  expect(await client.hasVariableOn(id, 'BASE')).toBe(false);
  await client.addVariable(id, 'BASE', 'x');
  expect(await client.hasVariable('BASE')).toBe(true);
  expect([await client.fileExists('a.md', 'main'), await client.fileExists('b.md', 'main')]).toEqual([
    true,
    false,
  ]);

  // Each of them is a program of its own.
  const names = Array.from({ length: 8 }, (_, n) => `type::${n}`);
  await Promise.all(names.map(name => client.createLabel(name, '#112233', '')));
  // The digits 0 to 7 sort in the order of `names`, so a label lost or doubled by the parallel
  // calls would show.
  expect((await client.labels()).map(label => label.name).sort()).toEqual(names);
  await expect(client.createLabel('type::1', '#112233', '')).rejects.toMatchObject({ status: 409 });
});

test('issues are written, found and commanded', async () => {
  await newProject();
  // The second line is a command: it leaves the description and adds `extra` to the label `a`.
  const issue = await client.create('Feature: 검색', '본문\n/label ~extra', ['a']);
  expect(issue).toMatchObject({ iid: 1, body: '본문', labels: ['a', 'extra'], state: 'opened' });
  await client.update(1, { addLabels: ['b'], removeLabels: ['a', 'extra'] });
  expect(await client.note(1, '첫 댓글')).toBeGreaterThan(0);
  // A text of nothing but commands makes no note, so the answer has no id and the client rejects.
  // The command has been carried out all the same, as the state read next shows.
  await expect(client.note(1, '/close')).rejects.toMatchObject({ summary: '댓글 ID가 없다' });
  expect(await client.read(1)).toMatchObject({ labels: ['b'], state: 'closed' });
  expect(await client.notes(1)).toMatchObject([{ body: '첫 댓글', author: 'kim', system: false }]);
  await expect(client.read(7)).rejects.toMatchObject({ code: 'gitlab_issue_not_found', status: 404 });

  await client.create('다른 일', '', []);
  expect(await client.latestIid()).toBe(2);
  // The first issue is closed and lacks the word in its title, so just the second one is left.
  const search = `state=opened&search=${encodeURIComponent('다른')}&in=title`;
  expect(await client.api([`projects/:id/issues?${search}`])).toMatchObject([{ iid: 2 }]);
});

test('a merge request follows its branch, and merges once its pipeline has succeeded', async () => {
  await newProject();
  await client.create('일', '', []);
  await git('checkout', '-q', '-b', 'feature/a');
  // So far the branch exists only in the local folder; the server learns of it with the push
  // below.
  await expect(client.createMergeRequest('feature/a', 'main', '가', '')).rejects.toThrow(
    /source_branch.*does not exist/,
  );
  // `[fail]` in the message makes the pipeline of this commit end as failed.
  await commit('broken [fail]');
  await git('push', '-q', 'origin', 'feature/a');
  const { iid } = await client.createMergeRequest('feature/a', 'main', '가', 'Closes #1');
  const head = await client.mergeRequestHeadRef(await currentBranch(folder));
  const seen = async () => {
    const { detailedMergeStatus, headPipeline } = await client.mergeRequest(iid);
    return [detailedMergeStatus, headPipeline?.status];
  };
  // The pipeline starts with the request. Its age is 0, then 3 000, then 9 000 ms, against 2 000
  // ms pending and 6 000 ms running.
  expect(await seen()).toEqual(['ci_still_running', 'pending']);
  time += 3_000;
  expect(await seen()).toEqual(['ci_still_running', 'running']);
  time += 6_000;
  expect(await seen()).toEqual(['ci_must_pass', 'failed']);
  const failed = await client.latestPipeline(head!.ref);
  // At 9 000 ms, 7 s have passed since the job began, but the duration stops at the 6 s it runs.
  expect(await client.pipelineJobs(failed!.id)).toMatchObject([{ status: 'failed', duration: 6 }]);
  const broken = await client.mergeRequest(iid);

  await commit('mended');
  await git('push', '-q', 'origin', 'feature/a');
  // `broken.sha` was read before the push and no longer matches the head of the request.
  await expect(client.mergeMergeRequest(iid, broken.sha, false)).rejects.toMatchObject({ status: 409 });
  const { sha } = await client.mergeRequest(iid);
  // The new pipeline has not finished, so the request stays open and is marked to merge later.
  expect(await client.mergeMergeRequest(iid, sha, true)).toMatchObject({ state: 'opened', autoMerge: true });
  // No timer merges it: the next call finds the pipeline done and merges then.
  time += 9_000;
  expect(await client.mergeRequest(iid)).toMatchObject({
    state: 'merged',
    headPipeline: { status: 'success' },
  });
  expect(await client.read(1)).toMatchObject({ state: 'closed' });
  await git('fetch', '-q');
  // The merge was made on the server, so `origin/main` shows it only after the fetch.
  const merged = execFileSync('git', ['-C', folder, 'show', 'origin/main:a.md'], { encoding: 'utf8' });
  expect(merged).toBe('mended');
});

test('everything is still there after a new start, also within a package of modules', async () => {
  const home = join(folder, 'kept');
  mkdirSync(home);
  // Node goes by the nearest `package.json` above a script, and `home` lies below this one. `glab`
  // is written with `require`, which an ES module does not have.
  writeFileSync(join(folder, 'package.json'), '{"type":"module"}');
  const first = await startGitLab({ folder: home });
  await first.ask('POST', 'projects', { name: 'own' });
  await first.close();
  const second = await startGitLab({ folder: home });
  expect(await second.ask('GET', 'projects/kim%2Fown')).toMatchObject({ path_with_namespace: 'kim/own' });
  // From here on the client reaches the second server; the one from `beforeEach` has no `kim/own`.
  vi.stubEnv('PATH', second.path);
  expect(await client.exists('projects', 'kim/own')).toBe(true);
  await second.close();
});
