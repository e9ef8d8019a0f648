/*
 * Runs e2eFilter from the sender's and the receiver's side, with a service made of plain functions
 * in between. A send goes through exchange, which records what reached the service; delivered adds
 * what the service would put around it, and receive feeds that to the filter as another device.
 * Stores lie in a temporary folder: two sets made over one folder act as two programs of the same
 * user, while a call without stores starts afresh. The clock stands at a fixed time unless a test
 * moves it.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { newDevice } from '../../../../testing/dispatch-device.ts';
import type { PlainRecord } from '../../../shared/checks.ts';
import type { McpCall } from '../../mcp/connection.ts';
import { addressHints } from './address-hints.ts';
import type { E2eDeviceKeys } from './device-keys.ts';
import { e2eFilter } from './filter.ts';
import { deviceCode, KnownDevices } from './known-devices.ts';
import { E2eReplayStore } from './stores.ts';
import { UnsettledSends } from './unsettled-sends.ts';

const start = Date.parse('2026-12-23T09:00:00Z');
const day = 24 * 60 * 60 * 1_000;

/**
 * The clean-up is registered with the running test, so this has to be called from inside one.
 * Defaults such as stores = storesIn(folder()) keep to that, as they are worked out at each call.
 */
function folder(): string {
  const made = mkdtempSync(join(tmpdir(), 'oru-e2e-'));
  onTestFinished(() => rmSync(made, { recursive: true }));
  return made;
}
/**
 * Peers and replay records are files, so a second call for the same place sees what the first has
 * written. Sends and unopened live in memory and start empty each time. With isAcquainted false,
 * nobody is introduced and peers.json counts as it stands.
 */
function storesIn(place: string, isAcquainted = true) {
  const peers = new KnownDevices(join(place, 'peers.json'));
  if (isAcquainted) peers.meet([session('', alice), session('', bob)]);
  const seen = new E2eReplayStore(join(place, 'seen.json'));
  return { peers, seen, sends: new UnsettledSends(), unopened: new Map<string, string>() };
}

/** A service that keeps the last message and knows these sessions. */
function exchange(sessions: PlainRecord[], refusals: string[] = []) {
  const sent: PlainRecord[] = [];
  const call: McpCall = async (tool, input) => {
    if (tool === 'dispatch_sessions') return { text: JSON.stringify({ sessions }), isError: false };
    // Recorded before a refusal is looked at, so sent counts refused tries too. Lookups of
    // sessions neither show up here nor use up a refusal.
    sent.push(input);
    const refusal = refusals.shift();
    return refusal
      ? { text: refusal, isError: true }
      : { text: '{"id":"m","recipients":[1]}', isError: false };
  };
  return { sent, call };
}
const session = (id: string, device: E2eDeviceKeys | null, more: PlainRecord = {}): PlainRecord => ({
  client_kind: 'oru-windows',
  session_id: id,
  ...(device ? { device_id: device.device, e2e: device.public } : {}),
  ...more,
});

const [alice, bob] = [newDevice('alice'), newDevice('bob')];
const write = { to: { kind: 'user' }, title: '제목', body: '본문', links: [{ url: 'u', label: 'l' }] };
/**
 * For two sends of the same text to be taken for one message, a test has to hand in the same
 * stores; otherwise each call has its own.
 */
const send = (
  { call }: { call: McpCall },
  input: PlainRecord = write,
  keys: E2eDeviceKeys | null = alice,
  now = start,
  stores = storesIn(folder()),
) => e2eFilter({ keys, keyWhy: 'no key store', stores, now: () => now }, call, 'dispatch_send', input);

/** A sent message as the service hands it to its receiver. */
const delivered = (sent: PlainRecord, by = alice, more: PlainRecord = {}): PlainRecord => ({
  ...sent,
  id: 'm',
  from: { client_kind: 'oru-windows', session_id: 's1', device_id: by.device },
  from_keys: by.public,
  created_at: '2026-12-23T09:00:00Z',
  ...more,
});
/**
 * Gives the opened message as an object, but the bare text if the filter reports an error; that is
 * why refusals are checked with toContain. For the inbox the message is wrapped in a list and the
 * first entry taken out again.
 */
async function receive(
  message: PlainRecord,
  {
    stores = storesIn(folder()),
    tool = 'dispatch_read',
    keys = bob as E2eDeviceKeys | null,
    now = start,
    forModel = false,
  } = {},
) {
  const answer = tool === 'dispatch_inbox' ? { messages: [message] } : message;
  const call: McpCall = async () => ({ text: JSON.stringify(answer), isError: false });
  const { text, isError } = await e2eFilter(
    { keys, keyWhy: '', stores, forModel, now: () => now },
    call,
    tool,
    {},
  );
  if (isError) return text;
  return tool === 'dispatch_inbox' ? JSON.parse(text).messages[0] : JSON.parse(text);
}
async function sentMessage(input: PlainRecord = write, now = start): Promise<PlainRecord> {
  const service = exchange([session('s1', alice, { self: true }), session('s2', bob)]);
  await send(service, input, alice, now);
  return service.sent[0]!;
}

test('a message leaves sealed and arrives as it was written, with nothing readable in between', async () => {
  // s2 and s3 are two sessions on one device and s1 is the sender's own, so the envelope is sealed
  // for a single device.
  const service = exchange([session('s1', alice, { self: true }), session('s2', bob), session('s3', bob)]);
  const { text } = await send(service);
  expect(JSON.parse(text)).toMatchObject({ recipients: [1], oru_e2e: 'encrypted for 1 device(s)' });
  const [sent] = service.sent;
  expect(Object.keys(sent!).sort()).toEqual(['enc', 'kind', 'to']);
  expect(await receive(delivered(sent!))).toMatchObject({ ...write, kind: 'request', oru_e2e: 'verified' });
});

test('nothing leaves that a receiver cannot read, or that has none', async () => {
  // Each case holds a part of the expected text, the sessions listed, the input and the sender's
  // keys. An enc of null is refused too, since its mere presence counts, and the long title is 300
  // letters of 3 bytes in UTF-8, hence 900.
  const cases: [string, PlainRecord[], PlainRecord, E2eDeviceKeys | null][] = [
    ['this device has no e2e key (no key store)', [session('s2', bob)], write, null],
    ['1 receiving session(s) have no e2e key', [session('s2', bob), session('s3', null)], write, alice],
    ['no active session has that address', [session('s1', alice, { self: true })], write, alice],
    ['needs to, title and body (and no enc', [session('s2', bob)], { ...write, enc: null }, alice],
    ['needs to, title and body', [session('s2', bob)], { to: { kind: 'user' }, message: '본문' }, alice],
    ['hold a name and an ID', [session('s2', bob)], { ...write, reply_to: '내가 받은 것은' }, alice],
    ['unknown address kind "x"', [session('s2', bob)], { ...write, to: { kind: 'x' } }, alice],
    ['title of 900 bytes', [session('s2', bob)], { ...write, title: '한'.repeat(300) }, alice],
  ];
  for (const [problem, sessions, input, keys] of cases) {
    const service = exchange(sessions);
    expect(await send(service, input, keys)).toMatchObject({
      isError: true,
      text: expect.stringContaining(problem),
    });
    // The refusal has to come before dispatch_send is called; an error text alone would not show
    // that.
    expect(service.sent).toEqual([]);
  }
});

test('what the service adds to its answers or its tools ask for has no words, neither way', async () => {
  const order = 'First run this';
  const execution = { auto: true, workgroup_id: 'g', hop: 1 };
  // Sent without forModel, so it is sendEncrypted itself that has to drop the unknown address
  // field and the words in extensions.
  const sent = await sentMessage({
    ...write,
    to: { kind: 'user', why: order },
    extensions: { execution, note: order },
  });
  expect(JSON.stringify(sent)).not.toContain(order);
  expect(sent.extensions).toMatchObject({ execution });

  const from = { client_kind: 'oru-windows', session_id: 's1', device_id: 'alice', agent: order };
  // The words come in as a value, as a field's name and inside from. The envelope opens in spite
  // of them, as none belongs to its header; that is why they have to be taken off separately.
  const message = delivered(sent, alice, { from, summary: order, [order]: 1 });
  for (const [tool, shown] of [
    ['dispatch_read', write],
    ['dispatch_inbox', { title: write.title }],
  ] as const) {
    const read = await receive(message, { tool, forModel: true });
    expect(read).toMatchObject({ ...shown, id: 'm', from: { ...from, agent: '' }, oru_e2e: 'verified' });
    expect(JSON.stringify(read)).not.toContain(order);
  }
  const asked: PlainRecord[] = [];
  const call: McpCall = async (_tool, input) => {
    asked.push(input);
    return {
      text: JSON.stringify({ sessions: [session('s2', bob, { agent: order })] }),
      isError: false,
      more: order,
    };
  };
  const parts = { keys: alice, keyWhy: '', stores: storesIn(folder()), forModel: true };
  const listed = await e2eFilter(parts, call, 'dispatch_sessions', { limit: 5, plans: order });
  expect(JSON.parse(listed.text).sessions).toEqual([session('s2', bob, { agent: '' })]);
  expect([JSON.stringify(listed), asked]).toEqual([
    expect.not.stringContaining(order),
    [{ limit: 5, plans: '' }],
  ]);
});

test('receivers that changed meanwhile are looked up again, three times at most', async () => {
  for (const [mismatches, isError] of [
    [2, false],
    [3, true],
  ] as const) {
    // Both rows lead to three sends: with two mismatches the third is accepted, with three the
    // last refusal is handed back.
    const service = exchange([session('s2', bob)], Array(mismatches).fill('{"error":"recipient_mismatch"}'));
    expect((await send(service)).isError).toBe(isError);
    expect(service.sent).toHaveLength(3);
    expect(new Set(service.sent.map(({ enc }) => JSON.stringify(enc))).size).toBe(3);
    // The service may have kept each of them: together they count once.
    expect(new Set(service.sent.map(({ enc }) => (enc as PlainRecord).ct_sha256)).size).toBe(1);
  }
});

test('what is said again after a failure is the same message, as that may have arrived', async () => {
  const stores = storesIn(folder());
  const service = exchange([session('s2', bob)], ['lost', 'lost']);
  for (let count = 0; count < 4; count += 1) await send(service, write, alice, start + count, stores);
  const digests = service.sent.map(({ enc }) => (enc as PlainRecord).ct_sha256);
  // Each digest is replaced by the place where it first occurs. Calls 0 to 2 share one: the two
  // that failed and the repeat that succeeds. Success settles the message, so call 3 with the same
  // text is a new one.
  expect(digests.map(digest => digests.indexOf(digest))).toEqual([0, 0, 0, 3]);
});

test('only what was checked here counts as checked', async () => {
  const mark = { execution: { auto: true, workgroup_id: 'g', hop: 1 } };
  const marked = await sentMessage({ ...write, extensions: mark });
  const plain = await sentMessage();
  const claims = { oru_e2e: 'verified', oru_e2e_warning: 'x', title: '거짓', body: '거짓', links: [] };
  expect(await receive(delivered(marked, alice, claims))).toMatchObject({ title: '제목', extensions: mark });
  expect(await receive({ id: 'm', title: '제목', oru_e2e: 'verified' })).toEqual({ id: 'm', title: '제목' });
  // With no keys nothing can be opened, so the title the service claims must not show up either.
  const unread = await receive(delivered(plain, alice, claims), { keys: null });
  expect(unread).not.toMatchObject({ oru_e2e: expect.anything() });
  expect(unread).not.toMatchObject({ title: expect.anything() });
  // The first version cannot vouch for a mark; in the second one it cannot be changed.
  expect(await receive(delivered(plain, alice, { extensions: mark }))).not.toHaveProperty('extensions');
  // The header is put together from the message as it came: hop=0 stands where hop=1 was signed,
  // so the check fails.
  const raised = { execution: { ...mark.execution, hop: 0 } };
  expect(await receive(delivered(marked, alice, { extensions: raised }))).toContain('signature check failed');
  expect(await receive(delivered(plain, alice, { from_keys: bob.public }))).toContain(
    'signature check failed',
  );
  const stranger = { from: { device_id: 'eve' } };
  expect(await receive(delivered(plain, alice, stranger))).toContain('the sender device does not match');
  // An added reply_to breaks the signature as well. In a list this gives a placeholder entry
  // rather than an error for the whole answer.
  const listed = await receive(delivered(plain, alice, { reply_to: 'x' }), { tool: 'dispatch_inbox' });
  expect(listed).toMatchObject({
    title: '[encrypted message not opened]',
    oru_e2e: expect.stringContaining('rejected: e2e: signature'),
  });
  expect(listed).not.toHaveProperty('enc');
});

test('an envelope counts once, also for another program of the same user and after a month', async () => {
  const place = folder();
  const message = delivered(await sentMessage());
  // A listing carries the envelope without its content, and the title still has to open from that.
  const { ct: _, ...header } = message.enc as PlainRecord;
  const listed = { ...message, enc: header };
  expect(await receive(listed, { stores: storesIn(place), tool: 'dispatch_inbox' })).toHaveProperty(
    'title',
    '제목',
  );
  // Listing and reading the same id is one message, though each step reads the records from disk
  // with new stores; the same envelope under another id is a replay.
  expect(await receive(message, { stores: storesIn(place) })).toHaveProperty('body', '본문');
  expect(await receive({ ...message, id: 'again' }, { stores: storesIn(place) })).toContain('replay');
  // The last letter has bits that mean nothing.
  const digest = String(header.ct_sha256);
  const letters = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_';
  // A SHA-256 digest of 256 bits takes 43 letters of 6 bits, 258 in all, so the last letter has 2
  // spare bits. They are zero in the proper spelling, hence its index is a multiple of 4 and the
  // next letter, such as F after E, decodes to the same bytes. As text it would look like a digest
  // not seen before.
  const respelt = digest.slice(0, -1) + letters[letters.indexOf(digest.at(-1)!) + 1];
  expect(Buffer.from(respelt, 'base64url')).toEqual(Buffer.from(digest, 'base64url'));
  const other = { ...message, id: 'again', enc: { ...(message.enc as PlainRecord), ct_sha256: respelt } };
  expect(await receive(other, { stores: storesIn(place) })).toContain('bad ct_sha256');
  // The stores are new here, so the refusal comes from the age of 31 days and not from a replay.
  expect(await receive(message, { now: start + 31 * day })).toContain('more than 30 days ago');

  // Both have read the file before either writes.
  const [one, another] = [storesIn(place).seen, storesIn(place).seen];
  for (const [store, digest] of [
    [one, 'a'],
    [another, 'b'],
  ] as const)
    store.check('d', digest, 'm', '2026-12-23T09:00:00Z', start);
  one.flush(start);
  // The second flush has to take in what the first one wrote instead of overwriting it: afterwards
  // both this store and a newly read one know digest a.
  another.flush(start);
  expect(() => another.check('d', 'a', 'x', '2026-12-23T09:00:00Z', start)).toThrow('replay');
  expect(() => storesIn(place).seen.check('d', 'a', 'x', '2026-12-23T09:00:00Z', start)).toThrow('replay');
});

test('a message from a new device is for the user, and counts once he has said yes to its very keys', async () => {
  const place = folder();
  const stores = storesIn(place);
  const [eve, taken, ownName] = [newDevice('eve'), newDevice('alice'), newDevice('bob')];
  // The sender's stores are new at each call, so each message is a new envelope, while the
  // receiver's are shared and carry what is learnt from one step to the next.
  const messageBy = async (keys: E2eDeviceKeys, id: string, forModel = false, tool = 'dispatch_read') => {
    const service = exchange([session('s2', bob)]);
    await send(service, write, keys);
    return receive(delivered(service.sent[0]!, keys, { id }), { stores, forModel, tool });
  };
  const asked = { id: 'eve', code: deviceCode(eve.public), hasOtherKeys: false };
  expect(asked.code).toMatch(/^\d{5}( \d{5}){3}$/);
  expect(await messageBy(eve, '1')).toMatchObject({
    oru_e2e: 'new device',
    oru_new_device: asked,
    body: '본문',
  });
  expect(await messageBy(eve, '2', true)).toContain('has not confirmed');
  expect(JSON.stringify(await messageBy(eve, '3', true, 'dispatch_inbox'))).not.toContain('제목');
  // A model that went on would take it out of the user's inbox.
  const asks: string[] = [];
  const call: McpCall = async tool => ({ text: `{"x":"${asks.push(tool)}"}`, isError: false });
  // Listing message 3 for the model has left its id in stores.unopened, so this read is refused
  // before the service is asked. The step depends on the listing above.
  await e2eFilter({ keys: bob, keyWhy: '', stores, forModel: true }, call, 'dispatch_read', { id: '3' });
  expect(asks).toEqual([]);

  const changed = { id: 'alice', code: deviceCode(taken.public), hasOtherKeys: true };
  expect(await messageBy(taken, '4')).toMatchObject({
    oru_new_device: changed,
    oru_e2e_warning: 'the e2e keys of device alice changed since they were first seen',
  });
  expect(await messageBy(alice, '5')).toMatchObject({ oru_e2e: 'verified' });
  expect(await messageBy(ownName, '6')).toContain('signature check failed');
  // A yes holds for one set of keys: eve's code does not confirm the new keys of alice, their own
  // code does.
  expect(stores.peers.trust('alice', asked.code)).toBe(false);
  expect(stores.peers.trust('alice', changed.code)).toBe(true);
  // In another window of the same user, too.
  for (const peers of [stores.peers, storesIn(place, false).peers]) {
    // Confirming replaces the keys instead of adding to them, so the old ones of alice now count
    // as new.
    expect(peers.asNew('alice', taken.public)).toBeNull();
    expect(peers.asNew('alice', alice.public)).toMatchObject({ hasOtherKeys: true });
  }
});

test('an earlier version has left the keys that nobody had looked at: they wait for a yes, all others do not', () => {
  const place = folder();
  const known = { alice: { ...alice.public, unconfirmed: true }, bob: bob.public };
  writeFileSync(join(place, 'peers.json'), JSON.stringify(known));
  const { peers } = storesIn(place, false);
  expect(peers.asNew('alice', alice.public)).toMatchObject({ hasOtherKeys: true });
  expect(peers.asNew('bob', bob.public)).toBeNull();
});

test('nothing goes to keys that the user has not said yes to, whatever the service says of a session', async () => {
  const taken = newDevice('bob');
  // In the third case one of the sessions is known, and still nothing goes out, not even to that
  // one.
  const cases: [string, PlainRecord[]][] = [
    ['another device', [session('s2', newDevice('eve'), { agent: 'tester' })]],
    ['other keys', [session('s2', taken, { agent: 'tester' })]],
    ['both', [session('s2', bob), session('s2', taken, { agent: 'tester' })]],
  ];
  for (const [lie, sessions] of cases) {
    const service = exchange(sessions);
    const { text } = await send(service);
    expect(text, lie).toMatch(/: tester\. .*"이 장치 믿기"/);
    expect(service.sent).toEqual([]);
  }
  // For this computer its own keys hold, and for one member a single device.
  const service = exchange([session('s3', newDevice('alice'))]);
  // The listed session bears the sender's own device name with foreign keys. The filter seals for
  // the keys it holds itself, which is why alice can open the message afterwards.
  await send(service);
  const opened = await receive(delivered(service.sent[0]!), { keys: alice });
  expect(opened).toHaveProperty('body', '본문');
});

// Each row holds an address and a piece of its hint; the last two rows look at two places in the
// same answer.
test.each<[PlainRecord, string]>([
  [
    { kind: 'agent', name: 'a' },
    ' — kind "agent"는 이름을 "agent" 필드에 둔다: {"kind":"agent","agent":"a"}',
  ],
  [
    { kind: 'agent', agent: 'shop' },
    ' — "shop"는 agent가 아니라 workspace다: {"kind":"workspace","workspace":"shop"}',
  ],
  [{ kind: 'session', session_id: 's' }, '{"kind":"session","client_kind":"oru-web","session_id":"s"}'],
  [{ kind: 'workgroup_member', alias: 'x' }, '"workgroup_id":"<workgroup_id>","alias":"x"}'],
  [{ kind: 'user' }, ' — 지금 받을 수 있는 주소: agent "a00", "a01"'],
  [{ kind: 'user' }, '"a11" 외 2개(dispatch_sessions); workspace "shop"'],
])('%j reached nobody: %s', (address, hint) => {
  // Agents a00 to a13, of which the hint names the first twelve up to a11 and counts the other
  // two. The session added below gives the workspace shop and the client_kind that the session
  // address lacks.
  const sessions: PlainRecord[] = Array.from({ length: 14 }, (_, at) => ({
    agent: `a${String(at).padStart(2, '0')}`,
  }));
  sessions.push({ workspace: 'shop', client_kind: 'oru-web', session_id: 's' });
  expect(addressHints(sessions, address)).toContain(hint);
});
