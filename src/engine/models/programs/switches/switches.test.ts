/*
 * Runs the coding program switches through a whole test engine, with practice programs in place of
 * claude, codex and copilot and a practice model server behind them. The programs are installed
 * once into a common folder, while their settings, the server, the temporary folder and the engine
 * are new for each test. Most tests switch a program on through a page request, wait for the tab
 * to settle, and then look at the offered models, the saved settings or a run. After each test the
 * temporary folder has to be empty, so a program that leaves its files behind fails the test that
 * used it.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { installCodingProgram, setCodingProgram } from '../../../../../practice/coding-programs/install.ts';
import type { ProgramSettings } from '../../../../../practice/coding-programs/settings.ts';
import { type ModelServer, startModelServer } from '../../../../../practice/model-server/server.ts';
import { TestEngine } from '../../../../../testing/engine.ts';
import type { PageRequest } from '../../../../shared/messages/page-requests.ts';
import { wrappedCliPool } from '../program-call.ts';

const folder = mkdtempSync(join(tmpdir(), 'oru-switches-'));
const programs = ['claude', 'codex', 'copilot'] as const;
let server: ModelServer;
let engine: TestEngine;

beforeAll(async () => {
  for (const name of programs) await installCodingProgram(folder, name);
});
beforeEach(async () => {
  // The programs are shared by the tests, and some tests give them another version or a fault;
  // this takes that back.
  for (const name of programs) setCodingProgram(join(folder, name), {});
  server = await startModelServer({ instant: true });
  // A folder of its own for each test, so that what is found in it can come from this test's
  // programs alone.
  vi.stubEnv('TMPDIR', mkdtempSync(join(folder, 'temporary-')));
  engine = await TestEngine.start({ env: { PATH: folder, OLLAMA_HOST: server.url } });
});
afterEach(async () => {
  await engine.close();
  await server.close();
  // Has to come after the engine is closed, which ends the programs, and before the stubbed TMPDIR
  // is taken back.
  expect(readdirSync(process.env.TMPDIR!)).toEqual([]);
  vi.unstubAllEnvs();
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Lacks `signedIn`: each test adds it, to sign in or out of the same account.
 */
const account = {
  ...({ type: 'host.account', server: 'personal', serverName: null } as const),
  ...{ models: [], defaultModel: null, apiUrl: null },
};

const settings = () => JSON.parse(readFileSync(join(engine.dataDir, 'settings.json'), 'utf8'));
/**
 * Takes the latest list that was sent, and throws if none was sent since the outputs were last
 * emptied.
 */
const offered = () =>
  engine.outputs.findLast(output => output.type === 'models.rows')!.models.map(({ id }) => id);

/**
 * The prompt that tells a practice program what to do: `plays({ text: 'hi' })` gives
 * `practice:[{"text":"hi"}]`.
 */
const plays = (...steps: object[]) => `practice:${JSON.stringify(steps)}`;

/** The tab as it says how a switch went. */
async function tabAfter(request: PageRequest) {
  // Emptied first, or a settled view from before the request would count as its answer.
  engine.outputs.length = 0;
  engine.controller.handle(request);
  // A look redraws the tab when it starts, too. That view still has `loading` set and is passed
  // over; a `claude` of null counts as not loading.
  const isAnswer = (output: (typeof engine.outputs)[number]) =>
    output.type === 'modelsTab.view' &&
    !output.view.claude?.loading &&
    !output.view.wrappers.some(w => w.loading);
  await engine.until(() => engine.outputs.some(isAnswer));
  return engine.outputs.findLast(output => output.type === 'modelsTab.view')!;
}

const switchOn = (name: (typeof programs)[number], on = true): PageRequest =>
  name === 'claude'
    ? { type: 'claude.set', on, selected: null }
    : { type: 'wrapper.set', name, on, selected: null };

test('the models of a program can be chosen while it is switched on', async () => {
  const claude = await tabAfter(switchOn('claude'));
  expect(claude).toMatchObject({
    error: null,
    notice: expect.stringContaining('claude-cli'),
    view: { claude: { on: true, problem: null, rows: [{ id: 'claude-cli' }, { label: 'Practice 4.1' }] } },
  });
  // The tab is told before `changed` is called, so the list of models may come later than the
  // view.
  await engine.until(() => offered().includes('claude-cli/practice'));
  expect(engine.outputs.findLast(output => output.type === 'models.rows')!.models.at(-1)).toMatchObject({
    group: 'claude',
    label: 'Practice 4.1',
    note: '일상 작업',
  });
  const codex = await tabAfter(switchOn('codex'));
  expect(codex.view.wrappers[0]).toMatchObject({
    server: server.url,
    rows: [/practice-1/, /mini/].map(like),
  });
  expect(settings().wrappers).toEqual({ claude: true, codex: true });

  const off = await tabAfter(switchOn('claude', false));
  expect(off.view.claude).toMatchObject({ on: false, path: null, rows: [] });
  // Switching off saves null for the key, which removes it rather than leaving a false behind.
  expect(settings().wrappers).toEqual({ codex: true });
  await engine.until(() => !offered().includes('claude-cli'));

  // Settings that cannot be parsed make the save fail. `set` then reports the problem and returns
  // before it forgets the program.
  writeFileSync(join(engine.dataDir, 'settings.json'), '{ "wrappers": {');
  const { error } = await tabAfter(switchOn('codex', false));
  expect(error).toMatch(/^설정을 저장하지 못했습니다: settings.json could not/);
});

test('the card of a program names the server that runs its models', async () => {
  // The engine from `beforeEach` has OLLAMA_HOST set, which would decide the server. The new one
  // goes without, so the rows of the table decide; `afterEach` closes it.
  await engine.close();
  const next = await startModelServer({ instant: true });
  onTestFinished(() => next.close());
  const models = [server, next].map(({ url }, at) => ({
    id: `row-${at}`,
    provider: 'ollama',
    base_url: url,
  }));
  engine = await TestEngine.start({ env: { PATH: folder } }, { models });
  await tabAfter(switchOn('codex'));
  // With `row-0` gone, `row-1` is the first ollama row. The view still shows the address kept in
  // the program's state, until the refresh replaces that state.
  const edit = { op: 'remove', id: 'row-0' } as const;
  const { view } = await tabAfter({ type: 'modelsTab.edit', selected: null, edit });
  // Until somebody looks again.
  expect(view.wrappers[0]!.server).toBe(server.url);
  const { view: later } = await tabAfter({ type: 'wrapper.refresh', name: 'codex', selected: null });
  expect(later.wrappers[0]!.server).toBe(next.url);
});

/**
 * Used in a test further up, which works because test bodies run after the whole module was
 * evaluated.
 */
const like = (text: RegExp) => expect.stringMatching(text);

test('a program that is switched off while it is still looked at stays off', async () => {
  // Not awaited: the look has begun when the next request arrives. Switching off raises `given`,
  // so the look's result is dropped and the first request ends without saving its `true`.
  engine.controller.handle(switchOn('claude'));
  const { view } = await tabAfter(switchOn('claude', false));
  expect(view.claude).toMatchObject({ on: false, path: null });
  expect(settings().wrappers?.claude).toBeUndefined();
});

/** The next start of the application, after an update of the program. */
async function afterUpdate(name: (typeof programs)[number], sessionId: string, is: ProgramSettings) {
  const program = join(folder, name);
  setCodingProgram(program, is);
  // Five seconds ahead, so that the file's time surely differs from the one it had when the
  // program was last looked at.
  utimesSync(program, new Date(), new Date(Date.now() + 5_000));
  engine.restart();
  await engine.ask({ type: 'session.open', sessionId }, 'session.view');
  engine.controller.setAccount({ ...account, signedIn: true });
}

test.each([
  ['claude', 'claude-cli/practice'],
  ['codex', 'codex/practice-1:latest'],
] as const)(
  'an updated %s is offered as it was before, and looked at before it works',
  async (name, model) => {
    await tabAfter(switchOn(name));
    const sessionId = await engine.newSession('default', model);
    await afterUpdate(name, sessionId, { version: '9.9.9' });
    // Checked right after the account was set, with no wait between: the list comes from what was
    // known before the update.
    expect(offered()).toContain(model);
    // The run starts, but its model waits for `ready`, and so for the look at the updated program.
    // That look finds version 9.9.9, which is not accepted, and the run ends with the problem as
    // its error.
    const run = engine.run(sessionId, plays({ text: 'hi' }), { model });
    expect(await run.until('session')).toMatchObject({ model });
    expect(await run.done()).toMatchObject({ reason: 'error', error: expect.stringContaining('9.9.9') });
  },
);

test('a program is offered again with the first list once a broken settings file is mended', async () => {
  await tabAfter(switchOn('claude'));
  const file = join(engine.dataDir, 'settings.json');
  const whole = readFileSync(file);
  rmSync(file);
  await engine.ask({ type: 'models.list' }, 'models.rows');
  writeFileSync(file, '{');
  engine.restart();
  engine.controller.setAccount({ ...account, signedIn: true });
  // With the settings unreadable the program counts as off, so nothing of it is offered.
  expect(offered()).toEqual([]);
  writeFileSync(file, whole);
  // No request is sent from here on: the next list has to come from the mended file being noticed.
  engine.outputs.length = 0;
  await engine.until(() => engine.outputs.some(({ type }) => type === 'models.rows'));
  expect(offered()).toContain('claude-cli');
});

test('a stop ends the wait for a program that is still looked at', async () => {
  await tabAfter(switchOn('claude'));
  const sessionId = await engine.newSession('default', 'claude-cli');
  const gate = join(engine.base, 'gate');
  // The practice program holds back until the gate file exists, so the look cannot finish before
  // the test writes it.
  await afterUpdate('claude', sessionId, { waitsFor: gate });
  const stopped = engine.run(sessionId, plays({ wait: 600_000 }));
  await stopped.until('usage');
  engine.controller.handle({ type: 'run.cancel', runId: stopped.id });
  expect(await stopped.done()).toMatchObject({ reason: 'interrupted' });
  // Started while the gate is still shut, so this run waits for the same look. Writing the file
  // lets the look end, and the run goes on to succeed.
  const run = engine.run(sessionId, plays({ text: 'hi' }));
  writeFileSync(gate, '');
  expect(await run.done()).toMatchObject({ reason: 'success' });
});

test('a program waits for the first prompt, and it is another one once the rules are others', async () => {
  // A claude program that is waiting shows by its folder in TMPDIR, which lets the test count
  // programs and tell them apart.
  const folders = () => readdirSync(process.env.TMPDIR!).filter(name => name.startsWith('oru-claude-'));
  const waiting = (before?: string) =>
    vi.waitFor(() => {
      const [folder, ...others] = folders();
      // Holds when there is exactly one folder and it is not `before`. With none, the first part
      // is undefined; with the old and the new one side by side, `others` is not empty. Both are
      // tried again until the ten seconds are over.
      expect([folder && folder !== before, others]).toEqual([true, []]);
      return folder!;
    }, 10_000);
  await tabAfter(switchOn('claude'));
  const agents = join(engine.dataDir, 'agents');
  mkdirSync(agents);
  writeFileSync(join(agents, 'checker.md'), '---\ndescription: checks\n---\nCheck.');
  const session = await engine.newSession('default', 'claude-cli');
  // Starts the program ahead of any prompt.
  engine.controller.handle({ type: 'model.warm', sessionId: session, model: null, mode: 'default' });
  const first = await waiting();
  // A changed rule makes the waiting program useless, so another has to take its place before the
  // prompt arrives.
  const rule = { scope: 'session', list: 'deny', op: 'add', rule: 'Glob' } as const;
  engine.controller.handle({ type: 'permissions.edit', sessionId: session, ...rule });
  const second = await waiting(first);
  expect(await engine.run(session, 'practice:[{"text":"hi"}]').done()).toMatchObject({ reason: 'success' });
  // The prompt went to the program that was already waiting; a further start would show as another
  // folder.
  expect(folders()).toEqual([second]);
});

test('a program ends with the account that it was used under', async () => {
  await tabAfter(switchOn('claude'));
  const session = await engine.newSession('default', 'claude-cli');
  await engine.run(session, plays({ text: 'hi' })).done();
  expect(wrappedCliPool.count).toBe(1);
  engine.controller.setAccount({ ...account, signedIn: true });
  // Being told the same account again must not end a program that is in use.
  expect(wrappedCliPool.count).toBe(1);
  engine.controller.setAccount({ ...account, signedIn: false });
  // Signing out starts the shutdown without waiting for it, so the folder may take a moment to go.
  await vi.waitFor(() => expect(readdirSync(process.env.TMPDIR!).join()).not.toContain('oru-claude-'), 5_000);
});

test.each([
  ['claude', 'claude-cli'],
  ['codex', 'codex/practice-1:latest'],
  ['copilot', 'copilot/practice-1:latest'],
] as const)('%s works with our tools behind the gate, prompt after prompt', async (name, model) => {
  await tabAfter(switchOn(name));
  const session = await engine.newSession('default', model);
  engine.controller.handle({ type: 'model.warm', sessionId: session, model, mode: 'default' });
  const first = engine.run(
    session,
    plays({ tool: 'Write', input: { file_path: 'a.md', content: 'x' } }, { text: 'written' }),
    { model },
  );
  // Writing needs an approval in the default mode, and the run stands still until it is answered.
  // This shows that the program's tool calls pass through our own gate.
  const { requestId } = await first.until('approval');
  engine.controller.handle({ type: 'approval.answer', requestId, answer: 'once' });
  expect(await first.done()).toMatchObject({ reason: 'success' });
  expect(first.text).toBe('written');
  expect(readFileSync(join(engine.folder, 'a.md'), 'utf8')).toBe('x');
  const next = engine.run(session, plays({ tool: 'Read', input: { file_path: 'a.md' } }, { text: 'read' }));
  expect(await next.done()).toMatchObject({ reason: 'success' });
  expect(next.all('tool_end')).toMatchObject([{ isError: false }]);
  // Still one after the warm start and two prompts: the program was kept, not started again.
  expect(wrappedCliPool.count).toBe(1);
});

test('subagents that began alike keep to their own programs', async () => {
  await tabAfter(switchOn('claude'));
  // Approvals are bypassed, or the shell calls of the subagents would stop to ask.
  const session = await engine.newSession('bypassPermissions', 'claude-cli');
  const shell = (command: string) => ({ tool: 'PowerShell', input: { command, description: 'x' } });
  const agent = (...steps: object[]) => ({
    tool: 'Agent',
    input: { subagent_name: 'general-purpose', prompt: plays(...steps), run_in_background: false },
  });
  // The second goes on while the first still waits for its result.
  const first = agent(shell('until test -e b; do sleep 0.02; done'), { text: 'first' });
  // An inner array is one step. The second agent needs a call and its result before it touches
  // `b`, and that file is what ends the loop of the first. If its result went to the wrong
  // program, neither could finish as expected.
  const second = agent([shell('true')], [shell('touch b')], { text: 'second' });
  const run = engine.run(session, plays([first, second], { text: 'both' }));
  expect(await run.done()).toMatchObject({ reason: 'success' });
  // The agents may end in another order than they began. The results are kept by id and then read
  // in the order of the starts, which has to give first, second.
  const said = new Map(run.all('tool_end').map(({ id, preview }) => [id, preview]));
  expect(run.all('tool_start').map(({ id }) => said.get(id))).toEqual(['first', 'second']);
});

// The last column is the text expected in the problem. Null stands for the opposite case: the
// program is expected to come on without a problem, as copilot does with its `broken` setting.
test.each([
  ['claude', { signedOut: true }, 'claude CLI에 로그인되어 있지 않습니다'],
  ['claude', { version: '2.0.9' }, 'claude 2.0.9 버전은 시험하지 않은 버전'],
  ['codex', { version: '0.143.0' }, 'codex 0.143.0 버전은 시험하지 않은 버전'],
  ['copilot', { broken: 'x' }, null],
] as const)('%s that cannot be used stays off and says why: %j', async (name, trouble, problem) => {
  setCodingProgram(join(folder, name), trouble);
  const { view } = await tabAfter(switchOn(name));
  const state = name === 'claude' ? view.claude : view.wrappers.find(wrapper => wrapper.name === name);
  expect(state).toMatchObject({ on: problem === null, problem: problem && expect.stringContaining(problem) });
});
