/*
 * Runs a RemoteLink against a PracticePhone that plays the host, and checks reconnecting, lost
 * frames and the order of history and live events; the host file, the proofs and the frame code
 * are also tested on their own. Each test has a fresh home directory, through which phone and link
 * share their settings. The link works in the background, so tests wait with phone.until for what
 * the phone has seen before they take the next step.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PracticePhone } from '../../../../practice/phone/host.ts';
import { defaultRemoteDir, readRemoteHost } from './host-file.ts';
import { RemoteLink, type RemoteLinkDeps } from './link.ts';
import { remoteProof } from './proofs.ts';
import type { DeviceCommand, RemoteState } from './protocol.ts';
import { FrameReader, maskedFrame, opcodes } from './websocket.ts';

const info = { sid: 's', cwd: '/w', title: '', model: 'm', running: false, pid: 1 };
let home: string;
let ending: (() => unknown)[];
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'oru-phone-'));
  ending = [() => rmSync(home, { recursive: true })];
});
afterEach(async () => {
  // Last in, first out: the link is switched off before the phone closes, and the directory goes
  // last, when neither needs it any more.
  for (const end of ending.reverse()) await end();
});

async function start(deps: Partial<RemoteLinkDeps> = {}, options = {}) {
  const phone = await new PracticePhone(home, options).start();
  const states: RemoteState['kind'][] = [];
  const commands: DeviceCommand[] = [];
  const link = new RemoteLink({
    dir: defaultRemoteDir(home),
    platform: 'posix',
    onState: ({ kind }) => states.push(kind),
    onCommand: command => commands.push(command),
    // The caller's deps come after these defaults and replace them.
    onCaughtUp: () => {},
    ...deps,
  });
  ending.push(
    () => phone.close(),
    () => link.setEnabled(false),
  );
  link.setEnabled(true);
  return { phone, link, states, commands };
}

// The breaks are a new text inside an unfinished one, an opcode the standard reserves, a close
// frame and a cut line. Each must lead to a new connection on which the session is registered
// again.
test('a message in pieces comes whole, and whoever breaks the protocol is left at once', async () => {
  const { phone, link, commands } = await start({ retryMinMs: 1 });
  link.register(info, async () => []);
  await phone.until(() => phone.sessions.has('s'));
  const text = JSON.stringify({ v: 1, type: 'session.interrupt', sid: 's', body: 7 });
  const broken: (() => void)[] = [
    () => phone.send(opcodes.text, 'and another', false),
    () => phone.send(3, ''),
    () => phone.send(opcodes.close, ''),
    () => phone.cut(),
  ];
  for (const [at, breakIt] of broken.entries()) {
    // No session of this name is registered, so this command must not turn up among those expected
    // below.
    phone.command('session.interrupt', 'unknown');
    phone.send(opcodes.text, text.slice(0, 9), false);
    // A ping may come between the pieces of a message and must not disturb their joining.
    phone.send(opcodes.ping, 'there?');
    phone.send(opcodes.continuation, text.slice(9, 20), false);
    phone.send(opcodes.continuation, text.slice(20));
    // This message stays unfinished. Were its text kept beyond the connection, it would spoil the
    // message of the next round.
    phone.send(opcodes.text, 'no command', false);
    breakIt();
    // The first connection counts as 1, so after the break of round 0 there have to be 2.
    await phone.until(() => phone.connections === at + 2 && phone.sessions.has('s'));
    // The body 7 is no record and arrives as an empty one. Taking the commands out leaves the list
    // empty for the next round.
    expect(commands.splice(0)).toEqual([{ type: 'session.interrupt', sid: 's', body: {} }]);
  }
  expect(phone.faults).toEqual([]);
});

test('a slow host loses frames, never the session: it begins anew once there is room', async () => {
  const { phone, link } = await start({ queueLimit: 50 }, { paused: true });
  const all: string[] = [];
  const record = (n: number) => ({
    type: 'user',
    uuid: `${n}`,
    blocks: [{ type: 'text', text: 'x'.repeat(200_000) }],
  });
  // The history is read from `all` at the time of the call, so a later beginning gets the newest
  // 40 and not those of now.
  link.register(info, async () => all.slice(-40));
  await phone.until(() => phone.connections === 1);
  await sleep(50);
  for (let n = 0; n < 120; n += 1) {
    all.push(JSON.stringify({ type: 'result', uuid: `${n}` }));
    // The phone reads nothing yet, so 120 records of 200,000 characters fill the queue of 50 and
    // the rest is missed.
    link.event('s', record(n));
  }
  // Both the goodbye and the new beginning find no room.
  link.register({ ...info, title: 'new' }, async () => all.slice(-40));
  link.register({ ...info, sid: 'late' }, async () => []);
  phone.resume();
  // Exactly 40 events, 80 to 119, show that the session was begun anew from its history, with
  // nothing left over from before or told twice.
  await phone.until(() => phone.sessions.get('s')?.events.length === 40 && phone.sessions.has('late'));
  expect(phone.sessions.get('s')).toMatchObject({ info: { title: 'new' } });
  expect(phone.sessions.get('s')!.events.at(-1)).toMatchObject({ uuid: '119' });
  expect(phone.faults).toEqual([]);
});

test('it waits longer after each short connection, and begins anew after a long one', async () => {
  const timers = vi.spyOn(globalThis, 'setTimeout');
  ending.push(() => timers.mockRestore());
  const { phone } = await start({ retryMinMs: 41, retryMs: 328 });
  for (let n = 1; n <= 6; n += 1) {
    await phone.until(() => phone.connections === n);
    // The sixth connection lasts longer than the longest wait of 328 ms, which is enough here to
    // bring the wait back to 41.
    if (n === 6) await sleep(400);
    phone.cut();
  }
  await phone.until(() => phone.connections === 7);
  // The waits are multiples of 41, an unusual number, so that other timers can be told apart from
  // them. Doubling gives 41, 82, 164 and 328, where retryMs stops it.
  const waits = timers.mock.calls.map(([, ms]) => ms!).filter(ms => ms % 41 === 0 && ms > 0);
  expect(waits).toEqual([41, 82, 164, 328, 328, 41]);
});

test('what happens while the history is read is told once, after it', async () => {
  const { phone, link } = await start();
  await phone.until(() => phone.connections === 1);
  const written = { type: 'assistant', uuid: '1', blocks: [{ type: 'text', text: 'All' }] };
  const later = { type: 'user', uuid: '2', blocks: [] };
  // Holds the resolver of the history, so that the test decides when reading ends. Until the link
  // asks for the history, calling it does nothing.
  let read = (_bodies: string[]) => {};
  link.register(info, () => new Promise(resolve => (read = resolve)));
  await phone.until(() => phone.sessions.has('s'));
  // This piece belongs to the message that `written` completes, so it must be gone from the live
  // text at the end.
  link.delta('s', 'text', 'Al');
  link.event('s', written);
  link.event('s', later);
  link.delta('s', 'text', 'next');
  // The history already has record 1, which also came as an event meanwhile; it must be told once,
  // with record 2 after it.
  read([JSON.stringify({ ...written, role: 'assistant' })]);
  const session = await phone.until(() => phone.sessions.get('s')?.live && phone.sessions.get('s'));
  expect(session).toMatchObject({ live: 'next', events: [{ uuid: '1' }, { uuid: '2' }] });
});

test('a file that others could have written or read names no host', () => {
  const dir = defaultRemoteDir(home);
  const file = join(dir, 'host.json');
  mkdirSync(dir, { recursive: true, mode: 0o700 });
  const good = { port: 1, token: 't', pid: 5 };
  // The mode counts only when the file is created; later writes keep whatever chmodSync has set.
  const write = (text: string) => writeFileSync(file, text, { mode: 0o600 });
  const read = (platform: 'posix' | 'win32' = 'posix') => readRemoteHost(dir, platform);
  write(JSON.stringify(good));
  expect(read()).toEqual(good);
  chmodSync(file, 0o640);
  // Group read is enough for a refusal on posix, while on win32 the mode bits are not looked at.
  expect([read(), read('win32')]).toEqual([null, good]);
  chmodSync(file, 0o600);
  // The file itself is private again, but a group that can write to the folder could replace it.
  chmodSync(dir, 0o770);
  expect(read()).toBeNull();
  chmodSync(dir, 0o700);
  for (const text of [
    '{',
    '[]',
    '{"port":0,"token":"t"}',
    '{"port":1.5,"token":"t"}',
    '{"port":1,"token":""}',
  ]) {
    write(text);
    expect(read(), text).toBeNull();
  }
  // With a good file in place, only the link to the folder can be the reason for null: lstatSync
  // does not follow it, so it is no directory.
  write(JSON.stringify(good));
  rmSync(join(home, 'x'), { force: true });
  symlinkSync(dir, join(home, 'x'));
  expect(readRemoteHost(join(home, 'x'), 'posix')).toBeNull();
});

test('proofs and frames are those that others expect', () => {
  expect(remoteProof('secret', 'provider', 'ab')).toBe(
    '1af45b6d822589ddde7364b2916f3d7565b108fe942b68ac83283b6c823e01c2',
  );
  // The masked "Hello" of the WebSocket standard, and its text in two pieces.
  const hello = Buffer.from('818537fa213d7f9f4d5158', 'hex');
  expect(maskedFrame(opcodes.text, Buffer.from('Hello'), Buffer.from('37fa213d', 'hex'))).toEqual(hello);
  for (const bytes of [hello, Buffer.from('010348656c80026c6f', 'hex')]) {
    const texts: string[] = [];
    const reader = new FrameReader({ text: text => texts.push(text), ping: () => {}, closed: () => {} });
    // Byte by byte, so the reader has to keep unfinished headers and payloads between calls.
    for (const byte of bytes) reader.feed(Buffer.from([byte]));
    expect(texts).toEqual(['Hello']);
  }
  let longest = 0;
  const reader = new FrameReader({
    text: ({ length }) => (longest = length),
    ping: () => {},
    closed: () => {},
  });
  // Countless pieces, which must not keep the engine busy for minutes.
  const pieces = 1_000_000;
  // One opening frame with an 'x', a million continuations with one 'x' each, and an empty final
  // frame make 1,000,001 characters.
  reader.feed(Buffer.from('010178'.padEnd(6 + 6 * pieces, '000178').concat('8000'), 'hex'));
  expect(longest).toBe(pieces + 1);
  // The header announces 16,777,217 bytes and none of them follow, so the length alone must be
  // refused, before anything is gathered.
  expect(() => reader.feed(Buffer.from('817f0000000001000001', 'hex'))).toThrow('too long');
});
