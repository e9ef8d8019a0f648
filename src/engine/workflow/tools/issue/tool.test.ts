/*
 * Runs the Issue tool end to end against a practice GitLab server that is started anew for each
 * test. `sealedProject` sets up a folder with seal, record and contract, and puts a runner between
 * the tool and the server, through which a test can log calls, fail them or change the Issue in
 * between. Tests usually call `first`, then `revise`, then `plan` and `publish`, and look at the
 * outcome on the server directly. The last test goes through the real glab program and the tool's
 * default client instead.
 */
import { writeFileSync } from 'node:fs';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type PracticeGitLab, startGitLab } from '../../../../../practice/gitlab/server.ts';
import { quickGlab } from '../../../../../testing/glab.ts';
import { testProject } from '../../../../../testing/project.ts';
import { openedPack, packSources } from '../../../../../testing/workflow-packs.ts';
import { bootstrapInputs } from '../../checks/gate/inputs.ts';
import { recordFormat } from '../../checks/gate/record.ts';
import { bindingPath, lockPath } from '../../checks/gate/seals.ts';
import { GitLabClient } from '../../gitlab/client.ts';
import { runGit } from '../../gitlab/git.ts';
import type { GlabRunner } from '../../gitlab/glab.ts';
import { makePackRecord } from '../../pack/seal.ts';
import { buildFirstIssueContract } from '../new-project/first-issue.ts';
import { buildSeal } from '../seals/build.ts';
import { askedChanges } from './asked-changes.ts';
import { ShownPreviews } from './shown-previews.ts';
import { workflowIssueTool } from './tool.ts';

// Some tests make dozens of calls, on a machine that may be busy.
vi.setConfig({ testTimeout: 60_000 });

/**
 * Built once for the whole file; each project gets the seal's texts as files of its own.
 */
const pack = openedPack(makePackRecord(packSources()));
const { seal } = buildSeal(bootstrapInputs(pack), 'app');

/**
 * Replaced before each test, so helpers have to read it when they are called and not while the
 * file loads.
 */
let gitlab: PracticeGitLab;
beforeEach(async () => {
  gitlab = await startGitLab();
  // The name must stay in step with `issuePath`, the repository URL in `runner` and the project
  // named in the record.
  await gitlab.ask('POST', 'projects', { name: 'app', namespace_id: 3 });
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await gitlab.close();
});

/**
 * The slash is encoded so that "team/app" counts as one segment of the URL. Calls made with this
 * path go straight to the server, so `before` does not see them.
 */
const issuePath = 'projects/team%2Fapp/issues';

/** Before a call is carried out; what it throws is glab's answer. */
type Before = (call: string) => unknown;

/**
 * `before` sees each call as method and path, with the `:id` placeholder still in it: "PUT
 * projects/:id/issues/1".
 */
const runner = (before: Before): GlabRunner => {
  const glab = quickGlab(gitlab, 'https://gitlab.test/team/app.git');
  return async (args, input) => {
    const path = args.find(argument => /^(?:projects|user)/.test(argument));
    // A call without `--method` is a read, so it is logged as GET.
    const method = args.includes('--method') ? args[args.indexOf('--method') + 1] : 'GET';
    try {
      await before(`${method} ${path}`);
    } catch (error) {
      // The error becomes the answer of a failed glab run and is not thrown: '403 Forbidden'
      // arrives as stderr, and the call never reaches the server. `notFound` stays false, so the
      // failure does not pass for a missing Issue.
      const stderr = Buffer.from((error as Error).message);
      return { stdout: Buffer.of(), stderr, failed: true, notFound: false };
    }
    // Runs only once `before` has settled, so a change made there is in place when this call
    // reaches the server.
    return glab(args, input);
  };
};

function sealedProject(before: Before = () => {}) {
  const digest = pack.packDigest;
  const record = {
    format: recordFormat,
    pack: {
      name: pack.name,
      version: pack.version,
      pack_digest: digest,
      corrections_digest: pack.correctionsDigest,
      distribution_digest: pack.distributionDigest,
    },
    gitlab: { project: 'team/app' },
    agents: { AB12: { gitlab_user: 'kim', added: '2030-01-01T00:00:00Z' } },
  };
  const documents = buildFirstIssueContract('설정을 저장한다', 'AB12', 1);
  const files: { [path: string]: string } = {
    [bindingPath]: seal!.binding,
    [lockPath]: seal!.lock,
    '.oru/workflow.json': JSON.stringify(record),
    '.oru/config.local.json': '{"workflow": {"agent_id": "AB12"}}',
    'fields.json': documents.fields,
  };
  const project = testProject(files);
  // Takes the place of the engine-wide previews; otherwise a preview from one test could count in
  // another.
  const previews = new ShownPreviews();
  const tool = workflowIssueTool(pack, () => new GitLabClient(runner(before)), previews);
  const call = (input: object) => project.call(tool, { ...input });

  // Every `revise` builds on the one before, so this is kept across calls and not read back from
  // the file.
  let contract = JSON.parse(documents.contract);
  /** The contract's next revision, as the file that the calls below name. */
  const revise = (state: string, title = contract.title, reason: string | null = null) => {
    // The revisions form a chain: r1 is followed by r2 with predecessor r1. Leaving out the title
    // keeps the current one, and leaving out the reason clears `blocked_reason`.
    const { semantic_revision: last } = contract.contract_metadata;
    const metadata = {
      semantic_revision: `r${Number(last.slice(1)) + 1}`,
      predecessor_revision: last,
      status: 'effective',
      revision_kind: 'amendment',
    };
    contract = {
      ...contract,
      title,
      workflow: { ...contract.workflow, state, blocked_reason: reason },
      contract_metadata: { ...contract.contract_metadata, ...metadata },
    };
    writeFileSync(project.path('contract.json'), JSON.stringify(contract));
  };
  const documentsOf = { contract: 'contract.json', fields: 'fields.json' };
  return {
    ...project,
    previews,
    call,
    revise,
    // Writes the original contract, whatever `revise` has done since, and names no Issue, so a new
    // one is made.
    first: () => {
      writeFileSync(project.path('contract.json'), documents.contract);
      return call({ mode: 'publish', confirm: true, ...documentsOf });
    },
    // Issue 0 stands for a new Issue. Unlike `publish`, a plan is sent without `confirm`.
    plan: (issue = 0) => call({ mode: 'plan', issue, ...documentsOf }),
    publish: (issue = 0) => call({ mode: 'publish', issue, confirm: true, ...documentsOf }),
  };
}

test('the question about an edit begins with what changes; that about a new Issue has only the whole', async () => {
  const project = sealedProject();
  await project.first();
  project.revise('triage');
  const documents = { contract: project.read('contract.json'), fields: project.read('fields.json') };
  const asked = (issue: number) =>
    askedChanges(project.cwd, { mode: 'publish', issue }, documents, project.previews, () => pack);
  // Null until a plan has shown #1; only then is there something to compare the documents with.
  expect(asked(1)).toBeNull();
  await project.plan(1);
  expect(asked(1)).toMatch(/^본문: \+\d+ -\d+줄\n[\s\S]*\+ +"state": "triage"/);
  expect(asked(0)).toBeNull();
});

type Shown = { title: string; description: string; state: string; labels: string[] };
/**
 * Asks the server directly, so these reads neither show up in a call log nor trigger a `before`.
 */
const issueNow = async (iid = 1) => (await gitlab.ask('GET', `${issuePath}/${iid}`)) as Shown;

test('an Issue goes from its first revision through eight states to its close', async () => {
  const calls: string[] = [];
  const project = sealedProject(call => calls.push(call));
  // Empties the log as it reads it, so each expectation covers just the writes since the last one.
  const written = () => calls.splice(0).filter(call => !call.startsWith('GET'));

  expect(await project.first()).toContain('결과: passed (종료 0) · GitLab에 썼다\n  다음: ');
  expect((await issueNow()).labels).toEqual(['agent::AB12', 'validation:passed']);
  expect(written()).toHaveLength(2);

  const states = 'triage ready planned in-progress review verification approval done'.split(' ');
  for (const state of states) {
    project.revise(state);
    const plan = await project.plan(1);
    expect(plan).toContain('미리보기 — #1 고치기');
    expect(plan).toContain('  다음: 미리보기와 본문을');
    expect(written()).toEqual([]);
    expect(await project.publish(1)).toContain('결과: passed');
    // An edit takes two writes: the first leaves the Issue without its validation label, the
    // second puts that back.
    expect(written()).toEqual(['PUT projects/:id/issues/1', 'PUT projects/:id/issues/1']);
    // Asked after every step: of these eight states only done lets the Issue be closed.
    const close = await project.call({ mode: 'close_plan', issue: 1 });
    expect(close).toContain(
      state === 'done' ? '  검사: passed' : `close_next: 계약 workflow.state가 ${state}다`,
    );
  }
  // The first contract is r1, and eight revisions lead to r9.
  expect((await issueNow()).description).toContain('"r9"');
  expect(await project.publish(1)).toContain('no_change');

  expect(await project.call({ mode: 'close_plan', issue: 1, message: '끝났다' })).toContain('닫기 전 댓글');
  // Covers everything since the last edit: neither the close plans nor the repeated publish wrote
  // anything.
  expect(written()).toEqual([]);
  const close = { mode: 'close', issue: 1, confirm: true, message: '끝났다' };
  expect(await project.call(close)).toContain('다시 읽어 닫힌 것을 확인했다.');
  expect((await issueNow()).state).toBe('closed');
  expect(await project.call(close)).toMatch(/GitLab에 쓰지 않았다\n {2}다음: 이미 닫혀 있다/);
});

test.each<[string, { [key: string]: string }]>([
  ['the title', { title: '사람이 고친 제목' }],
  ['a label', { add_labels: 'priority::p1' }],
  ['the state', { state_event: 'close' }],
])('%s changed by a person after the preview is not overwritten', async (_, change) => {
  const project = sealedProject();
  await project.first();
  // The revision has a new title too, so a publish that went through would replace the one the
  // person gave.
  project.revise('triage', '[Feature] core: 새 제목');
  await project.plan(1);
  await gitlab.ask('PUT', `${issuePath}/1`, change);
  const changed = await issueNow();
  // Asked twice because a refusal must not renew the preview: a second yes without a new plan is
  // refused as well.
  for (const _ of [1, 2]) expect(await project.publish(1)).toContain('stale_freshness_token');
  expect(await issueNow()).toEqual(changed);

  // The next preview shows the change; a yes to that one counts.
  await project.plan(1);
  expect(await project.publish(1)).toContain('결과: passed');
});

test.each(['publish', 'close'] as const)(
  'a change between the reading and the writing of one %s is noticed',
  async mode => {
    // Infinity minus one stays Infinity, so the reads made during the preparation never bring the
    // count to 0.
    let reads = Number.POSITIVE_INFINITY;
    const project = sealedProject(async call => {
      if (!call.startsWith('GET projects/:id/issues/1')) return;
      reads -= 1;
      if (reads === 0) await gitlab.ask('PUT', `${issuePath}/1`, { title: '그사이 고친 제목' });
    });
    await project.first();
    // A close needs a published state that allows it, hence cancelled and the publish below. For
    // the other case the revision stays unpublished, so that there is something to write.
    project.revise(mode === 'close' ? 'cancelled' : 'triage');
    if (mode === 'close') await project.publish(1);
    // The next read of #1 still gets the old title. The second one waits until the title has been
    // changed, so the tool meets the new title only when it reads again before writing.
    reads = 2;
    const result =
      mode === 'close' ? await project.call({ mode, issue: 1, confirm: true }) : await project.publish(1);
    expect(result).toContain('stale_freshness_token');
    // The title from in between is kept and the Issue is open, so neither the edit nor the close
    // got through.
    expect(await issueNow()).toMatchObject({ title: '그사이 고친 제목', state: 'opened' });
  },
);

test('an Issue whose making was not confirmed is named, not made again', async () => {
  let lost = true;
  const project = sealedProject(async call => {
    if (call !== 'POST projects/:id/issues' || !lost) return;
    lost = false;
    const { title } = JSON.parse(project.read('contract.json'));
    // The Issue is made on the server before the call is reported as failed, as when an answer
    // gets lost on its way. `lost` is already false, so a second attempt would not be disturbed.
    await gitlab.ask('POST', issuePath, { title, labels: 'agent::AB12' });
    throw new Error('connection reset');
  });
  expect(await project.first()).toContain('write_outcome_unknown: 만들기가 실패했다');
  // With #1 on the server the next number is 2, so the tool stops and names the Issue that has the
  // same title.
  expect(await project.first()).toMatch(/issue_id_not_next: 새 Issue는 #2가 .* 제목이 같은 #1가 이미 있다/);
  expect(await gitlab.ask('GET', issuePath)).toHaveLength(1);
});

test('an edit that is refused half-way leaves the Issue unvalidated, and a second one mends that', async () => {
  let refused = 0;
  const project = sealedProject(call => {
    // The count is compared before it goes up, so the third PUT fails. Making the Issue takes one
    // PUT after its POST and the edit takes two, so the one refused is the edit's second, which
    // sets the validation label.
    if (call.startsWith('PUT') && refused++ === 2) throw new Error('403 Forbidden');
  });
  await project.first();
  project.revise('triage');
  expect(await project.publish(1)).toContain('validation-label failed');
  expect((await issueNow()).labels).toEqual(['agent::AB12']);
  expect(await project.publish(1)).toContain('결과: passed');
  expect((await issueNow()).labels).toContain('validation:passed');
});

test('a move to blocked is refused before anybody says yes to it', async () => {
  const project = sealedProject();
  await project.first();
  // Walks to in-progress one state at a time, as the move under test starts from there.
  for (const state of ['triage', 'ready', 'planned', 'in-progress']) {
    project.revise(state);
    await project.publish(1);
  }
  const before = await issueNow();
  // `undefined` takes the default and so keeps the title; only the state and its reason change.
  project.revise('blocked', undefined, '서버를 기다린다');
  expect(await project.plan(1)).toMatch(
    /audit_record_not_in_build: .*in-progress → blocked.* {2}검사: blocked/s,
  );
  expect(await project.publish(1)).toMatch(/audit_record_not_in_build: .*GitLab에 쓰지 않았다/s);
  expect(await issueNow()).toEqual(before);
});

test('a close that is refused behind its comment does not say it twice', async () => {
  let refused = false;
  const project = sealedProject(call => {
    // Only PUT is refused, so the comment, which is not a PUT, gets through while the close behind
    // it fails.
    if (refused && call.startsWith('PUT')) throw new Error('502 Bad Gateway');
  });
  await project.first();
  project.revise('cancelled');
  await project.publish(1);
  refused = true;
  // The line break at the end must not keep the second call from recognising the comment that the
  // first one left.
  const close = { mode: 'close', issue: 1, confirm: true, message: '그만둔다\r\n' };
  expect(await project.call(close)).toContain('write_outcome_unknown: 닫기가 실패했다');
  refused = false;
  expect(await project.call(close)).toMatch(/note_exists: .*다시 읽어 닫힌 것을 확인했다/s);
  const notes = (await gitlab.ask('GET', `${issuePath}/1/notes`)) as { body: string }[];
  expect(notes.filter(({ body }) => body.includes('그만둔다'))).toHaveLength(1);
});

test('reads and comments with the real program, and cuts what is too long', async () => {
  vi.stubEnv('PATH', gitlab.path);
  // Removes the variable, so that a host set on this machine cannot take the place of the one in
  // the remote.
  vi.stubEnv('GITLAB_HOST', undefined);
  const { cwd, call } = testProject();
  const { http_url_to_repo: url } = (await gitlab.ask('GET', 'projects/team%2Fapp')) as {
    http_url_to_repo: string;
  };
  await runGit(cwd, ['init', '-q']);
  await runGit(cwd, ['remote', 'add', 'origin', url]);
  // 500 characters more than the tool shows, even before the heading lines are counted.
  await gitlab.ask('POST', issuePath, { title: '긴 글', description: 'x'.repeat(100_500) });
  const tool = workflowIssueTool(pack);
  expect(await call(tool, { mode: 'note', issue: 1, message: '안녕' })).toMatch(
    /^workflow issue note: passed\n {2}Issue #1: 댓글을 남겼다\n/,
  );
  const text = await call(tool, { mode: 'read', issue: 1, notes: true });
  // The cut text is exactly 100000 characters long, so the notice begins right at that offset.
  expect(text.slice(100_000)).toMatch(
    /^\n\[output truncated at 100000 characters; \d+ more are not shown\]\n {2}다음: 읽기만 했다/,
  );
  // There is no Issue #9, so the error has to say that nothing was written.
  expect(await call(tool, { mode: 'note', issue: 9, message: 'x' })).toContain('(쓴 것: false)');
});
