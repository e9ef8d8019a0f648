import { expect, onTestFinished, test } from 'vitest';
import { type DispatchService, startDispatchService } from '../../../practice/dispatch-service/server.ts';
import { onComputer } from '../../../testing/dispatch-computer.ts';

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
  await there.engine.until(() => there.state().unread === 1);
  expect(there.state().unreadBy).toEqual({ [other]: 1 });
  const { messages } = await there.call({ call: 'inbox' });
  const [listed] = messages as { id: string; title: string; body: string }[];
  expect(listed).toMatchObject({ title: '검토', body: '', e2e: 'verified' });
  expect(await there.call({ call: 'read', id: listed!.id })).toMatchObject({
    body: '부탁합니다.',
    e2e: 'verified',
  });
  expect(there.state().unread).toBe(0);
  expect(there.engine.outputs.some(({ type }) => type === 'remote.input')).toBe(false);
});

test('a member of a workgroup does what another asks by itself, and the answer is the one it owes', async () => {
  const dispatch = await service();
  const [lead, member] = [await onComputer(dispatch), await onComputer(dispatch)];
  await lead.online('orchestrator');
  const worker = await member.online('tester');
  const { groups } = await lead.call({ call: 'wgCreate', members: [peer(worker)] });
  const [{ id }] = groups as unknown as [{ id: string }];
  dispatch.repeatNext = true;
  await lead.call({ call: 'wgSend', id, to: 'tester', title: '시험', body: '돌려 주세요.' });
  const input = await member.engine.until(() =>
    member.engine.outputs.find(output => output.type === 'remote.input'),
  );
  const { text, sessionId } = input as unknown as { text: string; sessionId: string };
  expect(sessionId).toBe(worker);
  expect(text).toContain('title: 시험\n\n돌려 주세요.');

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
  const run = member.engine.run(worker, text, { mode: 'default' });
  await run.done();
  expect(run.all('approval')).toEqual([]);
  expect(run.all('tool_end')).toMatchObject([{ isError: false }]);
  const back = await lead.engine.until(() =>
    lead.engine.outputs.find(output => output.type === 'remote.input'),
  );
  expect((back as unknown as { text: string }).text).toContain('This is an answer to an earlier request');
  expect(member.engine.outputs.filter(({ type }) => type === 'remote.input')).toHaveLength(1);
});

test('a request that was read is done, whatever comes between', async () => {
  const dispatch = await service();
  const [lead, member] = [await onComputer(dispatch), await onComputer(dispatch)];
  await lead.online('orchestrator');
  const worker = await member.online('tester');
  const { groups } = await lead.call({ call: 'wgCreate', members: [peer(worker)] });
  const [{ id }] = groups as unknown as [{ id: string }];
  await lead.call({ call: 'wgSend', id, title: '시험', body: '돌려 주세요.' });
  const { engine } = member;
  const inputs = () =>
    engine.outputs.flatMap(output => (output.type === 'remote.input' ? [output.text] : []));
  await engine.until(() => inputs().length === 1);
  // No page has started it when the program is killed.
  engine.restart();
  await engine.ask({ type: 'session.open', sessionId: worker }, 'session.view');
  await engine.until(() => inputs().length === 2);
  expect(new Set(inputs()).size).toBe(1);
  await engine.run(worker, inputs()[0]!).done();
  engine.restart();
  await engine.ask({ type: 'session.open', sessionId: worker }, 'session.view');
  await engine.run(worker, 'hello').done();
  expect(inputs()).toHaveLength(2);
});

test('without a slot there is nothing but the reason', async () => {
  const dispatch = await service();
  const off = await onComputer(dispatch, { session_remote: false });
  await off.engine.newSession();
  expect(off.state()).toMatchObject({ configured: true, signedIn: true, session: null, link: 'connecting' });
  await expect(off.call({ call: 'inbox' })).rejects.toThrow('oru-dispatch 서버가 없습니다');
  await expect(off.call({ call: 'rename', name: 'x' })).rejects.toThrow('보고 중인 세션이 없습니다');
  const key = ['session_remote'];
  off.engine.controller.handle({ type: 'settings.set', cwd: null, key, value: true });
  await off.engine.until(() => off.state().link === 'online');
  await expect(off.call({ call: 'rename', name: 'x'.repeat(65) })).rejects.toThrow('이름은 영문');
  await off.call({ call: 'rename', name: 'coder' });
  expect(off.state().session).toMatchObject({ agent: 'coder' });
});
