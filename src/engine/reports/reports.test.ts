import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import type { Answer } from '../../../practice/model-server/steps.ts';
import { TestEngine } from '../../../testing/engine.ts';
import { autoMemoryDir } from '../../node/memory-folder.ts';

let engine: TestEngine;
afterEach(() => engine.close());

/** Two sessions are remembered, one of them of a folder whose name leads to the same memory. */
function remember(): string {
  const dir = autoMemoryDir(engine.dataDir, engine.folder);
  mkdirSync(dir, { recursive: true });
  writeFileSync(join(dir, 'a.md'), `- cwd: ${engine.folder}\n`);
  writeFileSync(join(dir, 'b.md'), `- cwd: ${engine.folder.slice(0, -1)}-\n`);
  return dir;
}

const price = {
  id: 'priced',
  provider: 'ollama',
  base_url: 'http://127.0.0.1:1',
  pricing: { in: 2, out: 10 },
};

test('what fills the context of a session, open or not, and what it has cost', async () => {
  engine = await TestEngine.start({}, { models: [price] });
  remember();
  writeFileSync(join(engine.folder, 'AGENTS.md'), '한글');
  const id = await engine.newSession('default', 'practice-mini');
  engine.models.script([[{ text: 'ok' }, { usage: { input: 1_000, output: 500 } }]]);
  await engine.run(id, 'hello').done();
  const request = { type: 'context.report', sessionId: id } as const;
  const { report, error } = await engine.ask(request, 'context.view');
  expect(error).toBe(null);
  expect(report).toMatchObject({
    model: 'practice-mini',
    window: 32_000,
    windowSource: 'table',
    contextTokens: 1_500,
    instructions: { count: 1, bytes: 6 },
    memory: { enabled: false, count: 1 },
    plan: { enabled: true, stopped: false },
    cost: null,
    own: true,
  });
  engine.controller.handle({ type: 'session.update', sessionId: id, model: 'priced' });
  await engine.ask({ type: 'session.close', sessionId: id }, 'session.closed');
  const closed = await engine.ask(request, 'context.view');
  expect(closed.report).toMatchObject({
    input: 1_000,
    output: 500,
    cost: 0.007,
    window: null,
    windowSource: null,
  });
  const gone = await engine.ask({ type: 'context.report', sessionId: 'gone' }, 'context.view');
  expect(gone).toMatchObject({ report: null, error: '세션을 열지 못했습니다: bad session id' });
});

const begun = [{ usage: { input: 1_000 } }, { text: 'so' }];
const push = { tool: 'PowerShell', input: { command: 'git push' } };
test.each<[how: string, answers: Answer[], input: number, stopAt?: 'text' | 'approval']>([
  ['was stopped', [[...begun, { wait: 60_000 }]], 1_000, 'text'],
  ['broke off', [[...begun, { cut: true }]], 1_000],
  ['was refused at its end', [[...begun, { stop: 'refusal' }]], 1_000],
  ['came after a busy moment', [[begun[0]!, { error: 'overloaded_error' }], begun], 1_000],
  ['the judge of auto mode had begun', [[...begun, push]], 2_000, 'approval'],
])('an answer that %s has cost what its service said at its beginning', async (_, answers, input, stopAt) => {
  engine = await TestEngine.start();
  const id = await engine.newSession('auto');
  engine.models.script(answers);
  engine.models.script([[...begun, { cut: true }]], 'classifier');
  const run = engine.run(id, 'go');
  if (stopAt) {
    await run.until(stopAt);
    engine.controller.handle({ type: 'run.cancel', runId: run.id });
  }
  await run.done();
  expect(run.all('usage').at(-1)).toMatchObject({ input });
  engine.restart();
  const { view } = await engine.ask({ type: 'session.open', sessionId: id }, 'session.view');
  expect(view).toMatchObject({ input });
});

test('wherever the page hears of tokens, it hears how many came out of the cache', async () => {
  engine = await TestEngine.start({}, { ui: { promptSuggestion: true } });
  const id = await engine.newSession();
  const suggestions = () => engine.outputs.filter(output => output.type === 'suggestion.text');
  engine.run(id, 'hello');
  await engine.until(() => suggestions()[0]);
  const run = engine.run(id, 'and now?');
  await engine.until(() => suggestions()[1]);
  const recap = await engine.ask({ type: 'recap.make', sessionId: id, auto: false }, 'recap.text');
  const open = { type: 'session.open', sessionId: id } as const;
  const { view } = await engine.ask(open, 'session.view');
  engine.restart();
  const { view: later } = await engine.ask(open, 'session.view');
  const heard = [run.all('usage').at(-1), suggestions()[1], recap, view, later];
  const { cacheRead } = heard[0]!;
  expect(cacheRead).toBeGreaterThan(0);
  expect(heard).toMatchObject(heard.map(() => ({ cacheRead })));
});

test('the state of a session and of all that it needs, as far as it can be found out', async () => {
  const server = (name: string) => ({ mcp_servers: [{ name, command: './no-such-program' }] });
  engine = await TestEngine.start({ env: { PATH: '' } }, { ...server('mine'), lsp: { go: 5 } });
  mkdirSync(join(engine.folder, '.oru'));
  writeFileSync(join(engine.folder, '.oru', 'config.json'), JSON.stringify(server('broken')));
  engine.agree();
  const memory = remember();
  mkdirSync(join(engine.dataDir, 'agents'));
  writeFileSync(join(engine.dataDir, 'agents', 'a.md'), 'no frontmatter');
  const account = {
    models: [],
    defaultModel: null,
    signedIn: false,
    server: null,
    serverName: null,
    apiUrl: null,
  };
  engine.controller.setAccount({ type: 'host.account', ...account });
  const sessionId = await engine.newSession('plan');
  await engine.until(() => {
    const view = engine.outputs.findLast(output => output.type === 'mcp.view')?.state;
    return [...(view?.projects ?? []), view].every(list => list?.servers[0]?.state === 'failed');
  });
  const { data } = await engine.ask({ type: 'status.report', sessionId }, 'status.view');
  expect(data).toEqual({
    sessionId,
    cwd: engine.folder,
    model: 'practice-1',
    modelSource: 'anthropic, anthropic',
    modelProblem: null,
    vision: null,
    startModeLayer: 'user',
    contextTokens: 0,
    window: null,
    mcp: { total: 1, connected: 0, failures: [expect.stringMatching(/^broken: ./)] },
    agents: { count: 1, problem: expect.stringMatching(/^하위 에이전트 정의: .*a\.md: missing frontmatter/) },
    settingsProblems: [],
    hooksProblem: null,
    instructions: [],
    memory: { enabled: false, digests: 1, dir: memory, index: join(memory, 'MEMORY.md') },
    dataDir: engine.dataDir,
    dataDirWritable: true,
    permissions: [],
    lsp: expect.stringContaining('lsp.go must be an object'),
    lspProblem: expect.stringMatching(/^lsp 설정이 잘못되어 실행하지 않았습니다: .*lsp\.go/),
    telemetry: { route: '', problem: null, sent: 0, dropped: 0, lastFailure: null },
  });
  expect(readdirSync(engine.dataDir).filter(name => name.includes('doctor'))).toEqual([]);

  const { data: alone } = await engine.ask({ type: 'status.report', sessionId: 'gone' }, 'status.view');
  expect(alone).toMatchObject({ sessionId: null, cwd: null, model: 'practice-1', memory: null, lsp: null });
  expect(alone.mcp.failures).toEqual([expect.stringMatching(/^mine: ./)]);
});

test.each([
  ['has no key', true, 'keyless', /^model keyless의 API 키가 없습니다/],
  ['is not listed', true, 'gone', '모델 목록에 없습니다'],
  ['belongs to an account that is signed out', false, 'gone', '로그인하지 않았습니다'],
])('the model of a session %s', async (_what, devModels, model, problem) => {
  engine = await TestEngine.start(
    { devModels, env: {} },
    { models: [{ id: 'keyless', provider: 'openai' }] },
  );
  const sessionId = await engine.newSession();
  engine.controller.handle({ type: 'session.update', sessionId, model });
  const { data } = await engine.ask({ type: 'status.report', sessionId }, 'status.view');
  expect(data).toMatchObject({ model, modelProblem: expect.stringMatching(problem) });
});
