/*
 * Works out which servers, services and pages this build offers, from a table of endpoints and an
 * environment that fills its gaps. Each exported lookup takes both as parameters and keeps no
 * state. Values that fail their check are dropped or become null, so callers get a shorter list or
 * no address instead of an error. The version decides how strict the sign-in checks are, whether
 * key signers may come from the environment, and which privacy pages apply.
 */
import type { SignInServer } from './sign-in/device-login.ts';
import { isReleaseBuild } from './version.ts';

/** The keys that an endpoint table may have, named like the environment variables that a development run reads. */
export type EndpointTable = {
  [K in
    | 'ORU_DESKTOP_OIDC_CLIENT_ID'
    | 'ORU_DESKTOP_ORG_OIDC_ISSUER'
    | 'ORU_DESKTOP_ORG_API_URL'
    | 'ORU_DESKTOP_PERSONAL_OIDC_ISSUER'
    | 'ORU_DESKTOP_PERSONAL_API_URL'
    | 'ORU_DESKTOP_PERSONAL_DISPATCH_URL'
    | 'ORU_PERSONAL_VOICE_MCP_URL'
    | 'ORU_PERSONAL_RAG_MCP_URL'
    | 'ORU_PRIVACY_URL_DEV_PERSONAL'
    | 'ORU_PRIVACY_URL_DEV_ORG'
    | 'ORU_PRIVACY_URL_PROD_PERSONAL'
    | 'ORU_PRIVACY_URL_PROD_ORG'
    | 'ORU_DESKTOP_INSTITUTION'
    | 'ORU_DESKTOP_ORG_PUBLIC_KEYS']?: string | undefined;
};
type EndpointKey = keyof EndpointTable;

/**
 * The addresses of this build. A key that stands here counts, also with an empty value; the others may come from
 * the environment of a development run.
 */
export const buildEndpoints: EndpointTable = {};

/** Public keys that this build trusts for organisation key files. Without any it takes none. */
const builtInOrgKeys = '';

export type McpAddress = { name: string; url: string };
export type OrgKeyConfig = { publicKeys: string; clientId: string | null };

/**
 * `??` passes over undefined only, so an empty string in the table blocks the environment. A table
 * with `''` and an environment with `'client'` give `''`.
 */
const value = (key: EndpointKey, table: EndpointTable, environment: EndpointTable) =>
  (table[key] ?? environment[key] ?? '').trim();

/**
 * Narrower than a URL parser: query strings, fragments and spaces are refused, as `?`, `#` and
 * blanks are not in the set.
 */
const safeHttpsUrl = /^https:\/\/[A-Za-z0-9._:/@%+~-]+$/;
export const isSafeHttpsUrl = (address: string) => safeHttpsUrl.test(address);

function endpointUrlAllowed(address: string, release: boolean): boolean {
  return (release ? /^https:\/\/./ : /^https?:/i).test(address) && URL.canParse(address);
}

export function signInServers(
  table: EndpointTable,
  environment: EndpointTable,
  version: string,
): SignInServer[] {
  const read = (key: EndpointKey) => value(key, table, environment);
  const clientId = read('ORU_DESKTOP_OIDC_CLIENT_ID');
  const organization = {
    id: 'organization' as const,
    name: '조직',
    issuer: read('ORU_DESKTOP_ORG_OIDC_ISSUER'),
    clientId,
    apiUrl: read('ORU_DESKTOP_ORG_API_URL'),
  };
  const personal = {
    id: 'personal' as const,
    name: '개인',
    issuer: read('ORU_DESKTOP_PERSONAL_OIDC_ISSUER'),
    clientId,
    apiUrl: read('ORU_DESKTOP_PERSONAL_API_URL'),
  };
  const release = isReleaseBuild(version);
  // A server is offered whole or not at all: one bad address removes it. The client id is shared,
  // so without it both servers go.
  const usable = ({ issuer, apiUrl }: SignInServer) =>
    clientId !== '' && [issuer, apiUrl].every(address => endpointUrlAllowed(address, release));
  return [organization, personal].filter(usable);
}

export function orgKeyConfig(
  table: EndpointTable,
  environment: EndpointTable,
  version: string,
): OrgKeyConfig {
  const key = 'ORU_DESKTOP_ORG_PUBLIC_KEYS';
  // In a release the environment is not consulted for signers, whatever the caller passes in. A
  // development build reads it only where the table has no entry.
  const developed = isReleaseBuild(version) ? undefined : environment[key];
  return {
    publicKeys: table[key] ?? developed ?? builtInOrgKeys,
    clientId: value('ORU_DESKTOP_OIDC_CLIENT_ID', table, environment) || null,
  };
}

/** Empty in a build for everybody. */
export function institutionName(table: EndpointTable, environment: EndpointTable): string {
  const name = value('ORU_DESKTOP_INSTITUTION', table, environment);
  // A bad name must not turn into an empty one, because empty means a build for everybody and
  // would switch the personal services on.
  return /^[A-Za-z0-9._-]{0,32}$/.test(name) ? name : '<invalid>';
}

function personalAddress(key: EndpointKey, table: EndpointTable, environment: EndpointTable): string | null {
  const address = value(key, table, environment);
  // Any institution name, the invalid marker included, withholds the address even if it is well
  // formed.
  return institutionName(table, environment) === '' && isSafeHttpsUrl(address) ? address : null;
}

export function personalDispatchUrl(table: EndpointTable, environment: EndpointTable): string | null {
  return personalAddress('ORU_DESKTOP_PERSONAL_DISPATCH_URL', table, environment);
}

export function personalMcpServers(table: EndpointTable, environment: EndpointTable): McpAddress[] {
  const keys = { voice: 'ORU_PERSONAL_VOICE_MCP_URL', rag: 'ORU_PERSONAL_RAG_MCP_URL' } as const;
  // The object's keys become the server names, and their order is the order of the result.
  return Object.entries(keys).flatMap(([name, key]) => {
    const url = personalAddress(key, table, environment);
    return url === null ? [] : [{ name, url }];
  });
}

export function privacyPages(table: EndpointTable, environment: EndpointTable, version?: string) {
  // A missing version counts as the release line.
  const line = version && !isReleaseBuild(version) ? 'DEV' : 'PROD';
  const page = (kind: 'PERSONAL' | 'ORG') => {
    const address = value(`ORU_PRIVACY_URL_${line}_${kind}`, table, environment);
    // Looser than `isSafeHttpsUrl`: after the first character of the host anything but white space
    // may follow, so a page address can have a query.
    return /^https:\/\/[^\s/]\S*$/i.test(address) && URL.canParse(address) ? address : null;
  };
  return { personal: page('PERSONAL'), organization: page('ORG') };
}
