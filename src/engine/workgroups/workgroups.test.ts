/*
 * Runs whole engines against a local dispatch service, with scripted model answers, and follows
 * workgroups from the plan to their end. `orchestrator` prepares a repository with two member
 * folders and a session that is online; a test then sends commands to the controller and waits for
 * what the engine puts out. `engine.outputs` keeps growing, and the waits search all of it, so
 * tests empty it before they wait for words that have come before. Closing, restarting and
 * compacting sessions in between shows what of a group outlives them.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startDispatchService } from '../../../practice/dispatch-service/server.ts';
import { onComputer } from '../../../testing/dispatch-computer.ts';
import { TestEngine } from '../../../testing/engine.ts';
import type { Workgroup } from '../../shared/dispatch/workgroups.ts';
import { upsertModelRow } from '../models/table/model-table.ts';

/**
 * Gives a computer whose folder is a git repository, as the exclude file that members are written
 * into belongs to one. The service is closed when the test finishes, whether it passed or not.
 */
async function orchestrator(more: object = {}) {
  const service = await startDispatchService({ userOf: () => 'alice' });
  onTestFinished(() => service.close());
  const here = await onComputer(service, more);
  const { engine } = here;
  execFileSync('git', ['init', '-q', engine.folder]);
  for (const name of ['api', 'web']) {
    mkdirSync(join(engine.folder, name, '.oru'), { recursive: true });
    writeFileSync(join(engine.folder, name, '.oru', 'workflow.json'), '{}');
  }
  const sessionId = await here.online('orchestrator');
  // The first word is the subcommand and the rest goes on as one string: `create --yes
  // tester=./web` gives `sub` "create" and `args` "--yes tester=./web". The command is only handed
  // over here, so a test has to wait for its effect.
  const command = (text: string) => {
    const [sub = '', ...rest] = text.split(' ');
    const request = { type: 'workgroup.command', sessionId, sub, args: rest.join(' ') };
    engine.controller.handle(request as Parameters<typeof engine.controller.handle>[0]);
  };
  return { ...here, service, sessionId, command };
}
const notices = (engine: TestEngine) =>
  engine.outputs.flatMap(output => (output.type === 'session.notice' ? [output.text] : []));
/**
 * Gives the first notice that contains the text, also one from before the call. An earlier notice
 * with the same words would end the wait at once.
 */
const told = (engine: TestEngine, text: string) =>
  engine.until(() => notices(engine).find(notice => notice.includes(text)));
/**
 * The latest list counts, since every output of this type carries the sessions as they were at
 * that moment.
 */
const rows = (engine: TestEngine) => {
  const list = engine.outputs.findLast(output => output.type === 'sessions.rows');
  return (list as { sessions: { id: string; title: string; open: boolean }[] }).sessions;
};

test('members are planned, started, bound, and end with a word; after a kill they are back', async () => {
  const { engine, sessionId, command, service, signIn, call } = await orchestrator();
  // One unknown role is enough to refuse the command, though the other two are good; the same
  // command without it gives a plan.
  command('create tester=./web developer-backend-go=./api api=./x');
  await told(engine, '"api" 페르소나는 없습니다');
  command('create tester=./web developer-backend-go=./api');
  const plan = await told(engine, '다음 담당을 백그라운드로 시작하고');
  expect(plan).toMatch(/ {2}tester +web {2}\(모델 기본\)/);
  command('confirm');
  const bound = await told(engine, '을(를) 만들었습니다 — 백그라운드 담당');
  expect(bound).toContain('이제 /web/ /api/를 무시합니다');
  // The two lines come in the order of the plan, web before api, and close the file.
  expect(readFileSync(join(engine.folder, '.git', 'info', 'exclude'), 'utf8')).toMatch(
    /\n\/web\/\n\/api\/\n$/,
  );
  expect(await call({ call: 'workgroups' })).toMatchObject({ leads: true });
  // The first confirm has used up the plan, so a second one cannot start the members again.
  command('confirm');
  await told(engine, '확인할 계획이 없습니다');
  const members = rows(engine).filter(({ title }) => /^(tester|developer-backend-go) \(/.test(title));
  expect(members.map(({ open }) => open)).toEqual([true, true]);
  // Nobody is shown another session for it.
  expect(engine.outputs.findLast(({ type }) => type === 'session.view')).toMatchObject({
    view: { id: sessionId },
  });

  // The members come back when their orchestrator is opened, not with the restart itself. The
  // notice says so, and three sessions are then open: the orchestrator and its two members.
  engine.restart();
  await signIn();
  await engine.ask({ type: 'session.open', sessionId }, 'session.view');
  await told(engine, '백그라운드 담당 2명이 자기 세션으로 다시 시작했습니다');
  expect(rows(engine).filter(({ open }) => open)).toHaveLength(3);
  command('end');
  await told(engine, '백그라운드 담당 2명을 끝냈습니다');
  await engine.until(() => engine.outputs.some(({ type }) => type === 'workgroup.ended'));
  expect(await call({ call: 'workgroups' })).toMatchObject({ leads: false });
  // Members close some time after the word that they have ended, so this waits until the
  // orchestrator alone is open.
  await engine.until(() => rows(engine).filter(({ open }) => open).length === 1);
  expect(service.exchange.sessions.size).toBeGreaterThan(0);
});

// Ending has to be answered even where no service was ever reached, or a page that waits for
// `workgroup.ended` would wait for good.
test('without the service nobody can be left in a group', async () => {
  const engine = await TestEngine.start();
  onTestFinished(() => engine.close());
  const sessionId = await engine.newSession();
  await engine.ask({ type: 'workgroup.command', sessionId, sub: 'end' }, 'workgroup.ended');
});

test('a member writes nothing outside its folder, whoever runs it, until the user chooses another mode', async () => {
  const { engine, command } = await orchestrator();
  command('create --yes tester=./web');
  await told(engine, '백그라운드 담당 1명');
  const member = rows(engine).find(({ title }) => title === 'tester (web)')!.id;
  // It may write to the temporary folder, where this test lives.
  for (const name of ['TMPDIR', 'TEMP']) vi.stubEnv(name, join(engine.base, 'temp'));
  onTestFinished(() => void vi.unstubAllEnvs());
  // Runs the member with one scripted Write and gives `isError` for each tool that ended, so
  // `[true]` means that the write was refused.
  const write = async (path: string) => {
    engine.models.script([{ tool: 'Write', input: { file_path: path, content: 'x' } }, { text: 'done' }]);
    const run = engine.run(member, 'write', { cwd: join(engine.folder, 'web') });
    await run.done();
    return run.all('tool_end').map(({ isError }) => isError);
  };
  expect(await write('inside.txt')).toEqual([false]);
  expect(await write('../outside.txt')).toEqual([true]);
  // `join` resolves the `..`, so this is the plain absolute path of the same file; the line above
  // tries it as a relative one.
  expect(await write(join(engine.folder, 'web', '..', 'outside.txt'))).toEqual([true]);
  expect(JSON.stringify(engine.models.requests.at(-1)!.body)).toContain('워크그룹 담당의 공통 규칙');
  // The limit belongs to the member's session and not to the running group: the session is closed
  // with the group, opened by itself, and still may not write outside.
  command('end');
  await engine.until(() => !rows(engine).find(({ id }) => id === member)!.open);
  await engine.ask({ type: 'session.open', sessionId: member }, 'session.view');
  expect(await write('../outside.txt')).toEqual([true]);
  engine.controller.handle({ type: 'session.update', sessionId: member, mode: 'acceptEdits' });
  engine.controller.handle({ type: 'session.update', sessionId: member, mode: 'bypassPermissions' });
  // The same write that was refused three times goes through once the user has changed the mode.
  expect(await write('../outside.txt')).toEqual([false]);
});

test('a member out of sight waits for its background task; where the user types, the run ends', async () => {
  const { engine, command } = await orchestrator();
  command('create --yes tester=./web');
  await told(engine, '백그라운드 담당 1명');
  const member = members(engine, 'tester')[0]!.id;
  const input = { subagent_name: 'general-purpose', prompt: 'aside', description: 'aside' };
  // Starts a background task that cannot finish before `begun` is called, and gives all the text
  // of the run. The executor of a promise runs at once, so `begun` is already the real resolver
  // when the script is set.
  const work = async (more: object) => {
    let begun = () => {};
    const waits = new Promise<void>(resolve => {
      begun = resolve;
    });
    // The member and its subagent ask the model at about the same time, so either may come first.
    // Both places in the script therefore hold this function, which tells them apart: the
    // conversation that has seen "task started" is the member's, and the other one is held back.
    const answer = ({ messages }: { messages: object[] }) =>
      JSON.stringify(messages).includes('task started')
        ? [{ text: 'begun' }]
        : [{ until: waits }, { text: 'x' }];
    engine.models.script([[{ tool: 'Agent', input }], answer, answer, [{ text: 'heard' }]]);
    const run = engine.run(member, 'work', { cwd: join(engine.folder, 'web'), ...more });
    // A hidden run stays open for its task, so waiting for its end here would hang; its notice is
    // the sign to let the task go. The other run has to end while the task is still held.
    if ('hidden' in more) await run.until('notice');
    else await run.done();
    begun();
    await run.done();
    return run.text;
  };
  // The hidden run hears of the finished task and answers once more, which adds "heard" to
  // "begun". The visible one stops after "begun".
  expect(await work({ hidden: true })).toBe('begunheard');
  expect(await work({})).toBe('begun');
});

test('the turns of a loop wait while the user has stopped the session', async () => {
  const { engine, sessionId, call } = await orchestrator();
  let end = () => {};
  const waits = new Promise<void>(resolve => {
    end = resolve;
  });
  // The first answer is held so that the session is still running when the loop delivers its turn;
  // "led" is for the turn that has waited.
  engine.models.script([[{ until: waits }, { text: 'done' }], { text: 'led' }]);
  const run = engine.run(sessionId, 'work');
  await engine.until(() => engine.models.requests.length > 0);
  engine.controller.handle({ type: 'loops.report', sessionIds: [sessionId] });
  await call({ call: 'wgAuto', on: false });
  // What a running session is given waits there at once.
  engine.controller.handle({ type: 'loop.deliver', sessionId, text: '/workgroup tick' });
  // Checked without any wait, because a turn let through would already be in the queue. Once
  // `wgAuto` is on again, the turn held back arrives there.
  expect(run.all('queue')).toEqual([]);
  await call({ call: 'wgAuto', on: true });
  const { items } = await run.until('queue');
  expect(items).toMatchObject([{ text: expect.stringMatching(/^\*\*워크그룹 오케스트레이터 회차/) }]);
  end();
  await run.done();
});

test('a turn of an orchestrator tells it of its members, and its report goes to the next session', async () => {
  const { engine, sessionId } = await orchestrator();
  const elsewhere = {
    id: 'elsewhere',
    provider: 'openai',
    baseUrl: 'https://models.test',
    key: 'k',
  } as const;
  upsertModelRow(join(engine.dataDir, 'settings.json'), elsewhere);
  // Asks for a turn and gives the text meant for that session. It takes the last input already
  // there, so it suits one call for each session; a second call could get the first text again.
  const turnOf = async (id: string) => {
    engine.controller.handle({ type: 'workgroup.command', sessionId: id, sub: 'tick' });
    const input = await engine.until(() =>
      engine.outputs.findLast(output => output.type === 'remote.input' && output.sessionId === id),
    );
    return (input as { text: string }).text;
  };
  const text = await turnOf(sessionId);
  expect(text).toMatch(/^\*\*워크그룹 오케스트레이터 회차\*\*/);
  expect(text).toContain('이 세션이 띄운 백그라운드 담당 없음');
  // This answer ends a turn that began with the orchestrator's title, and so becomes the report
  // that is left for the folder.
  engine.models.script([{ text: '원장 r3 · 대기 없음' }]);
  await engine.run(sessionId, text).done();
  const report = '원장 r3 · 대기 없음';
  expect(await turnOf(await engine.newSession())).toContain(report);
  // It was said to a model on the user's own machine.
  expect(await turnOf(await engine.newSession('default', elsewhere.id))).not.toContain(report);
  // Deleting the session takes its report along, so a new session that could have read it a moment
  // ago no longer finds it.
  await engine.ask({ type: 'session.delete', sessionId }, 'sessions.rows');
  expect(await turnOf(await engine.newSession())).not.toContain(report);
});

test("a yes to the plan covers what it names of the members' folders, and their leader hears of the rest", async () => {
  const { engine, sessionId, command } = await orchestrator();
  const web = join(engine.folder, 'web');
  // Each name becomes a hook that appends itself to the file `ran`, so that file shows afterwards
  // which hooks ran and how often.
  const bring = (...names: string[]) => {
    const UserPromptSubmit = names.map(name => ({ command: `echo ${name} >> ran` }));
    writeFileSync(join(web, '.oru', 'config.json'), JSON.stringify({ hooks: { UserPromptSubmit } }));
  };
  bring('planned');
  command('create tester=./web');
  await told(engine, 'tester: hook UserPromptSubmit: echo planned >> ran');
  // The settings change between the plan and the yes: "planned" was shown to the user, "later" was
  // not.
  bring('planned', 'later');
  command('confirm');
  await told(engine, '백그라운드 담당 1명');
  const member = members(engine, 'tester')[0]!.id;
  await engine.run(member, 'work', { cwd: web }).done();
  // One run has left one line, so the hook from the plan ran once and the added one did not. The
  // notice about the added one goes to the orchestrator's session, with the folder to trust.
  expect(readFileSync(join(web, 'ran'), 'utf8')).toBe('planned\n');
  expect(engine.outputs).toContainEqual({
    type: 'session.notice',
    sessionId,
    text: expect.stringMatching(/쓰지 않습니다: hook UserPromptSubmit: echo later >> ran$/),
    trust: web,
  });
});

test('a turn refers to the whole instruction only while the conversation has it', async () => {
  const { engine, sessionId, command } = await orchestrator();
  const inputs = () =>
    engine.outputs.flatMap(output => (output.type === 'remote.input' ? [output.text] : []));
  // Counts the inputs before the command and waits for the one at that index, so an earlier turn
  // cannot be taken for the new one. The text is then run, as the conversation must really contain
  // it.
  const turn = async () => {
    const count = inputs().length;
    command('tick');
    const text = await engine.until(() => inputs()[count]);
    await engine.run(sessionId, text).done();
    return text.includes('짧은 판') ? 'short' : 'whole';
  };
  expect([await turn(), await turn()]).toEqual(['whole', 'short']);
  // The refused prompt makes the engine compact the conversation, and the second answer serves the
  // compaction or what follows it.
  engine.models.script([{ status: 400, message: 'prompt is too long' }, { text: 'ok' }]);
  const run = engine.run(sessionId, 'go');
  await run.done();
  expect(run.all('compact')).toHaveLength(1);
  // One short turn has passed, and by the count alone four more would follow. That the next one is
  // whole shows that compacting has reset it.
  expect([await turn(), await turn()]).toEqual(['whole', 'short']);
});

const goOnText = /^이전 실행이 oru 재시작으로 끊겼습니다/;
/**
 * Closed sessions are left out, so an empty list means that the member has ended, although its
 * conversation is still there.
 */
const members = (engine: TestEngine, role: string) =>
  rows(engine).filter(({ title, open }) => open && `${title}`.startsWith(`${role} (`));

test.each(['is closed and at once open again', 'goes with a quit'])(
  'a member whose orchestrator %s in the middle of its work goes on with it',
  async how => {
    const { engine, sessionId, command, signIn } = await orchestrator();
    command('create --yes tester=./web planner=./api');
    await told(engine, '백그라운드 담당 2명');
    const member = members(engine, 'tester')[0]!.id;
    // The second answer takes ten minutes, far longer than the test, so the run is surely cut off
    // in the middle of its work.
    engine.models.script([{ text: 'so' }, { wait: 600_000 }]);
    const run = engine.run(member, 'work', { cwd: join(engine.folder, 'web') });
    await run.until('text');
    if (how.includes('quit')) {
      engine.controller.cancelAll();
      await engine.controller.closeServers(2_000);
      engine.restart();
      signIn();
    } else {
      engine.controller.handle({ type: 'session.close', sessionId });
    }
    // The notice about the members may come again in the same words, so the old outputs have to go
    // before the session is opened.
    engine.outputs.length = 0;
    await engine.ask({ type: 'session.open', sessionId }, 'session.view');
    const back = await told(engine, '자기 세션으로 다시 시작했습니다');
    // The planner was idle, so both members are back but the tester alone is named as going on.
    expect(back).toMatch(/담당 2명이 .* · 끊긴 실행을 이어 갑니다: tester$/);
    const inputs = () =>
      engine.outputs.flatMap(output =>
        output.type === 'remote.input' && output.sessionId === member ? [output.text] : [],
      );
    await engine.until(() => inputs().length > 0);
    // Exactly one input: the member is told once to go on, in the session it had before and not in
    // a new one.
    expect(inputs()).toEqual([expect.stringMatching(goOnText)]);
    expect([members(engine, 'tester'), members(engine, 'planner')]).toMatchObject([[{ id: member }], [{}]]);

    // What the user has stopped himself is not taken up again.
    engine.models.script([{ text: 'so' }, { wait: 600_000 }]);
    const again = engine.run(member, inputs()[0]!, { cwd: join(engine.folder, 'web') });
    await again.until('text');
    engine.controller.handle({ type: 'run.cancel', runId: again.id });
    await again.done();
    engine.controller.handle({ type: 'session.close', sessionId });
    engine.outputs.length = 0;
    await engine.ask({ type: 'session.open', sessionId }, 'session.view');
    // The pattern ends with the sentence, so it fails if the notice still names a member that goes
    // on.
    expect(await told(engine, '자기 세션으로 다시 시작했습니다')).toMatch(/다시 시작했습니다$/);
  },
);

test.each(['end', 'remove'])(
  'what waits in a member comes back with its orchestrator, and is given up at %s',
  async how => {
    const { engine, sessionId, command, call } = await orchestrator();
    command('create --yes tester=./web');
    await told(engine, '을(를) 만들었습니다 — 백그라운드 담당');
    const member = members(engine, 'tester')[0]!.id;
    const given = (id: string) =>
      engine.outputs.flatMap(output =>
        output.type === 'remote.input' && output.sessionId === id ? [output.text] : [],
      );
    const { groups } = (await call({ call: 'workgroups' })) as { groups: Workgroup[] };
    // Nobody runs this request in the member, so it is still undone when the orchestrator closes.
    await call({ call: 'wgSend', id: groups[0]!.id, to: 'tester', title: '일곱째 일', body: '부탁합니다.' });
    await engine.until(() => given(member).length > 0);
    engine.controller.handle({ type: 'session.close', sessionId });
    await engine.until(() => members(engine, 'tester').length === 0);
    engine.outputs.length = 0;
    await engine.ask({ type: 'session.open', sessionId }, 'session.view');
    // The outputs were emptied, so this is a second delivery of the request, made after the
    // members have come back.
    await engine.until(() => given(member).length > 0);

    const alias = groups[0]!.members.find(({ self }) => !self)!.alias;
    command(how === 'end' ? how : `remove ${alias}`);
    await engine.until(() => given(sessionId).length > 0);
    // Both ways of ending give the request back to the one who sent it, once, with its title and
    // the word that it was not done.
    expect(given(sessionId)).toEqual([expect.stringMatching(/하지 못한 요청: 일곱째 일\n\n못 했습니다: /)]);
    await engine.until(() => members(engine, 'tester').length === 0);
    engine.outputs.length = 0;
    // Opened by itself, the former member has the default mode, and the request that was given up
    // must not turn up again on either side.
    const { view } = await engine.ask({ type: 'session.open', sessionId: member }, 'session.view');
    expect(view).toMatchObject({ mode: 'default' });
    // Whatever it is given by itself comes before this.
    await engine.run(member, 'hello', { cwd: join(engine.folder, 'web') }).done();
    expect([given(member), given(sessionId)]).toEqual([[], []]);
  },
);

test('a compacted orchestrator and a compacted member stay what they are', async () => {
  const { engine, sessionId, command, service } = await orchestrator();
  command('create --yes tester=./web');
  await told(engine, '백그라운드 담당 1명');
  await told(engine, 'registered as project');
  // Compacting goes on in a new session, whose id is returned. What follows has to use that id,
  // since the old one no longer stands for the member or the orchestrator.
  const compact = async (id: string, cwd: string) => {
    await engine.run(id, 'hello', { cwd }).done();
    const request = { type: 'session.compact', sessionId: id, directive: null } as const;
    const { to, warning } = await engine.ask(request, 'session.continued');
    // Its role has come along.
    expect(warning).not.toContain('페르소나');
    return to!;
  };
  const web = join(engine.folder, 'web');
  const before = members(engine, 'tester')[0]!.id;
  const member = await compact(before, web);
  engine.outputs.length = 0;
  // The member is compacted first, so its new id must already be known to the team when the team
  // itself moves to another id.
  const lead = await compact(sessionId, engine.folder);
  await told(engine, 'registered as project');
  expect(service.orchestrators.products.get('alice/project')!.key).toContain(lead);
  // Exactly one tester is open, the compacted one: neither the old session nor a second start is
  // left beside it.
  expect(members(engine, 'tester').map(({ id }) => id)).toEqual([member]);

  engine.controller.handle({ type: 'workgroup.command', sessionId: lead, sub: 'tick' });
  const input = await engine.until(() => engine.outputs.find(output => output.type === 'remote.input'));
  expect((input as { text: string }).text).toMatch(/- tester \(tester-\w{4}\) · 폴더 .*web · 실행 중/);
  for (const name of ['TMPDIR', 'TEMP']) vi.stubEnv(name, join(engine.base, 'temp'));
  onTestFinished(() => void vi.unstubAllEnvs());
  engine.models.script([{ tool: 'Write', input: { file_path: '../x', content: 'x' } }, { text: 'done' }]);
  const run = engine.run(member, 'write', { cwd: web });
  await run.done();
  // The limit on writing and the rules in the system prompt have both passed to the new session.
  expect(run.all('tool_end')).toMatchObject([{ isError: true }]);
  const { system } = engine.models.requests.at(-1)!.body;
  expect(JSON.stringify(system)).toContain('워크그룹 담당의 공통 규칙');

  // Its folder is still taken, and it ends with the orchestrator that goes on.
  engine.controller.handle({
    type: 'workgroup.command',
    sessionId: lead,
    sub: 'add',
    args: '--yes tester=web',
  });
  await told(engine, '다른 oru 담당이 이미 tester (');
  // Closing the new session ends the member and takes the orchestrator off the service, which
  // shows that both hang on the new id.
  engine.controller.handle({ type: 'session.close', sessionId: lead });
  await engine.until(() => members(engine, 'tester').length === 0);
  await expect.poll(() => service.orchestrators.products.size).toBe(0);
});

test('the orchestrator of one folder asks that of another for work, and nobody has to allow it', async () => {
  const service = await startDispatchService({ userOf: () => 'alice' });
  onTestFinished(() => service.close());
  // Each call is a computer of its own on the shared service, so the two orchestrators can meet
  // only there.
  const start = async (product: string) => {
    const { engine, online } = await onComputer(service);
    execFileSync('git', ['init', '-q', engine.folder]);
    const origin = `https://git.example.com/team/${product}.git`;
    execFileSync('git', ['-C', engine.folder, 'remote', 'add', 'origin', origin]);
    const sessionId = await online();
    engine.controller.handle({ type: 'workgroup.command', sessionId, sub: 'create', args: '--solo' });
    // The name comes from the remote's address, without the prefix and in lower case:
    // "Workflow-Project-Shop" is registered as "shop", and "app" stays as it is.
    await told(engine, `registered as ${product.replace('Workflow-Project-', '').toLowerCase()} (solo: `);
    return { engine, sessionId };
  };
  const [shop, app] = [await start('Workflow-Project-Shop'), await start('app')];
  const sent = { to: { product: 'app' }, kind: 'request', title: '가격', body: '더해 주세요' };
  shop.engine.models.script([{ tool: 'mcp__dispatch-orch__orch_send', input: sent }, { text: 'sent' }]);
  // The default mode is named so that a tool that needs a yes would ask for it; the empty list of
  // approvals then means something.
  const run = shop.engine.run(shop.sessionId, 'ask', { mode: 'default' });
  await run.done();
  expect([run.all('approval'), run.all('tool_end')]).toMatchObject([[], [{ isError: false }]]);
  const input = await app.engine.until(() =>
    app.engine.outputs.find(output => output.type === 'remote.input'),
  );
  expect(input).toMatchObject({ sessionId: app.sessionId, text: expect.stringContaining('더해 주세요') });
});
