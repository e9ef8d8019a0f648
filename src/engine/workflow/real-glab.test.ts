/*
 * Plays a whole project through the workflow tools, with a real glab and git talking to a practice
 * GitLab server. A project is made, a change is proposed, built and merged, and the first issue is
 * amended and closed; after that the role is lowered and a second merge has to be refused. The
 * steps build on one another, so the numbers of the issue and the merge requests depend on their
 * order. The server's clock is a variable that the test moves by hand.
 */
import { appendFileSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startGitLab } from '../../../practice/gitlab/server.ts';
import { accessToken } from '../../../practice/gitlab/state.ts';
import { openedPack, packSources } from '../../../testing/workflow-packs.ts';
import type { ToolContext, ToolDefinition, ToolInput } from '../tools/types.ts';
import { gitOutput } from './gitlab/git.ts';
import { makePackRecord } from './pack/seal.ts';
import { workflowIssueTool } from './tools/issue/tool.ts';
import { workflowMrTool } from './tools/merge-requests/tool.ts';
import { workflowNewEnv } from './tools/new-project/env.ts';
import { buildFirstIssueContract } from './tools/new-project/first-issue.ts';
import { workflowNewTool } from './tools/new-project/tool.ts';
import { workflowPipelineTool } from './tools/pipelines/tool.ts';

// Dozens of programs, on a machine that may be busy.
vi.setConfig({ testTimeout: 300_000 });

const pack = openedPack(makePackRecord(packSources()));

/** Names a real `glab`, whose answers the practice one only imitates. */
const { ORU_GLAB: glab = '' } = process.env;

// Skipped unless ORU_GLAB is set.
test.runIf(glab)('with a real glab a Maintainer goes all the way, a Developer up to the merge', async () => {
  // The server reads the time through a function, so adding to this variable moves its clock
  // without any waiting.
  let time = Date.now();
  const gitlab = await startGitLab({ web: true, now: () => time });
  onTestFinished(() => gitlab.close());
  const base = mkdtempSync(join(tmpdir(), 'oru-real-glab-'));
  onTestFinished(() => rmSync(base, { recursive: true, force: true }));
  onTestFinished(() => void vi.unstubAllEnvs());
  // Serves as the home folder for both programs, which keeps the settings of the person running
  // the test out of it.
  const own = join(base, 'own');
  mkdirSync(join(own, 'programs'), { recursive: true });
  const host = `    ${gitlab.host}:\n        api_protocol: http\n        git_protocol: https\n        token: ${accessToken}\n`;
  // Readable by its owner only, since it holds the access token.
  writeFileSync(join(own, 'config.yml'), `hosts:\n${host}`, { mode: 0o600 });
  writeFileSync(join(own, 'gitconfig'), '[user]\n\tname = Kim\n\temail = kim@example.com\n');
  // The link gives the program the name "glab" whatever its file is called. The target should be
  // an absolute path, as a relative one would be resolved from the folder of the link.
  symlinkSync(glab, join(own, 'programs/glab'));
  // The folder with the link comes first in PATH, so it wins over an installed glab. The two
  // undefined values remove variables that could otherwise point glab at another host or account.
  const environment = {
    PATH: [join(own, 'programs'), process.env.PATH].join(delimiter),
    HOME: own,
    GLAB_CONFIG_DIR: own,
    GIT_CONFIG_GLOBAL: join(own, 'gitconfig'),
    GITLAB_HOST: undefined,
    GITLAB_TOKEN: undefined,
  };
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value);

  const cwd = join(base, 'work');
  mkdirSync(cwd);
  // The tools work in the project folder "shop" unless the input names another, while files such
  // as body.md are written to the folder above it.
  const call = (tool: ToolDefinition, input: ToolInput) =>
    tool.run({ dir: 'shop', ...input }, { cwd, signal: new AbortController().signal } as ToolContext);
  const newTool = workflowNewTool(
    pack,
    workflowNewEnv(() => 'https://repo.test/repository/oru-bin'),
  );
  const project = {
    name: 'shop',
    subdir: true,
    place: 'group',
    group: 'team',
    session_agent: 'CD01',
    goal: 'Sell.',
  };
  // A Developer may make a project in this group, and could then not push into it.
  gitlab.setAccess('team', 30);
  // The plan already refuses, so nothing has been made when the same project is applied below.
  await expect(call(newTool, { ...project, mode: 'plan' })).rejects.toThrow('maintainer_required');
  gitlab.setAccess('team', 40);
  // The issue number is fixed from here on: the contract, the publishing and the closing below all
  // use 2.
  expect(await call(newTool, { ...project, mode: 'apply', confirm: true })).toContain('첫 Issue: #2');

  const folder = join(cwd, 'shop');
  const git = (...args: string[]) => gitOutput(folder, args);
  // Starts from origin/develop and not from the current branch, so the second proposal does not
  // carry the first one's branch along. The commit takes only tracked files, which is why the
  // change goes into the README.
  const propose = async (branch: string) => {
    await git('switch', '-q', '-c', branch, 'origin/develop');
    appendFileSync(join(folder, 'README.md'), `\n${branch}\n`);
    await git('commit', '-q', '-a', '-m', branch);
    await git('push', '-q', '-u', 'origin', branch);
    writeFileSync(join(cwd, 'body.md'), '## Why\n\nShoes.\n');
    const change = { mode: 'create', title: branch, body_file: 'body.md', confirm: true };
    expect(await call(workflowMrTool(), change)).toContain('만들었다');
  };
  // Turned on before the first proposal, so that its merge request is made under this setting.
  await gitlab.ask('PUT', 'projects/team%2Fshop', { merge_pipelines_enabled: true });
  await propose('shoes');
  // Twenty seconds pass for the server at once, and the wait below is then expected to find the
  // pipeline finished.
  time += 20_000;
  expect(await call(workflowPipelineTool(), { mode: 'wait' })).toContain('"status": "success"');
  const merge = { mode: 'merge', iid: 1, confirm: true };
  expect(await call(workflowMrTool(), merge)).toContain('Merge Request !1를 병합했다');

  const issueTool = workflowIssueTool(pack);
  // Built from the same goal, agent and issue number as the project, to get a contract that can be
  // amended.
  const documents = buildFirstIssueContract('Sell.', 'CD01', 2);
  writeFileSync(join(cwd, 'fields.json'), documents.fields);
  const contract = JSON.parse(documents.contract);
  // The amendment cancels the work and counts the revision on from r1 to r2; it is published
  // before the issue is closed.
  Object.assign(contract.workflow, { state: 'cancelled' });
  Object.assign(contract.contract_metadata, {
    semantic_revision: 'r2',
    predecessor_revision: 'r1',
    status: 'effective',
    revision_kind: 'amendment',
  });
  writeFileSync(join(cwd, 'contract.json'), JSON.stringify(contract));
  const edit = { issue: 2, contract: 'contract.json', fields: 'fields.json', confirm: true };
  expect(await call(issueTool, { ...edit, mode: 'publish' })).toContain('결과: passed');
  expect(await call(issueTool, { mode: 'close', issue: 2, confirm: true })).toContain('닫힌 것을 확인했다');

  // Whoever has his role from an invited group is told none; what he may do is the same.
  gitlab.setAccess('team/shop', 30, true);
  await propose('socks');
  time += 20_000;
  // A plan reports the obstacle in its text, while the merge itself fails with an error.
  expect(await call(workflowMrTool(), { mode: 'plan', iid: 2 })).toContain('mr_merge_forbidden');
  await expect(call(workflowMrTool(), { ...merge, iid: 2 })).rejects.toThrow('병합할 권한이 없다');
});
