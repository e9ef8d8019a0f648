import { plainLaunchSpec, windowsLaunchSpec } from '../../node/programs/launch-spec.ts';
import type { PlatformKind } from '../../shared/paths.ts';
import { isSecretName } from '../../shared/text/secret-hints.ts';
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
  for (const [name, value] of Object.entries({ ...config.env, ...config.headers })) {
    // "Bearer" and the like stand before it.
    if (isSecretName(name)) inUse(value.replace(/^\w+\s+/, ''));
  }
  return config.command === '' ? remote(config, access, signedIn) : program(config, folder, access);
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
  if (auth === 'org' && (!signedIn || !requestToken)) throw McpError.notSignedIn();
  const ask = auth === 'org' ? withSignInError(requestToken!, authClientId) : null;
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
