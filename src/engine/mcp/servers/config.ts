/*
 * Defines what one server's configuration is, and converts it between the settings file and
 * memory. Parsing goes entry by entry: field types and name first, then the rules between fields,
 * with the first fault thrown as an `McpConfigError`. Serializing is the reverse and leaves out
 * defaults, so a parsed list can be written back without growing. The small predicates give other
 * modules one reading of transport and sign-in.
 */
import { isDeepStrictEqual } from 'node:util';
import { McpConfigError } from '../../../node/settings/files.ts';
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { textOf } from '../../../shared/loose-json.ts';

/** One MCP server: a program when it has a command, else an address. */
export type McpServerConfig = {
  name: string;
  /**
   * Empty for an HTTP server; the choice of transport rests on this field alone.
   */
  command: string;
  args: string[];
  env: { [name: string]: string };
  url: string;
  headers: { [name: string]: string };
  /** "org": the account's sign-in goes with every request. */
  auth: '' | 'org';
  dispatch: boolean;
  /** The sign-in is one made for this client. */
  authClientId?: string;
  /** SHA-256 of the server certificate's public key. */
  tlsPin?: string;
  /**
   * With this set, an entry may have neither command nor url and merely keep its name off.
   */
  disabled?: boolean;
  /** Comes with the account, not from a settings file. */
  builtIn?: boolean;
  /**
   * Set in code for the built-in orchestrator server; the parser does not read it from a file.
   */
  orch?: boolean;
  local?: boolean;
  timeoutMs?: number;
};

export function makeMcpServerConfig(name: string, fields: Partial<McpServerConfig> = {}): McpServerConfig {
  // `fields` is spread last and wins, also where it holds an explicit `undefined`. The empty
  // arrays and objects are new on each call, so servers do not share them.
  return { name, command: '', args: [], env: {}, url: '', headers: {}, auth: '', dispatch: false, ...fields };
}

export const mcpTransportKind = ({ command }: McpServerConfig) => (command === '' ? 'http' : 'stdio');
export const usesOrgSignIn = ({ auth }: McpServerConfig) => auth === 'org';

/** Whether both are the same program, or the same address. */
export const isSameServer = (one: McpServerConfig, other: McpServerConfig): boolean => {
  // Name, headers and sign-in are left out: two entries that differ only in these are the same
  // server. The order of `args` counts.
  const placeOf = ({ command, args, env, url }: McpServerConfig) => [command, args, env, url];
  return isDeepStrictEqual(placeOf(one), placeOf(other));
};

const clientIdForm = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/;
/**
 * A SHA-256 digest has 32 bytes, which base64 writes as 43 characters and one `=`.
 */
const pinForm = /^[A-Za-z0-9+/]{43}=$/;

/** Reads a stored list whole; the first fault refuses it, in words for whoever wrote the file. */
export function parseMcpServers(stored: unknown): McpServerConfig[] {
  if (stored === undefined || stored === null) return [];
  if (!Array.isArray(stored)) fail('"mcp_servers" must be a list of server objects');
  // Shared by all entries of one call, so a duplicate is found wherever it stands, among disabled
  // entries too.
  const names = new Set<string>();
  return stored.map((entry, index) => {
    if (!isRecord(entry)) fail(`mcp_servers[${index}] must be an object`);
    return readServer(entry, index, names);
  });
}

function readServer(entry: PlainRecord, index: number, names: Set<string>): McpServerConfig {
  const place = `mcp_servers[${index}]`;
  const { dispatch, auth_client_id: clientId, tls_pin_sha256: pin, disabled } = entry;
  // Null counts as given, so `"dispatch": null` is refused, whereas a missing field is not.
  const given = (value: unknown) => value !== undefined;
  if (given(dispatch) && typeof dispatch !== 'boolean') fail(`${place}: "dispatch" must be true or false`);
  if (given(clientId) && !matches(clientId, clientIdForm)) {
    fail(`${place}: "auth_client_id" must be a sign-in client id (letters, digits, '.', '_', '-'; up to 64)`);
  }
  if (given(pin) && !matches(pin, pinForm)) {
    fail(
      `${place}: "tls_pin_sha256" must be the base64 SHA-256 of the server certificate's public key (44 characters)`,
    );
  }
  const name = textOf(entry.name);
  checkName(name, place, names);
  if (given(disabled) && typeof disabled !== 'boolean') fail(`${place}: "disabled" must be true or false`);
  // Items of `args`, `env` and `headers` that are not text are dropped without an error. The cast
  // on `auth` precedes its check: `checkServer` is what refuses other values.
  const server = makeMcpServerConfig(name, {
    command: textOf(entry.command),
    args: Array.isArray(entry.args) ? entry.args.filter(item => typeof item === 'string') : [],
    env: textsOf(entry.env),
    url: textOf(entry.url),
    headers: textsOf(entry.headers),
    auth: authOf(entry.auth) as McpServerConfig['auth'],
    dispatch: dispatch === true,
    ...(typeof clientId === 'string' ? { authClientId: clientId } : {}),
    ...(typeof pin === 'string' ? { tlsPin: pin } : {}),
    ...(disabled === true ? { disabled } : {}),
  });
  // Only a name that is kept off: nothing else has to be right.
  if (!(disabled === true && server.command === '' && server.url === '')) checkServer(server);
  return server;
}

function checkName(name: string, place: string, names: Set<string>) {
  if (name === '') fail(`${place} has no name`);
  if (names.has(name)) fail(`duplicate server name "${name}"`);
  names.add(name);
  // Mirrors how a name looks inside a tool name: `my tools` becomes `my_tools`. As `__` separates
  // the parts there, as in `mcp__my_tools__add`, a name that contains it or ends in `_` would blur
  // the border.
  const plain = name.replace(/[^A-Za-z0-9_-]/g, '_');
  if (plain.includes('__') || plain.endsWith('_')) {
    fail(
      `server name "${name}" must not contain "__" or end with "_" (characters other than letters, digits, _ and - count as _): its tool names would be ambiguous`,
    );
  }
}

function checkServer(server: McpServerConfig) {
  const { name, command, url, auth, headers, dispatch, authClientId, tlsPin } = server;
  const refuse = (problem: string) => fail(`server "${name}": ${problem}`);
  // The two tests are equal when both fields are filled or both are empty, so one comparison
  // covers both faults.
  if ((command === '') === (url === '')) {
    fail(`server "${name}" needs exactly one of command (stdio) or url (http)`);
  }
  if (tlsPin && command) refuse('"tls_pin_sha256" is for https (url) servers, not stdio (command)');
  if (tlsPin && !/^https:/i.test(url)) refuse('"tls_pin_sha256" needs an https url');
  // Stands before the other sign-in rules, which take any filled `auth` to mean `org`.
  if (auth !== '' && auth !== 'org') refuse('"auth" must be "org"');
  if (auth && command) refuse('"auth" is for http (url) servers, not stdio (command)');
  // Header names are case-insensitive in HTTP, so `AUTHORIZATION` must collide as well.
  if (auth && Object.keys(headers).some(header => header.toLowerCase() === 'authorization')) {
    refuse('set either "auth" or an Authorization header, not both');
  }
  if (auth) checkSignInAddress(url, refuse);
  if (authClientId && !auth) refuse('"auth_client_id" needs "auth": "org"');
  if (authClientId && dispatch) refuse('"auth_client_id" cannot be used with "dispatch"');
  if (dispatch && !auth) {
    refuse('"dispatch" needs "auth": "org" (oru-dispatch knows the user by the oru sign-in)');
  }
}

function checkSignInAddress(url: string, refuse: (problem: string) => void) {
  const address = URL.canParse(url) ? new URL(url) : null;
  if (!address?.hostname) {
    refuse('invalid url');
    // `refuse` throws, but its type says `void`; this return is what lets the compiler treat
    // `address` as present below.
    return;
  }
  const { protocol, hostname } = address;
  const local = hostname === 'localhost' || hostname === '[::1]' || /^127\.[\d.]+$/.test(hostname);
  if (protocol !== 'https:' && !(protocol === 'http:' && local)) {
    refuse('"auth" needs an https url (http only to localhost) so the sign-in is not sent in the clear');
  }
}

const matches = (value: unknown, form: RegExp) => typeof value === 'string' && form.test(value);
const textsOf = (value: unknown): { [name: string]: string } =>
  isRecord(value)
    ? Object.fromEntries(
        Object.entries(value).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
      )
    : {};

/** Anything but a filled text is kept as its JSON, so that the check can refuse it. */
function authOf(value: unknown): string {
  if (value === undefined) return '';
  // The number 7 becomes `7` and an empty text becomes a pair of quotes; neither equals `org`, so
  // both are refused rather than read as no sign-in.
  return typeof value === 'string' && value !== '' ? value : JSON.stringify(value);
}

function fail(problem: string): never {
  throw new McpConfigError(`mcp: ${problem}`);
}

/** Its place in a settings file. */
export function serializeMcpServer(server: McpServerConfig): PlainRecord {
  const { name, command, args, env, url, headers, auth, dispatch, tlsPin, disabled, authClientId } = server;
  // With neither command nor url there is just a name to keep off, so `disabled` is written
  // whatever the field says.
  if (command === '' && url === '') return { name, disabled: true };
  const filled = (record: object) => Object.keys(record).length > 0;
  // Empty and false values are omitted because parsing restores them as defaults. `builtIn`,
  // `orch`, `local` and `timeoutMs` are not written at all.
  return {
    name,
    ...(command
      ? { command, ...(args.length > 0 ? { args } : {}), ...(filled(env) ? { env } : {}) }
      : { url, ...(filled(headers) ? { headers } : {}) }),
    ...(auth ? { auth } : {}),
    ...(dispatch ? { dispatch } : {}),
    ...(tlsPin ? { tls_pin_sha256: tlsPin } : {}),
    ...(disabled ? { disabled } : {}),
    ...(authClientId ? { auth_client_id: authClientId } : {}),
  };
}

/** One line for the settings. */
export function describeMcpServer({ builtIn, command, args, url, auth }: McpServerConfig): string {
  // Tested first, so a built-in server is described without its address.
  if (builtIn) return '로그인 기본 서버 · oru 로그인 사용';
  if (command) return `stdio · ${[command, ...args].join(' ')}`;
  return `HTTP · ${url}${auth === 'org' ? ' · oru 로그인 사용' : ''}`;
}
