/*
 * Checks the server configuration from both ends: stored lists are refused with precise messages
 * or survive a round trip, and form input becomes a server or an error text. It also checks how
 * the account's servers are merged with the user's. Everything runs on plain values, without
 * connections.
 */
import { expect, test } from 'vitest';
import { addAccountDefaultServers, addBuiltInDispatchServers } from './account-servers.ts';
import { describeMcpServer, makeMcpServerConfig, parseMcpServers, serializeMcpServer } from './config.ts';
import { mcpServerFromForm, splitArguments } from './server-lists.ts';

/**
 * 43 characters and one `=` are the length of 32 bytes in base64, the form that the parser
 * accepts.
 */
const pin = `${'A'.repeat(43)}=`;
const web = { name: 'a', url: 'https://mcp.example.com' };
const program = { name: 'a', command: 'server' };

// Rows start from `web` or `program` and spoil it, and the text need only be part of the message.
// `a b c.` becomes `a_b_c_` and `a. b` becomes `a__b`, hence their different refusals.
// `127.evil.com` shows that starting like a loopback address is not enough.
test.each([
  [{}, '"mcp_servers" must be a list of server objects'],
  [['x'], 'mcp_servers[0] must be an object'],
  [[program, { command: 'x' }], 'mcp_servers[1] has no name'],
  [[program, program], 'duplicate server name "a"'],
  [[{ ...program, name: 'a b c.' }], 'server name "a b c." must not contain "__" or end with "_"'],
  [[{ ...program, name: 'a. b' }], 'server name "a. b" must not contain "__"'],
  [[{ name: 'a' }], 'server "a" needs exactly one of command (stdio) or url (http)'],
  [[{ ...web, command: 'x' }], 'needs exactly one of command'],
  [[{ ...web, dispatch: 1 }], 'mcp_servers[0]: "dispatch" must be true or false'],
  [[{ ...web, disabled: 'yes' }], '"disabled" must be true or false'],
  [[{ ...web, auth: 'other' }], 'server "a": "auth" must be "org"'],
  [[{ ...web, auth: 7 }], '"auth" must be "org"'],
  [[{ ...program, auth: 'org' }], '"auth" is for http (url) servers'],
  [[{ ...web, auth: 'org', headers: { AUTHORIZATION: 'x' } }], 'either "auth" or an Authorization header'],
  [[{ ...web, auth: 'org', url: 'http://mcp.example.com' }], '"auth" needs an https url'],
  [[{ ...web, auth: 'org', url: 'http://127.evil.com' }], '"auth" needs an https url'],
  [[{ ...web, auth: 'org', url: 'nowhere' }], 'server "a": invalid url'],
  [[{ ...web, dispatch: true }], '"dispatch" needs "auth": "org"'],
  [[{ ...web, auth_client_id: 'x' }], '"auth_client_id" needs "auth": "org"'],
  [[{ ...web, auth_client_id: '-x' }], '"auth_client_id" must be a sign-in client id'],
  [[{ ...web, auth: 'org', dispatch: true, auth_client_id: 'x' }], 'cannot be used with "dispatch"'],
  [[{ ...web, tls_pin_sha256: 'short' }], '"tls_pin_sha256" must be the base64 SHA-256'],
  [[{ ...web, url: 'http://a.com', tls_pin_sha256: pin }], '"tls_pin_sha256" needs an https url'],
  [[{ ...program, tls_pin_sha256: pin }], '"tls_pin_sha256" is for https (url) servers'],
])('%j is refused', (stored, message) => {
  expect(() => parseMcpServers(stored)).toThrow(message);
  expect(() => parseMcpServers(stored)).toThrow(/^mcp: /);
});

test('what is read is written back the same, without what is only implied', () => {
  // The last entry has only a name and `disabled`, which is accepted without a command or url.
  const stored = [
    { name: 'files', command: 'npx', args: ['-y', 'files'], env: { KEY: 'v' } },
    { name: 'org', url: 'http://localhost:3/mcp', auth: 'org', dispatch: true },
    { name: 'own', url: 'https://x.com', headers: { 'X-Key': '1' }, tls_pin_sha256: pin, disabled: true },
    { name: 'bugs', disabled: true },
  ];
  const servers = parseMcpServers(stored);
  expect(servers.map(serializeMcpServer)).toEqual(stored);
  expect(servers.slice(0, 2).map(describeMcpServer)).toEqual([
    'stdio · npx -y files',
    'HTTP · http://localhost:3/mcp · oru 로그인 사용',
  ]);
});

test("the account's servers stand beside the user's, which win", () => {
  const address = 'https://hub.example.com/mcp/';
  const names = (servers: { name: string; url: string }[]) =>
    servers.map(({ name, url }) => `${name} ${url.slice(23)}`);
  // Neither its name nor the trailing slash hides that this is a bug server, so no `dispatch-bugs`
  // is added beside it.
  const own = makeMcpServerConfig('mine', { url: 'https://hub.example.com/mcp/bugs/', auth: 'org' });
  expect(names(addBuiltInDispatchServers([], address))).toEqual([
    'dispatch /mcp/',
    'dispatch-bugs /mcp/bugs',
    'dispatch-orch /mcp/orch',
  ]);
  expect(names(addBuiltInDispatchServers([own], address, { orchestrator: false }))).toEqual([
    'mine /mcp/bugs/',
    'dispatch /mcp/',
  ]);
  expect(addBuiltInDispatchServers([own], 'https://x.com/?a=1')).toEqual([own]);

  const off = makeMcpServerConfig('notes', { disabled: true });
  // `notes` is switched off by the user, `dispatch` is reserved, the second `wiki` is a repeat and
  // `bad name` contains a blank; one `wiki` remains.
  const offered = ['notes', 'dispatch', 'wiki', 'wiki', 'bad name'].map(name => ({ name, url: address }));
  expect(names(addAccountDefaultServers([off], offered))).toEqual(['wiki /mcp/']);
});

test('the form makes a server or says what is wrong', () => {
  const form = { name: ' a ', address: 'run', arguments: '', isHttp: false, signIn: false, dispatch: false };
  const other = [makeMcpServerConfig('b', { command: 'x' })];
  expect(mcpServerFromForm({ ...form, arguments: '-x "a b"' }, other)).toMatchObject({
    name: 'a',
    command: 'run',
    args: ['-x', 'a b'],
  });
  expect(mcpServerFromForm({ ...form, name: 'b' }, other)).toBe('mcp: duplicate server name "b"');
  // `run` passes the list check, which does not parse the url of a server without sign-in; the
  // form's own address check then refuses it.
  expect(mcpServerFromForm({ ...form, isHttp: true }, other)).toBe(
    '주소는 http:// 또는 https://로 시작해야 합니다',
  );
  // Covers repeated blanks, an empty quoted argument, quotes inside an argument, one kind of quote
  // within the other, and a quote left open, which runs to the end.
  expect(splitArguments(`a  "" --x="C:\\My Files" 'it"s' "open end`)).toEqual([
    'a',
    '',
    '--x=C:\\My Files',
    'it"s',
    'open end',
  ]);
});
