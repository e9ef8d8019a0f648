/*
 * Drives the object that `accountRoom` returns through sign-in, renewal, sign-out and restart,
 * against a practice account service and a practice model server. A test starts the servers,
 * queues faults with `service.next`, and calls `run` for one instance of the application. That
 * instance's callbacks append to arrays such as `states`, `told` and `log`, and assertions mostly
 * look at the last entry. A restart is a second `run` on the data folder of the first, after
 * `stop`, so whatever the second knows it has from the files or from the servers. Servers, folders
 * and rooms register their own clean-up when they are made.
 */
import { generateKeyPairSync, sign } from 'node:crypto';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { refusedRenewal, rubbish, slowDown } from '../../../practice/account-service/faults.ts';
import {
  type AccountService,
  type AccountServiceOptions,
  mcpClientId,
  startAccountService,
} from '../../../practice/account-service/server.ts';
import { fetchTrusting } from '../../../practice/account-service/trusting-fetch.ts';
import { startModelServer } from '../../../practice/model-server/server.ts';
import { withFault } from '../../../testing/file-system.ts';
import type { AccountState } from '../../shared/messages/account.ts';
import { type AccountModels, hostRecords } from '../../shared/messages/host-records.ts';
import { fileProtection } from '../desktop/chromium/protection.ts';
import type { MessageBoxOptions } from '../desktop/shell.ts';
import { accountRoom } from './account-room.ts';
import { orgKeyId } from './organization/org-key-file.ts';
import { sleepSeconds } from './sign-in/device-login.ts';

/**
 * The data folder is one level below the removed root because `run` puts `secrets.key` beside the
 * data folder, not in it. Two runs on one data folder therefore share the key file, and it is
 * deleted along with the root.
 */
function temporaryFolder(): string {
  const root = mkdtempSync(join(tmpdir(), 'account-'));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const folder = join(root, 'data');
  mkdirSync(folder);
  return folder;
}

/**
 * The model server has to start first, since its address is an option of the account service.
 * `options` is spread last, so a test can override the default interval. Some tests close the
 * servers themselves, so `close` must stand being called a second time by the clean-up here.
 */
async function startServices(options: Partial<AccountServiceOptions> = {}) {
  const models = await startModelServer({ instant: true });
  const service = await startAccountService({ models: models.url, interval: 0, ...options });
  onTestFinished(async () => {
    await service.close();
    await models.close();
  });
  return { service, models };
}

/** One run of the application on a data folder, in which a hundredth of a second is a second. */
function run(service: AccountService, dataDir = temporaryFolder(), more: { [name: string]: string } = {}) {
  // These arrays are filled by the callbacks below and handed to the test as they are. They grow
  // in the order of the calls, so a test can check both the latest entry and the sequence.
  const states: AccountState[] = [];
  const told: Omit<AccountModels, 'type'>[] = [];
  const log: string[] = [];
  const boxes: MessageBoxOptions[] = [];
  const phases: (string | null)[] = [];
  // The shell below gets arrow functions that look up `encrypt` and `decrypt` on this object at
  // each call. A test can thus replace either one while the room is running, and put it back
  // later. Passing the methods themselves would break that.
  const protection = fileProtection(join(dataDir, '..', 'secrets.key'));
  // Milliseconds added to the real time in `now`. It is a property of an object so that a change
  // made by the test is seen by the closure.
  const clock = { ahead: 0 };
  // `pickFiles` returns this same array: a test chooses a file by pushing its path, and while the
  // array is empty nothing is picked.
  const picked: string[] = [];
  /** Whether the engine was told that the account's models are not known. */
  const away: boolean[] = [];
  const opened: string[] = [];
  const room = accountRoom({
    shell: {
      packaged: false,
      version: '0.1.0-dev.1',
      protection: { encrypt: text => protection.encrypt(text), decrypt: bytes => protection.decrypt(bytes) },
      // Each box is recorded and answered at once, so nothing in the room waits for a person.
      // Tests read the text from `boxes` afterwards.
      messageBox: async box => {
        boxes.push(box);
        return { response: 0, checkboxChecked: false };
      },
      openExternal: async address => void opened.push(address),
      pickFiles: async () => picked,
    },
    dataDir,
    env: { ...service.environment, ...more },
    hostname: 'PC',
    fetch: fetchTrusting(service.certificate),
    log: (...line) =>
      void log.push(line.map(part => (typeof part === 'string' ? part : JSON.stringify(part))).join(' ')),
    engine: () => ({
      account: {
        accountModels: update => void told.push(update),
        dispatch: () => {},
        remoteOrgOff: () => {},
        // Keeps changes only: a call that repeats the last value adds nothing. The first call is
        // recorded either way, as `at(-1)` is still undefined then. Tests can so compare the whole
        // list without depending on how often the room reports.
        modelsAway: isAway => void (away.at(-1) !== isAway && away.push(isAway)),
        workflowInstall: () => {},
      },
      endDispatch: async () => {},
      request: () => {},
    }),
    showState: state => void states.push(state),
    showConnection: phase => void phases.push(phase),
    modelsKnown: () => {},
    kickNetwork: () => {},
    time: {
      now: () => Date.now() + clock.ahead,
      // Sleeps and timers run a hundred times faster, so a sleep of 5 seconds takes 50 ms and a
      // timer of 5,000 ms does too. `now` is not scaled: a test that needs something to expire
      // moves `clock.ahead` or asks the service for short lifetimes.
      sleep: (seconds, signal) => sleepSeconds(seconds / 100, signal),
      setTimer: (callback, ms) => setTimeout(callback, ms / 100),
      clearTimer: clearTimeout,
      // A constant in place of chance, so that any delay the room derives from it is the same in
      // each run.
      random: () => 0,
    },
  });
  onTestFinished(() => room.stop());
  // Looks at the latest state alone, about every 5 ms. A state that is replaced between two looks
  // is missed, and one that already matches ends the wait at once. To see something happen again,
  // wait for a different state in between.
  const until = (wanted: Partial<AccountState>) =>
    vi.waitFor(() => expect(states.at(-1)).toMatchObject(wanted), { timeout: 10_000, interval: 5 });
  /** As a person does it, but for the browser. */
  const signIn = async (realm = 'personal') => {
    // The wait for `code` is needed twice over: that state carries the user code which the service
    // must approve, and with an account already signed in it keeps the final wait from matching
    // the old `signedIn`.
    room.answers['account.signIn'](realm);
    await until({ phase: 'code' });
    service.decide(states.at(-1)!.code!.userCode, 'approve');
    await until({ phase: 'signedIn' });
  };
  return {
    ...room,
    dataDir,
    states,
    told,
    away,
    log,
    boxes,
    phases,
    protection,
    clock,
    picked,
    opened,
    until,
    signIn,
  };
}

/**
 * A missing folder counts as no secrets, so a check for an empty list holds whether the folder was
 * emptied, removed or never made. Sorting makes the list independent of the order in which the
 * file system gives the names.
 */
const secretsIn = (dataDir: string) =>
  existsSync(join(dataDir, 'secrets')) ? readdirSync(join(dataDir, 'secrets')).sort() : [];

test('somebody signs in once, also works while the service is down, and leaves nothing behind', async () => {
  const folder = temporaryFolder();
  // This folder belongs to the service, not to the application. It lets a second service started
  // later in the test come back at the same address with its earlier grants.
  const { service, models } = await startServices({ folder });
  const first = run(service);
  first.start();
  // `start` returns before any state has been shown, so the first look at the account comes from
  // the answer to `account.get`.
  expect(first.states).toEqual([]);
  expect(await first.answers['account.get']()).toMatchObject({
    phase: 'signedOut',
    servers: [{ id: 'organization' }, { id: 'personal' }],
  });

  first.answers['account.signIn']('personal');
  await first.until({ phase: 'code' });
  first.answers['account.openBrowser']();
  // The test plays the browser: it loads the page that was opened, takes the user code from the
  // query string and posts the decision as the form would.
  const page = first.opened[0]!;
  expect(await (await fetch(page)).text()).toContain('승인');
  const code = new URL(page).searchParams.get('user_code')!;
  await fetch(page, { method: 'POST', body: new URLSearchParams({ user_code: code, decision: 'approve' }) });
  await first.until({ phase: 'signedIn', displayName: '홍길동', modelCount: 2, defaultModel: 'practice-1' });
  const { models: rows } = first.told.at(-1)!;
  expect(rows.map(({ id, contextWindow, vision }) => [id, contextWindow, vision])).toEqual([
    ['practice-1', 200_000, true],
    ['practice-mini', 32_000, false],
  ]);
  // The second argument is a key the engine already had. `null` means it has none; later tests
  // pass a former key to ask for another.
  const key = await first.services.onKeyRequest(rows[0]!.endpoint, null);
  expect(key).toMatch(/^key-/);
  first.stop();

  await Promise.all([service.close(), models.close()]);
  // Both servers are closed by now, so the account and its models can come from the data folder
  // alone. They appear first, and are marked as stale once the servers turn out not to answer.
  const second = run(service, first.dataDir);
  const since = performance.now();
  second.start();
  await second.until({ phase: 'signedIn', modelCount: 2 });
  // Measured in real time, not in the shortened time of `run`. It shows that restoring does not
  // wait for attempts to reach the servers.
  expect(performance.now() - since).toBeLessThan(1_000);
  expect(second.told.at(-1)!.models).toEqual(rows);
  await second.until({ modelsStale: true });
  // The models are unknown until the stored ones are read, and known from then on, although the
  // service is still down.
  expect(second.away).toEqual([true, false]);

  const again = await startServices({ folder });
  expect(again.service.url).toBe(service.url);
  second.stop();
  const third = run(again.service, first.dataDir);
  third.start();
  await third.until({ phase: 'signedIn' });
  await third.answers['account.signOut']();
  expect(third.states.at(-1)).toMatchObject({ phase: 'signedOut' });
  expect(third.told.at(-1)).toMatchObject({ models: [], signedIn: false, server: null });
  expect(secretsIn(first.dataDir)).toEqual([]);
  expect(existsSync(join(first.dataDir, 'org-models.json'))).toBe(false);
  // Empty files alone would not prove a full sign-out. The list of grants shows that the server
  // has ended its side as well.
  expect(again.service.grants).toEqual([]);
  expect(third.log).toContain('sign-out server: revoke=ok end_session=ok');
  // The logs of all three runs are searched together, since each passes through a different part:
  // sign-in, offline start and sign-out. Names, mail address, keys and tokens must not appear in
  // any of them.
  const logs = [...first.log, ...second.log, ...third.log].join('\n');
  expect(logs).not.toMatch(/practice@|홍길동|길동|key-|refresh-|eyJ/);
});

/**
 * The body is well-formed JSON of some ten million characters with status 200, so its length is
 * the thing left to refuse it for.
 */
const bigAnswer = { status: 200, body: `{"access_token":"${'x'.repeat(10_000_000)}"}` };
const lost = { cut: true } as const;

// Each fault is a question followed by its answers, spread into `service.next`; several answers
// meet successive requests, as in the first row, where one poll is lost, one is 30 ms late and one
// is lost again. The last column is laid over `phase: 'signedOut'`, so a row that names no phase
// expects a failed sign-in, and `{}` asks for nothing beyond that.
test.each<[string, Parameters<AccountService['next']>[], Partial<AccountState>]>([
  [
    'polls that are answered slowly, late or not at all',
    [['token', lost, { wait: 30 }, lost]],
    { phase: 'signedIn' },
  ],
  ['a service that asks for patience', [['token', slowDown]], { phase: 'signedIn' }],
  [
    'a sign-in server that answers rubbish',
    [['discovery', rubbish]],
    { unreachable: true, serverId: 'personal' },
  ],
  [
    'a sign-in server that sends its visitors elsewhere',
    [['token', { status: 302, headers: { location: 'https://example.com/' } }]],
    { error: 'sign-in failed: the server answered with a redirect' },
  ],
  [
    'a token without end',
    [['token', bigAnswer]],
    { error: 'sign-in failed: token endpoint answered HTTP 200' },
  ],
  [
    'a token that no request could carry',
    [['token', { body: { access_token: 'to\nken' } }]],
    { error: 'sign-in failed: token endpoint answered HTTP 200 without a token' },
  ],
  [
    'a sign-in server that does not know the application',
    [['device', { status: 400, body: { error: 'unauthorized_client' } }]],
    { errorKind: 'deviceStart' },
  ],
  ['a code that has ended', [['token', { status: 400, body: { error: 'expired_token' } }]], {}],
  [
    'a service that is down',
    [['session', { status: 503, body: { error: 'upgrading' } }]],
    { unreachable: true },
  ],
  [
    'a service that the account may not use',
    [['session', { status: 429, body: { error: 'monthly_budget_exceeded' } }]],
    { errorKind: 'monthlyBudgetExceeded' },
  ],
  [
    'a service without a session worth the name',
    [['session', { body: { api_key_expires_at: 'soon', endpoints: [] } }]],
    { error: 'oru-api answered an unusable session: no valid api_key_expires_at' },
  ],
])('a sign-in meets %s', async (_what, faults, end) => {
  const { service } = await startServices();
  for (const fault of faults) service.next(...fault);
  const room = run(service);
  room.start();
  room.answers['account.signIn']('personal');
  // Faults in `discovery` or `device` end the attempt before there is a code. Waiting for `code`
  // would hang on those rows, so the test waits for any phase after `starting` and approves only
  // if a code came.
  await vi.waitFor(() => expect(room.states.at(-1)!.phase).not.toBe('starting'));
  const { code } = room.states.at(-1)!;
  if (code) service.decide(code.userCode, 'approve');
  await room.until({ phase: 'signedOut', ...end });
  // The rows that succeed are done here. For the others the log must carry the very error that the
  // state shows, and no secret may stay on disk.
  if (end.phase === 'signedIn') return;
  const { error } = room.states.at(-1)!;
  expect(room.log).toContain(`sign-in failed personal ${error}`);
  expect(secretsIn(room.dataDir)).toEqual([]);
  // What is not kept here is worth nothing there.
  await vi.waitFor(() => expect(service.grants.filter(({ refresh }) => refresh)).toEqual([]));
});

test('a service that never answers can be left, and the next sign-in succeeds', async () => {
  const { service } = await startServices();
  const room = run(service);
  room.start();
  // The four questions of a sign-in in the order they are asked, so each pass gets one step
  // further before the service falls silent. All passes use the same room, which shows that a
  // cancelled attempt does not block the next.
  for (const question of ['discovery', 'device', 'token', 'session'] as const) {
    service.next(question, { silent: true });
    room.answers['account.signIn']('personal');
    // Polling for the token starts without approval, but the session is asked for only once a
    // token has been given. This pass therefore has to approve the code first.
    if (question === 'session') {
      await room.until({ phase: 'code' });
      service.decide(room.states.at(-1)!.code!.userCode, 'approve');
    }
    // Cancelling is meant to hit a request in flight, so the test waits until the service has
    // received it. The state after `account.cancel` is checked without waiting: leaving must not
    // depend on the silent server.
    await vi.waitFor(() => expect(service.received.at(-1)?.question).toBe(question));
    room.answers['account.cancel']();
    expect(room.states.at(-1)).toMatchObject({ phase: 'signedOut', errorKind: 'cancelled' });
  }
  expect(secretsIn(room.dataDir)).toEqual([]);
  await room.signIn();
});

test('an organisation brings its own sign-in server, and takes its accounts along', async () => {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519');
  // In the DER form of an Ed25519 public key the last 32 bytes are the raw key. The setting takes
  // these bytes in base64, and `orgKeyId` computes the key's id from the same bytes.
  const signer = publicKey.export({ type: 'spki', format: 'der' }).subarray(-32);
  const { service } = await startServices();
  const room = run(service, undefined, { ORU_DESKTOP_ORG_PUBLIC_KEYS: signer.toString('base64') });
  const file = join(room.dataDir, 'picked.json');
  // Writes a signed key file to the place the picker returns, replacing the one before. The
  // signature covers the exact bytes of the payload, which travel as base64 so that no
  // re-serialising can change them. Ed25519 takes no separate digest, hence the `null` in `sign`.
  const write = (more: object) => {
    const address = { url: service.address('organization') };
    const payload = Buffer.from(JSON.stringify({ org: 'acme', auth: address, api: address, ...more }));
    const sig = sign(null, payload, privateKey).toString('base64');
    const kid = orgKeyId(signer);
    const envelope = { format: 'oru-org-key/1', payload: payload.toString('base64'), sig, kid };
    writeFileSync(file, JSON.stringify(envelope));
  };
  room.start();
  // Picking nothing answers `null`, the same as a successful import further down. Whether
  // something was imported has to be read from the state.
  expect(await room.answers['account.importOrgKey']()).toBeNull();
  room.picked.push(file);
  writeFileSync(file, '{}');
  expect(await room.answers['account.importOrgKey']()).toMatch(/^org: key file picked.json: not signed/);

  const mcp = [{ name: 'wiki', url: 'https://wiki.example.com/mcp' }];
  write({ dispatch: { url: 'https://dispatch.example.com/mcp' }, mcp });
  expect(await room.answers['account.importOrgKey']()).toBeNull();
  expect(room.states.at(-1)).toMatchObject({
    servers: [{ id: 'organization', name: 'acme' }, { id: 'personal' }],
    orgKey: { imported: true, broken: null },
  });
  await room.signIn('organization');
  // The file has no `remote` entry, and the engine hears `remoteOrgOff: true`. After the key is
  // removed at the end the flag is false again, as there is no account left for it to apply to.
  expect(room.told.at(-1)).toMatchObject({
    personalDispatch: 'https://dispatch.example.com/mcp',
    dispatchBugs: false,
    remoteOrgOff: true,
    defaultMcp: mcp,
  });
  // Organisation and addresses are the same as before and just the extras differ, so this import
  // must keep the account. Removing the key takes away the sign-in server itself, and the account
  // goes with it.
  write({ remote: { enabled: true } });
  await room.answers['account.importOrgKey']();
  expect(room.states.at(-1)!.phase).toBe('signedIn');
  await room.answers['account.removeOrgKey']();
  await room.until({ phase: 'signedOut' });
  expect(room.states.at(-1)!.orgKey.imported).toBe(false);
  expect(room.told.at(-1)).toMatchObject({ signedIn: false, remoteOrgOff: false });
  expect(secretsIn(room.dataDir)).toEqual([]);
  // A folder where the key file would be makes the removal fail. The answer then is a message
  // naming the file, where success gives none of that.
  mkdirSync(join(room.dataDir, 'org-key.json'));
  expect(await room.answers['account.removeOrgKey']()).toContain('org-key.json');
});

/** Every file of the account, as it stands. */
const filesOf = (dataDir: string) =>
  secretsIn(dataDir).map(name => [name, readFileSync(join(dataDir, 'secrets', name)).toString('base64')]);

test('what was there stays until another sign-in stands', async () => {
  const { service } = await startServices();
  const room = run(service);
  room.start();
  await room.signIn('personal');
  const before = filesOf(room.dataDir);
  const signedIn = { phase: 'signedIn', serverId: 'personal', username: 'practice', modelCount: 2 } as const;

  // Covers an attempt at the other server and one at the same server, each first cancelled and
  // then denied. Meanwhile the state shows the server being tried; afterwards it must fall back to
  // the earlier account, with the failure added.
  for (const realm of ['organization', 'personal']) {
    room.answers['account.signIn'](realm);
    await room.until({ phase: 'code', serverId: realm });
    room.answers['account.cancel']();
    expect(room.states.at(-1)).toMatchObject({ ...signedIn, errorKind: 'cancelled' });
    room.answers['account.signIn'](realm);
    await room.until({ phase: 'code', serverId: realm });
    service.decide(room.states.at(-1)!.code!.userCode, 'deny');
    await room.until({ ...signedIn, error: 'sign-in was denied' });
  }
  expect(filesOf(room.dataDir)).toEqual(before);
  // The one entry comes from the first sign-in: the four failed attempts never reached the engine.
  expect(room.told).toHaveLength(1);

  service.user = { ...service.user, username: 'other' };
  await room.signIn('organization');
  expect(room.states.at(-1)).toMatchObject({ serverId: 'organization', username: 'other' });
  // The secrets of the personal server are gone, while the account file has no server in its name
  // and is there for either.
  expect(secretsIn(room.dataDir)).toEqual([
    'oru-windows.account.bin',
    'oru-windows.organization.session.bin',
    'oru-windows.organization.signin.bin',
  ]);
  // The `null` in the middle matters: the engine is told that the old account has ended before it
  // hears of the new one, so the two never run into each other.
  expect(room.told.map(({ server }) => server)).toEqual(['personal', null, 'organization']);
});

test('an account that waits for approval is let in when it has it, also after a restart', async () => {
  const { service } = await startServices();
  const first = run(service);
  first.start();
  first.answers['account.signIn']('personal');
  await first.until({ phase: 'code' });
  service.decide(first.states.at(-1)!.code!.userCode, 'wait');
  const waiting = { phase: 'signedOut', accountPending: true, serverId: 'personal' } as const;
  await first.until(waiting);
  first.stop();

  const second = run(service, first.dataDir);
  second.start();
  // No one signs in during this run. That the account is waiting for approval must have been kept
  // in the data folder.
  await second.until(waiting);
  second.answers['account.recheck']();
  // `waiting` already matches the current state, so a direct wait for it would pass before the
  // recheck had done anything. Waiting for `restoring` first proves that the server was asked
  // again.
  await second.until({ phase: 'restoring' });
  await second.until(waiting);
  service.grants[0]!.user.approved = true;
  second.answers['account.recheck']();
  await second.until({ phase: 'signedIn' });
});

test('an ended sign-in ends the account, a server in trouble does not', async () => {
  // Shorter than the time to spare, so that every use asks for a new token.
  const { service } = await startServices({ tokenSeconds: 20 });
  const room = run(service);
  room.start();
  await room.signIn();
  const { onTokenRequest, onSessionRenew } = room.services;
  // A plain and a forced request made together must share one renewal. Two separate ones would use
  // the same stored sign-in at once, although a renewal ends the token before it.
  const tokens = await Promise.all([onTokenRequest(null, false), onTokenRequest(null, true)]);
  expect(tokens[0]).toBe(tokens[1]);
  service.next('token', { status: 503, body: { error: 'temporarily_unavailable' } });
  await expect(onTokenRequest(null, false)).rejects.toThrow('token refresh: temporarily_unavailable');
  // A single 401 on the session is not taken for the end of the sign-in: the renewal resolves and
  // the phase stays.
  service.next('session', { status: 401, body: { error: 'unauthorized' } });
  await onSessionRenew();
  expect(room.states.at(-1)!.phase).toBe('signedIn');

  // He may have it back, and is told meanwhile why nothing works.
  service.next('session', { status: 403, body: { error: 'cli_disabled' } });
  await expect(onSessionRenew()).rejects.toThrow('cli_disabled');
  expect(room.states.at(-1)).toMatchObject({ phase: 'signedIn', errorKind: 'cliDisabled' });
  // A token request that succeeds also clears the error shown for the refused session.
  await onTokenRequest(null, false);
  expect(room.states.at(-1)).not.toHaveProperty('errorKind');

  service.next('token', refusedRenewal);
  await expect(onTokenRequest(null, false)).rejects.toThrow(/^not signed in/);
  expect(room.states.at(-1)).toMatchObject({
    phase: 'signedOut',
    error: '로그인이 끝났습니다. 다시 로그인하세요.',
  });
  expect(room.told.at(-1)!.signedIn).toBe(false);
  // A sign-out empties the folder, but an ended sign-in leaves the account file.
  expect(secretsIn(room.dataDir)).toEqual(['oru-windows.account.bin']);
  await expect(onTokenRequest(null, false)).rejects.toThrow('not signed in — sign in from Settings > 계정');
});

const unreadable = { body: { api_key_expires_at: 'soon', endpoints: [] } };

// The last column is what the rejection must say. In the third row the lookahead makes sure that
// the prefix `cannot reach oru-api: ` is not put in front twice.
test.each<[string, Parameters<AccountService['next']>, RegExp]>([
  ['without a network', ['token', lost], /^cannot reach oru-api: sign-in failed: /],
  ['behind a page that wants a login', ['token', rubbish], /^cannot reach oru-api: sign-in failed: /],
  ['without the service', ['session', lost], /^cannot reach oru-api: (?!cannot reach)/],
  ['with a service that answers nonsense', ['session', unreadable], /^oru-api answered an unusable session/],
  ['after the sign-in has ended', ['token', refusedRenewal], /^not signed in/],
])('on the next morning, %s, the engine hears why there is no key', async (_, fault, why) => {
  const { service, models } = await startServices();
  const room = run(service);
  room.start();
  await room.signIn();
  // 86,400,000 ms is one day. The key kept from the sign-in no longer serves by then, so the
  // request has to go to the service, where it meets the fault.
  room.clock.ahead = 86_400_000;
  service.next(...fault);
  await expect(room.services.onKeyRequest(models.url, null)).rejects.toThrow(why);
});

test('a forced renewal never gives the token that was refused, whatever else is asked', async () => {
  const { service } = await startServices();
  const room = run(service);
  room.start();
  await room.signIn();
  const { onTokenRequest } = room.services;
  const old = await onTokenRequest(null, false);
  // All four are asked at once. The plain requests at 0 and 2 go unchecked, since they may rightly
  // get the old token; the forced ones at 1 and 3 must both get the same new one, and a later
  // plain request gets that too.
  const tokens = await Promise.all([false, true, false, true].map(renew => onTokenRequest(null, renew)));
  expect(tokens[1]).not.toBe(old);
  expect(tokens[3]).toBe(tokens[1]);
  expect(await onTokenRequest(null, false)).toBe(tokens[1]);
});

test('what cannot be reached is told: models to the engine, a sign-in that stays at the server to the user', async () => {
  const { service, models } = await startServices();
  // A sign-in needs the account service alone, so it succeeds with the model server closed and the
  // trouble shows afterwards.
  await models.close();
  const room = run(service);
  room.start();
  await room.signIn();
  await room.until({ modelsUnreachable: true });
  expect(room.away.at(-1)).toBe(true);
  await service.close();
  await room.answers['account.signOut']();
  // With no account there are no models to miss, so the engine must not be left thinking they are
  // away.
  expect(room.away.at(-1)).toBe(false);
  const notice = expect.stringContaining('서버의 로그인은 끝내지 못했습니다');
  expect(room.states.at(-1)).toMatchObject({ phase: 'signedOut', notice });
});

// No pattern means that no notice may appear. The lookahead in the second row rejects the wording
// for a failed connection, so a server that refused is not reported as one that could not be
// reached.
test.each<[string, Parameters<AccountService['next']>[1] | 'unnamed', RegExp | undefined]>([
  ['has no address for it', 'unnamed', undefined],
  ['refuses', { status: 400 }, /^(?!.*연결하지 못해).*거절해 서버의 로그인은 끝내지 못했습니다/],
  ['does not answer', lost, /연결하지 못해 서버의 로그인은 끝내지 못했습니다/],
])('a sign-out tells what the server has done: it %s', async (_, answer, notice) => {
  const { service } = await startServices();
  const issuer = service.address('personal');
  // This discovery answer lists the device and token endpoints and no address for ending a
  // sign-in. It is queued before the sign-in, when discovery is asked; a fault for `revoke` simply
  // waits until the sign-out.
  if (answer === 'unnamed') {
    const found = { device_authorization_endpoint: `${issuer}/device`, token_endpoint: `${issuer}/token` };
    service.next('discovery', { body: { issuer, ...found } });
  } else service.next('revoke', answer);
  const room = run(service);
  room.start();
  await room.signIn();
  await room.answers['account.signOut']();
  expect(room.states.at(-1)).toMatchObject({ phase: 'signedOut' });
  expect(room.states.at(-1)!.notice).toEqual(notice && expect.stringMatching(notice));
});

test('nothing that ends after the sign-out comes back', async () => {
  const { service } = await startServices({ tokenSeconds: 20 });
  const room = run(service);
  room.start();
  await room.signIn();
  const { onTokenRequest, onSessionRenew, onKeyRequest } = room.services;
  const { endpoint } = room.told.at(-1)!.models[0]!;
  const key = await onKeyRequest(endpoint, null);
  // The delay leaves room for the sign-out to happen between the renewal's request and its answer.
  // The short token lifetime makes sure that there is a renewal at all.
  service.next('token', { wait: 100 });
  const asked = [onTokenRequest(null, true), onSessionRenew(), onKeyRequest(endpoint, key)];
  // `allSettled` is attached before the sign-out, so that the rejections it causes are already
  // handled when they come.
  const answers = Promise.allSettled(asked);
  // Without this wait the sign-out could come before the renewal had reached the server, and
  // nothing would be left to arrive late.
  await vi.waitFor(() => expect(service.received.at(-1)!.fields.grant_type).toBe('refresh_token'));
  await room.answers['account.signOut']();
  expect((await answers).map(({ status }) => status)).toEqual(['rejected', 'rejected', 'rejected']);
  expect(secretsIn(room.dataDir)).toEqual([]);
  // The server may still issue a token after the sign-out. That one has to be ended too, which
  // takes a moment, hence the wait.
  await vi.waitFor(() => expect(service.grants).toEqual([]));
  expect(room.states.at(-1)).not.toHaveProperty('error');
});

test('what the sign-in server is doing when the application ends is not cut off', async () => {
  // A session that lasts no time makes the second run renew as soon as it starts.
  const { service } = await startServices({ tokenSeconds: 20, sessionSeconds: 0 });
  const first = run(service);
  first.start();
  await first.signIn();
  first.stop();
  const before = filesOf(first.dataDir);
  service.next('token', { wait: 50 });
  const second = run(service, first.dataDir);
  second.start();
  await vi.waitFor(() => expect(service.received.at(-1)!.fields.grant_type).toBe('refresh_token'));
  // `settled` must wait until the renewed token is on disk. Otherwise the files would keep one
  // which the server has already replaced, and the next start would fail with it.
  await second.settled();
  expect(filesOf(first.dataDir)).not.toEqual(before);

  await second.until({ phase: 'signedIn' });
  service.next('revoke', { wait: 50 });
  // Not awaited on purpose: the state says `signedOut` while the revocation is still on its way,
  // and `settled` has to cover that remainder.
  void second.answers['account.signOut']();
  await second.until({ phase: 'signedOut' });
  await second.settled();
  expect(service.grants).toEqual([]);
});

test('a sign-out reaches the server also when a secret cannot be deleted here, and says so', async () => {
  const { service } = await startServices();
  const room = run(service);
  room.start();
  await room.signIn();
  const secrets = join(room.dataDir, 'secrets');
  // Deleting fails with `EPERM` just for paths that begin with the secrets folder, so the
  // temporary root can still be removed. The function that `withFault` returns runs when the test
  // ends.
  onTestFinished(withFault('rmSync', path => (path.startsWith(secrets) ? 'EPERM' : null)));
  await room.answers['account.signOut']();
  expect(room.states.at(-1)).toMatchObject({
    phase: 'signedOut',
    errorKind: 'secretsLeft',
    errorPlace: secrets,
  });
  expect(service.grants).toEqual([]);
  expect(room.log).toContainEqual(expect.stringMatching(/^sign-out: EPERM/));
});

test.each<['personal' | 'organization', Partial<AccountState>]>([
  ['personal', { phase: 'signedOut', accountPending: true }],
  ['organization', { phase: 'signedIn', modelCount: 1, modelsStale: true }],
])('a model server says of an account at the %s server that it waits for approval', async (realm, end) => {
  const { service } = await startServices();
  // The first request for models gets one model, and each later one gets the refusal, as `shift`
  // on the emptied list gives undefined.
  const answers: [number, object][] = [[200, { data: [{ id: 'one' }] }]];
  const refusal: [number, object] = [403, { error: 'account_pending' }];
  const server = createServer((_request, response) => {
    const [status, body] = answers.shift() ?? refusal;
    response.writeHead(status, { connection: 'close' }).end(JSON.stringify(body));
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const base_url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const endpoints = [{ provider: 'openai', base_url, api_key: 'k' }];
  const session = { body: { api_key_expires_at: '2999-01-01', endpoints } };
  // One session is for the sign-in and one for the renewal below. The endpoint names no models, so
  // the room asks this server for them each time; the second answer is the refusal, which ends a
  // personal account's sign-in but leaves an organisation's signed in with its former model marked
  // stale.
  service.next('session', session, session);
  const room = run(service);
  room.start();
  await room.signIn(realm);
  await room.services.onSessionRenew();
  await room.until(end);
});

test('models that have moved with a renewed session are found without a restart', async () => {
  const { service } = await startServices();
  const session = (base_url: string, model: string) => {
    const endpoints = [{ provider: 'anthropic', base_url, api_key: `key of ${model}`, models: [model] }];
    return { body: { api_key_expires_at: '2999-01-01', endpoints } };
  };
  service.next('session', session('http://old', 'one'), session('http://new', 'two'));
  const room = run(service);
  room.start();
  await room.signIn();
  const { onKeyRequest } = room.services;
  expect(await onKeyRequest('http://old', null)).toBe('key of one');
  await expect(onKeyRequest('http://old', 'key of one')).rejects.toThrow('no longer offers this server');
  await vi.waitFor(() => expect(room.told.at(-1)!.models).toMatchObject([{ id: 'two' }]));
  expect(await onKeyRequest('http://new', null)).toBe('key of two');
});

test('a secret that does not open or cannot be written for a moment ends nothing', async () => {
  const { service } = await startServices({ tokenSeconds: 20 });
  const room = run(service);
  room.start();
  await room.signIn();
  const before = filesOf(room.dataDir);
  const { decrypt } = room.protection;
  // Stands for a failure that passes. Neither request may treat the secret as lost, so the files
  // must be unchanged once decryption works again.
  room.protection.decrypt = () => {
    throw new Error('busy');
  };
  await expect(room.services.onTokenRequest(null, false)).rejects.toThrow(
    'a stored secret does not open: busy',
  );
  await expect(room.services.onSessionRenew()).rejects.toThrow('busy');
  room.protection.decrypt = decrypt;
  expect(filesOf(room.dataDir)).toEqual(before);

  const session = join(room.dataDir, 'secrets', 'oru-windows.personal.session.bin');
  // A folder under the name of the session file makes writing it fail. The renewal still resolves
  // and the state names the place, until a later write succeeds.
  rmSync(session);
  mkdirSync(session);
  await room.services.onSessionRenew();
  expect(room.states.at(-1)).toMatchObject({ phase: 'signedIn', errorPlace: session });
  rmSync(session, { recursive: true });
  await room.services.onSessionRenew();
  expect(room.states.at(-1)).not.toHaveProperty('errorPlace');

  // Each renewal ends the token before it: the one that could not be written is all there is.
  const { encrypt } = room.protection;
  room.protection.encrypt = () => {
    throw new Error('disk full');
  };
  const written = filesOf(room.dataDir);
  expect(await room.services.onTokenRequest(null, false)).toMatch(/^eyJ/);
  expect(filesOf(room.dataDir)).toEqual(written);
  room.protection.encrypt = encrypt;
  // The short lifetime forces another renewal. It can succeed only with what the previous call
  // kept in memory, because the files still hold the token before that one. This time the write
  // works and the files change.
  expect(await room.services.onTokenRequest(null, false)).toMatch(/^eyJ/);
  expect(filesOf(room.dataDir)).not.toEqual(written);
  expect(room.states.at(-1)!.phase).toBe('signedIn');
});

test('the engine gets what is sound of an account beyond all measure', async () => {
  const { service } = await startServices();
  // 1,006 names come in and 1,000 go out: `first`, `near` and 998 of these. The five in the log
  // fit the name of 300 characters, `far` and the last three here, with the repeated `first` not
  // counted.
  const sound = Array.from({ length: 1_001 }, (_, index) => `model-${index}`);
  const endpoint = (more: object) => ({
    provider: 'ollama',
    base_url: 'http://127.0.0.1:1',
    api_key: 'k',
    ...more,
  });
  service.next('session', {
    body: {
      api_key_expires_at: '2999-01-01',
      endpoints: [
        endpoint({ models: ['x'.repeat(300), 'first', 'first'] }),
        endpoint({ models: ['far'], base_url: `http://${'a'.repeat(2_041)}` }),
        endpoint({ models: ['near'], base_url: `http://${'a'.repeat(2_040)}`, api_key: 'k'.repeat(8_192) }),
        endpoint({ models: sound }),
      ],
    },
  });
  const room = run(service);
  room.start();
  await room.signIn();
  const told = room.told.at(-1)!;
  expect(hostRecords['host.account'](told)).toBe(true);
  expect(told.models.map(({ id }) => id)).toEqual(['first', 'near', ...sound.slice(0, 998)]);
  expect(room.log).toContain('account models dropped {"dropped":5}');
  // The endpoint of `near` comes to 2,047 characters and is kept, where that of `far`, at 2,048,
  // is dropped. Its key of 8,192 characters does not cost it its place in the list, but is refused
  // when asked for.
  const { endpoint: near } = told.models[1]!;
  await expect(room.services.onKeyRequest(near, null)).rejects.toThrow('a key that is too long');
});

test('any file of the account may be rubbish', async () => {
  const { service } = await startServices();
  const first = run(service);
  first.start();
  await first.signIn();
  // Asked for just so that its secret exists on disk and takes part in the loop.
  await first.services.onE2eKeyRequest();
  first.stop();
  const names = [
    ...secretsIn(first.dataDir).map(name => join('secrets', name)),
    'org-models.json',
    'org-key.json',
  ];
  const outcomes: { [name: string]: unknown } = {};
  // One file is spoilt at a time and restored after the room has stopped, so each outcome belongs
  // to that file alone. A file that was not there before, such as `org-key.json`, is removed
  // again.
  for (const name of names) {
    const file = join(first.dataDir, name);
    const former = existsSync(file) ? readFileSync(file) : null;
    writeFileSync(file, 'rubbish {');
    const room = run(service, first.dataDir);
    room.start();
    // The error kind goes first because it comes along with a phase, which by itself would hide
    // that a secret was not read.
    const shown = () => room.states.at(-1)?.errorKind ?? room.states.at(-1)?.phase;
    await vi.waitFor(() => expect(['signedIn', 'secretUnread']).toContain(shown()));
    outcomes[name] = shown();
    room.stop();
    if (former) writeFileSync(file, former);
    else rmSync(file);
  }
  expect(outcomes).toEqual({
    'secrets/dispatch-e2e.bin': 'signedIn',
    'secrets/oru-windows.account.bin': 'secretUnread',
    'secrets/oru-windows.personal.session.bin': 'signedIn',
    'secrets/oru-windows.personal.signin.bin': 'signedIn',
    'org-models.json': 'signedIn',
    'org-key.json': 'signedIn',
  });
});

test.each<[string, (secrets: string) => void, string?]>([
  [
    'a file in the place of its folder',
    secrets => {
      rmSync(secrets, { recursive: true });
      writeFileSync(secrets, '');
    },
  ],
  [
    'a folder in the place of its file',
    secrets => {
      const file = join(secrets, 'oru-windows.account.bin');
      rmSync(file);
      // The inner folder keeps the outer one from being empty, so a plain removal that is not
      // recursive cannot clear the way.
      mkdirSync(join(file, 'x'), { recursive: true });
    },
    'oru-windows.account.bin',
  ],
])(
  'who cannot sign in for %s is told of it, at the start and after an attempt',
  async (_name, put, file = '') => {
    const { service } = await startServices();
    const first = run(service);
    first.start();
    await first.signIn();
    first.stop();
    const secrets = join(first.dataDir, 'secrets');
    put(secrets);
    const room = run(service, first.dataDir);
    room.start();
    const told = {
      phase: 'signedOut',
      errorKind: 'secretsBlocked',
      errorPlace: join(secrets, file),
    } as const;
    await room.until(told);
    room.answers['account.signIn']('personal');
    // The state before the attempt already matches `told`. Passing through `code` makes the last
    // wait see a new refusal: the service approves, but the sign-in cannot be kept.
    await room.until({ phase: 'code' });
    service.decide(room.states.at(-1)!.code!.userCode, 'approve');
    await room.until(told);
  },
);

test('an MCP server with a client of its own is signed in to once, for one account', async () => {
  const { service } = await startServices({ tokenSeconds: 20 });
  const room = run(service);
  room.start();
  await room.signIn();
  // The first argument selects the client: `null` in the other tests means the account itself,
  // this id the MCP server's own client. Being signed in to the account does not yield a token for
  // it.
  const token = () => room.services.onTokenRequest(mcpClientId, false);
  await expect(token()).rejects.toThrow('not signed in — sign in to this server from Settings > MCP');
  room.answers.mcpClientSignIn(mcpClientId);
  await vi.waitFor(() => expect(room.boxes).toHaveLength(1));
  // This sign-in shows its code in a message box and not in the account state; the code is the
  // last word of the message.
  service.decide(room.boxes[0]!.message.split(' ').at(-1)!, 'approve');
  await vi.waitFor(async () => expect(await token()).toMatch(/^eyJ/));

  const { encrypt } = room.protection;
  room.protection.encrypt = () => {
    throw new Error('disk full');
  };
  expect(await token()).toMatch(/^eyJ/);
  room.protection.encrypt = encrypt;
  expect(await token()).toMatch(/^eyJ/);

  const same = filesOf(room.dataDir).length;
  await room.signIn();
  // Signing in again as the same user adds and removes no file, so the MCP client's secret has
  // survived it.
  expect(filesOf(room.dataDir)).toHaveLength(same);
  service.next('token', { wait: 50 });
  const late = token();
  // The rejection may come while the sign-in below is still running. This handler keeps it from
  // counting as unhandled, and `late` itself can still be checked afterwards.
  late.catch(() => {});
  // A different mail address is enough to make this another account. The MCP sign-in must not pass
  // over to it, neither through the stored secret nor through the renewal still under way.
  service.user = { ...service.user, email: 'other@example.com' };
  await room.signIn();
  await expect(late).rejects.toThrow(/^not signed in/);
  await expect(token()).rejects.toThrow(/^not signed in/);
  expect(secretsIn(room.dataDir)).toHaveLength(3);
});
