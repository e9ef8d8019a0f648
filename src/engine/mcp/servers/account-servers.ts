/*
 * Decides which servers an account contributes and merges them with the user's list. Servers are
 * recognised by their sign-in, flags and the end of their address, since a user may have set one
 * up under another name. Both adding functions leave the given array unchanged and put the
 * account's servers last.
 */
import { type McpServerConfig, makeMcpServerConfig, usesOrgSignIn } from './config.ts';

const quickConnect = 3_000;
const safeHttpsUrl = /^https:\/\/[A-Za-z0-9._:/@%+~-]+$/;
const serverName = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/;
const dispatchNames = new Set(['dispatch', 'dispatch-bugs', 'dispatch-orch']);

const isSafeHttpsUrl = (url: string) => safeHttpsUrl.test(url);
const withoutSlashes = (url: string) => url.replace(/\/+$/, '');

const builtIn = (name: string, url: string, more: Partial<McpServerConfig> = {}) =>
  makeMcpServerConfig(name, { url, auth: 'org', timeoutMs: quickConnect, builtIn: true, ...more });

/** A server that takes bug reports. */
export function isBugReportServer(server: McpServerConfig): boolean {
  return usesOrgSignIn(server) && !server.dispatch && withoutSlashes(server.url).endsWith('/mcp/bugs');
}

/** The way between orchestrators, also where the user has set it up himself. */
export function isOrchestratorServer(server: McpServerConfig): boolean {
  return usesOrgSignIn(server) && !server.dispatch && withoutSlashes(server.url).endsWith('/mcp/orch');
}

export function isDevSpaceUrl(url: string): boolean {
  return URL.canParse(url) && /\/mcp\/dev\/?$/.test(new URL(url).pathname);
}

/** The servers that come with the account besides the dispatch servers. */
export function isDefaultOrgServer(server: McpServerConfig): boolean {
  // The bug server is built with neither `dispatch` nor `orch` set, so only its name tells it from
  // a default server.
  const { builtIn: own, dispatch, orch, name } = server;
  return own === true && usesOrgSignIn(server) && !dispatch && !orch && name !== 'dispatch-bugs';
}

/** Adds the dispatch servers of a personal account, unless the user has their own. */
export function addBuiltInDispatchServers(
  servers: McpServerConfig[],
  address: string | null,
  { bugs = true, orchestrator = true } = {},
): McpServerConfig[] {
  if (!address || !isSafeHttpsUrl(address)) return servers;
  const added: McpServerConfig[] = [];
  let others = servers;
  if (!servers.some(server => server.dispatch && usesOrgSignIn(server))) {
    added.push(builtIn('dispatch', address, { dispatch: true }));
    // A server called `dispatch` that is not a signed-in dispatch server gives way to the added
    // one, so it must not count below as the user's bug or orchestrator server.
    others = servers.filter(({ name }) => name !== 'dispatch');
  }
  const base = withoutSlashes(address);
  const beside = (path: string) => (base.endsWith('/mcp') ? `${base}/${path}` : null);
  const bugsUrl = beside('bugs');
  const hasBugs = others.some(
    server => isBugReportServer(server) || (server.dispatch && server.name === 'dispatch-bugs'),
  );
  if (bugs && bugsUrl && !hasBugs) added.push(builtIn('dispatch-bugs', bugsUrl));
  const orchUrl = beside('orch');
  const hasOrch = others.some(isOrchestratorServer);
  if (orchestrator && orchUrl && !hasOrch) added.push(builtIn('dispatch-orch', orchUrl, { orch: true }));
  const names = new Set(added.map(({ name }) => name));
  // Entries that share a name with an added server are left out, so that no added name occurs
  // twice.
  return [...servers.filter(({ name }) => !names.has(name)), ...added];
}

/** Adds the account's default servers. A name the user has switched off stays free of them. */
export function addAccountDefaultServers(
  servers: McpServerConfig[],
  defaults: { name: string; url: string }[],
): McpServerConfig[] {
  // Taken before the disabled entries are filtered out: that is how a switched-off name keeps
  // blocking the default.
  const taken = new Set(servers.map(({ name }) => name));
  const result = servers.filter(({ disabled }) => !disabled);
  for (const { name, url } of defaults) {
    if (taken.has(name) || dispatchNames.has(name) || !serverName.test(name) || !isSafeHttpsUrl(url))
      continue;
    // A name offered twice is added once, with the first address that passes.
    taken.add(name);
    result.push(builtIn(name, url));
  }
  return result;
}
