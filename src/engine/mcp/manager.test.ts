/*
 * Runs the server manager against practice servers, as child processes and over HTTP, and checks
 * the tools, answers and states it reports. `begin` builds a manager with an opener that records
 * the stdio transports it makes, so a test can count starts and look at process ids; `connect`
 * also waits until each server has been tried. Every manager made by `begin` is closed after its
 * test, which keeps child processes from piling up. Where time matters, a test fakes only the
 * clock functions it needs.
 */
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { fileURLToPath } from 'node:url';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { practiceCertificate } from '../../../practice/mcp/certificate.ts';
import { type McpHttpServer, startMcpServer } from '../../../practice/mcp/http-server.ts';
import { testProject } from '../../../testing/project.ts';
import { McpError } from './errors.ts';
import { type McpOpener, McpServerManager } from './manager.ts';
import { openServer } from './open-server.ts';
import { type McpServerConfig, makeMcpServerConfig } from './servers/config.ts';
import { type McpHttpOptions, McpHttpTransport } from './transport/http-transport.ts';
import { pinnedFetch } from './transport/pinned-fetch.ts';
import { McpStdioTransport } from './transport/stdio-transport.ts';

const program = fileURLToPath(new URL('../../../practice/mcp/stdio-server.cjs', import.meta.url));
const open: McpServerManager[] = [];
// `splice(0)` empties the list while handing it over, so a manager is not closed again after the
// next test.
afterEach(() => Promise.all(open.splice(0).map(manager => manager.closeAll())));

/** Starts connecting; `connected` settles when all servers have been tried. */
function begin(configs: McpServerConfig[], http: Partial<McpHttpOptions> = {}, timeoutMs?: number) {
  const manager = new McpServerManager({
    client: { name: 'test', version: '1' },
    onChange: () => {},
    ...(timeoutMs ? { timeoutMs } : {}),
  });
  open.push(manager);
  const transports: McpStdioTransport[] = [];
  // A configuration without an address starts the practice program under Node, whatever its
  // `command` says; that is why the tests can write 'x' there.
  const opener: McpOpener = ({ url, headers, args, env }) => {
    // The options of the test come last, so they can replace `fetch` or add a token.
    if (url) return new McpHttpTransport({ url, headers, fetchImpl: fetch, ...http });
    const launch = { file: process.execPath, args: [program, ...args], cwd: '/', env, verbatim: false };
    transports.push(new McpStdioTransport(launch));
    return transports.at(-1)!;
  };
  const connected = manager.connect(configs, opener);
  const project = testProject();
  const call = (name: string, input = {}, signal?: AbortSignal) => {
    // Looks for the end of the name only: when several servers have the tool, the first one in the
    // manager's list is called.
    const tool = manager.tools().find(found => found.name.endsWith(`__${name}`))!;
    return project.call(tool, input, signal ? { signal } : {});
  };
  return { manager, call, transports, opener, connected };
}

async function connect(...given: Parameters<typeof begin>) {
  const begun = begin(...given);
  await begun.connected;
  return begun;
}

const isRunning = (pid: number) => {
  try {
    // Signal 0 delivers nothing and only asks whether the process exists; for one that is gone,
    // `kill` throws.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

/** The longest time for which nothing else could happen while something went on. */
async function longestPause(work: Promise<unknown>): Promise<number> {
  let longest = 0;
  let last = performance.now();
  // A timer due every 5 ms runs late when something blocks the event loop, so the largest gap
  // between two ticks shows the longest block.
  const timer = setInterval(() => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
  }, 5);
  await work.finally(() => clearInterval(timer));
  return longest;
}

async function startServer(tls?: { key: string; cert: string }): Promise<McpHttpServer> {
  const server = await startMcpServer(0, tls);
  onTestFinished(() => server.close());
  return server;
}

const remote = (url: string, name = 'web') => makeMcpServerConfig(name, { url });

test('a program as server: called, dead, called again', async () => {
  const { manager, call, transports } = await connect([makeMcpServerConfig('local', { command: 'x' })]);
  expect(manager.statuses()[0]).toMatchObject({
    state: 'connected',
    tools: ['add', 'fail', 'hang', 'die', 'flood', 'chatter', 'ask', 'echo', 'nonsense'].map(
      name => `mcp__local__${name}`,
    ),
  });
  expect(await call('add', { a: 1, b: 2 })).toBe('3');
  expect(await call('fail')).toBe('ToolError: MCP tool fail error: that does not work');
  // The call that killed the program is reported, not repeated. The next call starts a new
  // program, as its right answer shows.
  expect(await call('die')).toBe('ToolError: mcp: the server exited (status 3): out of memory');
  expect(await call('add', { a: 2, b: 2 })).toBe('4');
  expect(await call('flood')).toBe('ToolError: mcp: the server sent a line larger than 32 MiB');
  expect(await call('add', { a: 2, b: 3 })).toBe('5');
  // One transport from the beginning, one after 'die' and one after 'flood'.
  expect(transports).toHaveLength(3);
  // Only the caller gives up here; the program is still alive, and its process id is needed below.
  expect(await call('hang', {}, AbortSignal.timeout(50))).toBe('ToolError: cancelled');

  // Read before closing, since a closed transport has null as its id.
  const pid = transports.at(-1)!.pid!;
  await manager.closeAll();
  expect(isRunning(pid)).toBe(false);
  expect(transports.map(({ pid }) => pid)).toEqual([null, null, null]);
});

test('a program that cannot begin is explained by the line that names the error', async () => {
  // Node loads the required file before the program itself, so a missing one ends the process
  // before it can answer anything.
  const env = { NODE_OPTIONS: '--require=/nowhere/server.js' };
  const { manager } = await connect([makeMcpServerConfig('local', { command: 'x', env })]);
  const error = "the server exited (status 1): Error: Cannot find module '/nowhere/server.js'";
  expect(manager.statuses()[0]).toMatchObject({ state: 'failed', error });
});

test('a program that failed is started again, each time after a longer pause', async () => {
  // Only `performance` is faked: the pauses between starts follow the test's clock, while
  // processes and timers run in real time.
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const { path } = testProject({});
  // The file does not exist until it is written further down, so every start before that fails.
  const env = { NODE_OPTIONS: `--require=${path('installed.cjs')}` };
  const { manager, transports, opener } = await connect([
    makeMcpServerConfig('local', { command: 'x', env }),
  ]);
  const started: number[] = [];
  for (let second = 0; second < 40; second += 1) {
    const before = transports.length;
    // Asked once for each simulated second; most of these calls start nothing, because the pause
    // is not over yet.
    await manager.restartPrograms(opener);
    if (transports.length > before) started.push(second);
    vi.advanceTimersByTime(1_000);
  }
  // The gaps are 2, 4, 8 and 16 seconds, so the pause doubles after each failure.
  expect(started).toEqual([0, 2, 6, 14, 30]);
  writeFileSync(path('installed.cjs'), '');
  // Ten minutes are far more than the pause reached so far, so the next request does start the
  // program.
  vi.advanceTimersByTime(600_000);
  await manager.restartPrograms(opener);
  expect(manager.statuses()[0]).toMatchObject({ state: 'connected', error: null });
});

test.each(['stdio', 'http'])('nonsense and endless chatter over %s hold up nobody', async kind => {
  const config =
    kind === 'http' ? remote((await startServer()).url) : makeMcpServerConfig('a', { command: 'x' });
  const { call } = await connect([config]);
  expect(await call('nonsense')).toBe('sense');
  const chatter = call('chatter', {}, AbortSignal.timeout(700));
  // The server keeps sending until the signal ends the call at 700 ms. During that time the event
  // loop must not be blocked for half a second, or other work would stall.
  expect(await longestPause(chatter)).toBeLessThan(500);
  expect(await chatter).toBe('ToolError: cancelled');
});

test('no program outlives its manager, not even one that was still being asked', async () => {
  const stubborn = makeMcpServerConfig('silent', { command: 'x', args: ['silent'] });
  const { manager, transports, connected } = begin([stubborn]);
  // Waits for a real process, so that closing meets a handshake still under way and not a program
  // that has yet to start.
  await vi.waitUntil(() => transports[0]?.pid);
  const pid = transports[0]!.pid!;
  await manager.closeAll();
  expect(isRunning(pid)).toBe(false);
  // Awaited only after closing: the first attempt has to settle by itself, without an error, once
  // its program is gone.
  await connected;
  expect(manager.tools()).toEqual([]);
});

test('a program that is late goes on under another list, and ends when it is changed or taken out', async () => {
  const { path } = testProject({
    // As during an installation, nobody listens: not even for the end of the input.
    'install.cjs': `const pause = new Int32Array(new SharedArrayBuffer(4));
      while (!require('fs').existsSync(__dirname + '/installed')) Atomics.wait(pause, 0, 0, 20);`,
  });
  const late = (name: string, args: string[] = []) =>
    makeMcpServerConfig(name, {
      command: 'x',
      args,
      env: { NODE_OPTIONS: `--require=${path('install.cjs')}` },
    });
  // Builds new objects each time, so an unchanged server has to be recognised by its content and
  // not by identity.
  const list = () => [late('same'), late('changed'), late('gone')];
  const { manager, call, transports, opener, connected } = begin(list(), {}, 500);
  const states = () => manager.statuses().map(({ name, state, error }) => `${name} ${state}: ${error}`);
  // The limit of 500 ms is rounded to whole seconds in the message and reads as 1s.
  const failed = (name: string) => `${name} failed: no answer within 1s`;
  await vi.waitUntil(() => transports.length === 3);
  const pids = transports.map(({ pid }) => pid!);
  // The same list arrives while the first attempt is still running; the programs already started
  // must be kept.
  await manager.connect(list(), opener);
  await connected;
  expect(states()).toEqual(['same', 'changed', 'gone'].map(failed));
  // These servers count as failed but their programs are still starting, so a restart must leave
  // them alone.
  await manager.restartPrograms(opener);
  expect(pids.map(isRunning)).toEqual([true, true, true]);

  await manager.connect([late('new'), late('changed', ['2']), late('same')], opener);
  // 'same' keeps its process although its place in the list has moved. 'changed' has other
  // arguments and 'gone' is no longer listed, so both of their old processes end.
  await vi.waitFor(() => expect(pids.map(isRunning)).toEqual([true, false, false]));
  expect(states()).toEqual(['new', 'changed', 'same'].map(failed));
  writeFileSync(path('installed'), '');
  // Three servers with nine tools each make 27, and they appear without another call to `connect`.
  await vi.waitUntil(() => manager.tools().length === 27, 10_000);
  expect(await call('add', { a: 1, b: 2 })).toBe('3');
  // Three transports from the first list, plus one for 'new' and one for the changed server. The
  // first process of 'same' is still the one in use.
  expect([transports.length, isRunning(pids[0]!)]).toEqual([5, true]);
});

test('a program that never answers is ended after five minutes', async () => {
  // Faking the timeouts lets five minutes pass at once; this works because the transport below
  // needs no real process.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const close = vi.fn(async () => {});
  const silent = {
    lost: false,
    setProtocolVersion() {},
    notify: async () => {},
    request: () => new Promise<never>(() => {}),
    close,
  };
  const manager = new McpServerManager({ client: { name: 'test', version: '1' }, onChange: () => {} });
  const connected = manager.connect([makeMcpServerConfig('a', { command: 'x' })], () => silent);
  // Without a `timeoutMs` the manager reports a silent server after 15 s, but the program may go
  // on starting.
  await vi.advanceTimersByTimeAsync(15_000);
  await connected;
  expect(manager.statuses()[0]!.error).toBe('no answer within 15s');
  // 15,000 and 284,999 ms make 299,999, one short of five minutes, so the transport must still be
  // open.
  await vi.advanceTimersByTimeAsync(284_999);
  expect(close).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(close).toHaveBeenCalled();
});

test('a server over HTTP: event streams, a forgotten session, a call that is never repeated', async () => {
  const server = await startServer();
  const { manager, call } = await connect([remote(server.url), remote(server.url, 'other')]);
  expect(manager.warnings).toEqual([]);
  expect(await call('add', { a: 1, b: 2 })).toBe('3');
  // The server drops its sessions and refuses the next call before doing it, so that call may be
  // sent again in a new session.
  server.forget();
  expect(await call('add', { a: 1, b: 2 })).toBe('3');
  server.forget();
  // Two calls meet the forgotten session together; each must still get its own answer.
  const both = [call('add', { a: 1, b: 2 }), call('add', { a: 2, b: 2 })];
  expect(await Promise.all(both)).toEqual(['3', '4']);
  // The server puts requests of its own to the client. One gets an object as its result, the other
  // -32601, which is "method not found" in JSON-RPC. They are sorted because their order does not
  // matter.
  expect(
    JSON.parse(await call('ask'))
      .map(String)
      .sort(),
  ).toEqual(['-32601', '[object Object]']);
  const beforeDeath = server.received.length;
  expect(await call('die')).toBe('ToolError: mcp: the server closed the connection');
  // A single message arrived: a call that may have run before the connection broke is not sent
  // twice.
  expect(server.received.length - beforeDeath).toBe(1);
  expect(await call('flood')).toBe('ToolError: mcp: the answer is larger than 32 MiB');
  expect(await call('add', { a: 1, b: 2 })).toBe('3');

  const before = server.received.length;
  server.refuse({ status: 500 });
  expect(await call('add', { a: 1, b: 2 })).toBe('ToolError: mcp: HTTP 500');
  server.refuse({ status: 302, headers: { location: 'http://localhost:1/' } });
  expect(await call('add', { a: 1, b: 2 })).toMatch('redirect to another origin refused');
  // One message for each refused call: neither the error 500 nor the redirect led to a second
  // attempt.
  expect(server.received.length - before).toBe(2);
});

test('whatever a result holds reaches the model', async () => {
  const { call } = await connect([makeMcpServerConfig('local', { command: 'x' })]);
  const text = { type: 'text', text: 'a' };
  const file = { type: 'resource', resource: { uri: 'x:1', text: 'inside' } };
  const binary = { type: 'resource', resource: { uri: 'x:2', blob: 'AA==', mimeType: 'application/zip' } };
  const link = { type: 'resource_link', uri: 'x:3', name: 'three' };
  const picture = { type: 'image', data: 'AA==', mimeType: 'image/png' };
  const structuredContent = { b: 1 };
  // Texts are joined without anything between them, and the picture is only named. The structured
  // content is not repeated when there is text.
  expect(await call('echo', { content: [text, text, picture], structuredContent })).toBe(
    'aa\n\n[the result also has what cannot be shown here: image/png]',
  );
  expect(await call('echo', { content: [text, file] })).toBe('a\n\n[file x:1]\ninside');
  // The `s` flag lets the dots run across line breaks, so only the order of the parts counts.
  expect(await call('echo', { content: [binary, link] })).toMatch(/x:2.*application\/zip.*x:3.*three/s);
  // Without any content the structured part is all there is, so it is given as JSON.
  expect(await call('echo', { content: [], structuredContent })).toBe('{"b":1}');
  expect(await call('echo', { content: [picture] })).toContain('no text');
});

test('a stopped call over HTTP is closed at once, and the server hears of it', async () => {
  const server = await startServer();
  const open = new Set<string>();
  const sent: string[] = [];
  // Keeps the body of each request in `open` until its fetch settles. Every call has its own id in
  // the body, so the entries do not mix.
  const fetchImpl: typeof fetch = async (url, init) => {
    const body = String(init?.body);
    sent.push(body);
    open.add(body);
    return fetch(url, init).finally(() => open.delete(body));
  };
  const { call } = await connect([remote(server.url)], { fetchImpl });
  const stop = new AbortController();
  const answer = call('hang', {}, stop.signal);
  await vi.waitUntil(() => open.size > 0);
  // The last body sent is that of the hanging call; the cancellation must name the same id.
  const { id } = JSON.parse(sent.at(-1)!);
  stop.abort();
  expect(await answer).toBe('ToolError: cancelled');
  const note = { jsonrpc: '2.0', method: 'notifications/cancelled', params: { requestId: id } };
  // The caller has its answer before the note goes out, so the test waits for it. Nothing may be
  // left open then, not even the note's own request.
  await vi.waitFor(() => expect([open.size, JSON.parse(sent.at(-1)!)]).toEqual([0, note]));
});

test('the sign-in goes with every message, is renewed once, and waits for a busy server', async () => {
  const server = await startServer();
  let token = 'old';
  const renewToken = vi.fn(async () => {
    token = 'new';
  });
  // The server's own header must lose to the account's token, as the set of received values below
  // shows.
  const headers = { authorization: 'none of this' };
  const config = makeMcpServerConfig('org', { url: server.url, auth: 'org', headers });
  const { call } = await connect([config], { token: async () => token, renewToken });
  const sent = () => server.received.map(({ authorization }) => authorization);
  expect(new Set(sent())).toEqual(new Set(['Bearer old']));
  server.refuse({ status: 401 });
  expect(await call('add', { a: 1, b: 2 })).toBe('3');
  // The refused message went out with the old token, and the same call was sent once more with the
  // renewed one.
  expect(sent().slice(-2)).toEqual(['Bearer old', 'Bearer new']);
  server.refuse({ status: 429, headers: { 'retry-after': '1' } });
  expect(await call('add', { a: 1, b: 2 })).toBe('3');
  // A wait of 1 second is sat out within the call, as shown above; 90 seconds are too long for
  // that, and the call fails with the time to wait.
  server.refuse({ status: 429, headers: { 'retry-after': '90' } });
  expect(await call('add')).toMatch('server rate limited the request (HTTP 429): retry after 1m');
});

test('a server that repeats the key it was sent does not bring it into the window', async () => {
  const server = createServer(({ headers }, response) => {
    // The refusal quotes both keys back, as some servers do in their error pages.
    response.writeHead(403).end(`No ${headers['x-api-key']}, ${headers.authorization}`);
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const headers = { 'X-Api-Key': 'key-0123456789', Authorization: 'Bearer abc-0123456789' };
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const access = { deps: {}, platform: 'posix', headers: { current: () => ({}) } as never } as const;
  const transport = openServer(makeMcpServerConfig('web', { url, headers }), '/', access, false);
  const { signal } = new AbortController();
  // Only the secret values are replaced; the word "Bearer" and the rest of the message stay
  // readable.
  await expect(transport.request({ jsonrpc: '2.0', id: 1, method: 'tools/list' }, signal)).rejects.toThrow(
    'HTTP 403: No ***, Bearer ***',
  );
});

test('a program that repeats how it was started gives no secret away, and nothing else is hidden', async () => {
  // Prints its arguments and one variable to the error output and then fails, so all of it ends up
  // in the reported error.
  const script = 'console.error(process.argv.slice(1).join(" "), process.env.SSL_KEY); process.exit(2)';
  // The password is also the beginning of the host name, which must stay whole: hiding every place
  // where the letters occur would spoil the message.
  const given = ['--password', 'tiger', '--host', 'tiger.test', '--api-key', 'abc-0123', '--env', 'prod'];
  const more = ['postgresql://kim:p@ss@db:5432/prod', 'abc-0123', '--ssl-key'];
  // 'prod' is a password here and also an ordinary argument, and the value of `SSL_KEY` is a path;
  // both must stay visible.
  const env = { SSL_KEY: '/etc/ssl/server-1.key', DB_PASSWORD: 'prod' };
  const args = ['-e', script, '--', ...given, ...more];
  const config = makeMcpServerConfig('db', { command: process.execPath, args, env });
  // Begins with no servers, only to get a manager that is closed after the test; the real opener
  // is then used in place of the practice one.
  const { manager } = begin([]);
  const access = { deps: {}, platform: 'posix', headers: { current: () => ({}) } as never } as const;
  await manager.connect([config], server => openServer(server, '/', access, false));
  // The key is hidden in its second place too, where no flag stands before it, and the address
  // loses only its password, although that contains an "@".
  expect(manager.statuses()[0]!.error).toBe(
    'the server exited (status 2): --password *** --host tiger.test --api-key *** --env prod ' +
      'postgresql://kim:***@db:5432/prod *** --ssl-key /etc/ssl/server-1.key',
  );
});

test('each server for itself: silent, missing, twice the same tool', async () => {
  const server = await startServer();
  const silent = makeMcpServerConfig('silent', { command: 'x', args: ['silent'] });
  const gone = remote('http://127.0.0.1:1/mcp', 'gone');
  // Both names turn into `a_b` inside a tool name, so the two servers compete for the same names.
  const twice = [remote(server.url, 'a b'), remote(server.url, 'a.b')];
  const { manager } = await connect([silent, gone, ...twice], {}, 1_000);
  const states = manager.statuses().map(({ name, state, error }) => [name, state, error]);
  expect(states).toEqual([
    ['silent', 'failed', 'no answer within 1s'],
    ['gone', 'failed', expect.stringMatching(/ECONNREFUSED|bad port/)],
    ['a b', 'connected', null],
    ['a.b', 'connected', null],
  ]);
  // Only the first of the two servers keeps its nine tools. The second still counts as connected,
  // and a warning explains what was left out.
  expect(manager.tools()).toHaveLength(9);
  expect(manager.warnings[0]).toBe(
    'mcp: tool "add" of server "a.b" left out: its name mcp__a_b__add is already used by tool "add" of server "a b"',
  );
});

test('a server is found by its tools and by what it is for', async () => {
  const { url } = await startServer();
  const hub = makeMcpServerConfig('hub', { url, auth: 'org', dispatch: true });
  const bugs = makeMcpServerConfig('bugs', { url: 'http://127.0.0.1:1/mcp/bugs', auth: 'org' });
  const { manager } = await connect([remote(`${url}/dev`, 'space'), hub, bugs]);
  const hubConnection = manager.dispatchConnection();
  expect(hubConnection).not.toBeNull();
  // Both servers have these tools: with `true` the dispatch server is chosen, without it another
  // one.
  expect(manager.connectionWith(['add', 'fail'], true)).toBe(hubConnection);
  expect(manager.connectionWith(['add', 'fail'])).not.toBe(hubConnection);
  // One matching tool is not enough; a server must have all the names asked for.
  expect(manager.connectionWith(['add', 'none'])).toBeNull();
  expect(manager.orchConnection()).toBeNull();
  expect(['space', 'hub'].map(name => manager.isDevSpaceTool(`mcp__${name}__add`))).toEqual([true, false]);
  // Nothing listens at the address of 'bugs', yet no attempt is pending any more, and the dispatch
  // server is up, which the empty text says.
  expect([manager.bugsUnreachable(), manager.isConnecting(), manager.dispatchDown()]).toEqual([
    true,
    false,
    '',
  ]);
});

test.each([
  ['no connection', async () => 'key'],
  ['not signed in', () => Promise.reject(McpError.notSignedIn())],
])('models hear of a dispatch server with "%s", whatever else is told of that', async (told, token) => {
  const hub = makeMcpServerConfig('hub', { url: 'http://127.0.0.1:1/mcp', dispatch: true });
  const { manager, connected, opener } = begin([hub], { token });
  await connected;
  expect(manager.dispatchDown()).toBe(told);
  // Deliberately not awaited yet: while the new attempt runs, models must still be told the old
  // reason and not that the server is back.
  const again = manager.retryFailed(opener);
  expect(manager.dispatchDown()).toBe(told);
  await again;
});

test('a pinned server is known by its key alone', async () => {
  const server = await startServer(practiceCertificate);
  const right = await connect([remote(server.url)], { fetchImpl: pinnedFetch(practiceCertificate.pin) });
  expect(await right.call('add', { a: 1, b: 2 })).toBe('3');
  // 999 lies outside the statuses a fetch `Response` can be built with (200 to 599); the call must
  // still end in an ordinary tool error.
  server.refuse({ status: 999 });
  expect(await right.call('add', { a: 1, b: 2 })).toMatch('ToolError: mcp: ');
  // Has the form of a real pin, 44 characters for the 32 bytes of a SHA-256 in base64, so it is
  // the comparison that fails and not the reading of the pin.
  const wrong = await connect([remote(server.url)], { fetchImpl: pinnedFetch(`${'A'.repeat(43)}=`) });
  expect(wrong.manager.statuses()[0]!.error).toBe(
    `server certificate key does not match tls_pin_sha256: the server sent ${practiceCertificate.pin}`,
  );
});
