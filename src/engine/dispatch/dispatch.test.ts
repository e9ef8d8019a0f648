/*
 * Drives whole practice computers against one dispatch service started in the test's own process,
 * and checks what becomes of messages and requests between their sessions. A test makes its
 * service first, then its computers, brings sessions online, and sends through `call`; results
 * show in each engine's list of outputs. There `remote.input` means that a request was handed to a
 * session, and `session.notice` that the user was told something instead. The outputs stay through
 * a restart or a leave, so counts add up over all starts of a program. Waiting is done on
 * conditions, since delivery runs on its own.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { keyOf } from '../../../practice/dispatch-service/exchange.ts';
import { type DispatchService, startDispatchService } from '../../../practice/dispatch-service/server.ts';
import { groupOfTwo, onComputer } from '../../../testing/dispatch-computer.ts';
import { waiting } from '../../../testing/waiting.ts';
import { SessionStore } from '../sessions/store.ts';

/**
 * Every test has a service of its own, closed when the test finishes, also when it fails. The
 * token 'alice' stands for the user alice; with another token there is no user.
 */
async function service(): Promise<DispatchService> {
  const started = await startDispatchService({ userOf: token => (token === 'alice' ? 'alice' : null) });
  onTestFinished(() => started.close());
  return started;
}

const peer = (sessionId: string) => ({ clientKind: 'oru-windows', sessionId });

test('a person sends a request to a session on another computer, where it waits to be read', async () => {
  const dispatch = await service();
  const [here, there] = [await onComputer(dispatch), await onComputer(dispatch)];
  await here.online();
  const other = await there.online();
  const receipt = await here.call({ call: 'send', to: peer(other), title: '검토', body: '부탁합니다.' });
  expect(receipt).toEqual({ recipients: 1, e2e: 'encrypted for 1 device(s)' });
  // The send resolves before the other computer has noticed the message, so its state has to be
  // waited for.
  await there.engine.until(() => there.state().unread === 1);
  expect(there.state().unreadBy).toEqual({ [other]: 1 });
  const { messages } = await there.call({ call: 'inbox' });
  const [listed] = messages as { id: string; title: string; body: string }[];
  // The list gives the title but leaves the body empty; the text comes only when the message is
  // read by its id.
  expect(listed).toMatchObject({ title: '검토', body: '', e2e: 'verified' });
  expect(await there.call({ call: 'read', id: listed!.id })).toMatchObject({
    body: '부탁합니다.',
    e2e: 'verified',
  });
  expect(there.state().unread).toBe(0);
  // A message sent to a session, outside a workgroup, lands in the inbox and starts nothing here.
  expect(there.engine.outputs.some(({ type }) => type === 'remote.input')).toBe(false);
});

test('a message whose answer was lost may be sent again: it is there once, and done once', async () => {
  const dispatch = await service();
  const { lead, member, worker, id } = await groupOfTwo(dispatch);
  // Sends the same request twice. The first answer is lost, so the sender hears that arrival is
  // unknown; the second try has to succeed. `loseNext` is set anew in each round, before the call
  // that it is meant for.
  const sent = async (request: Parameters<typeof lead.call>[0]) => {
    dispatch.loseNext = true;
    await expect(lead.call(request)).rejects.toThrow(/^도착했는지 알 수 없습니다/);
    expect(await lead.call(request)).toMatchObject({ recipients: 1 });
  };
  await sent({ call: 'send', to: peer(worker), title: '검토', body: '부탁합니다.' });
  expect(await member.call({ call: 'inbox' })).toMatchObject({ unread: 1, messages: [{ title: '검토' }] });
  await member.engine.until(() => member.state().unread === 1);
  // Entry 0 is the first delivery and entry 1 the copy from the second try. The copy is marked as
  // read though nobody read it, which is why the inbox shows one unread message and not two.
  const copy = dispatch.exchange.delivered[1]!;
  expect(copy.isRead).toBe(true);
  await expect(member.call({ call: 'read', id: copy.message.id })).rejects.toThrow(/^이미 받은 메시지가/);

  const given = () => member.engine.outputs.filter(({ type }) => type === 'remote.input').length;
  await sent({ call: 'wgSend', id, to: 'tester', title: '시험', body: '돌려 주세요.' });
  // One read delivery is the copy from above; the other two are both deliveries of '시험', the first
  // as well as its repetition.
  await expect.poll(() => dispatch.exchange.delivered.filter(({ isRead }) => isRead)).toHaveLength(3);
  await lead.call({ call: 'wgSend', id, to: 'tester', title: '다음', body: '돌려 주세요.' });
  // Two is the sum of one input for '시험', sent twice, and one for '다음'.
  await member.engine.until(() => given() === 2);
  expect(member.engine.outputs.filter(({ type }) => type === 'session.notice')).toEqual([]);
});

test('a member of a workgroup does what another asks by itself, and the answer is the one it owes', async () => {
  const dispatch = await service();
  const { lead, member, worker, id } = await groupOfTwo(dispatch);
  // Has to be set before the send. In spite of it the member must have a single input when the
  // test ends.
  dispatch.repeatNext = true;
  await lead.call({ call: 'wgSend', id, to: 'tester', title: '시험', body: '돌려 주세요.' });
  // `until` hands back what its condition found, so the output can be used directly.
  const input = await member.engine.until(() =>
    member.engine.outputs.find(output => output.type === 'remote.input'),
  );
  const { text, sessionId } = input as unknown as { text: string; sessionId: string };
  expect(sessionId).toBe(worker);
  expect(text).toContain('title: 시험\n\n돌려 주세요.');

  // What the model will say: one call of the send tool, then a closing text. It can be built only
  // after the request has come, because the id in `reply_to` is taken out of the request's own
  // text.
  const sends = (to: string, hop: number) => [
    {
      tool: 'mcp__dispatch__dispatch_send',
      input: {
        kind: 'reply',
        reply_to: /"reply_to|reply_to "([^"]+)"/.exec(text)![1],
        to: { kind: 'workgroup_member', workgroup_id: id, alias: to },
        title: '끝',
        body: '통과',
        extensions: { execution: { auto: true, workgroup_id: id, hop } },
      },
    },
    { text: 'done' },
  ];
  member.engine.models.script(sends('orchestrator', 1));
  // The mode is 'default', and still no approval may be asked for this answer: the check below
  // wants an empty list.
  const run = member.engine.run(worker, text, { mode: 'default' });
  await run.done();
  expect(run.all('approval')).toEqual([]);
  expect(run.all('tool_end')).toMatchObject([{ isError: false }]);
  expect(await lead.engine.until(() => lead.inputs()[0])).toContain(
    'This is an answer to an earlier request',
  );
  expect(member.inputs()).toHaveLength(1);
});

test('a model that asks others hears where the answer will be, and what opens a member that is closed', async () => {
  const dispatch = await service();
  const { lead, leader, member, worker, id } = await groupOfTwo(dispatch);
  // Lets the leader's model make one tool call and returns the preview of its result, which is
  // what the model hears about the answer. The script holds two turns, the call and a closing
  // text, so that the run can end.
  const sent = async (tool: string, to: unknown) => {
    lead.engine.models.script([[{ tool, input: { to, title: '시험', body: '…' } }], [{ text: 'done' }]]);
    const run = lead.engine.run(leader, 'ask');
    await run.done();
    return run.all('tool_end')[0]!.preview;
  };
  const toMember = { kind: 'workgroup_member', workgroup_id: id, alias: 'tester' };
  const comes = /답이 오면 이 세션이 저절로 이어 갑니다/;
  expect(await sent('WorkgroupSend', 'tester')).toMatch(comes);
  expect(await sent('mcp__dispatch__dispatch_send', toMember)).toMatch(comes);
  // From here on the leader's side does not go on by itself, so the model is told that the answer
  // will lie among the received requests.
  await lead.call({ call: 'wgAuto', on: false });
  expect(await sent('WorkgroupSend', 'tester')).toMatch(/답은 받은 요청.*에 놓이고/);
  member.engine.controller.handle({ type: 'session.close', sessionId: worker });
  // Closing reaches the service a little later. Sending before its count has dropped from two to
  // one would still meet an open session.
  await expect.poll(() => dispatch.exchange.sessions.size).toBe(1);
  expect(await sent('WorkgroupSend', 'tester')).toMatch(
    /session is not open.* any other one when he opens it/,
  );

  await lead.call({ call: 'wgLeave', id });
  const other = await member.online();
  // The keys are in snake case because this goes in as a model's tool input; `peer` builds the
  // camel case form for calls from the page.
  const session = { kind: 'session', client_kind: 'oru-windows', session_id: other };
  expect(await sent('mcp__dispatch__dispatch_send', session)).toMatch(/답은 받은 요청.*에 놓이고/);
});

test('a member is told who works in its repository, and whose files it does not see', async () => {
  const dispatch = await service();
  const [here, there] = [await onComputer(dispatch), await onComputer(dispatch)];
  const { engine } = here;
  // A second program on the same computer: it shares the home folder of the first, and through the
  // local bus the two find each other. `there` is another computer.
  const program = await onComputer(dispatch, {}, { home: engine.base });
  for (const each of [here, program]) await each.engine.controller.startLocalBus();
  // `web` lies inside the folder that gets a `.git`, and so in the repository; `plain` lies next
  // to that folder, outside it.
  const [web, plain] = [join(engine.folder, 'web'), join(engine.base, '결제')];
  for (const folder of [join(engine.folder, '.git'), web, plain]) mkdirSync(folder);
  const leader = await here.online('orchestrator');
  // Makes a session in the given folder and then gives it its role, which needs the id from the
  // first answer.
  const member = async (cwd: string, name: string) => {
    const request = { type: 'session.create', cwd, model: 'practice-1', mode: null } as const;
    const { view } = await engine.ask(request, 'session.view');
    await engine.ask({ type: 'persona.set', sessionId: view!.id, name }, 'persona.view');
    return view!.id;
  };
  const members = [
    await member(web, 'tester'),
    await member(plain, 'translator'),
    await member(plain, 'reviser'),
    await program.online('verifier'),
    await there.online('planner'),
  ].map(peer);
  // The user's own.
  await member(web, 'architect');
  // The sessions made since then have taken its place in view, so the leader is opened again
  // before the group is made from it.
  await engine.ask({ type: 'session.open', sessionId: leader }, 'session.view');
  const { groups } = await here.call({ call: 'wgCreate', members });
  const [{ id }] = groups as [{ id: string }];
  // Sends one request to a member and reads from its text what it was told. The role serves as
  // title too, so that each request can be found again among all inputs. Without the sentence
  // about others, `beside` is empty.
  const isTold = async (to: string, computer = here) => {
    await here.call({ call: 'wgSend', id, to, title: to, body: '부탁합니다.' });
    const isMeant = (text: string) => text.includes(`\ntitle: ${to}\n`);
    const text = await engine.until(() => computer.inputs().find(isMeant));
    const [, beside = ''] = /Others work in this repository, too: (.*?)\./.exec(text) ?? [];
    return { beside, isFar: text.includes('at another computer') };
  };
  // What 'tester' should hear: the leader is named with its role, while the user's own
  // 'architect', in the same folder but not in the group, appears only as a session outside it.
  const all = 'orchestrator (orchestrator), sessions outside this group';
  expect(await isTold('tester')).toEqual({ beside: all, isFar: false });
  // 'reviser' works in the very same folder, but that folder belongs to no repository, so nobody
  // is named.
  expect(await isTold('translator')).toEqual({ beside: '', isFar: false });
  expect(await isTold('verifier', program)).toEqual({ beside: '', isFar: false });
  expect(await isTold('planner', there)).toEqual({ beside: '', isFar: true });
});

test('a request that was read is done, whatever comes between', async () => {
  const dispatch = await service();
  const { lead, member, worker, id } = await groupOfTwo(dispatch);
  await lead.call({ call: 'wgSend', id, title: '시험', body: '돌려 주세요.' });
  const { engine, inputs } = member;
  await engine.until(() => inputs().length === 1);
  // No page has started it when the program is killed.
  engine.restart();
  // Requests are handed over again when a session is first read after a start, so it has to be
  // opened. With no run begun, the second input is right, and its text must equal the first.
  await engine.ask({ type: 'session.open', sessionId: worker }, 'session.view');
  await engine.until(() => inputs().length === 2);
  expect(new Set(inputs()).size).toBe(1);
  // Running the text puts it into the transcript, and the run ends well. That settles the request:
  // after the next restart and another run the count stays at two.
  await engine.run(worker, inputs()[0]!).done();
  engine.restart();
  await engine.ask({ type: 'session.open', sessionId: worker }, 'session.view');
  await engine.run(worker, 'hello').done();
  expect(inputs()).toHaveLength(2);
});

test('a request is given once, also to a session in which the user has left a half-written text', async () => {
  const dispatch = await service();
  const { member, worker, ask } = await groupOfTwo(dispatch);
  const { engine } = member;
  const came = () => member.inputs().map(text => /title: (.*)/.exec(text)![1]);
  await ask('시험');
  await engine.until(() => came().length === 1);
  await member.leave();
  await member.comeBack(worker);
  await engine.until(() => came().length === 2);
  // Until the member is back online the send is refused. The catch turns that into null, so that
  // the poll tries again.
  await expect.poll(() => ask('다음').catch(() => null)).toMatchObject({ recipients: 1 });
  await engine.until(() => came().includes('다음'));
  // So the page does with what the window before has left, sent or not.
  engine.controller.handle({ type: 'prompts.withdraw', sessionId: worker, ids: ['left'] });
  await ask('끝');
  await engine.until(() => came().includes('끝'));
  // '시험' stands twice because the program left before a run had begun with it. The others come
  // once, and the withdrawal in between has brought none of them back.
  expect(came()).toEqual(['시험', '시험', '다음', '끝']);
});

test('a session opens whatever its lists hold, and does what is whole in them', async () => {
  const dispatch = await service();
  const { lead, member, worker, id } = await groupOfTwo(dispatch);
  const { engine, inputs } = member;
  await lead.call({ call: 'wgSend', id, title: '시험', body: '돌려 주세요.' });
  await engine.until(() => inputs().length === 1);
  await member.leave();
  const folder = new SessionStore(engine.dataDir).folder(worker);
  const [whole] = JSON.parse(readFileSync(join(folder, 'requests.json'), 'utf8'));
  // An entry that lacks its `parts` and claims to have begun. It is written ahead of the whole
  // one, so reading has to get past it to find the request that counts.
  const { parts: _, ...broken } = { ...whole, id: 'x', prompt: 'x', state: 'begun' };
  const lists = ['orch-requests', 'group-requests', 'answers', 'inbox', 'direct-requests'];
  for (const name of lists) writeFileSync(join(folder, `${name}.json`), '[null, {}]');
  writeFileSync(join(folder, 'requests.json'), JSON.stringify([broken, whole]));
  await member.comeBack(worker);
  await engine.until(() => inputs().length === 2);
  // Both inputs are the same text, so the broken entry's prompt 'x' was never given to the
  // session.
  expect(new Set(inputs()).size).toBe(1);
  await engine.run(worker, inputs()[0]!).done();
  await lead.engine.until(() => lead.engine.outputs.find(({ type }) => type === 'remote.input'));
});

test('what waits for a run when the application ends waits for its next start', async () => {
  const dispatch = await service();
  const { member, worker, ask } = await groupOfTwo(dispatch);
  const { engine } = member;
  const came = () => member.inputs().map(text => /title: (.*)/.exec(text)![1]);
  // The promise never settles, which keeps the run going until the program leaves.
  engine.models.script([[{ until: new Promise(() => {}) }, { text: 'done' }]]);
  engine.run(worker, 'hello');
  // The request must arrive in the middle of a run, so the model has to have been asked first.
  await expect.poll(() => engine.models.requests).toHaveLength(1);
  await ask('시험');
  await engine.until(() =>
    engine.outputs.some(
      output => output.type === 'session.notice' && output.passing && output.text.includes('다음 단계에'),
    ),
  );
  await member.leave();
  await member.comeBack(worker);
  await expect.poll(() => ask('다음').catch(() => null)).toMatchObject({ recipients: 1 });
  await engine.until(() => came().includes('다음'));
  // Nothing was handed over before the program left, only announced in a passing notice; so '시험'
  // is here once, from the next start.
  expect(came()).toEqual(['시험', '다음']);
});

test('requests that wait for the user still do after a restart and after a compaction', async () => {
  const dispatch = await service();
  const { lead, member, id, ...group } = await groupOfTwo(dispatch);
  let { worker } = group;
  const { engine } = member;
  const came = () => engine.outputs.filter(({ type }) => type === 'remote.input').length;
  const notices = () => engine.outputs.filter(({ type }) => type === 'session.notice').length;
  await member.call({ call: 'wgAuto', on: false });
  await engine.run(worker, 'hello').done();
  const { to } = await engine.ask(
    { type: 'session.compact', sessionId: worker, directive: null },
    'session.continued',
  );
  // Compaction goes on in a session with a new id. All that follows, the return included, is about
  // that one.
  worker = to!;
  await member.leave();
  await member.comeBack(worker);
  // A compacted session has no role.
  await engine.ask({ type: 'persona.set', sessionId: worker, name: 'tester' }, 'persona.view');
  await expect
    .poll(() => lead.call({ call: 'wgSend', id, title: '시험', body: '돌려 주세요.' }).catch(() => null))
    .toMatchObject({ recipients: 1 });
  await engine.until(() => notices() > 0);
  // Zero inputs after a notice: the switched-off state has come along into the new session and
  // through the restart.
  expect([came(), await member.call({ call: 'workgroups' })]).toMatchObject([0, { auto: false }]);

  // Another reader marks it as read for all, and the program starts once more.
  const { exchange } = dispatch;
  const reader = exchange.sessions.get(keyOf({ client_kind: 'oru-windows', session_id: worker }))!;
  // Reads the message directly at the service, past the member's program. After this the request
  // can come only from what the program itself has kept.
  const { messages } = exchange.call(reader, 'dispatch_inbox', {});
  exchange.call(reader, 'dispatch_read', { id: (messages as [{ id: string }])[0].id });
  await member.leave();
  await member.comeBack(worker);
  // Calls may fail just after the return; one that is answered shows that the program is ready.
  await expect.poll(() => member.call({ call: 'workgroups' }).catch(() => null)).not.toBeNull();
  await member.call({ call: 'wgAuto', on: true });
  await engine.until(() => came() === 1);

  // No run has begun with it when the user switches that off once more.
  await member.call({ call: 'wgAuto', on: false });
  await member.leave();
  await member.comeBack(worker);
  await expect.poll(() => member.call({ call: 'workgroups' }).catch(() => null)).not.toBeNull();
  // Still the one input from before: being switched off holds the request back over this start,
  // too. Switching on then gives it a second time, since no run had begun with it.
  expect(came()).toBe(1);
  await member.call({ call: 'wgAuto', on: true });
  await expect.poll(came, { timeout: 15_000 }).toBe(2);
}, 60_000);

test('what another session of this computer asks meanwhile is done once that is switched on again', async () => {
  const here = await onComputer(await service());
  const { engine, call } = here;
  await engine.controller.startLocalBus();
  const worker = await here.online();
  await call({ call: 'wgAuto', on: false });
  // The second session is now the one in view and does the asking, while `worker` is the one
  // asked.
  await here.online();
  await call({ call: 'send', to: peer(worker), title: '검토', body: '부탁합니다.' });
  await engine.until(() => engine.outputs.some(({ type }) => type === 'session.notice'));
  await here.leave();
  await here.comeBack(worker);
  // The bus ended with the program that was left, so the new start needs one again.
  await engine.controller.startLocalBus();
  expect(engine.outputs.some(({ type }) => type === 'remote.input')).toBe(false);
  await call({ call: 'wgAuto', on: true });
  const input = await engine.until(() => engine.outputs.find(({ type }) => type === 'remote.input'));
  expect(input).toMatchObject({ sessionId: worker, text: expect.stringContaining('title: 검토') });
});

test('a request that its run is just beginning with is not given to that run once more', async () => {
  const dispatch = await service();
  // Holds the run at its very beginning: the file `begun` shows that the hook was reached, and the
  // hook waits until `go` exists.
  const hook = { command: 'touch begun; until [ -e go ]; do sleep 0.05; done' };
  const settings = { hooks: { UserPromptSubmit: [hook] } };
  const { lead, member, worker, id } = await groupOfTwo(dispatch, settings);
  const { engine, call } = member;
  await lead.call({ call: 'wgSend', id, title: '시험', body: '돌려 주세요.' });
  const { text } = await engine.until(() => engine.outputs.find(output => output.type === 'remote.input'));
  const run = engine.run(worker, text);
  await expect.poll(() => existsSync(join(engine.folder, 'begun'))).toBe(true);
  // Switching on normally hands waiting requests over again. Here a run is just beginning with
  // this one, and doing so would queue it a second time in that same run, which the empty queue at
  // the end rules out.
  for (const on of [false, true]) await call({ call: 'wgAuto', on });
  writeFileSync(join(engine.folder, 'go'), '');
  await run.done();
  expect(run.all('queue').flatMap(({ items }) => items)).toEqual([]);
});

test.each(['comes to an end', 'is stopped'])(
  'what came during a compaction is given to the session at once when that %s',
  async how => {
    const dispatch = await service();
    const { lead, member, worker, id } = await groupOfTwo(dispatch);
    const { engine } = member;
    await engine.run(worker, 'long '.repeat(500)).done();
    // A placeholder for the type checker; the promise's executor runs at once and puts the real
    // function here.
    let end = () => {};
    const ended = new Promise<void>(resolve => {
      end = resolve;
    });
    // Applies to compaction requests only, and keeps that one open until `end` is called, so that
    // the request surely comes meanwhile.
    engine.models.script([[{ until: ended }, { text: 'summary' }]], 'compaction');
    engine.controller.handle({ type: 'session.compact', sessionId: worker, directive: 'short' });
    await expect.poll(() => engine.models.requests.some(({ kind }) => kind === 'compaction')).toBe(true);
    await lead.call({ call: 'wgSend', id, title: '시험', body: '돌려 주세요.' });
    const inputs = () => engine.outputs.filter(output => output.type === 'remote.input');
    await engine.until(() => inputs().length === 1);
    // A compaction is cancelled under the id of its session. `end` is called in both cases, so the
    // model's answer is released after a stop as well.
    if (how === 'is stopped') engine.controller.handle({ type: 'run.cancel', runId: worker });
    end();
    const { to } = await engine.until(() =>
      engine.outputs.find(output => output.type === 'session.continued'),
    );
    await engine.until(() => inputs().length === 2);
    // After a stop `to` is empty and the old session gets the request again; otherwise the new one
    // does. The text is unchanged in both.
    expect(inputs()[1]).toMatchObject({
      sessionId: to ?? worker,
      text: (inputs()[0] as { text: string }).text,
    });
  },
);

// Each hook acts only on a prompt containing '돌려', as the request's body does. Exit code 2 refuses
// the prompt, with the text on stderr as the reason. For other prompts, such as 'go' or 'hello',
// `|| true` makes the hook end with 0.
test.each([
  ['refuses', `grep -q 돌려 && { echo 'not here' >&2; exit 2; } || true`],
  ['refuses while another run goes on', `grep -q 돌려 && { echo 'not here' >&2; exit 2; } || true`],
  ['was still looking at when the user stopped it', 'grep -q 돌려 && { touch asked; sleep 30; } || true'],
])('a request that a hook %s is settled, and whoever has asked hears of it once', async (how, command) => {
  const dispatch = await service();
  const hook = { command };
  const settings = { hooks: { UserPromptSubmit: [hook] } };
  const { lead, member, worker, id } = await groupOfTwo(dispatch, settings);
  await lead.call({ call: 'wgSend', id, title: '시험', body: '돌려 주세요.' });
  await member.engine.until(() => member.inputs().length === 1);
  const text = member.inputs()[0]!;
  // In this case the request waits in the queue of a run that began with 'go'. In the others it is
  // the run's own prompt.
  const isQueued = how.includes('another run');
  const run = isQueued
    ? member.engine.run(worker, 'go', { queued: [waiting(text, 'other')] })
    : member.engine.run(worker, text);
  if (how.includes('stopped')) {
    // Stopping must hit the hook while it is still at work; the file shows that it has begun its
    // long sleep.
    await expect.poll(() => existsSync(join(member.engine.folder, 'asked'))).toBe(true);
    member.engine.controller.handle({ type: 'run.cancel', runId: run.id });
  }
  // Only a run whose own prompt is refused counts as refused. With 'go' the run itself goes
  // through, and just the queued request is turned away.
  expect((await run.done()).refused).toBe(isQueued ? undefined : true);
  const [answer] = await lead.engine.until(() => lead.inputs().length > 0 && lead.inputs());
  expect(answer).toMatch(
    /kind="reply"[\s\S]*(막았습니다: not here|받은 세션에서 확인이 끝나기 전에 실행을 멈췄습니다)/,
  );
  await member.leave();
  const late = lead.call({ call: 'wgSend', id, title: '또', body: '해 주세요.' });
  await expect(late).rejects.toThrow('/workgroup start를 하거나');
  await member.comeBack(worker);
  await member.engine.run(worker, 'hello').done();
  // Neither count has grown after the return and another run: the settled request is not given
  // again, and its answer is not sent twice.
  expect([member.inputs().length, lead.inputs().length]).toEqual([1, 1]);
});

test('without a slot there is nothing but the reason', async () => {
  const dispatch = await service();
  const off = await onComputer(dispatch, { session_remote: false });
  await off.engine.newSession();
  expect(off.state()).toMatchObject({ configured: true, signedIn: true, session: null, link: 'connecting' });
  // The two calls fail for different reasons: the inbox points to the setting that is off,
  // renaming to the lack of a session.
  await expect(off.call({ call: 'inbox' })).rejects.toThrow('설정의 일반 탭에서 켜세요');
  await expect(off.call({ call: 'rename', name: 'x' })).rejects.toThrow('보고 중인 세션이 없습니다');
  // What runs by itself on this computer can be stopped all the same.
  await off.call({ call: 'wgAuto', on: false });
  // The change is acted on only if the key is exactly this one name; the link then comes up
  // without a restart.
  const key = ['session_remote'];
  off.engine.controller.handle({ type: 'settings.set', cwd: null, key, value: true });
  await off.engine.until(() => off.state().link === 'online');
  await expect(off.call({ call: 'rename', name: 'x'.repeat(65) })).rejects.toThrow('이름은 영문');
  await off.call({ call: 'rename', name: 'coder' });
  expect(off.state().session).toMatchObject({ agent: 'coder' });
});
