import { expect, test } from 'vitest';
import { contextWindowOf, visionOf } from '../../../shared/listed-model.ts';
import { openAiBaseUrl } from '../models/account-models.ts';
import { DeviceLoginClient } from './device-login.ts';
import { accountProfile, accountRoleStatus, fullName } from './profile.ts';
import { deviceName, requestServiceSession, type ServiceSession, sessionFresh } from './service-session.ts';

const token = { issuer: 'i', client_id: 'c', access_token: 'a', expiry: '' };

// The last column is the beginning of kind, `unreachable` and message joined by blanks, so a row
// that stops after the flag leaves the wording open. The same 403 code gives another kind at an
// organization, and a Retry-After that does not begin with digits ends in "shortly".
test.each<[number, string, 'personal' | 'organization', string | null, string]>([
  [401, 'x', 'personal', null, 'notSignedIn false'],
  [403, 'account_pending', 'personal', null, 'accountPending false'],
  [403, 'account_pending', 'organization', null, 'forbidden false'],
  [403, 'cli_disabled', 'personal', null, 'cliDisabled false'],
  [429, 'monthly_budget_exceeded', 'personal', '9', 'monthlyBudgetExceeded false'],
  [429, 'slow', 'personal', ' 30 ', 'rateLimited false oru-api: too many requests — try again in 30s'],
  [429, '', 'personal', 'Wed, 1 Jan', 'rateLimited false oru-api: too many requests — try again shortly'],
  [503, 'Not a code', 'personal', null, 'unavailable true oru-api is unavailable — try again shortly'],
  [502, 'bad_gateway', 'personal', null, 'failed true oru-api session failed: HTTP 502 (bad_gateway)'],
  [404, '', 'personal', null, 'failed false oru-api session failed: HTTP 404'],
])('a session is refused with %i %s', async (status, error, id, retryAfter, outcome) => {
  const server = { id, name: '', issuer: 'i', clientId: 'c', apiUrl: 'http://a/' };
  const http = async () => ({ status, header: () => retryAfter, body: JSON.stringify({ error }) });
  const asked = requestServiceSession(server, token, { http, version: '1', device: 'd', now: () => 0 });
  // The rejection is turned into a value to take apart. Had the request succeeded, `kind` would be
  // undefined and no row would match.
  const { kind, unreachable, message } = await asked.catch(failure => failure);
  expect(`${kind} ${unreachable} ${message}`.startsWith(outcome)).toBe(true);
});

// Plain http is accepted for the token address when the issuer itself uses it, as in the last row,
// but not below an https issuer.
test.each([
  ['https://a.test', 'http://a.test/token', false],
  ['https://a.test', 'https://a.test/token', true],
  ['http://a.test', 'http://a.test/token', true],
])('a sign-in server at %s may take tokens at %s: %s', async (issuer, token_endpoint, allowed) => {
  const server = { id: 'personal', name: '', issuer, clientId: 'c', apiUrl: '' } as const;
  const body = JSON.stringify({ token_endpoint, device_authorization_endpoint: `${issuer}/device` });
  const http = async () => ({ status: 200, header: () => null, body });
  const found = new DeviceLoginClient(server, { http, now: () => 0 }).discover();
  if (allowed) expect((await found).tokenEndpoint).toBe(token_endpoint);
  else await expect(found).rejects.toThrow(`not an https address: ${token_endpoint}`);
});

// The margin is a quarter of the lifetime, at most an hour. For 20 minutes it is 5: 14 + 5 is
// below 20, 15 + 5 is not. For 480 a quarter would be 120, so 60 applies and 420 is the first
// stale minute.
test.each([
  [20, 14, true],
  [20, 15, false],
  [480, 419, true],
  [480, 420, false],
])('a session of %i minutes is fresh after %i: %s', (lifetime, after, fresh) => {
  const at = (minutes: number) => new Date(minutes * 60_000).toISOString();
  const session = { issued_at: at(0), expires_at: at(lifetime) } as ServiceSession;
  expect(sessionFresh(session, after * 60_000)).toBe(fresh);
});

const jwt = (claims: unknown) => `a.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.c`;

test('names and roles as the tokens tell them', () => {
  expect([
    fullName('홍', '길동'),
    fullName(' Kim ', 'Min  su'),
    fullName('', '홍'),
    fullName('', ' ', 'id'),
  ]).toEqual(['홍길동', 'Kim Min su', '홍', 'id']);
  // The blank `familyName` counts as missing, so the claim in the token fills the gap.
  const claims = { family_name: '김', preferred_username: 'kim' };
  expect(accountProfile({ familyName: ' ', email: 'a@b' }, jwt(claims))).toEqual({
    family_name: '김',
    username: 'kim',
    email: 'a@b',
  });
  expect(accountProfile(null, 'rubbish')).toBeNull();
  const role = (...roles: string[]) => accountRoleStatus(jwt({ resource_access: { 'oru-api': { roles } } }));
  // A readable token without roles is pending; one that cannot be split into three parts tells
  // nothing.
  expect([role('admin'), role('guest'), accountRoleStatus(jwt({})), accountRoleStatus('opaque')]).toEqual([
    'approved',
    'pending',
    'pending',
    'unknown',
  ]);
  expect(deviceName('\u0007 ')).toBe('windows (oru-windows)');
  // 66 emoji and the 14 characters of the suffix make 80. Spreading counts code points, where
  // `length` would count each emoji twice.
  expect([...deviceName('😀'.repeat(100))]).toHaveLength(80);
});

test('what endpoints tell of their models', () => {
  const bases = ['http://a/v1/', 'http://a/api', 'http://a/v1'];
  expect(bases.map(openAiBaseUrl)).toEqual(['http://a/v1', 'http://a/api/v1', 'http://a/v1']);
  // A zero is passed over for the next field and a fraction is cut off; text is no size.
  const windows = [{ context_length: 0, max_input_tokens: 128_000.5 }, { context_window: 'big' }];
  expect(windows.map(contextWindowOf)).toEqual([128_000, null]);
  const views = [{ supports_vision: false, capabilities: ['vision'] }, { capabilities: ['vision'] }, {}];
  expect(views.map(visionOf)).toEqual([false, true, null]);
});
