/*
 * Runs upgrades from one pack build to the next on real git repositories in temporary projects.
 * `sealedProject` installs and seals the first build and commits it; the tests then edit, delete
 * or break files and call `runUpgrade`. They compare the report with what git says has changed, so
 * a file touched without being reported would be noticed. The last two tests call `planUpgrade`
 * and `comparePackVersions` directly, without a repository set up.
 */
import { execFileSync } from 'node:child_process';
import { appendFileSync, cpSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeAll, describe, expect, it } from 'vitest';
import { testProject } from '../../../../../testing/project.ts';
import { nextPackRecord, openedPack, packSources } from '../../../../../testing/workflow-packs.ts';
import { readProjectRecord } from '../../checks/gate/record.ts';
import { sha256Digest } from '../../pack/digest.ts';
import type { WorkflowPack } from '../../pack/pack.ts';
import { makePackRecord } from '../../pack/seal.ts';
import { packProjectFiles } from '../install/pack-files.ts';
import { buildInstallPlan } from '../install/plan.ts';
import { writePlanFiles } from '../install/write.ts';
import { buildSeal } from '../seals/build.ts';
import { writeSeal } from '../seals/write.ts';
import { makePackView, makeUpgradeEnv, repositoryGit } from '../setup/env.ts';
import { planPackUpgrade } from './plan.ts';
import { planUpgrade } from './plan-file.ts';
import { runUpgrade } from './run.ts';
import { comparePackVersions } from './versions.ts';

/**
 * How the two builds differ: this file has new content, the next one is only in the second build,
 * and the third is only in the first.
 */
const changed = '.gitlab/merge_request_templates/default.md';
const added = 'development/decisions.md';
const gone = 'development/guide.md';
const record = '.oru/workflow.json';

/**
 * Opened once and shared by the tests, which only read them.
 */
let pack: WorkflowPack;
let nextPack: WorkflowPack;
beforeAll(() => {
  pack = openedPack(makePackRecord(packSources()));
  nextPack = openedPack(nextPackRecord());
});

/**
 * The whole text is compared, so a change to a title, the order or the indentation in the preview
 * must be made here too. The edited file shows +0 -1 because the diff runs from the user's file to
 * the new build's, which lacks the added line.
 */
const shownPreview = `미리보기 — upgrade 1.0.0+oru.3 → 1.0.0+oru.4 (되돌릴 리비전 <HEAD>)
  새 판으로 바꿈 (1):
    .gitlab/merge_request_templates/default.md — 손대지 않은 파일 — 새 판으로
  새로 만듦 (1):
    development/decisions.md — 새 판에 생긴 파일
  같아서 그대로 둠 (7):
    .gitlab/issue-label-projection.yaml
    .gitlab/issue_templates/feature.md
    .gitlab/issue_templates/project-initialization.md
    .gitlab/issue_templates/research.md
    .gitlab/label-projection-project-policy.json
    AGENTS.md
    PROJECT-INITIALIZATION.md
  건너뜀(덮어쓰지 않음) (2):
    .gitlab/issue_templates/bug.md — 고친 파일 — 덮어쓰지 않는다
      차이: 이 저장소 → 새 판, +0 -1줄
        - My own question
    BOOTSTRAP.md — 지운 파일 — 다시 만들지 않는다
  새 판에 없음 — 지우지 않고 기록에서만 뺌 (1):
    development/guide.md
  .oru/workflow.json — 팩 판·파일 기준을 1.0.0+oru.4로
  초기화 기록이 없어 이 upgrade를 근거로 더한다(from: upgrade, copy-into-existing-target, 되돌릴 리비전 = 지금 HEAD, 초기화 Issue 없음)
  봉인(.agent-workflow/project.yaml·.agent-workflow/lock.yaml)은 그대로 둔다. git: 브랜치·인덱스·커밋은 건드리지 않는다
`;

/**
 * Keeps the settings of the computer out of the tests, such as its own line-end rules, and gives
 * the commits an author without any configuration.
 */
const gitEnv = {
  ...process.env,
  GIT_CONFIG_GLOBAL: '/dev/null',
  GIT_CONFIG_SYSTEM: '/dev/null',
  GIT_AUTHOR_NAME: 'Kim',
  GIT_AUTHOR_EMAIL: 'kim@example.com',
  GIT_COMMITTER_NAME: 'Kim',
  GIT_COMMITTER_EMAIL: 'kim@example.com',
};

/** A repository that the first build has set up and sealed, with files of the user's own. */
const sealedProject = async () => {
  const {
    cwd: dir,
    path,
    read,
  } = testProject({
    'README.md': '# Mine\n',
    'AGENTS.md': '# My own rules\n',
    'product/page.html': '<p>mine</p>\n',
  });
  const git = (...args: string[]) => execFileSync('git', args, { cwd: dir, env: gitEnv, encoding: 'utf8' });
  const commit = () => {
    git('add', '-A');
    git('commit', '-qm', 'work');
  };
  // The order matters from here on: install, seal, then commit. An upgrade needs a complete gate
  // and a worktree without changes.
  git('init', '-q');
  const { source, inputs } = makePackView(pack);
  const { plan, findings } = await buildInstallPlan({
    dir,
    files: packProjectFiles(pack, 'shop'),
    pack: source,
    conn: { project: 'team/shop', user: 'kim' },
    agentId: 'KI01',
    now: new Date('2026-01-02T03:04:05.678Z'),
    git: repositoryGit,
    noCopy: false,
  });
  expect(findings).toEqual([]);
  // The plan is there because the findings were empty. A write error would otherwise only show up
  // much later, in an upgrade.
  expect(writePlanFiles(plan!).error).toBeNull();
  // Sealed with the same ID, `shop`, that the pack files were filled with. `openProject` fills the
  // label policy from the seal, which is why that file is listed as unchanged in the preview.
  writeSeal(dir, buildSeal(inputs, 'shop').seal, inputs);
  commit();
  // `-uall` names each untracked file and not just its folder, so the tests can compare exact
  // paths.
  const changes = () => git('status', '--porcelain', '-uall').split('\n').filter(Boolean);
  // The target pack can be replaced, which the downgrade case uses to go back to the first build.
  const upgrade = (apply: boolean, to = nextPack) => runUpgrade(makeUpgradeEnv(dir, to), { dir, apply });
  return { dir, path, read, git, commit, changes, upgrade };
};

describe('an upgrade to the next build', () => {
  it('changes what nobody has touched, after showing it, and nothing of the user', async () => {
    const { dir, path, read, commit, changes, upgrade } = await sealedProject();
    const edited = '.gitlab/issue_templates/bug.md';
    const deleted = 'BOOTSTRAP.md';
    appendFileSync(path(edited), 'My own question\n');
    rmSync(path(deleted));
    // The user's changes must be committed, or the identity check would block with
    // `worktree_changed`.
    commit();

    const plan = await upgrade(false);
    // The order is part of what is tested: each check relies on those before it, and the identity
    // comes last because it needs the plan.
    expect(plan.results.map(({ validator, status }) => `${validator} ${status}`)).toEqual([
      'git-repository passed',
      'pack passed',
      'bootstrap-gate passed',
      'agent-id passed',
      'upgrade-plan passed',
      'identity passed',
    ]);
    // The commit hash differs from run to run, so it is replaced before the comparison.
    expect(plan.preview.replace(plan.rollbackRevision, '<HEAD>')).toBe(shownPreview);
    // Without `apply` the worktree must be just as it was.
    expect(changes()).toEqual([]);

    const done = await upgrade(true);
    // The record is written last, after the files that it describes.
    expect(done).toMatchObject({ status: 'passed', written: [changed, added, record], dropped: [gone] });
    // The edited file, the deleted one and the dropped guide are missing from this list: none of
    // them was touched.
    expect(changes()).toEqual([` M ${changed}`, ` M ${record}`, `?? ${added}`]);
    expect(read(changed)).toContain('## Why now');
    const { files, initialization } = (await readProjectRecord(dir))!;
    // The first two entries are marked as skipped. The third was updated, so its entry has no
    // mark; the fourth has no entry at all, which also gives undefined.
    expect([edited, deleted, changed, gone].map(file => files.get(file)?.skipped)).toEqual([
      true,
      true,
      undefined,
      undefined,
    ]);
    // Tells a missing entry from one that merely lacks the mark.
    expect(files.has(gone)).toBe(false);
    // The first build recorded no initialization, so the upgrade has added one, with issue 0 and
    // the user of the agent as approver.
    expect(initialization).toMatchObject({
      issue: 0,
      from: 'upgrade',
      project_id: 'shop',
      approved_by: 'kim',
    });

    // Nothing has been committed since the last run, yet this one passes: an up-to-date project
    // returns before the identity check.
    const again = await upgrade(true);
    expect(again).toMatchObject({ status: 'passed', wrote: false });
    expect(again.preview).toBe(`이미 ${nextPack.version} — 바꿀 것이 없다\n`);
  });

  // With 0 nothing was written, with 1 the changed file, with 2 the new file as well. In each case
  // the record is still the old one.
  it.each([0, 1, 2])('goes on after it was ended behind %i written files', async count => {
    const { dir, path, git, changes, upgrade } = await sealedProject();
    const { source } = makePackView(nextPack);
    const { upgrade: planned } = planPackUpgrade(dir, packProjectFiles(nextPack, 'shop'), source);
    const items = planned!.plan.items.filter(({ action }) => action !== 'same');
    // Makes sure that the slices below cut where the test means them to, with the record as the
    // last item.
    expect(items.map(({ path }) => path)).toEqual([changed, added, record]);
    // Writes only the first `count` items, which leaves the project as an interrupted run would.
    writePlanFiles({ dir, items: items.slice(0, count) });
    // The next file was being written beside its place; no process has this number.
    const left = join(dirname(path(items[count]!.path)), '.oru-init-4194999-1');
    writeFileSync(left, 'half a fi');

    // Goes through although the worktree has changes: files that already equal the new build, but
    // whose recorded digest is older, are passed to the identity check as accepted. The commit to
    // go back to is still HEAD.
    expect(await upgrade(true)).toMatchObject({
      status: 'passed',
      rollbackRevision: git('rev-parse', 'HEAD').trim(),
    });
    // The same end state as an upgrade in one go; the half-written file must not appear either.
    expect(changes()).toEqual([` M ${changed}`, ` M ${record}`, `?? ${added}`]);
  });

  it('takes files that git has checked out with CR LF for what they are', async () => {
    const { dir, read, git, changes, upgrade } = await sealedProject();
    // Git changes line ends only when it writes a file, so the files are deleted and checked out
    // again after this setting.
    git('config', 'core.autocrlf', 'true');
    for (const name of readdirSync(dir)) if (name !== '.git') rmSync(join(dir, name), { recursive: true });
    git('checkout', '--', '.');
    // Proves that the conversion took place; without it the test would pass on ordinary line
    // feeds.
    expect(read('AGENTS.md')).toContain('\r\n');
    // Only this computer has it.
    mkdirSync(join(dir, '.oru'), { recursive: true });
    // Was deleted above and does not come back with the checkout. Without the agent ID in it the
    // run would stop at `session_agent_missing`.
    writeFileSync(join(dir, '.oru/config.local.json'), '{"workflow": {"agent_id": "KI01"}}');

    // The same three files as with plain line feeds: CR LF alone must not make a file look edited.
    expect(await upgrade(true)).toMatchObject({ status: 'passed', written: [changed, added, record] });
    // Finds a line feed without a CR before it, so the updated file must have kept the line ends
    // it had on disk.
    expect(read(changed)).not.toMatch(/[^\r]\n/);
    expect(changes()).toEqual([` M ${changed}`, ` M ${record}`, `?? ${added}`]);
  });

  it('refuses what a person must settle first, and writes nothing', async () => {
    const project = await sealedProject();
    // Each row holds the check that must refuse, the code of its first finding and the change that
    // causes it.
    const refused: [string, string, (copy: string) => void][] = [
      ['identity', 'worktree_changed', copy => appendFileSync(join(copy, 'README.md'), 'not committed\n')],
      ['bootstrap-gate', 'state_partial', copy => rmSync(join(copy, '.agent-workflow/lock.yaml'))],
      ['pack', 'workflow_not_initialized', copy => rmSync(join(copy, record))],
      ['agent-id', 'session_agent_missing', copy => rmSync(join(copy, '.oru/config.local.json'))],
      [
        'upgrade-plan',
        'agents_region_malformed',
        copy => appendFileSync(join(copy, 'AGENTS.md'), '<!-- oru-workflow:start t3 -->\n'),
      ],
    ];
    for (const [validator, code, spoil] of refused) {
      const { cwd: copy } = testProject();
      // Each case gets its own copy, `.git` included, so that one spoiled project does not affect
      // the next.
      cpSync(project.dir, copy, { recursive: true });
      spoil(copy);
      // Asks for writing on purpose, so that the empty `written` shows the refusal and not a mere
      // preview.
      const report = await runUpgrade(makeUpgradeEnv(copy, nextPack), { dir: copy, apply: true });
      expect(report).toMatchObject({ status: 'blocked', written: [] });
      // A run stops at the first refusal, so the last result is the one that blocked it.
      const { validator: last, findings } = report.results.at(-1)!;
      expect([last, findings[0]?.code]).toEqual([validator, code]);
    }
    await project.upgrade(true);
    project.commit();
    // Goes from `1.0.0+oru.4` back to `1.0.0+oru.3`. The comparison gives 1 and the plan is
    // refused as a downgrade.
    const back = await project.upgrade(true, pack);
    expect(back.results.at(-1)?.findings[0]?.code).toBe('downgrade');
  });
});

it('gives AGENTS.md a new inside of its region and leaves the rest to the user', () => {
  // The name `t3` in the markers must be the pack name passed to `planUpgrade`, or the region
  // would not be found.
  const region = (content: string) =>
    `<!-- oru-workflow:start t3 -->\n${content}<!-- oru-workflow:end t3 -->\n`;
  const file = { path: 'AGENTS.md', content: Buffer.from('new\n'), region: true };
  // The digest covers only the inside of the region, so the user's text around it has no part in
  // the comparison.
  const old = { files: new Map([['AGENTS.md', { digest: sha256Digest('old\n'), region: true }]]) };
  // File text, expected action and expected result. An untouched inside is replaced, also with CR
  // LF; one that already equals the new build stays `same` although the record has the old digest.
  // An edited or missing region is skipped and has no result.
  const cases: [string, string, string | undefined][] = [
    [`mine\n${region('old\n')}also mine`, 'update', `mine\n${region('new\n')}also mine`],
    [
      `mine\n${region('old\n')}`.replaceAll('\n', '\r\n'),
      'update',
      `mine\n${region('new\n')}`.replaceAll('\n', '\r\n'),
    ],
    [region('new\n'), 'same', undefined],
    [region('edited\n'), 'skip', undefined],
    ['mine, without the region\n', 'skip', undefined],
  ];
  for (const [text, action, after] of cases) {
    const { cwd } = testProject({ 'AGENTS.md': text });
    const { item } = planUpgrade(cwd, 't3', old, file);
    // Leaves undefined as it is, so the skipped and unchanged cases compare without a conversion.
    expect([item.action, item.after && Buffer.from(item.after).toString()]).toEqual([action, after]);
  }
});

// The second row would fail if builds were compared as text, where `10` sorts before `9`. The last
// two have no order: another release, and a version without a build number.
it.each([
  ['1.4.0+oru.3', '1.4.0+oru.5', -1],
  ['1.4.0+oru.10', '1.4.0+oru.9', 1],
  ['1.4.0+oru.2', '1.4.0+oru.2', 0],
  ['1.4.0+oru.5', '1.5.0+oru.1', null],
  ['1.4.0', '1.4.0+oru.1', null],
] as const)('of %s and %s the later build is told by number: %s', (a, b, order) => {
  expect(comparePackVersions(a, b)).toBe(order);
});
