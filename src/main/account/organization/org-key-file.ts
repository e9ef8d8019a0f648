/*
 * Checks an organisation's signed key file and turns it into an OrgKey and a sign-in server.
 * verifyOrgKey runs the steps in order: the trusted signers are read, the envelope's format and
 * signature are checked, and only then is the payload parsed, its fields examined and the server
 * built. What a check refuses is thrown as an OrgKeyError; steps that do not know the file's name
 * get it put in front by prefixed.
 */
import { createHash, createPublicKey, type KeyObject, verify } from 'node:crypto';
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { textOf } from '../../../shared/loose-json.ts';
import { isSafeHttpsUrl, type McpAddress, type OrgKeyConfig } from '../build-endpoints.ts';
import type { SignInServer } from '../sign-in/device-login.ts';
import { readJsonObject } from '../sign-in/http.ts';

/** What an organisation's administrator has signed. Absent texts are empty. */
export type OrgKey = {
  org: string;
  name: string;
  authUrl: string;
  clientId: string;
  scopes: string;
  apiUrl: string;
  updateUrl: string;
  updateAllowInsecure: boolean;
  dispatchUrl: string;
  expires: string;
  keyId: string;
  remoteEnabled: boolean;
  mcp?: McpAddress[];
};

/** Its message is the whole text that the user sees. */
class OrgKeyError extends Error {}

const format = 'oru-org-key/1';
const day = 86_400_000;
const notSigned = 'not signed — ask your administrator for a signed key file';

/**
 * An absent value gives an empty buffer, not null, so a missing "sig" gets as far as the signature
 * check and fails there.
 */
function base64(value: unknown): Buffer | null {
  const text = value ?? '';
  // Buffer.from skips characters it does not know, so the shape is tested first: 'YQ' has two
  // characters and gives null, 'YQ==' has four and passes.
  const sound = typeof text === 'string' && text.length % 4 === 0 && /^[A-Za-z0-9+/]*={0,2}$/.test(text);
  return sound ? Buffer.from(text, 'base64') : null;
}

const recordOf = (value: unknown): PlainRecord => (isRecord(value) ? value : {});

/** The first half of the digest of a public key's 32 bytes. */
export const orgKeyId = (publicKey: Uint8Array) =>
  createHash('sha256').update(publicKey).digest('hex').slice(0, 16);

/** The signers of a comma-separated list, by their ids. */
function trustedOrgKeys(list: string): Map<string, KeyObject> {
  const items = list.split(',').map(item => item.trim());
  // Empty items are dropped, so a stray comma does no harm, and an empty list gives a map without
  // signers.
  const keys = items.filter(Boolean).map((item): [string, KeyObject] => {
    const bytes = base64(item);
    // An Ed25519 public key has exactly 32 bytes. One bad item refuses the whole list, even when
    // the others are good.
    if (bytes?.length !== 32) {
      throw new OrgKeyError(
        "org: the build's trusted key list is broken — no organization key file can be checked",
      );
    }
    // A JWK carries the raw key in base64url, while the list has it in plain base64.
    const jwk = { kty: 'OKP', crv: 'Ed25519', x: bytes.toString('base64url') };
    return [orgKeyId(bytes), createPublicKey({ key: jwk, format: 'jwk' })];
  });
  return new Map(keys);
}

function readOrgKeyEnvelope(
  bytes: Uint8Array,
  trusted: Map<string, KeyObject>,
): { payload: Buffer; keyId: string } {
  // TextDecoder drops a byte order mark, which JSON.parse would refuse. The signature covers the
  // decoded payload and not this outer text.
  const envelope = readJsonObject(new TextDecoder().decode(bytes));
  const stated = textOf(envelope?.format);
  // A bare payload without an envelope has no format and ends here, with the advice to get a
  // signed file.
  if (!envelope || !stated) throw new OrgKeyError(notSigned);
  if (stated !== format) throw new OrgKeyError(`unknown format "${stated}" (want ${format})`);
  const payload = base64(envelope.payload);
  const signature = base64(envelope.sig);
  if (!payload || !signature) throw new OrgKeyError(`not a valid ${format} file`);
  if (trusted.size === 0) throw new OrgKeyError(notSigned);
  const keyId = textOf(envelope.kid);
  // The file's "kid" merely picks a signer; the key that verifies comes from the build's list.
  const signer = trusted.get(keyId);
  if (!signer) {
    throw new OrgKeyError(`signed with an unknown key (${keyId}) — this oru build does not trust it`);
  }
  if (!isSigned(payload, signature, signer)) {
    throw new OrgKeyError('the signature does not match — the file was changed after signing');
  }
  return { payload, keyId };
}

function isSigned(payload: Buffer, signature: Buffer, signer: KeyObject): boolean {
  try {
    // Ed25519 has its hash built in, so the algorithm must be null. If verify throws, the file
    // counts as not signed.
    return verify(null, payload, signer, signature);
  } catch {
    return false;
  }
}

const reservedNames = ['dispatch', 'dispatch-bugs', 'dispatch-orch'];
const isDefaultServerName = (name: string) =>
  /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/.test(name) && !reservedNames.includes(name);

function readOrgMcpServers(value: unknown, file: string): McpAddress[] {
  // Builds the error and leaves throwing to the caller. The problem text brings its own space or
  // index, because it follows "mcp" directly.
  const fail = (problem: string) => new OrgKeyError(`org: key file ${file}: "mcp"${problem}`);
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value)) throw fail(' must be a list of {"name", "url"}');
  // The length is tested before the entries are looked at, so a list of 17 bad entries is refused
  // for its length.
  if (value.length > 16) throw fail(' has more than 16 servers');
  const names = new Set<string>();
  return Array.from(value, (entry, index) => {
    // An entry that is not an object is read as an empty record and so fails on its name.
    const name = textOf(recordOf(entry).name);
    const url = textOf(recordOf(entry).url);
    if (!isDefaultServerName(name)) {
      throw fail(
        `[${index}] has a bad "name" (letters, digits, '.', '_', '-', up to 64; not dispatch or dispatch-bugs)`,
      );
    }
    // Names are compared as written, so 'a' and 'A' are two servers.
    if (names.has(name)) throw fail(` has the name "${name}" twice`);
    names.add(name);
    if (!isSafeHttpsUrl(url)) throw fail(`[${index}] "url" must be an https address of URL-safe characters`);
    return { name, url };
  });
}

function readOrgKeyFile(
  bytes: Uint8Array,
  file: string,
  trusted: Map<string, KeyObject>,
  now: number,
): OrgKey {
  const about = `org: key file ${file}`;
  const { payload, keyId } = prefixed(`${about}: `, () => readOrgKeyEnvelope(bytes, trusted));
  const content = readJsonObject(payload.toString('utf8'));
  if (!content) throw new OrgKeyError(`${about} is not valid JSON`);
  const mcp = readOrgMcpServers(content.mcp, file);
  // A section that is missing or no object becomes an empty record. With "auth": 1 the file is
  // then refused for lacking "auth.url", and nothing throws on the way.
  const [auth, api, update, dispatch, remote] = ['auth', 'api', 'update', 'dispatch', 'remote'].map(name =>
    recordOf(content[name]),
  ) as [PlainRecord, PlainRecord, PlainRecord, PlainRecord, PlainRecord];
  // The two switches need a literal true; 'true' or 1 leaves them off.
  const key: OrgKey = {
    org: textOf(content.org),
    name: textOf(content.name),
    authUrl: textOf(auth.url),
    clientId: textOf(auth.client_id),
    scopes: textOf(auth.scopes),
    apiUrl: textOf(api.url),
    updateUrl: textOf(update.url),
    updateAllowInsecure: update.allow_insecure === true,
    dispatchUrl: textOf(dispatch.url),
    expires: textOf(content.expires),
    keyId,
    remoteEnabled: remote.enabled === true,
    ...(mcp.length > 0 ? { mcp } : {}),
  };
  const problem = problemOf(key, now);
  if (problem) throw new OrgKeyError(about + problem);
  return key;
}

/**
 * Gives the first problem found, or null. The text starts with a space or a colon because the
 * caller appends it to the file's name.
 */
function problemOf(key: OrgKey, now: number): string | null {
  const { org, authUrl, apiUrl, updateUrl, dispatchUrl, expires } = key;
  if (!org) return ' has no "org"';
  if (!authUrl) return ' has no "auth.url"';
  if (!apiUrl) {
    return ' has no "api.url" (the oru-api address) — ask your administrator for a new one';
  }
  if (updateUrl && !/^https?:\/\/[A-Za-z0-9._:/@%+~-]+$/.test(updateUrl)) {
    return ': "update.url" must be an http(s) address of URL-safe characters';
  }
  if (dispatchUrl && !(isSafeHttpsUrl(dispatchUrl) && /^https:\/\/.+\/mcp$/.test(dispatchUrl))) {
    return ': "dispatch.url" must be an https address of URL-safe characters ending in /mcp';
  }
  if (!expires) return null;
  const lastDay = /^\d{4}-\d{2}-\d{2}$/.test(expires) ? Date.parse(`${expires}T00:00:00Z`) : Number.NaN;
  // Some engines read the 30th of February as the 2nd of March.
  if (Number.isNaN(lastDay) || !new Date(lastDay).toISOString().startsWith(expires)) {
    return `: "expires" must be YYYY-MM-DD, got "${expires}"`;
  }
  // lastDay is the midnight in UTC that begins the day, so a full day is added. A key that expires
  // on 2025-03-31 is refused from 2025-04-01T00:00:00.000Z on.
  return now >= lastDay + day ? ` expired on ${expires} — ask your administrator for a new one` : null;
}

function prefixed<T>(prefix: string, read: () => T): T {
  try {
    return read();
  } catch (error) {
    // Other errors pass through unchanged, since their messages were not written for the user.
    throw error instanceof OrgKeyError ? new OrgKeyError(prefix + error.message) : error;
  }
}

/**
 * canParse has to come first, because new URL throws on a text such as 'login'.
 */
const isWebAddress = (address: string) =>
  URL.canParse(address) && /^https?:$/.test(new URL(address).protocol) && new URL(address).hostname !== '';

function orgKeyServer(key: OrgKey, clientId: string | null): SignInServer {
  if (!isWebAddress(key.authUrl)) throw new OrgKeyError('"auth.url" is not an http(s) address');
  if (!isWebAddress(key.apiUrl)) throw new OrgKeyError('"api.url" is not an http(s) address');
  // The file's client goes before the build's. Absent texts are empty and not null, so this needs
  // || where ?? would keep the empty one.
  const client = key.clientId || clientId;
  if (!client) throw new OrgKeyError('has no "auth.client_id"');
  // mergeSignInServers removes the built-in server with this same id and puts this one in its
  // place.
  return {
    id: 'organization',
    name: key.name || key.org,
    issuer: key.authUrl,
    clientId: client,
    apiUrl: key.apiUrl,
    ...(key.scopes ? { scopes: key.scopes } : {}),
  };
}

/** The key of a file that passes every check, and where it lets people sign in. */
export function verifyOrgKey(
  bytes: Uint8Array,
  file: string,
  config: OrgKeyConfig,
  now: number,
): { kind: 'imported'; key: OrgKey; server: SignInServer } {
  // The trusted list is read before the file's bytes, so a broken list is reported whatever the
  // file holds, and without the file's name.
  const key = readOrgKeyFile(bytes, file, trustedOrgKeys(config.publicKeys), now);
  const server = prefixed(`org: key file ${file}: `, () => orgKeyServer(key, config.clientId));
  return { kind: 'imported', key, server };
}
