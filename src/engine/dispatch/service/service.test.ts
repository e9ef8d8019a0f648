/*
 * Runs the presence client and the push stream over real HTTP against a local practice service,
 * and checks the small helpers for addresses, names and the device id directly. The first four
 * tests start from `announcing`, which wires a client to a fresh service and records what was sent
 * and what was reported. A call of `refuse` spoils one request, in the order of the calls, so a
 * test lines up failures first and then reads their effect from the recorded lists.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startDispatchService } from '../../../../practice/dispatch-service/server.ts';
import { pushRetryAfterMs } from '../retry-after.ts';
import { orchPushUrl, presenceUrl, pushUrl } from './addresses.ts';
import {
  dispatchNamesFromSettings,
  folderWorkspaceName,
  type PresenceIdentity,
  readDeviceId,
} from './identity.ts';
import { PresenceClient } from './presence.ts';
import { PushStream, pushBackoffMs, SseLines } from './push-stream.ts';

const device = '11111111-2222-4333-8444-555555555555';
const identity = (id: string, more: Partial<PresenceIdentity> = {}): PresenceIdentity => ({
  id,
  agent: '',
  workspace: 'shop',
  pathHash: 'a'.repeat(64),
  ...more,
});

/**
 * The period of a minute keeps the timer out of the way: the requests a test counts come from its
 * own calls of `set`, `beat` and `stop`.
 */
async function announcing(periodMs = 60_000) {
  const service = await startDispatchService({ userOf: () => 'alice' });
  onTestFinished(() => service.close());
  const events: { [key: string]: unknown }[] = [];
  const reports: [boolean, number | null][] = [];
  const url = presenceUrl(service.url)!;
  const client = new PresenceClient({
    url,
    token: async () => 't',
    appVersion: '1'.repeat(70),
    device,
    keys: () => null,
    fetchImpl: (input, init) => {
      // Recorded before the request leaves, so refused attempts are in the list too.
      events.push(JSON.parse(String(init?.body)));
      return fetch(input, init);
    },
    periodMs,
    report: (...report) => reports.push(report),
  });
  onTestFinished(() => client.stop());
  return { service, client, events, reports, url };
}

test('a session is announced, goes on under another id, and is taken back', async () => {
  const { client, events, reports, service } = await announcing();
  const origin = { forkedFrom: 'x' };
  await client.set(identity('a', origin));
  await client.beat();
  await client.set(identity('b', origin), 'compact');
  // The same identity again: nothing is sent, which is why the list below has a single rotate.
  await client.set(identity('b', origin), 'compact');
  await client.stop();
  expect(events.map(({ event, session_id, forked_from }) => [event, session_id, forked_from])).toEqual([
    ['heartbeat', 'a', 'x'],
    ['heartbeat', 'a', undefined],
    ['rotate', 'b', undefined],
    ['end', 'b', undefined],
  ]);
  expect(events[2]).toMatchObject({ previous_session_id: 'a', rotation_cause: 'compact' });
  expect(String(events[0]!.client_version)).toHaveLength(64);
  // Four events but three reports, as the outcome of an end is not reported.
  expect(reports).toEqual([
    [true, 0],
    [true, 0],
    [true, 0],
  ]);
  expect(service.exchange.sessions.size).toBe(0);
});

test('a service that was away hears of a new id later, until it has', async () => {
  const { service, client, events } = await announcing();
  await client.set(identity('a'));
  service.refuse('presence', 503);
  await client.set(identity('b'), 'compact');
  service.refuse('presence', 503);
  // The change from a to b was never heard, so the rotate to c still names a as the former id. The
  // first beat repeats that rotate and is heard; only the second beat is a plain heartbeat.
  await client.set(identity('c'), 'compact');
  await client.beat();
  await client.beat();
  expect(
    events.map(({ event, session_id, previous_session_id }) => [event, session_id, previous_session_id]),
  ).toEqual([
    ['heartbeat', 'a', undefined],
    ['rotate', 'b', 'a'],
    ['rotate', 'c', 'a'],
    ['rotate', 'c', 'a'],
    ['heartbeat', 'c', undefined],
  ]);
});

test('a service that wants to be left alone is, and one that knows no roles hears of none', async () => {
  const { service, client, events, reports } = await announcing();
  service.refuse('presence', 400);
  await client.set(identity('a', { persona: 'tester' }));
  // One `set` makes two requests: the 400 is answered by the same announcement without its
  // persona. Only the second outcome is reported.
  expect(events.map(event => event.persona)).toEqual(['tester', undefined]);
  service.refuse('presence', 429, 120);
  await client.beat();
  // Falls into the hold of 120 s that the beat before it brought, so it adds neither an event nor
  // a report.
  await client.beat();
  expect(events).toHaveLength(3);
  expect(reports).toEqual([
    [true, 0],
    [false, null],
  ]);
  // Only heartbeats wait.
  await client.set(identity('b'), 'compact');
  expect(events).toHaveLength(4);
});

test('a lost stream is opened again, later each time, and no message is told twice', async () => {
  const { service, client, url } = await announcing();
  await client.set(identity('a'));
  const [waits, ids]: [number[], string[]] = [[], []];
  let ups = 0;
  const stream = new PushStream({
    url: pushUrl(url),
    token: async () => 't',
    sessionId: () => 'a',
    fetchImpl: fetch,
    onUp: () => (ups += 1),
    onMessage: id => ids.push(id),
    // Notes the wait and resolves at once, so that minutes of backoff take no time here.
    wait: async ms => void waits.push(ms),
  });
  onTestFinished(() => stream.stop());
  for (const status of [500, 500, 409, 500]) service.refuse('push', status);
  service.refuse('push', 429, 1200);
  stream.start();
  await expect.poll(() => ups).toBe(1);
  // The first 500 waits 1 s and the second doubles it. The 409 has its fixed wait and sets the
  // backoff back, so the next 500 starts at 1 s again. The 1200 s asked for by the 429 are cut to
  // 600 s.
  expect(waits).toEqual([1_000, 2_000, 22_000, 1_000, 600_000]);
  service.repeatNext = true;
  const to = { kind: 'workgroup', workgroup_id: 'g' };
  service.exchange.onMessage({ id: 'm', to }, [...service.exchange.sessions.values()]);
  // Addressed to a user and not to a group, so it has no key and must not show up in `ids`.
  service.exchange.onMessage({ id: 'n', to: { kind: 'user' } }, [...service.exchange.sessions.values()]);
  service.dropStreams();
  await expect.poll(() => ups).toBe(2);
  // Comes over a new connection, yet the stream still knows the id. The later o shows that the
  // stream was still delivering.
  service.exchange.onMessage({ id: 'm', to }, [...service.exchange.sessions.values()]);
  service.exchange.onMessage({ id: 'o', to }, [...service.exchange.sessions.values()]);
  await expect.poll(() => ids).toEqual(['m', 'o']);
});

test('events are put together wherever the stream was cut', () => {
  // Mixes the three line ends. Blank lines without data before them give no event, a bare `event`
  // resets the name to the default, and only one space after the colon is dropped, so z keeps the
  // other.
  const text = 'event: x\r\ndata: a\r\ndata: b\r\n\r\n: hi\ndata:y\n\n\n\revent\rdata:  z\r\r';
  const events = [
    { event: 'x', data: 'a\nb' },
    { event: 'ping', data: '' },
    { event: 'message', data: 'y' },
    { event: 'message', data: ' z' },
  ];
  // Both ends are included, where one of the two pieces is empty.
  for (let at = 0; at <= text.length; at += 1) {
    const lines = new SseLines();
    expect([...lines.feed(text.slice(0, at)), ...lines.feed(text.slice(at))]).toEqual(events);
  }
  // Doubling 16 s would give 32 s and is capped at 30 s. A connection that held for 40 s starts
  // over at 1 s.
  expect([
    pushBackoffMs(0, 0),
    pushBackoffMs(16_000, 0),
    pushBackoffMs(30_000, 0),
    pushBackoffMs(4_000, 40_000),
  ]).toEqual([1_000, 30_000, 30_000, 1_000]);
  // A date in the past means no wait at all, 0, while a value that cannot be read gives null.
  expect(
    ['5', '1200', 'x', '', null, 'Wed, 01 Jan 2020 00:00:00 GMT'].map(value => pushRetryAfterMs(value)),
  ).toEqual([5_000, 600_000, null, null, null, 0]);
});

test('addresses and names come from what the user has', () => {
  const presence = presenceUrl('https://h/base/mcp/?x#y')!;
  expect([presence, pushUrl(presence), orchPushUrl(presence)]).toEqual([
    'https://h/base/v1/presence',
    'https://h/base/v1/push',
    'https://h/base/v1/orch/push',
  ]);
  expect([presenceUrl('ftp://h/mcp'), presenceUrl('x')]).toEqual([null, null]);
  expect(['my project!', '.hidden', '한글', 'a'.repeat(70)].map(folderWorkspaceName)).toEqual([
    'my-project-',
    'hidden',
    '',
    'a'.repeat(64),
  ]);
  expect(dispatchNamesFromSettings({ dispatch_agent: 'a', dispatch_workspace: null })).toEqual({
    agent: 'a',
    workspace: '',
  });
  for (const bad of [5, ' a', '-x'])
    expect(() => dispatchNamesFromSettings({ dispatch_agent: bad })).toThrow(
      'settings.json "dispatch_agent": 영문',
    );
});

test('a device keeps its id; one that nobody could have written is replaced', () => {
  const folder = mkdtempSync(join(tmpdir(), 'oru-device-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'device-id');
  const id = readDeviceId(folder);
  expect([readDeviceId(folder), readFileSync(file, 'utf8')]).toEqual([id, `${id}\n`]);
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);
  // The leading A makes sure of a capital letter even when the id happens to consist of digits
  // alone.
  writeFileSync(file, id.toUpperCase().replace(/^./, 'A'));
  expect(readDeviceId(folder)).not.toBe(id);
});
