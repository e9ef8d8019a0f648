import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startGitLab } from '../practice/gitlab/server.ts';
import { buildFirstIssueContract } from '../src/engine/workflow/tools/new-project/first-issue.ts';
import { answer } from '../testing/answer.ts';
import { newSession, type OpenApplication, openApplication, program, send } from '../testing/application.ts';
import { nextPackRecord, writePackFile } from '../testing/workflow-packs.ts';

type Call = [tool: string, input: { [key: string]: unknown }];

/**
 * `last()` matters because a Playwright locator that matches several messages would make `waitFor`
 * throw.
 */
const said = ({ page }: OpenApplication, text: string | RegExp) =>
  page.locator('#messages', { hasText: text }).last().waitFor();

/** Lets the model make these calls and says yes to each that asks; the last answers are in the conversation then. */
async function work(app: OpenApplication, questions: number, ...calls: Call[]) {
  const { page, models } = app;
  // The count of requests so far makes the closing text differ from round to round, so a wait
  // cannot be satisfied by an earlier round's message.
  const end = `끝 ${models.requests.length}`;
  models.script([...calls.map(([tool, input]) => ({ tool, input })), { text: end }]);
  await send(page, '다음');
  for (let asked = 0; asked < questions; asked++) {
    await page.getByRole('button', { name: '한 번 허용' }).waitFor();
    expect(await page.locator('.approval button:visible').allTextContents()).toEqual(['한 번 허용', '거절']);
    await answer(page);
  }
  // This also enforces `questions`: if a call asks once more than expected, nobody answers it, the
  // closing text does not appear and the wait times out.
  await said(app, end);
  const { messages } = models.requests.filter(({ kind }) => kind === 'turn').at(-1)!.body as {
    messages: { role: string; content: unknown }[];
  };
  // The request that fetched the closing text carries the whole conversation, including older tool
  // answers. Taking as many from the end as there were calls leaves just this round's.
  return messages
    .filter(({ role }) => role === 'tool')
    .slice(-calls.length)
    .map(({ content }) => content)
    .join('\n');
}

test('from a new project to a merged change, and on to the next build of the pack', async () => {
  const base = mkdtempSync(join(tmpdir(), 'oru-workflow-'));
  onTestFinished(() => rmSync(base, { recursive: true, force: true }));
  const gitSettings = join(base, 'gitconfig');
  writeFileSync(gitSettings, '[user]\n\tname = Kim\n\temail = kim@example.com\n');
  // The server reads this through a closure, so adding to it later moves the server's clock at
  // once.
  let time = Date.now();
  const gitlab = await startGitLab({ now: () => time });
  onTestFinished(() => gitlab.close());
  const environment = { PATH: gitlab.path, GIT_CONFIG_GLOBAL: gitSettings, GITLAB_HOST: '' };
  const first = await openApplication({}, true, () => environment);
  let app = first;
  // Reads `app` when the test ends, so after the reopening below it disposes the new application.
  // Vitest runs these callbacks in reverse order: application, server, then the folder.
  onTestFinished(() => app.dispose());
  const { page } = app;
  const folder = join(await newSession(app, 'team'), 'shop');

  // Nothing is made that was not shown before.
  await send(page, '/workflow new shop');
  const form = page.locator('#new-project');
  await form.getByLabel('에이전트 ID').fill('CD01');
  await form.getByLabel('목표').fill('Sell shoes.');
  const create = form.getByRole('button', { name: '만들기', exact: true });
  await form.getByRole('button', { name: '미리보기' }).click();
  await expect.poll(() => create.isEnabled()).toBe(true);
  expect(existsSync(folder)).toBe(false);
  await create.click();
  await expect.poll(() => form.textContent(), { timeout: 60_000 }).toContain('#2');
  await page.keyboard.press('Escape');

  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: folder, env: { ...process.env, ...environment }, stdio: 'pipe' });
  const change = (text: string) => {
    appendFileSync(join(folder, 'README.md'), `\n${text}\n`);
    // `-a` stages tracked files alone, so `body.md` and the JSON files written into the folder
    // later stay out of the commits.
    git('commit', '-qam', text);
    git('push', '-q', '-u', 'origin', 'shoes');
  };
  git('switch', '-qc', 'shoes');
  change('Shoes [fail]');
  writeFileSync(join(folder, 'body.md'), '## Why\n\nShoes.\n');
  const mr = { dir: 'shop', title: 'Shoes', body_file: 'shop/body.md' };
  expect(await work(app, 1, ['WorkflowMR', { ...mr, mode: 'create', confirm: true }])).toContain('만들었다');
  time += 20_000;
  const merge = { dir: 'shop', mode: 'merge', iid: 1, confirm: true };
  expect(await work(app, 1, ['WorkflowMR', merge])).toContain('pipeline_failed');
  change('Shoes that fit');
  const look = { dir: 'shop', mode: 'status' };
  expect(await work(app, 0, ['WorkflowPipeline', look])).toContain('pipeline_not_finished');
  // The new push started a pipeline that was still unfinished at the old time; without this step
  // the merge would be refused again.
  time += 20_000;
  expect(await work(app, 1, ['WorkflowMR', merge])).toContain('Merge Request !1를 병합했다');

  // The Issue follows the work, one state an edit, until it may be closed.
  const documents = buildFirstIssueContract('Sell shoes.', 'CD01', 2);
  writeFileSync(join(folder, 'fields.json'), documents.fields);
  const states = 'triage ready planned in-progress review verification approval done'.split(' ');
  const contract = JSON.parse(documents.contract);
  // All files are written before the first call runs. The one `contract` object is changed in
  // place, but each file keeps its own state: `triage` is r2 after r1, and `done` is r9 after r8.
  const edits = states.map((state, at): Call => {
    const file = join(folder, `${state}.json`);
    Object.assign(contract.workflow, { state });
    Object.assign(contract.contract_metadata, {
      semantic_revision: `r${at + 2}`,
      predecessor_revision: `r${at + 1}`,
      status: 'effective',
      revision_kind: 'amendment',
    });
    writeFileSync(file, JSON.stringify(contract));
    const input = {
      dir: 'shop',
      mode: 'publish',
      issue: 2,
      contract: file,
      fields: 'shop/fields.json',
      confirm: true,
    };
    return ['WorkflowIssue', input];
  });
  const close = { dir: 'shop', mode: 'close', issue: 2, confirm: true };
  // Nine approvals: eight published states and the closing.
  expect(await work(app, 9, ...edits, ['WorkflowIssue', close])).toContain('다시 읽어 닫힌 것을 확인했다');
  const issue = await gitlab.ask('GET', 'projects/kim%2Fshop/issues/2');
  expect(issue).toMatchObject({ state: 'closed' });

  // A later build brings other documents.
  const build = join(base, 'dist');
  cpSync(program, build, { recursive: true });
  // Node looks for packages and the nearest `package.json` in parent folders, so the copied build
  // needs both beside it.
  for (const name of ['node_modules', 'package.json']) {
    symlinkSync(join(dirname(program), name), join(base, name));
  }
  writePackFile(build, nextPackRecord());
  await app.close();
  app = await first.reopen(build);
  await app.page.getByRole('button', { name: '열기', exact: true }).click();
  const upgrade = { dir: 'shop', action: 'upgrade' };
  // Planning must ask nothing and leave the new document absent; applying asks once and writes it.
  await work(app, 0, ['WorkflowSetup', { ...upgrade, mode: 'plan' }]);
  expect(existsSync(join(folder, 'development/decisions.md'))).toBe(false);
  await work(app, 1, ['WorkflowSetup', { ...upgrade, mode: 'apply', confirm: true }]);
  expect(existsSync(join(folder, 'development/decisions.md'))).toBe(true);
  expect(readFileSync(join(folder, '.oru/workflow.json'), 'utf8')).toContain('1.0.0+oru.4');
}, 180_000);
