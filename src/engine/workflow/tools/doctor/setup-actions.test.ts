/*
 * Runs the setup actions and the doctor against a practice GitLab and a temporary folder, mostly
 * with real files and Git. Each test gets its own server and folder through the shared variables,
 * which the helpers read when they are called. Within a test the steps build on each other: files,
 * labels and undo records left by one run are the starting point of the next, so their order
 * matters. The last test stands apart and tries the creation of labels with a faked call.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type PracticeGitLab, startGitLab } from '../../../../../practice/gitlab/server.ts';
import { quickGlab } from '../../../../../testing/glab.ts';
import { openedPack, packSources } from '../../../../../testing/workflow-packs.ts';
import { bootstrapInputs } from '../../checks/gate/inputs.ts';
import { recordFormat, recordPath } from '../../checks/gate/record.ts';
import { bindingPath, lockPath } from '../../checks/gate/seals.ts';
import type { CheckResult } from '../../checks/results.ts';
import { GitLabClient } from '../../gitlab/client.ts';
import { GlabError } from '../../gitlab/errors.ts';
import { gitOutput } from '../../gitlab/git.ts';
import { makePackRecord } from '../../pack/seal.ts';
import { ciJobTemplate } from '../ci/job.ts';
import { runSetupCi } from '../ci/setup.ts';
import { createLabelsParallel } from '../labels/create.ts';
import { runSetupLabels } from '../labels/setup.ts';
import { compareLabels } from '../labels/wanted.ts';
import { firstIssueTitle } from '../new-project/first-issue.ts';
import { runSetupProtect } from '../protect/setup.ts';
import { buildSeal } from '../seals/build.ts';
import { makeDoctorEnv, type SetupEnv } from '../setup/env.ts';
import { doctorText, runDoctor } from './doctor.ts';
import { renderWorkflowStatus } from './status.ts';

// Git is a program of its own, on a machine that may be busy.
vi.setConfig({ testTimeout: 60_000 });

/**
 * Opened once and shared by the tests, while the server, folder and environment are made anew for
 * each.
 */
const pack = openedPack(makePackRecord(packSources()));
let gitlab: PracticeGitLab;
let dir: string;
let env: SetupEnv;

beforeEach(async () => {
  gitlab = await startGitLab();
  dir = mkdtempSync(join(tmpdir(), 'oru-setup-'));
  // There is no remote yet. sealedProject puts another environment in place once it knows the
  // address of its project.
  env = envOf('');
});
afterEach(async () => {
  await gitlab.close();
  rmSync(dir, { recursive: true });
});

/**
 * Reads dir and gitlab at the time of the call, so it works only after beforeEach has set them.
 */
const envOf = (remote: string): SetupEnv => ({
  ...makeDoctorEnv(dir, undefined, pack),
  gl: new GitLabClient(quickGlab(gitlab, remote)),
});

function put(path: string, text: string) {
  mkdirSync(dirname(join(dir, path)), { recursive: true });
  writeFileSync(join(dir, path), text);
}
const project = 'projects/kim%2Fapp';
const read = (path: string) => readFileSync(join(dir, path), 'utf8');

/**
 * Writes only the binding and the lock. That is enough for runSetupCi, which needs no GitLab and
 * no project record.
 */
function seal() {
  const { seal: texts } = buildSeal(bootstrapInputs(pack), 'app');
  put(bindingPath, texts!.binding);
  put(lockPath, texts!.lock);
}

/** A sealed project with one agent and a first commit on GitLab. */
async function sealedProject() {
  seal();
  const digest = `sha256:${'a'.repeat(64)}`;
  const digests = { pack_digest: digest, corrections_digest: digest, distribution_digest: digest };
  const record = {
    format: recordFormat,
    pack: { name: 't3', version: '1.0.0', ...digests, source_revision: '' },
    gitlab: { project: 'kim/app' },
    files: {},
    agents: { AB12: { gitlab_user: 'kim', added: '2030-01-01T00:00:00Z' } },
    initialization: {
      record: {},
      issue: 1,
      approved_by: 'kim',
      approved_at: '2030-01-01T00:00:00Z',
      approval: '--yes',
      project_id: 'app',
      project_id_from: 'gitlab-project-path',
    },
  };
  put(recordPath, JSON.stringify(record));
  // Names the agent of this folder; it is the one that the record above gives to the user kim.
  put('.oru/config.local.json', '{"workflow":{"agent_id":"AB12"}}');
  const { http_url_to_repo: url } = (await gitlab.ask('POST', 'projects', { name: 'app' })) as {
    http_url_to_repo: string;
  };
  // Passed with the command, so the commit works on a machine where Git knows no name or address.
  const person = ['-c', 'user.name=Kim', '-c', 'user.email=kim@example.com'];
  await gitOutput(dir, ['init', '-q', '-b', 'main']);
  env = envOf(url);
  await gitOutput(dir, [...person, 'commit', '-q', '--allow-empty', '-m', 'first']);
  // Pushes the same commit under two names, so that develop exists but has had no protection set.
  await gitOutput(dir, ['push', '-q', url, 'main', 'main:develop']);
  // The first Issue of a project gets number 1, the number that the record names for the
  // initialization.
  await gitlab.ask('POST', `${project}/issues`, { title: '초기화' });
}

/**
 * Flattens the codes in the order of the results, so the expectations also fix the order of the
 * checks.
 */
const codesOf = (results: CheckResult[]) =>
  results.flatMap(({ findings }) => findings.map(({ code }) => code));

test('the setup actions fill what the doctor misses, and a second run changes nothing', async () => {
  await sealedProject();
  const before = await runDoctor(env, dir);
  // One unprotected branch only: it is develop, as main is protected already. The undo record
  // further down shows the levels it had.
  expect(codesOf(before.results)).toEqual([
    'branch_unprotected',
    'labels_missing',
    'issue_templates_missing',
    'mr_templates_missing',
  ]);
  expect(before).toMatchObject({ status: 'failed', project: 'kim/app', agents: ['AB12'] });

  // Differs from the wanted label in the case of its name. It is counted under "differs" and kept,
  // not made a second time.
  await gitlab.ask('POST', `${project}/labels`, { name: 'Validation:passed', color: '#2da160' });
  // Breaks the first run partway. What it did create has to be found by the second run, which
  // makes only the rest.
  gitlab.refuse(/POST .*labels/, 403, '403 Forbidden');
  const broken = await runSetupLabels(env, { dir, apply: true });
  expect(codesOf(broken.results)).toEqual(['partial', 'glab_forbidden', 'readback_missing']);
  const labels = await runSetupLabels(env, { dir, apply: true });
  // The labels of the broken run now count as existing, and the one with the other spelling is
  // counted apart from them.
  expect(labels).toMatchObject({ status: 'passed', exists: broken.created.length, differs: 1 });
  expect(labels.created).toHaveLength(labels.create);
  expect(labels.preview).toContain('  그대로 둠: validation:passed (이름 "Validation:passed"');

  const protection = await runSetupProtect(env, { dir, apply: true });
  expect(protection).toMatchObject({ status: 'passed', protect: ['develop'], applied: { length: 3 } });
  // The undo record holds the state from before the change, also for main, which needed no new
  // protection.
  expect(JSON.parse(read(protection.undo))).toMatchObject({
    protected_branches: [{ name: 'main', force_push: false, push_levels: [40], merge_levels: [40] }],
    pipeline_must_succeed: false,
  });

  const ci = await runSetupCi(env, { dir, apply: true });
  expect(ci).toMatchObject({ status: 'passed', written: ['.gitlab/ci/workflow.yml', '.gitlab-ci.yml'] });

  const again = [
    await runSetupLabels(env, { dir, session: 'AB12', apply: true }),
    await runSetupProtect(env, { dir, apply: true }),
    await runSetupCi(env, { dir, apply: true }),
  ];
  // A passed status alone would not show that nothing was done, so the preview has to say it too.
  for (const { status, preview } of again) {
    expect([status, preview]).toEqual(['passed', expect.stringContaining('아무것도 쓰지 않는다')]);
  }
  const after = await runDoctor(env, dir);
  // The templates are still missing, as the three actions do not provide them.
  expect(codesOf(after.results)).toEqual(['issue_templates_missing', 'mr_templates_missing']);
  expect(doctorText(after)).toContain('  [제안] ci-variable — CI 변수가 없다: ORU_INSTALL_BASE_URL');
  expect(doctorText(after)).toContain('  [제안] ci-token — CI 변수가 없다: GITLAB_TOKEN');
  expect(doctorText(after)).not.toContain('ci-rules');
  // The hint about the next step is printed only for a passed status, which this project does not
  // reach, so the status is set by hand.
  expect(doctorText({ ...after, status: 'passed' })).toMatch(/\n {2}다음: \/workflow issue draft .*$/);
  // Replaces the file that the setup wrote by one with nothing but the include, so the advice
  // about workflow rules appears.
  put('.gitlab-ci.yml', 'include:\n  - local: .gitlab/ci/workflow.yml\n');
  expect(doctorText(await runDoctor({ ...env, installBase: 'https://repo.test/bin' }, dir))).toMatch(
    /ci-rules — .*workflow: rules가 없다.*ORU_INSTALL_BASE_URL .*값 https:\/\/repo\.test\/bin,/s,
  );
  // The CI files were written to the folder but never pushed, so main on GitLab still lacks them.
  expect(doctorText(after)).toContain('ci-file — main에 .gitlab-ci.yml이 없다 — 이 폴더에 있는 것을 커밋해');

  // GitLab names a default branch that nobody has pushed yet.
  await gitlab.ask('PUT', project, { default_branch: 'trunk' });
  // The doctor asks whether the named branch exists and treats it as no default branch when it
  // does not, so "trunk" must not show up in the text.
  const unpushed = await runDoctor(env, dir);
  expect(codesOf(unpushed.results)[0]).toBe('no_default_branch');
  expect(doctorText(unpushed)).not.toContain('trunk');
});

test('the doctor names a first Issue that is all that a new project still lacks', async () => {
  await sealedProject();
  // Runs the whole doctor each time and gives the line about the first Issue, or undefined when
  // there is none.
  const said = async () => /first-issue — .*/.exec(doctorText(await runDoctor(env, dir)))?.[0];
  // The initialization is #1 and the latest Issue is #1 too, so #2 is missing.
  expect(await said()).toContain('작업 Issue가 아직 없다');
  // Becomes #2. It has the expected title and is open, but lacks the validation label, which marks
  // a publishing that was cut off.
  await gitlab.ask('POST', `${project}/issues`, { title: firstIssueTitle, labels: 'agent::AB12' });
  expect(await said()).toContain('첫 작업 Issue #2의 게시가 끝나지 않았다');
  await gitlab.ask('PUT', `${project}/issues/2`, { add_labels: 'validation:passed' });
  expect(await said()).toBeUndefined();
  // Set up when it had Issues already.
  put(recordPath, read(recordPath).replace('"issue":1', '"issue":2'));
  // With the initialization at #2 the next would be #3, which does not exist either. Only an
  // initialization at #1 tells of a new project, so nothing is said.
  expect(await said()).toBeUndefined();
});

test('in the folder around a project the doctor names the project', async () => {
  put('shop/.oru/workflow.json', '{}');
  const { status, results } = await runDoctor(env, dir);
  // A single finding, although the outer folder is not sealed either: the search below comes first
  // and ends the run.
  expect([status, codesOf(results)]).toEqual(['failed', ['project_below']]);
  expect(results[0]?.findings[0]?.message).toContain('./shop — 그 폴더에서 세션을 열고');
  expect(await renderWorkflowStatus(pack, dir, false)).toContain('아래 폴더의 워크플로우 프로젝트: ./shop');
});

test('nothing is set up in a folder that is not sealed', async () => {
  put('.oru/config.local.json', '{"workflow":{"agent_id":"AB12"}}');
  const reports = [
    await runSetupCi(env, { dir, apply: true }),
    await runSetupLabels(env, { dir, apply: true }),
    await runSetupProtect(env, { dir, apply: true }),
  ];
  // Each action stops at the gate, so its report holds that one code and nothing from later steps.
  for (const { results } of reports) expect(codesOf(results)).toEqual(['state_bootstrap_required']);
  // The refusal must come before GitLab is asked for anything.
  expect(gitlab.calls).toEqual([]);
  expect(await renderWorkflowStatus(pack, dir, false)).toMatch(/^팩: t3 .*\n이 저장소: init 안 됨 \(/);
  const { results } = await runDoctor(env, dir);
  // Unlike the setup actions, the doctor goes on after a failure. Checks that need the project or
  // the record are absent, but the templates are still looked at.
  expect(results.map(({ validator, status }) => `${validator} ${status}`)).toEqual([
    'bootstrap-gate failed',
    'workflow-record failed',
    'gitlab-project blocked',
    'templates failed',
  ]);
});

test('the CI files of the user are kept', async () => {
  seal();
  // These stages lack that of the job, so the run has to end before it writes.
  put('.gitlab-ci.yml', 'stages: [build]\n');
  expect(codesOf((await runSetupCi(env, { dir, apply: true })).results)).toEqual(['stage_missing']);
  // Has no stages, which leaves them to GitLab, and ends its line with CRLF so that a change of
  // line ends would show up below.
  put('.gitlab-ci.yml', 'a: b\r\n');
  // As in a linked work tree.
  put('.git', 'gitdir: /elsewhere');
  // Passes despite the .git file, because the undo record is written only with apply.
  expect(await runSetupCi(env, { dir, apply: false })).toMatchObject({ status: 'passed', job: 'create' });
  // The last result is the one that stopped the run; the earlier ones have passed.
  const [refused] = (await runSetupCi(env, { dir, apply: true })).results.slice(-1);
  expect(refused?.findings[0]?.message).toContain('원래 저장소 폴더에서');
  rmSync(join(dir, '.git'));
  // With no .git at all there is no place for the undo record.
  expect(codesOf((await runSetupCi(env, { dir, apply: true })).results)).toEqual(['undo_not_recorded']);
  // The undo record comes before the files, so its failure must leave not even the folder behind.
  expect(existsSync(join(dir, '.gitlab'))).toBe(false);

  // Git for Windows checks files out with other line ends.
  put('.gitlab/ci/workflow.yml', ciJobTemplate.replaceAll('\n', '\r\n'));
  // An undo record from an earlier run. It must survive, and is expected under a numbered name
  // below.
  put('.git/oru/setup-ci-undo.json', 'the first state');
  // Left of a run that was ended; no process has this number.
  put('.gitlab/ci/.oru-init-4194999-1', 'half a j');
  expect(await runSetupCi(env, { dir, apply: false })).toMatchObject({ job: 'exists', written: [] });
  const { undo, status } = await runSetupCi(env, { dir, apply: true });
  expect(status).toBe('passed');
  // The job file was there already, so it has no "created" mark. The old text of the CI file keeps
  // its CRLF.
  expect(JSON.parse(read(undo))).toEqual({
    job_file: { path: '.gitlab/ci/workflow.yml' },
    ci_file: { path: '.gitlab-ci.yml', previous: 'a: b\r\n' },
  });
  expect(read('.git/oru/setup-ci-undo.1.json')).toBe('the first state');
  expect(existsSync(join(dir, '.gitlab/ci/.oru-init-4194999-1'))).toBe(false);

  const edited = `${read('.gitlab/ci/workflow.yml')}# mine\n`;
  put('.gitlab/ci/workflow.yml', edited);
  // The include is present by now, so with the edited job left alone nothing remains to be
  // written.
  expect(await runSetupCi(env, { dir, apply: true })).toMatchObject({ job: 'differs', written: [] });
  expect(read('.gitlab/ci/workflow.yml')).toBe(edited);
  // The byte 0xff never occurs in UTF-8, so decoding fails and the file is reported instead of
  // being rewritten with other bytes.
  writeFileSync(join(dir, '.gitlab-ci.yml'), Buffer.from([0x61, 0xff]));
  expect(codesOf((await runSetupCi(env, { dir, apply: true })).results)).toEqual(['ci_unreadable']);
});

test('a job file that was written before counts as there, and stays as it is', async () => {
  seal();
  mkdirSync(join(dir, '.git'), { recursive: true });
  // Takes the present template and puts other wording into its comments, so the text differs while
  // the job itself stays the same.
  const earlier = ciJobTemplate
    .replace('"/workflow setup ci"', '"oru workflow setup ci"')
    .replace(
      / {4}# 그 token으로는[\s\S]*에 둔다\.\n/,
      '    # 이 token은 이 프로젝트의 merge request와 Issue만 읽는다.\n' +
        '    # 더 넓은 권한이 필요한 프로젝트는 CI 변수 GLAB_TOKEN을 둔다.\n',
    );
  put('.gitlab/ci/workflow.yml', earlier);
  const report = await runSetupCi(env, { dir, apply: true });
  // Only the CI file is written. The job file counts as existing although its text is not that of
  // the template.
  expect(report).toMatchObject({ status: 'passed', job: 'exists', written: ['.gitlab-ci.yml'] });
  expect(read('.gitlab/ci/workflow.yml')).toBe(earlier);
});

const failing = (status: number) => new GlabError('glab_failed', '', status);

// The errors are thrown one per call, and a call after the last of them succeeds. A 409 means the
// label is there already, so it is neither created nor a failure. Server errors are tried again,
// up to three calls, also when the status stands only in the message; a 403 is not.
test.each<[string, Error[], calls: number, created: string[], failed: boolean]>([
  ['taken meanwhile', [failing(409)], 1, [], false],
  ['made at the third try', [failing(502), new Error('x (HTTP 503)')], 3, ['a'], false],
  ['not made after three', [failing(502), failing(502), failing(502)], 3, [], true],
  ['refused', [failing(403)], 1, [], true],
])('a label is %s', async (_how, errors, calls, created, failed) => {
  // Takes errors off the list of its row: with two errors the first two calls throw and the third
  // returns the label.
  const createLabel = vi.fn(async () => {
    const error = errors.shift();
    if (error) throw error;
    return { name: 'a', color: '', description: '', isProjectLabel: true };
  });
  // Compared with an empty list of existing labels, the one wanted label has to be created.
  const rows = compareLabels([{ name: 'a', color: '#112233', description: '' }], []);
  const made = await createLabelsParallel({ createLabel }, rows, 1);
  expect(createLabel).toHaveBeenCalledTimes(calls);
  expect([made.created, made.failure !== null]).toEqual([created, failed]);
});
