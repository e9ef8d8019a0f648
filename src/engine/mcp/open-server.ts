/*
 * Turns a server's configuration into the transport that talks to it. Secret-looking values are
 * handed to `inUse` first, then an empty `command` leads to HTTP and a filled one to a child
 * process. Sign-in, certificate pin and dispatch headers are fitted to the HTTP transport only.
 * What rules a server out here is thrown as an `McpError` before a transport exists.
 */
import { plainLaunchSpec, windowsLaunchSpec } from '../../node/programs/launch-spec.ts';
import type { PlatformKind } from '../../shared/paths.ts';
import { isPlace, isSecretName } from '../../shared/text/secret-hints.ts';
import type { EngineDeps } from '../deps.ts';
import type { DispatchHeaders } from '../dispatch/headers.ts';
import { inUse } from '../models/keys-in-use.ts';
import { McpError, withSignInError } from './errors.ts';
import { isDefaultOrgServer } from './servers/account-servers.ts';
import type { McpServerConfig } from './servers/config.ts';
import { McpHttpTransport } from './transport/http-transport.ts';
import { pinnedFetch } from './transport/pinned-fetch.ts';
import { McpStdioTransport } from './transport/stdio-transport.ts';
import type { McpTransport } from './transport/transport.ts';

export type ServerAccess = {
  deps: Pick<EngineDeps, 'env' | 'requestToken'>;
  platform: PlatformKind;
  headers: DispatchHeaders;
};

/** The way to a server; a program starts in the folder. Throws for one that cannot be reached as things stand. */
export function openServer(
  config: McpServerConfig,
  folder: string,
  access: ServerAccess,
  signedIn: boolean,
): McpTransport {
  // Runs before either branch, so the values are registered even when opening then throws. Under a
  // name that counts as secret, `Bearer abc` is registered as `abc`.
  for (const [name, value] of namedValues(config)) {
    // "Bearer" and the like stand before it.
    if (isSecretName(name) && !isPlace(value)) inUse(value.replace(/^\w+\s+/, ''));
  }
  return config.command === '' ? remote(config, access, signedIn) : program(config, folder, access);
}

/** All that the server is given under a name. */
function namedValues({ env, headers, args, url }: McpServerConfig): [name: string, value: string][] {
  const given = args.flatMap((argument, index): [string, string][] => {
    // `--key=x`, `KEY=x`, `Key: x`, or `--key` and then its value.
    const [, name, value] = /^([\w.-]+)\s*[=:]\s*(.*)$/s.exec(argument) ?? [];
    const next = args[index + 1];
    if (name && value) return [[name, value]];
    // For `--key x` the pair is `--key` and `x`; for `--key --verbose` there is none, since a
    // leading dash marks the next option.
    return argument.startsWith('-') && next && !next.startsWith('-') ? [[argument, next]] : [];
  });
  const query = URL.canParse(url) ? new URL(url).searchParams : [];
  return [...Object.entries({ ...env, ...headers }), ...given, ...query];
}

function program(config: McpServerConfig, folder: string, { platform, deps }: ServerAccess): McpTransport {
  if (platform !== 'win32') return new McpStdioTransport(plainLaunchSpec(config, folder));
  const launch = windowsLaunchSpec(config, deps.env ?? process.env, folder);
  if (!launch) throw new McpError('closed', `cannot start ${config.command}: not found on PATH`);
  return new McpStdioTransport(launch);
}

function remote(config: McpServerConfig, access: ServerAccess, signedIn: boolean): McpTransport {
  const { url, headers, auth, authClientId, tlsPin, dispatch, orch } = config;
  const { requestToken } = access.deps;
  const address = URL.canParse(url) ? new URL(url) : null;
  if (!address || !/^https?:$/.test(address.protocol)) throw new McpError('protocol', 'invalid url');
  // Comes after the address check, so a malformed url is reported as such even while signed out.
  if (auth === 'org' && (!signedIn || !requestToken)) throw McpError.notSignedIn();
  // The assertion holds because the line above has thrown for `org` without a `requestToken`.
  const ask = auth === 'org' ? withSignInError(requestToken!, authClientId) : null;
  // Nothing is requested while opening; each call asks again, and the token passes through `inUse`
  // before the transport gets it.
  const token = ask && (async () => inUse(await ask()));
  const renews = token !== null && isDefaultOrgServer(config) && !authClientId;
  return new McpHttpTransport({
    url,
    headers,
    fetchImpl: tlsPin ? pinnedFetch(tlsPin) : fetch,
    ...(token ? { token } : {}),
    ...(renews ? { renewToken: () => requestToken!(undefined, true) } : {}),
    ...(dispatch || orch ? { extraHeaders: () => access.headers.current() } : {}),
  });
}
