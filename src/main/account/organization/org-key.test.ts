/*
 * Signs key files with a key pair made for this run and passes them through an OrgKeyStore in a
 * temporary folder. The table pairs refused files with the exact message and checks that the file
 * stored earlier survives. The last test leads one store through its states, from no file over
 * imported, expired and untrusted to removed and unreadable; its steps build on what the earlier
 * ones left on disk, so their order matters.
 */
import { generateKeyPairSync, sign } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { orgKeyId } from './org-key-file.ts';
import { mergeSignInServers, OrgKeyStore, orgKeySummary, remoteOrgOff } from './org-key-store.ts';

const { privateKey, publicKey } = generateKeyPairSync('ed25519');
/**
 * The DER form ends with the 32 raw bytes of the key, which is what the trusted list and orgKeyId
 * work on.
 */
const raw = publicKey.export({ type: 'spki', format: 'der' }).subarray(-32);
/**
 * The space and comma in front make an empty item, which the list's reader has to drop.
 */
const config = { publicKeys: ` ,${raw.toString('base64')}`, clientId: 'build' };
const good = {
  org: 'acme',
  auth: { url: 'https://login.example.com/realm' },
  api: { url: 'https://api.example.com' },
};

/**
 * A string is signed as it stands, so '[]' can carry a good signature. The fields in more are
 * spread last and replace format, sig or kid after the signing.
 */
function envelope(payload: unknown, more: object = {}) {
  const bytes = Buffer.from(typeof payload === 'string' ? payload : JSON.stringify(payload));
  const sig = sign(null, bytes, privateKey).toString('base64');
  const kid = orgKeyId(raw);
  return JSON.stringify({ format: 'oru-org-key/1', payload: bytes.toString('base64'), sig, kid, ...more });
}

/**
 * The last millisecond of 31 March in UTC, so now + 1 is already the first of April.
 */
const now = Date.parse('2025-03-31T23:59:59.999Z');
const mcp = (...names: string[]) => names.map(name => ({ name, url: 'https://mcp.example.com/a' }));

function store() {
  const folder = mkdtempSync(join(tmpdir(), 'org-key-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'picked.json');
  // The data folder does not exist yet; the first import has to create it.
  const keys = new OrgKeyStore(join(folder, 'data'));
  // The picked file and the kept one have different names, so an error from importing names
  // picked.json and one from state names org-key.json.
  const take = (text: string, time = now, settings = config) => {
    writeFileSync(file, text);
    return keys.importFile(file, settings, time);
  };
  const kept = join(folder, 'data', 'org-key.json');
  return { keys, take, kept, stored: () => readFileSync(kept, 'utf8') };
}

/**
 * One more than the 16 allowed. The strings would also fail as entries, so the expected message
 * shows that the length is tested first.
 */
const long = Array.from({ length: 17 }, () => 'not looked at');
const notSigned = ': not signed — ask your administrator for a signed key file';

test.each<[string, string]>([
  ['{', notSigned],
  ['[]', notSigned],
  [JSON.stringify(good), notSigned],
  [envelope(good, { format: 'v2' }), ': unknown format "v2" (want oru-org-key/1)'],
  [envelope(good, { sig: 'YQ' }), ': not a valid oru-org-key/1 file'],
  [envelope(good, { kid: 'ff' }), ': signed with an unknown key (ff) — this oru build does not trust it'],
  [envelope(good, { sig: 'YWJj' }), ': the signature does not match — the file was changed after signing'],
  [envelope('[]'), ' is not valid JSON'],
  [envelope({ ...good, mcp: {} }), ': "mcp" must be a list of {"name", "url"}'],
  [envelope({ ...good, mcp: long }), ': "mcp" has more than 16 servers'],
  [
    envelope({ ...good, mcp: mcp('a', 'dispatch') }),
    `: "mcp"[1] has a bad "name" (letters, digits, '.', '_', '-', up to 64; not dispatch or dispatch-bugs)`,
  ],
  [envelope({ ...good, mcp: mcp('a', 'a') }), ': "mcp" has the name "a" twice'],
  [
    envelope({ mcp: [{ name: 'a', url: 'http://a' }] }),
    ': "mcp"[0] "url" must be an https address of URL-safe characters',
  ],
  [envelope({}), ' has no "org"'],
  [envelope({ ...good, auth: 1 }), ' has no "auth.url"'],
  [
    envelope({ ...good, api: null }),
    ' has no "api.url" (the oru-api address) — ask your administrator for a new one',
  ],
  [
    envelope({ ...good, update: { url: 'ftp://a' } }),
    ': "update.url" must be an http(s) address of URL-safe characters',
  ],
  [
    envelope({ ...good, dispatch: { url: 'https://a/mcp/' } }),
    ': "dispatch.url" must be an https address of URL-safe characters ending in /mcp',
  ],
  [envelope({ ...good, expires: '2025-02-30' }), ': "expires" must be YYYY-MM-DD, got "2025-02-30"'],
  [envelope({ ...good, expires: '2025-3-31' }), ': "expires" must be YYYY-MM-DD, got "2025-3-31"'],
  [
    envelope({ ...good, expires: '2025-03-30' }),
    ' expired on 2025-03-30 — ask your administrator for a new one',
  ],
  [envelope({ ...good, auth: { url: 'login' } }), ': "auth.url" is not an http(s) address'],
])('a key file is refused: %s', (text, problem) => {
  const { keys, take, stored } = store();
  // A good file goes in first, so that there is something a refused import could spoil.
  take(envelope(good));
  const before = stored();
  // Given an Error, toThrow compares the whole message; a plain string would match a part of it.
  expect(() => take(text)).toThrow(new Error(`org: key file picked.json${problem}`));
  expect(stored()).toBe(before);
  expect(keys.state(config, now).kind).toBe('imported');
});

test('a key holds to the end of its last day and decides where people sign in', () => {
  const { keys, take, kept } = store();
  // Both built-in servers share one address, so a different issuer in the results must come from
  // the key file.
  const builtIn = (['organization', 'personal'] as const).map(id => ({
    id,
    name: id,
    issuer: 'https://a',
    clientId: 'build',
    apiUrl: 'https://a',
  }));
  // Gathers what a state decides: the servers offered, whether remote control is off, and the rows
  // shown to the user.
  const facts = (state: ReturnType<typeof keys.state>) => [
    mergeSignInServers(builtIn, state).map(({ id, issuer }) => `${id} ${issuer}`),
    remoteOrgOff(state),
    orgKeySummary(state).rows.map(({ label, value }) => `${label}: ${value}`),
  ];
  expect(facts(keys.state(config, now))).toEqual([
    ['organization https://a', 'personal https://a'],
    false,
    ['조직 키 파일: 가져오지 않음 (빌드 기본 조직 로그인)'],
  ]);
  // The key expires on the very day of now and still holds.
  const state = take(envelope({ ...good, name: 'Acme', expires: '2025-03-31', remote: { enabled: true } }));
  // The key names no client, so the server takes 'build' from the config.
  expect(state).toMatchObject({ server: { name: 'Acme', clientId: 'build' } });
  expect(facts(state)).toEqual([
    ['organization https://login.example.com/realm', 'personal https://a'],
    false,
    [
      '조직: Acme (acme)',
      `서명 키: ${orgKeyId(raw)}`,
      '만료: 2025-03-31까지',
      '업데이트 서버: 기본',
      'dispatch 서버: 없음',
    ],
  ]);
  const why = 'org: key file org-key.json expired on 2025-03-31 — ask your administrator for a new one';
  // One millisecond later the same stored file is broken. The built-in organisation server does
  // not come back, and remote control is off although the key had allowed it.
  expect(facts(keys.state(config, now + 1))).toEqual([
    ['personal https://a'],
    true,
    [`조직 키 파일: 쓸 수 없음 — ${why}`],
  ]);
  const listBroken = "org: the build's trusted key list is broken — no organization key file can be checked";
  // 'YQ==' is sound base64 but too short for a key. The message has no file name, because the list
  // is read outside the step that adds it.
  expect(keys.state({ ...config, publicKeys: 'YQ==' }, now)).toEqual({ kind: 'broken', why: listBroken });
  // An empty list is not broken: it has no signers, and the file then counts as not signed.
  expect(keys.state({ ...config, publicKeys: '' }, now)).toMatchObject({
    why: expect.stringContaining('not signed'),
  });
  // Windows PowerShell writes it in front of a text.
  expect(take(`\uFEFF${envelope(good)}`).kind).toBe('imported');
  keys.remove();
  // Removing twice shows that a missing file is no error.
  keys.remove();
  expect(keys.state(config, now)).toEqual({ kind: 'none' });
  // A folder in the file's place makes the read fail with EISDIR. Only ENOENT counts as no key, so
  // the state is broken and not none.
  mkdirSync(kept);
  expect(keys.state(config, now)).toMatchObject({ kind: 'broken', why: expect.stringContaining('EISDIR') });
});
