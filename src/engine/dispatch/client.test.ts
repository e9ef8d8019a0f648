import { randomBytes } from 'node:crypto';
import { cpSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { newDevice } from '../../../testing/dispatch-device.ts';
import type { PlainRecord } from '../../shared/checks.ts';
import { type LocalBus, startLocalBus } from './bus/local-bus.ts';
import { busRunDir, liveRegistrations } from './bus/registrations.ts';
import { busRequest } from './bus/request.ts';
import { DispatchClient } from './client.ts';
import { DispatchHeaders } from './headers.ts';
import { openedMessage } from './taken-requests.ts';

function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'oru-bus-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

function newRecord(): string {
  const [kem_private, sign_seed] = [0, 1].map(() => randomBytes(32).toString('base64url'));
  return JSON.stringify({ suite: 'oru-e2e-1', kem_private, sign_seed });
}

/** A running program of this user, with its sessions. */
async function program(
  home: string,
  sessions: string[],
  { encrypts = true, dataDir = newFolder(), record = newRecord(), handsOver = () => {} } = {},
) {
  const given: [string, string][] = [];
  const notices: string[] = [];
  const client = new DispatchClient({
    dataDir,
    appVersion: '1',
    headers: new DispatchHeaders(),
    token: () => Promise.reject(new Error('not signed in')),
    e2eKey: encrypts ? async () => record : null,
    emit: () => {},
    saveName: () => {},
    savedName: () => null,
    handOver: (id, prompt) => {
      handsOver();
      given.push([id, prompt]);
    },
    notice: (_id, text) => notices.push(text),
    persona: () => '',
    intervalMs: 50,
    folderOf: id => {
      mkdirSync(join(dataDir, id), { recursive: true });
      return join(dataDir, id);
    },
  });
  const local = (await startLocalBus(home, client.neighbours.incoming)) as LocalBus;
  onTestFinished(() => local.bus.stop());
  client.attachLocal(local);
  for (const id of sessions) client.open({ id, cwd: `/work/${id}` });
  const call = async (id: string, tool: string, input: PlainRecord = {}): Promise<PlainRecord> => {
    const way = (name: string, given: PlainRecord) => local.tools.call(client.callerSession(), name, given);
    const { text } = await client.asSession(id, () => client.localFilter(way, tool, input));
    return text.startsWith('{') ? JSON.parse(text) : { text };
  };
  return { client, local, call, given, notices };
}
const to = (session_id: string) => ({ kind: 'session', client_kind: 'oru-windows', session_id });
const ask = (session: string, title = '검토') => ({ to: to(session), title, body: '부탁합니다.' });

test('a request from another program runs in the session it is for, and its answer comes back', async () => {
  const home = newFolder();
  const [one, other] = [await program(home, ['a1']), await program(home, ['b1', 'b2'])];
  const { sessions } = await one.call('a1', 'dispatch_sessions');
  expect(
    (sessions as PlainRecord[]).map(({ session_id, self, workspace }) => [session_id, self, workspace]),
  ).toEqual([
    ['b1', false, 'b1'],
    ['b2', false, 'b2'],
    ['a1', true, 'a1'],
  ]);
  const sent = await one.call('a1', 'dispatch_send', ask('b1'));
  expect(sent).toMatchObject({ recipients: [{ session_id: 'b1' }], oru_e2e: 'encrypted for 1 device(s)' });
  await expect.poll(() => other.given).toHaveLength(1);
  const [session, prompt] = other.given[0]!;
  expect(session).toBe('b1');
  expect(prompt).toContain('title: 검토\n\n부탁합니다.\n');
  expect(prompt).toContain('"session_id":"a1"');

  // What was read is read for the sender, too; the answer waits to be read, and runs nothing.
  const receipt = () => one.call('a1', 'dispatch_read', { id: sent.id });
  await expect.poll(receipt).toMatchObject({ status: 'read' });
  await other.call('b1', 'dispatch_send', { ...ask('a1', '끝'), kind: 'reply', reply_to: sent.id });
  const inbox = await one.call('a1', 'dispatch_inbox');
  expect(inbox).toMatchObject({ unread: 1, messages: [{ title: '끝', oru_e2e: 'verified' }] });
  expect(JSON.stringify(inbox)).not.toContain('부탁');
  const [{ id }] = inbox.messages as [PlainRecord];
  expect(await one.call('a1', 'dispatch_read', { id: String(id).slice(0, 8) })).toMatchObject({
    body: '부탁합니다.',
  });
  expect(one.given).toEqual([]);
});

test('sessions in folders with Korean names are told apart, and written to', async () => {
  const { call } = await program(newFolder(), ['결제', '주문']);
  const { sessions } = await call('주문', 'dispatch_sessions');
  expect(sessions).toMatchObject([
    { agent: '', folder: '/work/결제', self: false },
    { agent: '', folder: '/work/주문', self: true },
  ]);
  const { text } = await call('주문', 'dispatch_send', { ...ask(''), to: { kind: 'agent', agent: '결제' } });
  expect(text).toMatch(/지금 받을 수 있는 주소: 이름 없는 세션 1개\(dispatch_sessions/);
  expect(await call('주문', 'dispatch_send', ask('결제'))).toMatchObject({ recipients: [{}] });
});

test('a session does one request after the other, and none while it is told to do nothing', async () => {
  const home = newFolder();
  const { client, call, given, notices } = await program(home, ['a', 'b']);
  const place = { id: 'b', cwd: '/work/b' };
  for (const title of ['첫째', '둘째']) await call('a', 'dispatch_send', ask('b', title));
  await expect.poll(() => given).toHaveLength(1);
  client.runBegins(place);
  expect(await call('b', 'dispatch_inbox')).toMatchObject({ unread: 1 });
  client.runEnded('b');
  await expect
    .poll(() => given.map(([, prompt]) => /title: (.*)/.exec(prompt)![1]))
    .toEqual(['첫째', '둘째']);
  client.runBegins(place);
  client.books.of('b').off = true;
  await call('a', 'dispatch_send', ask('b', '셋째'));
  await expect.poll(() => notices).toEqual([expect.stringContaining('자동 처리가 꺼져')]);
  client.runEnded('b');
  expect(await call('b', 'dispatch_inbox')).toMatchObject({ unread: 1, messages: [{ title: '셋째' }] });
});

test('a session that goes on under another id keeps its messages, and is found by its former one', async () => {
  const { client, call, given } = await program(newFolder(), ['a', 'b']);
  client.runBegins({ id: 'b', cwd: '/work/b' });
  await call('a', 'dispatch_send', ask('b', '전'));
  client.continueAs('b', { id: 'c', cwd: '/work/b' }, 'compact');
  expect(await call('c', 'dispatch_inbox')).toMatchObject({ messages: [{ title: '전' }] });
  client.runEnded('c');
  await expect.poll(() => given).toHaveLength(1);
  client.runBegins({ id: 'c', cwd: '/work/b' });
  expect(await call('a', 'dispatch_send', ask('b', '후'))).toMatchObject({
    recipients: [{ session_id: 'c' }],
  });
  client.runEnded('c');
  await expect.poll(() => given.map(([id]) => id)).toEqual(['c', 'c']);
});

test('what this computer has for a session is counted and told, and is there again at the next start', async () => {
  const home = newFolder();
  const own = { dataDir: newFolder(), record: newRecord() };
  const [one, other] = [await program(home, ['a']), await program(home, ['b'], own)];
  other.client.view('b');
  other.client.runBegins({ id: 'b', cwd: '/work/b' });
  await one.call('a', 'dispatch_send', ask('b', '할 일'));
  const answer = { ...ask('b', '끝났어요'), kind: 'reply', reply_to: 'm' };
  await one.call('a', 'dispatch_send', answer);
  await expect.poll(() => other.notices).toEqual([expect.stringMatching(/답장이 왔습니다.*끝났어요/)]);
  expect(other.client.state()).toMatchObject({ session: null, unread: 2, unreadBy: { b: 2 } });
  await other.local.bus.stop();

  const again = await program(home, ['b'], own);
  again.client.view('b');
  await expect.poll(() => again.given.map(([, prompt]) => /title: (.*)/.exec(prompt)![1])).toEqual(['할 일']);
  expect(again.client.state().unread).toBe(1);
  const left = { unread: 1, messages: [{ title: '끝났어요', oru_e2e: 'verified' }] };
  expect(await again.call('b', 'dispatch_inbox')).toMatchObject(left);
  const outOfReach = () => Promise.reject(new Error('fetch failed'));
  const { text } = await again.client.asSession('b', () =>
    again.client.filter(outOfReach, 'dispatch_inbox', {}),
  );
  expect(JSON.parse(text)).toMatchObject(left);
  // With "다른 PC 세션 연동" switched off the service knows none of the sessions.
  const { client: alone } = await program(home, ['c']);
  const refuse = async () => ({ text: '{"error":"inactive_session"}', isError: true });
  const nothing = await alone.asSession('c', () => alone.filter(refuse, 'dispatch_inbox', {}));
  expect(nothing).toEqual({ text: '{"unread":0,"messages":[]}', isError: false });
});

test('a program that is killed while a session takes a request over has it once at its next start', async () => {
  const [home, killed] = [newFolder(), newFolder()];
  const own = { dataDir: newFolder(), record: newRecord() };
  const one = await program(home, ['a']);
  const handsOver = () => cpSync(own.dataDir, killed, { recursive: true });
  const other = await program(home, ['b'], { ...own, handsOver });
  await one.call('a', 'dispatch_send', ask('b'));
  await expect.poll(() => other.given).toHaveLength(1);
  await other.local.bus.stop();
  const again = await program(home, ['b'], { ...own, dataDir: killed });
  await expect.poll(() => again.call('b', 'dispatch_inbox')).toMatchObject({ unread: 0 });
  expect([again.client.taken.of('b'), again.given]).toMatchObject([
    [{ title: '검토', state: 'waiting' }],
    [],
  ]);
});

test('an answer waits until whoever has asked is there again, and nothing else does', async () => {
  const home = newFolder();
  const { client, call } = await program(home, ['a']);
  client.taken.add('a', openedMessage(to('x')));
  const answer = (title: string) => ({ ...ask('x', title), kind: 'reply' });
  const outOfReach = () => Promise.reject(new Error('HTTP 503'));
  const kept = { recipients: [], oru_e2e: expect.stringMatching(/^kept/) };
  expect(await call('a', 'dispatch_send', answer('하나'))).toMatchObject(kept);
  await client.asSession('a', () => client.filter(outOfReach, 'dispatch_send', answer('둘')));
  const nobody = { text: expect.stringContaining('no active session has that address') };
  expect(await call('a', 'dispatch_send', ask('x'))).toEqual(nobody);
  expect(await call('a', 'dispatch_send', { ...answer('셋'), ...ask('y') })).toEqual(nobody);
  const back = await program(home, ['x']);
  const titles = async () =>
    ((await back.call('x', 'dispatch_inbox')).messages as PlainRecord[]).map(({ title }) => title);
  await expect.poll(titles).toEqual(['하나', '둘']);
});

test('an earlier conversation that is opened again has its own messages for itself', async () => {
  const { client, call } = await program(newFolder(), ['a', 'b']);
  client.continueAs('b', { id: 'c', cwd: '/work/b' }, 'compact');
  client.open({ id: 'b', cwd: '/work/b' });
  for (const id of ['b', 'c']) client.runBegins({ id, cwd: '/work/b' });
  await call('a', 'dispatch_send', ask('b', '처음'));
  client.view('a');
  expect(await call('b', 'dispatch_inbox')).toMatchObject({ unread: 1, messages: [{ title: '처음' }] });
  expect(await call('c', 'dispatch_inbox')).toMatchObject({ unread: 0 });
});

test('a request is done also when the program that has sent it is gone', async () => {
  const home = newFolder();
  const [one, other] = [await program(home, ['a']), await program(home, ['b'])];
  other.client.runBegins({ id: 'b', cwd: '/work/b' });
  await one.call('a', 'dispatch_send', ask('b'));
  await one.local.bus.stop();
  other.client.runEnded('b');
  await expect.poll(() => other.given).toHaveLength(1);
});

test('a session is reached where it is now, whatever a program that was killed has left behind', async () => {
  const home = newFolder();
  const [one, other] = [await program(home, ['a']), await program(home, ['b'])];
  const { registration } = other.local.bus;
  for (const endpoint of ['0', 'f'].map(digit => digit.repeat(32))) {
    const updated_at = new Date(Date.now() - 30_000).toISOString();
    const left = { ...registration, endpoint, updated_at, address: join(home, 'gone.sock') };
    writeFileSync(join(busRunDir(home), `${endpoint}.json`), JSON.stringify(left));
  }
  await one.call('a', 'dispatch_send', ask('b'));
  await expect.poll(() => other.given).toHaveLength(1);
});

test('a program on this computer needs no yes, also when it has other keys than before', async () => {
  const home = newFolder();
  const dataDir = newFolder();
  const other = await program(home, ['b']);
  const before = await program(home, ['a'], { dataDir });
  await before.call('a', 'dispatch_send', ask('b'));
  await expect.poll(() => other.given).toHaveLength(1);
  other.client.runBegins({ id: 'b', cwd: '/work/b' });
  await before.local.bus.stop();
  const after = await program(home, ['a'], { dataDir });
  await after.call('a', 'dispatch_send', ask('b', '새 열쇠'));
  // Also once it has gone.
  await after.local.bus.stop();
  other.client.runEnded('b');
  await expect.poll(() => other.given).toHaveLength(2);
  expect(other.notices).toEqual([]);
});

test('what goes to another computer, too, is delivered by the service; who does not get it is named', async () => {
  const home = newFolder();
  const [one, other] = [await program(home, ['a', 'b']), await program(home, ['x'])];
  one.client.continueAs('b', { id: 'c', cwd: '/work/b' }, 'compact');
  const far = {
    client_kind: 'oru-windows',
    session_id: 'far',
    device_id: 'far',
    e2e: newDevice('far').public,
  };
  const sent: PlainRecord[] = [];
  const service = async (tool: string, input: PlainRecord) => {
    if (tool === 'dispatch_send') sent.push(input);
    const rows = [far, { client_kind: 'oru-windows', session_id: 'c' }].map(row => ({ ...row }));
    // Where a session of this computer is, no service has to say.
    Object.assign(rows[1]!, { device_id: far.device_id, e2e: newDevice('other').public });
    const answer = tool === 'dispatch_send' ? { id: 'm', recipients: rows } : { sessions: rows };
    return { text: JSON.stringify(answer), isError: false };
  };
  const listed = await one.client.asSession('a', () => one.client.filter(service, 'dispatch_sessions', {}));
  const { id, code } = JSON.parse(listed.text).sessions[0].oru_new_device;
  one.client.trustDevice(id, code);
  const send = async (address: PlainRecord) => {
    const input = { to: address, title: '모두', body: '' };
    const { text } = await one.client.asSession('a', () =>
      one.client.filter(service, 'dispatch_send', input),
    );
    return JSON.parse(text);
  };
  expect(await send({ kind: 'user' })).toMatchObject({
    oru_e2e: 'encrypted for 3 device(s)',
    not_delivered: [{ session_id: 'x' }],
  });
  expect(sent).toHaveLength(1);
  expect(await other.call('x', 'dispatch_inbox')).toMatchObject({ unread: 0 });
  // The service knows a session only by the id that it has now.
  expect(await send(to('b'))).toMatchObject({ recipients: [{ session_id: 'c' }] });
  expect(sent).toHaveLength(1);
});

test('sessions elsewhere are not lost from sight because the service has forgotten who asks', async () => {
  const { client } = await program(newFolder(), ['a']);
  const answers = [
    { text: '{"error":"inactive_session"}', isError: true },
    { text: '{"sessions":[{"session_id":"far"}]}', isError: false },
  ];
  const { text } = await client.filter(async () => answers.shift()!, 'dispatch_sessions', {});
  expect(JSON.parse(text).sessions).toMatchObject([{ session_id: 'far' }, { session_id: 'a' }]);
});

test('what cannot be sealed is not sent', async () => {
  const home = newFolder();
  const [one, other] = [await program(home, ['a']), await program(home, ['b'], { encrypts: false })];
  expect(await one.call('a', 'dispatch_send', ask('b'))).toEqual({
    text: expect.stringContaining('1 receiving session(s) have no e2e key'),
  });
  expect(await other.call('b', 'dispatch_send', ask('a'))).toEqual({
    text: expect.stringContaining('this device has no e2e key (no key store)'),
  });
});

test('a program takes requests only from who knows its token, and lets go of what others have left', async () => {
  const home = newFolder();
  const { local } = await program(home, ['a']);
  const { address, token, endpoint } = local.bus.registration;
  const answers: [PlainRecord, PlainRecord][] = [
    [{ v: 1, token, op: 'ping' }, { ok: true }],
    [{ v: 2, token, op: 'ping' }, { error: 'unsupported_version' }],
    [{ v: 1, op: 'ping' }, { error: 'unauthorized' }],
    [
      { v: 1, token: token.replace(/^./, 'x'), op: 'deliver', message: { id: 'm' } },
      { error: 'unauthorized' },
    ],
    [{ v: 1, token, op: 'deliver', message: {} }, { message: 'message without id' }],
    [{ v: 1, token, op: 'deliver', message: { id: 'm' } }, { error: 'no_active_recipient' }],
    [{ v: 1, token, op: 'read', id: 'm' }, { message: 'read needs id and read_by' }],
    [{ v: 1, token, op: 'run', text: 'x'.repeat(4 * 1024 * 1024) }, { message: 'request line too long' }],
  ];
  for (const [request, answer] of answers) expect(await busRequest(address, request)).toMatchObject(answer);

  const folder = busRunDir(home);
  const left = (name: string, age: number, more = {}) => {
    const updated_at = new Date(Date.now() - age).toISOString();
    const registration = {
      v: 1,
      endpoint: name,
      address: '/x.sock',
      token: '',
      updated_at,
      sessions: [],
      ...more,
    };
    writeFileSync(join(folder, `${name}.json`), JSON.stringify(registration));
  };
  left('1'.repeat(32), 89_000);
  left('2'.repeat(32), 92_000);
  left('3'.repeat(32), 0, { endpoint: '4'.repeat(32) });
  const live = liveRegistrations(folder).map(registration => registration.endpoint);
  expect(live.sort()).toEqual(['1'.repeat(32), endpoint].sort());
  expect(readdirSync(folder)).not.toContain(`${'2'.repeat(32)}.json`);
});

test('a sender may ask for twenty things in ten minutes', async () => {
  const { client, call, given, notices } = await program(newFolder(), ['a', 'b']);
  for (let at = 1; at <= 21; at += 1) {
    await call('a', 'dispatch_send', ask('b', `${at}`));
    if (at > 20) break;
    await expect.poll(() => given).toHaveLength(at);
    client.runBegins({ id: 'b', cwd: '/work/b' });
    client.runEnded('b');
  }
  await expect.poll(() => notices).toEqual(['같은 세션이 10분에 20번을 넘게 요청해 실행하지 않습니다']);
  expect(given).toHaveLength(20);
});
