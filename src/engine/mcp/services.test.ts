/*
 * Drives a whole test engine against practice servers and checks what a user or model would
 * notice: the states in the latest `mcp.view`, the tools in model requests, and the events of a
 * run. `start` brings an engine up and waits until its first connection attempts are over; tests
 * then change files, accounts or servers and wait again. Servers and engines are closed through
 * `onTestFinished`, so a failed test leaves none behind. Several tests depend on when a thing
 * happens, so the order of their steps matters.
 */
import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { type McpHttpServer, startMcpServer } from '../../../practice/mcp/http-server.ts';
import { TestEngine } from '../../../testing/engine.ts';
import type { AccountModels } from '../../shared/messages/host-records.ts';
import type { EngineDeps } from '../deps.ts';

type Server = { name: string; state: string; error: string | null; reason?: string };
type View = { servers: Server[]; projects: { servers: Server[]; configError: string | null }[] };

/**
 * The base for the accounts in these tests; each spreads its own fields over it.
 */
const signedOut: AccountModels = {
  type: 'host.account',
  models: [],
  defaultModel: null,
  signedIn: false,
  server: null,
  serverName: null,
  apiUrl: null,
};

/**
 * A port is passed to bring a server back at an address where one was closed before.
 */
async function startServer(port?: number): Promise<McpHttpServer> {
  const server = await startMcpServer(port);
  onTestFinished(() => server.close());
  return server;
}

/** An engine whose MCP servers have been tried. */
async function start(settings: object, deps: Partial<EngineDeps> = {}, account: Partial<AccountModels> = {}) {
  const engine = await TestEngine.start(deps, settings);
  onTestFinished(() => engine.close());
  engine.controller.setAccount({ ...signedOut, ...account });
  // Looks up the newest view on each call, so a result kept from before a change is out of date.
  const view = () => {
    const output = engine.outputs.findLast(({ type }) => type === 'mcp.view');
    return output as unknown as { state: View; message: string | null };
  };
  const states = () => view().state.servers.map(({ name, state }) => `${name} ${state}`);
  // Searches the serialized state, which covers the servers of folders as well as the user's.
  const settled = () => engine.until(() => !JSON.stringify(view().state).includes('"connecting"'));
  await settled();
  return { engine, view, states, settled };
}

const offered = ({ models }: TestEngine) => {
  // Takes the most recent model request, so it tells what the last turn was offered. One `add`
  // tool stands for each connected server.
  const { tools } = models.requests.at(-1)!.body as { tools: { name: string }[] };
  return tools.map(({ name }) => name).filter(name => name.startsWith('mcp__') && name.endsWith('__add'));
};

test("a run has the user's servers, or those of its folder", async () => {
  const { url } = await startServer();
  const { engine, view, settled } = await start({ mcp_servers: [{ name: 'mine', url }] });
  // The prompt carries the tool call that the practice model makes; 2 and 3 give the preview `5`
  // checked below.
  const call = 'practice: [{"tool":"mcp__mine__add","input":{"a":2,"b":3}},{"text":"Done."}]';
  const run = engine.run(null, call, { mode: 'bypassPermissions' });
  await run.done();
  expect(run.all('tool_end')[0]).toMatchObject({ preview: '5' });
  expect(offered(engine)).toEqual(['mcp__mine__add']);

  mkdirSync(join(engine.folder, '.oru'));
  const file = join(engine.folder, '.oru', 'config.local.json');
  const servers = [{ name: 'theirs', url }];
  // Three lists in turn for one folder: its own server replaces the user's, an empty list leaves
  // no tools, and a list asking for the account's sign-in does not count, so the user's server is
  // back.
  for (const [list, tools] of [
    [servers, ['mcp__theirs__add']],
    [[], []],
    [[{ name: 'theirs', url, auth: 'org' }], ['mcp__mine__add']],
  ]) {
    writeFileSync(file, JSON.stringify({ mcp_servers: list }));
    engine.agree();
    await engine.ask({ type: 'session.create', cwd: engine.folder, model: null, mode: null }, 'session.view');
    await settled();
    await engine.run(null, 'hello').done();
    expect(offered(engine)).toEqual(tools);
  }
  // The last list did not count, so the folder has no entry of its own left.
  expect(view().state.projects).toEqual([]);
});

// `my tools` and `my.tools` are different names to the parser, yet both yield the tool name
// `mcp__my_tools__add`. A rule on that name therefore has to be tied to the server it was written
// for.
test("the user's rules speak of his own server, not of another that a folder has under its name", async () => {
  const [own, other] = [await startServer(), await startServer()];
  const call = 'practice: [{"tool":"mcp__my_tools__add","input":{"a":2,"b":3}},{"text":"Done."}]';
  const { engine, settled } = await start({
    mcp_servers: [{ name: 'my tools', url: own.url }],
    permissions: { allow: ['mcp__my_tools__add'] },
  });
  const work = async (list: object[] | null) => {
    const config = list ? { mcp_servers: list } : {};
    // Merged over the present file, so that a rule saved by an earlier approval survives. A null
    // list leaves `mcp_servers` as it was.
    writeFileSync(localFile, JSON.stringify({ ...JSON.parse(readFileSync(localFile, 'utf8')), ...config }));
    engine.agree();
    const session = await engine.newSession();
    await settled();
    const run = engine.run(session, call);
    // Either event may come first: an approval card means the rule did not apply, `done` means the
    // call went through unasked.
    const card = await engine.until(() => run.all('approval')[0] ?? run.all('done')[0]);
    if (card.kind === 'approval') {
      expect(card).toMatchObject({ persistRule: 'mcp__my_tools__add', onlyHere: true });
      // Answers for the user's settings on purpose; the check after the runs shows that the rule
      // lands in the folder's file instead.
      engine.controller.handle({ type: 'approval.answer', requestId: card.requestId, answer: 'always-user' });
    }
    await run.done();
    expect(run.all('tool_end')[0]).toMatchObject({ preview: '5' });
    return card.kind === 'approval' ? 'asks' : 'runs';
  };
  mkdirSync(join(engine.folder, '.oru'));
  const localFile = join(engine.folder, '.oru', 'config.local.json');
  writeFileSync(localFile, '{}');

  expect(await work(null)).toBe('runs');
  const mine = { name: 'my tools', url: own.url };
  const theirs = { name: 'my.tools', url: other.url };
  // The folder names the same address as the user does, so the user's rule still applies.
  expect(await work([mine])).toBe('runs');
  expect(await work([mine, theirs])).toBe('asks');
  expect(JSON.parse(readFileSync(localFile, 'utf8')).permissions).toEqual({ allow: ['mcp__my_tools__add'] });
  // Runs without asking now because the folder's file holds the rule from the step before.
  expect(await work([theirs])).toBe('runs');
});

test("a folder's programs end with its last session", async () => {
  const pidFile = (name: string) => join(engine.base, name);
  const program = (name: string, path: string) => {
    const server = JSON.stringify(fileURLToPath(new URL(`../../../practice/${path}`, import.meta.url)));
    // The program notes its own process id before it loads the server, so the test can look for
    // the process later. `JSON.stringify` turns the path into a valid literal, backslashes
    // included.
    const note = `require('fs').writeFileSync(${JSON.stringify(pidFile(name))}, String(process.pid))`;
    return { command: process.execPath, args: ['-e', `${note}; require(${server})`] };
  };
  const { engine, settled } = await start({ permissionMode: 'acceptEdits' });
  mkdirSync(join(engine.folder, '.oru'));
  const mcp = { name: 'theirs', ...program('mcp', 'mcp/stdio-server.cjs') };
  writeFileSync(join(engine.folder, '.oru', 'config.local.json'), JSON.stringify({ mcp_servers: [mcp] }));
  engine.agree();
  const key = ['lsp'];
  const value = { go: program('lsp', 'language-server/server.cjs') };
  await engine.ask({ type: 'settings.set', cwd: null, key, value }, 'settings.view');

  const first = await engine.newSession('acceptEdits');
  // A second session in the same folder, which has to keep the programs alive once the first is
  // closed.
  const second = await engine.newSession();
  await settled();
  // Writing a Go file with an error in it brings the language server into play; the single `lsp`
  // event proves that it ran.
  const write = 'practice: [{"tool":"Write","input":{"file_path":"a.go","content":"this is an error"}}]';
  const run = engine.run(first, write);
  await run.done();
  expect(run.all('lsp')).toHaveLength(1);
  const running = () =>
    ['mcp', 'lsp'].filter(name => {
      try {
        // Signal 0 sends nothing and only tests whether the process exists; it throws when there
        // is none, which the catch reads as ended.
        return process.kill(Number(readFileSync(pidFile(name), 'utf8')), 0);
      } catch {
        return false;
      }
    });
  const close = (sessionId: string) => engine.ask({ type: 'session.close', sessionId }, 'session.closed');
  await close(first);
  expect(running()).toEqual(['mcp', 'lsp']);
  await close(second);
  // Polled, because a process may outlive the `session.closed` answer by a moment.
  await expect.poll(running).toEqual([]);
});

test('the list is edited from the settings, unless the file is broken or the administrator has one', async () => {
  const { url } = await startServer();
  const { engine, view, states, settled } = await start({});
  const file = join(engine.dataDir, 'settings.json');
  const form = { name: 'web', address: url, arguments: '', isHttp: true, signIn: false, dispatch: false };
  // Gives back the message of the view that answers the request: null when the edit went through,
  // else the reason it did not.
  const edit = async (
    request: { type: 'mcp.add'; form: typeof form } | { type: 'mcp.remove'; name: string },
  ) => {
    await engine.ask(request, 'mcp.view');
    return view().message;
  };
  expect(await edit({ type: 'mcp.add', form })).toBe(null);
  await settled();
  expect(states()).toEqual(['web connected']);
  expect(await edit({ type: 'mcp.add', form })).toBe('mcp: duplicate server name "web"');
  // Only name and url are stored, since the form's other values are defaults.
  expect(JSON.parse(readFileSync(file, 'utf8')).mcp_servers).toEqual([{ name: 'web', url }]);
  expect(await edit({ type: 'mcp.remove', name: 'web' })).toBe(null);
  expect(states()).toEqual([]);
  // Removing the last server takes the key out of the file instead of leaving an empty list.
  expect(JSON.parse(readFileSync(file, 'utf8'))).not.toHaveProperty('mcp_servers');
  // An entry without a name makes the stored list unreadable, so the edit must be declined with
  // the parser's own message.
  writeFileSync(file, '{"mcp_servers": [{}]}');
  expect(await edit({ type: 'mcp.remove', name: 'web' })).toBe(
    '설정 파일을 먼저 고치세요: mcp: mcp_servers[0] has no name',
  );

  const managedFile = join(engine.base, 'managed.json');
  writeFileSync(managedFile, JSON.stringify({ mcp_servers: [{ name: 'ours', url }] }));
  const managed = await start({ mcp_servers: [{ name: 'mine', url }] }, { managedFile });
  // Only `ours` is listed: the administrator's list replaces the user's rather than joining it.
  expect(managed.states()).toEqual(['ours connected']);
  await managed.engine.ask({ type: 'mcp.add', form }, 'mcp.view');
  expect(managed.view().message).toMatch(/^조직의 관리자 설정이/);
});

test('a program works on while the list is edited, and begins anew when everything does', async () => {
  const { url } = await startServer();
  const program = fileURLToPath(new URL('../../../practice/mcp/stdio-server.cjs', import.meta.url));
  const mine = { name: 'mine', command: process.execPath, args: [program] };
  const { engine, states, settled } = await start({ mcp_servers: [mine] });
  // A call that does not finish by itself shows whether the connection is kept, as it would end if
  // the program were restarted.
  engine.models.script([[{ tool: 'mcp__mine__hang', input: {} }]]);
  const run = engine.run(await engine.newSession('bypassPermissions'), 'go');
  await run.until('tool_start');
  const form = { name: 'web', address: url, arguments: '', isHttp: true, signIn: false, dispatch: false };
  await engine.ask({ type: 'mcp.add', form }, 'mcp.view');
  await settled();
  expect(states()).toEqual(['mine connected', 'web connected']);
  // Still no result after the list has changed, so the running program was not touched.
  expect(run.all('tool_end')).toEqual([]);
  // Reconnecting restarts everything, which ends the pending call with an error.
  engine.controller.handle({ type: 'mcp.reconnect' });
  expect(await run.until('tool_end')).toMatchObject({ isError: true });
});

test('a server that is away is looked for until it is back', async () => {
  // Started and closed at once to get an address at which nothing answers but where a server can
  // be put later.
  const away = await startMcpServer();
  await away.close();
  const { engine, states } = await start({ mcp_servers: [{ name: 'web', url: away.url }] });
  const phases = () =>
    engine.outputs.flatMap(output => (output.type === 'connection.phase' ? [output.phase] : []));
  await engine.until(() => phases().includes('reconnecting'));
  expect(states()).toEqual(['web failed']);
  await startServer(Number(new URL(away.url).port));
  // Sent only once the server listens again, so that the attempt can succeed.
  engine.controller.handle({ type: 'connection.retry' });
  await engine.until(() => phases().includes('connected'));
  expect(states()).toEqual(['web connected']);
});

test("a folder's servers that have failed are there once a later run can have them", async () => {
  const away = await startMcpServer();
  await away.close();
  const { engine, view, settled } = await start({});
  // The file does not exist yet, so the program fails at first, just as the closed web server
  // does.
  const program = join(engine.folder, 'server.cjs');
  const mcp_servers = [
    { name: 'web', url: away.url },
    { name: 'program', command: process.execPath, args: [program] },
  ];
  mkdirSync(join(engine.folder, '.oru'));
  writeFileSync(join(engine.folder, '.oru', 'config.local.json'), JSON.stringify({ mcp_servers }));
  engine.agree();
  const id = await engine.newSession();
  await settled();
  await startServer(Number(new URL(away.url).port));
  const server = fileURLToPath(new URL('../../../practice/mcp/stdio-server.cjs', import.meta.url));
  writeFileSync(program, `require(${JSON.stringify(server)})`);
  // This run sets off the new attempts for the folder's failed servers; it need not have their
  // tools itself.
  await engine.run(id, 'go').done();
  // Two tools ending in `__add` in the view mean that both servers are connected, so the next run
  // can be offered them.
  await engine.until(() => JSON.stringify(view().state).match(/__add"/g)?.length === 2);
  await engine.run(id, 'go').done();
  expect(offered(engine)).toEqual(['mcp__web__add', 'mcp__program__add']);
});

test('the sign-in opens the servers of the account; a dispatch server is told who calls', async () => {
  const server = await startServer();
  const mcp_servers = [
    { name: 'hub', url: server.url, auth: 'org', dispatch: true },
    { name: 'off', disabled: true },
  ];
  // Passes the https check for default servers, but no connection is expected there.
  const nowhere = 'https://127.0.0.1:9/mcp';
  const account = {
    server: 'personal' as const,
    defaultMcp: ['off', 'wiki'].map(name => ({ name, url: nowhere })),
  };
  const requestToken = async () => 'secret';
  const { engine, view, states, settled } = await start({ mcp_servers }, { requestToken }, account);
  // The account's defaults are not listed while signed out, and the disabled `off` has no state to
  // show.
  expect(states()).toEqual(['hub notSignedIn']);
  engine.controller.setAccount({ ...signedOut, ...account, signedIn: true });
  await settled();
  // `wiki` now appears, while the default called `off` stays away because the user has switched
  // that name off.
  expect(states()).toEqual(['hub connected', 'wiki failed']);
  // The failure is no `HTTP 401`, so the reason is `unavailable` and not `token_rejected`.
  expect(view().state.servers[1]!.reason).toBe('unavailable');

  const call = 'practice: [{"tool":"mcp__hub__add","input":{"a":2,"b":3}},{"text":"Done."}]';
  const run = engine.run(null, call, { mode: 'bypassPermissions' });
  await run.done();
  const session = run.all('session')[0] as unknown as { sessionId: string };
  // `auth` brings the token and `dispatch` brings the two client headers, whose session id must be
  // that of the run just made.
  expect(server.received.at(-1)).toMatchObject({
    authorization: 'Bearer secret',
    'x-dispatch-client-kind': 'oru-windows',
    'x-dispatch-session-id': session.sessionId,
  });
});

test('a model hears that the dispatch server is not connected until it has its tools', async () => {
  const { url } = await startServer();
  const mcp_servers = [{ name: 'hub', url, auth: 'org', dispatch: true }];
  const { engine, states } = await start({ mcp_servers }, { requestToken: async () => 'secret' });
  let goOn = () => {};
  // The executor runs at once, so `goOn` already resolves this promise when the script below is
  // set up.
  const isConnected = new Promise<void>(resolve => (goOn = resolve));
  // A tool call forces a second model request, the one in which the hint has to be gone.
  const work = { tool: 'Glob', input: { pattern: '*' } };
  engine.models.script([[{ until: isConnected }, work], [{ text: 'ok' }]]);
  const run = engine.run(null, 'go');
  // Waits until the first request is under way, so that signing in happens in the middle of the
  // run.
  await run.until('usage');
  engine.controller.setAccount({ ...signedOut, signedIn: true, server: 'personal' });
  await engine.until(() => states().includes('hub connected'));
  goOn();
  await run.done();
  const hears = ({ body }: { body: { messages: object[] } }) =>
    JSON.stringify(body.messages[0]).includes('not connected');
  // The hint sits in the first message of the conversation. It is there in the first request and
  // gone from the second, because the context is restored before the turn once the server is up.
  expect(engine.models.requests.map(hears)).toEqual([true, false]);
  expect(offered(engine)).toEqual(['mcp__hub__add']);
});

test('whoever reports a bug is told why that cannot be done now', async () => {
  // Takes every question and answers none.
  const slow = createServer(() => {}).listen(0, '127.0.0.1');
  // Port 0 lets the system choose, so the number can be read only after listening has begun.
  await once(slow, 'listening');
  const url = `http://127.0.0.1:${(slow.address() as AddressInfo).port}/mcp`;
  const requestToken = async () => 'secret';
  // Not started through `start`, which would wait for the connection attempts to end; the first
  // check needs one still in progress.
  const engine = await TestEngine.start({ requestToken }, { mcp_servers: [{ name: 'slow', url }] });
  onTestFinished(() => engine.close());
  const problem = async () => {
    const call = { type: 'dispatch.call', requestId: 'r', call: 'bugMine' } as const;
    return (await engine.ask(call, 'dispatch.result')).error;
  };
  const settled = () =>
    engine.until(() => {
      // There may be no view yet at this point, hence the test for undefined.
      const view = engine.outputs.findLast(({ type }) => type === 'mcp.view');
      return view !== undefined && !JSON.stringify(view).includes('"connecting"');
    });
  engine.controller.setAccount(signedOut);
  expect(await problem()).toContain('MCP 서버 연결 중입니다');
  slow.close();
  // `close` only stops new connections; breaking the open ones is what makes the unanswered
  // attempt fail.
  slow.closeAllConnections();
  await settled();
  expect(await problem()).toContain('개인 계정으로 로그인하면');

  const account = {
    signedIn: true,
    server: 'personal',
    personalDispatch: 'https://127.0.0.1:1/mcp',
  } as const;
  // Signed in to a personal account, the dispatch address is known but out of reach, so the third
  // message replaces the advice to sign in.
  engine.controller.setAccount({ ...signedOut, ...account });
  await settled();
  expect(await problem()).toContain('버그 보드에 연결할 수 없습니다');
});
