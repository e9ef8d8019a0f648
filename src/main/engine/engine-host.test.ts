/*
 * Drives an `EngineHost` through a fake child process and checks both sides of it: what the host
 * posts shows up in `child.received`, what it passes on or logs in `forwarded` and `logged`. These
 * three are shared by the tests and made anew before each one. `makeHost` only constructs, while
 * `readyHost` also takes the host through start, spawn and ready, the order it needs before it
 * lets requests through. The last test forks a real process instead, because only that can show
 * that a hanging program really ends.
 */
import { fork } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakeChild } from '../../../testing/fake-shell.ts';
import type { ShellChild } from '../desktop/shell.ts';
import type { AccountUpdate } from './account-record.ts';
import { EngineHost, type EngineHostOptions } from './engine-host.ts';

let child: FakeChild;
let logged: unknown[][];
let forwarded: unknown[];

beforeEach(() => {
  child = new FakeChild();
  logged = [];
  forwarded = [];
});
afterEach(() => {
  vi.useRealTimers();
});

const image = { mediaType: 'image/png', data: 'AAAA', width: 1, height: 1 } as const;

/**
 * Options given by a test come last and win over the defaults. The four services that belong to
 * the account reject by default, so a test without overrides behaves as if nobody were signed in.
 * `start` returns whatever `child` is when the host starts.
 */
function makeHost(options: Partial<EngineHostOptions> = {}, start: () => ShellChild = () => child) {
  const fail = async () => {
    throw new Error('not signed in');
  };
  return new EngineHost(
    {
      dataDir: '/data',
      home: '/home/someone',
      appVersion: '1.2.3',
      devModels: true,
      log: (...args) => logged.push(args),
      onState: () => {},
      onOutput: output => forwarded.push(output),
      onKeyRequest: fail,
      onSessionRenew: fail,
      onTokenRequest: fail,
      onE2eKeyRequest: fail,
      onSecretRequest: async () => null,
      onImagePrep: async () => 'noScaler',
      onTrashRequest: async () => null,
      ...options,
    },
    start,
  );
}

/**
 * Clearing `received` at the end drops the hello, the account and the install base, so that a test
 * sees just the records it causes itself.
 */
function readyHost(options?: Partial<EngineHostOptions>) {
  const host = makeHost(options);
  host.start('/program');
  child.spawned();
  child.say({ type: 'engine.ready', protocol: 67 });
  child.received.length = 0;
  return host;
}

test('the start record opens the talk, and every ready answer brings the account, then the install base', () => {
  const host = makeHost();
  host.start('/program');
  child.spawned();
  // `agentTerminal` is false because `makeHost` gives no `onCommand`; the host derives the flag
  // from that callback being there.
  expect(child.received).toEqual([
    {
      type: 'host.hello',
      protocol: 67,
      dataDir: '/data',
      home: '/home/someone',
      appVersion: '1.2.3',
      devModels: true,
      agentTerminal: false,
    },
  ]);
  const account = { models: [], defaultModel: null, signedIn: false, server: null, personalDispatch: null };
  // The second ready answer must bring both records again: the host keeps no note of having told
  // them, so an engine that begins anew misses nothing.
  for (const _ of [1, 2]) {
    child.received.length = 0;
    child.say({ type: 'engine.ready', protocol: 67 });
    expect(child.received).toMatchObject([
      { type: 'host.account', ...account, dispatchBugs: false, remoteOrgOff: false },
      { type: 'host.installBase', base: '' },
    ]);
  }
  expect(host.current()).toEqual({ kind: 'ready', protocol: 67 });
});

/**
 * Each row leaves out the id, which the test adds to both request and reply. In the secret row the
 * arguments are 'get', 'provider-x' and null; `join` turns null into an empty text, hence the
 * comma at the end of 'get,provider-x,'. A renewal yields no key of its own, so the host answers
 * with the fixed word 'renewed'.
 */
const answers: [what: string, Partial<EngineHostOptions>, request: object, reply: object][] = [
  [
    'a key',
    { onKeyRequest: async (endpoint, stale) => `${endpoint} ${stale}` },
    { type: 'key.request', endpoint: 'https://m', stale: 'old' },
    { type: 'key.reply', key: 'https://m old', error: null },
  ],
  [
    'a renewal',
    { onSessionRenew: async () => {} },
    { type: 'key.request', endpoint: '', stale: null, renew: true },
    { type: 'key.reply', key: 'renewed', error: null },
  ],
  [
    'a token without an account',
    {},
    { type: 'token.request', client: 'c' },
    { type: 'key.reply', key: null, error: 'not signed in' },
  ],
  [
    'a stored secret',
    { onSecretRequest: async (...args) => args.join() },
    { type: 'secret.request', op: 'get', name: 'provider-x', value: null },
    { type: 'secret.reply', value: 'get,provider-x,', error: null },
  ],
  // An empty text would tell the engine that all went well.
  [
    'a secret, failing without a message',
    { onSecretRequest: () => Promise.reject(new Error('')) },
    { type: 'secret.request', op: 'set', name: 'provider-x', value: 'v' },
    { type: 'secret.reply', value: null, error: 'failed' },
  ],
  // The engine would refuse a longer text and wait in vain.
  [
    'a key, failing with a long message',
    { onKeyRequest: () => Promise.reject(new Error('x'.repeat(9_000))) },
    { type: 'key.request', endpoint: '', stale: null },
    { type: 'key.reply', key: null, error: 'x'.repeat(2_047) },
  ],
  [
    'an image',
    { onImagePrep: async () => image },
    { type: 'image.request', data: 'AAAA' },
    { type: 'image.reply', image, error: null },
  ],
  [
    'an image nobody can scale',
    {},
    { type: 'image.request', data: 'AAAA', bug: true },
    { type: 'image.reply', image: null, error: 'noScaler' },
  ],
  [
    'a session that stays',
    { onTrashRequest: async id => `${id} stays` },
    { type: 'trash.request', sessionId: 's1' },
    { type: 'trash.reply', error: 's1 stays' },
  ],
];

// The services are asynchronous, so the reply is polled for. It must be the sole record sent,
// under the id of the request, and `forwarded` stays empty because requests to the host are not
// for the page.
test.each(answers)('the engine asks for %s', async (_what, options, request, reply) => {
  readyHost(options);
  child.say({ id: 'ask1', ...request });
  await vi.waitFor(() => expect(child.received).toEqual([{ id: 'ask1', ...reply }]));
  expect(forwarded).toEqual([]);
});

test('only sound records pass, in both directions', () => {
  const host = readyHost();
  const output = { type: 'session.closed', sessionId: 's1' };
  child.say(output);
  child.say({ type: 'session.closed', sessionId: 7 });
  // This one belongs to the host itself, so it must not be forwarded either.
  child.say({ type: 'connection.phase', source: 'mcp', phase: 'connecting' });
  expect(forwarded).toEqual([output]);
  expect(logged.at(-1)).toEqual(['engine: unknown message']);

  const request = { type: 'run.cancel', runId: 'r1' };
  expect(host.request(request)).toBe(true);
  expect(host.request({ type: 'run.cancel', runId: null })).toBe(false);
  // The host posts this record itself in `stop`, but a caller of `request` may not send it.
  expect(host.request({ type: 'host.shutdown' })).toBe(false);
  expect(child.received).toEqual([request]);

  // Once the child has exited the host is no longer ready, so the very request that passed above
  // is refused.
  child.exit(3);
  expect(host.request(request)).toBe(false);
  expect(host.current()).toEqual({ kind: 'stopped', code: 3 });
});

test('the engine hears of the account when something has changed', () => {
  const { account } = readyHost();
  const signedIn: AccountUpdate = { models: [], defaultModel: 'm', signedIn: true, server: 'personal' };
  const mcp = [{ name: 'voice', url: 'https://v' }];
  // The steps run in order on one account, each starting from what the one before left. The first
  // is ignored because nobody is signed in yet. Signed out, an update loses its address, bug
  // reports and MCP servers; signed in without an address, `dispatchBugs: true` still becomes
  // false. The later `dispatch` keeps the model, server and `remoteOrgOff`, but leaving out its
  // third argument empties `defaultMcp`. Setting a value that already holds sends nothing.
  const steps: [step: () => void, heard: object[]][] = [
    [() => account.dispatch('https://d', true, mcp), []],
    [
      () =>
        account.accountModels({
          ...signedIn,
          signedIn: false,
          personalDispatch: 'https://d',
          dispatchBugs: true,
          defaultMcp: mcp,
        }),
      [{ signedIn: false, personalDispatch: null, dispatchBugs: false, defaultMcp: [] }],
    ],
    [
      () => account.accountModels({ ...signedIn, dispatchBugs: true, defaultMcp: mcp }),
      [{ signedIn: true, personalDispatch: null, dispatchBugs: false, defaultMcp: mcp }],
    ],
    [() => account.remoteOrgOff(false), []],
    [() => account.remoteOrgOff(true), [{ remoteOrgOff: true, defaultMcp: mcp }]],
    [
      () => account.dispatch('https://d', true),
      [
        {
          defaultModel: 'm',
          server: 'personal',
          personalDispatch: 'https://d',
          dispatchBugs: true,
          remoteOrgOff: true,
          defaultMcp: [],
        },
      ],
    ],
    [() => account.workflowInstall('https://i'), [{ type: 'host.installBase', base: 'https://i' }]],
    [() => account.workflowInstall('https://i'), []],
  ];
  for (const [step, heard] of steps) {
    child.received.length = 0;
    step();
    expect(child.received).toMatchObject(heard);
    expect(child.received).toHaveLength(heard.length);
  }
});

test('the end of the dispatch work is awaited until it is told, the engine is gone or the time is up', async () => {
  // Must come before the first `endDispatch`, which sets its timer when called.
  vi.useFakeTimers();
  const settled: string[] = [];
  const wait = (name: string, promise: Promise<void>) => promise.then(() => settled.push(name));
  // A host that was never started is not ready, so this wait settles at once and sends nothing.
  wait('not started', makeHost().endDispatch());
  const host = readyHost();
  wait('told', host.endDispatch());
  wait('late', host.endDispatch(true));
  wait('gone', host.endDispatch(true, 60_000));
  expect(child.received).toEqual([
    { type: 'host.endDispatch', id: 'end1' },
    { type: 'host.endDispatch', id: 'end2', quit: true },
    { type: 'host.endDispatch', id: 'end3', quit: true },
  ]);
  // No wait has the id end9, so this answer is ignored; end1 releases the first wait and clears
  // its timer.
  child.say({ type: 'engine.dispatchEnded', id: 'end9' });
  child.say({ type: 'engine.dispatchEnded', id: 'end1' });
  // The default wait is 6,000 ms. At 5,999 'late' is still open, and one more millisecond settles
  // it, while 'gone' has 60,000 and is released by the exit.
  await vi.advanceTimersByTimeAsync(5_999);
  expect(settled).toEqual(['not started', 'told']);
  await vi.advanceTimersByTimeAsync(1);
  expect(settled.at(-1)).toBe('late');
  child.exit(1);
  // Moves no time, but lets the promise callbacks run that fill `settled`.
  await vi.advanceTimersByTimeAsync(0);
  expect(settled.at(-1)).toBe('gone');
});

test('an engine that hangs and ignores a soft kill is ended at once', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'oru-hang-'));
  writeFileSync(
    join(folder, 'engine.js'),
    `process.on('SIGTERM', () => {});
     process.on('message', () => { process.send({ type: 'engine.ready', protocol: 67 }, () => { for (;;); }); });`,
  );
  const ended = new Promise<void>((resolve, reject) => {
    // The type is written out because `host` is used inside its own initializer, where it could
    // not be inferred.
    const host: EngineHost = makeHost(
      {
        onState: ({ kind }) => {
          // `stop` runs with no grace time here and goes straight on to the soft and the hard
          // kill. The exit listener stays attached, so 'stopped' is still reported and settles
          // `ended`.
          if (kind === 'ready') host.stop();
          if (kind === 'stopped') resolve();
        },
      },
      () => {
        const engine = fork(join(folder, 'engine.js'), { serialization: 'advanced' });
        engine.on('error', reject);
        return {
          pid: engine.pid,
          onSpawn: listener => void engine.on('spawn', listener),
          onMessage: listener => void engine.on('message', listener),
          onExit: listener => void engine.on('exit', listener),
          // With a callback, a failed send is handed to it; without one, Node would emit 'error'
          // and reject `ended`.
          post: record => void engine.send(record as object, () => {}),
          kill: () => void engine.kill(),
        };
      },
    );
    host.start(folder);
  });
  // The folder is removed whether the engine ended or an error came first.
  await ended.finally(() => rmSync(folder, { recursive: true }));
});
