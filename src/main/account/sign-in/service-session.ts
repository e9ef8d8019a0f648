/*
 * Posts the access token to oru-api and turns the answer into a `ServiceSession` or an
 * `OruSessionError`, whose kind callers branch on. A session is plain data that survives JSON, and
 * a stored one passes the same endpoint check as a fresh one when it is read again. The remaining
 * functions answer questions about a session from the time, server or address handed to them. No
 * state is kept here: storing, renewing and retrying belong to the caller.
 */
import { isRecord } from '../../../shared/checks.ts';
import { messageOf } from '../../../shared/errors.ts';
import type { SignInServer, TokenRecord } from './device-login.ts';
import { type HostHttp, isSuccess, joinUrl, jsonPost, readJsonObject, safeErrorCode } from './http.ts';
import { type AccountProfile, accountProfile, fullName } from './profile.ts';

export type ModelEndpoint = {
  provider: string;
  protocol?: string;
  base_url: string;
  api_key: string;
  /** Model ids; empty when the endpoint itself is to be asked. */
  models: string[];
};

/** What the service lets the account use, as it is stored. */
export type ServiceSession = {
  api_url: string;
  issuer: string;
  client_id: string;
  user: string | null;
  profile: AccountProfile | null;
  endpoints: ModelEndpoint[];
  default_model: string | null;
  /**
   * Taken from this machine's clock, whereas `expires_at` comes from the service, so the two can
   * disagree.
   */
  issued_at: string;
  expires_at: string;
};

export type SessionProblem =
  | 'notSignedIn'
  | 'accountPending'
  | 'cliDisabled'
  | 'forbidden'
  | 'monthlyBudgetExceeded'
  | 'rateLimited'
  | 'unreachable'
  | 'unavailable'
  | 'invalid'
  | 'failed';

export class OruSessionError extends Error {
  override readonly name = 'OruSessionError';
  readonly kind: SessionProblem;
  /** Trying again later may help. */
  readonly unreachable: boolean;

  constructor(kind: SessionProblem, message: string, options: ErrorOptions & { status?: number } = {}) {
    super(message, options);
    this.kind = kind;
    const passing = kind === 'unreachable' || kind === 'unavailable' || kind === 'invalid';
    // A `failed` without a status counts as 0 and so as lasting; HTTP 502 counts as passing, 404
    // does not.
    this.unreachable = passing || (kind === 'failed' && (options.status ?? 0) >= 500);
  }
}

/**
 * Shared by the 403 answer and by `ServerAccount`, which raises it without a request when the
 * token's own roles already say pending.
 */
export function accountPending(): OruSessionError {
  return new OruSessionError('accountPending', 'this account is waiting for approval (account_pending)');
}

export type SessionDeps = {
  http: HostHttp;
  version: string;
  /** What the service calls this machine. */
  device: string;
  now(): number;
};

/** Trades an access token for the keys of the account's models. */
export async function requestServiceSession(
  server: SignInServer,
  token: TokenRecord,
  { http, version, device, now }: SessionDeps,
): Promise<ServiceSession> {
  const request = jsonPost(
    joinUrl(server.apiUrl, 'api/cli/session'),
    { client: 'oru-windows', version, device },
    token.access_token,
  );
  // This catches a call that got no answer at all. An HTTP error status arrives as a normal result
  // and is sorted out below.
  const { status, header, body } = await http(request).catch(cause => {
    throw new OruSessionError('unreachable', `cannot reach oru-api: ${messageOf(cause)}`, { cause });
  });
  // Read before the status is looked at, because a refusal takes its code from the body too. An
  // unreadable body gives null, which is an error of its own only after a success status.
  const answer = readJsonObject(body);
  if (!isSuccess(status)) {
    throw refusal(server, status, safeErrorCode(answer?.error), header('Retry-After'));
  }
  const unusable = (problem: string) =>
    new OruSessionError('invalid', `oru-api answered an unusable session: ${problem}`);
  if (!answer) throw unusable('unreadable answer');
  const { api_key_expires_at: end, endpoints, default_model: defaultModel } = answer;
  // A missing date and an unreadable one both end as NaN, so one check covers them.
  const expires = typeof end === 'string' ? Date.parse(end) : Number.NaN;
  if (Number.isNaN(expires)) throw unusable('no valid api_key_expires_at');
  if (!Array.isArray(endpoints) || endpoints.length === 0) throw unusable('no endpoints');
  const profile = accountProfile(answer.user, token.idToken);
  const { family_name: family, given_name: given, username, email } = profile ?? {};
  // The issuer is the token's, which may be the discovered one rather than the configured one.
  // `user` falls back from email to username to full name, and is null when the profile is empty.
  return {
    api_url: server.apiUrl,
    issuer: token.issuer,
    client_id: server.clientId,
    user: email ?? username ?? fullName(family, given),
    profile,
    endpoints: endpoints.map((endpoint, index) => {
      // One unusable endpoint rejects the whole session instead of being dropped silently; the
      // message counts from 1.
      const read = modelEndpoint(endpoint);
      if (!read) throw unusable(`endpoint ${index + 1} needs provider, base_url and api_key`);
      return read;
    }),
    default_model: typeof defaultModel === 'string' && defaultModel ? defaultModel : null,
    issued_at: new Date(now()).toISOString(),
    expires_at: new Date(expires).toISOString(),
  };
}

function refusal(
  server: SignInServer,
  status: number,
  code: string | null,
  retryAfter: string | null,
): OruSessionError {
  const told = code ? ` (${code})` : '';
  // Takes the leading digits, so " 30 " gives 30, while an HTTP date gives undefined and the
  // message says "shortly".
  const seconds = retryAfter?.trim().match(/^\d+/)?.[0];
  switch (status) {
    case 401:
      return new OruSessionError('notSignedIn', 'oru-api did not accept the sign-in — sign in again');
    case 403:
      // Waiting for approval exists at the personal server alone; elsewhere the same code falls
      // through to `forbidden`.
      if (code === 'account_pending' && server.id === 'personal') return accountPending();
      return code === 'cli_disabled'
        ? new OruSessionError(
            'cliDisabled',
            'oru access is turned off for this account (cli_disabled) — ask your administrator',
          )
        : new OruSessionError(
            'forbidden',
            'this account is not allowed to use oru (forbidden) — ask your administrator',
          );
    case 429:
      return code === 'monthly_budget_exceeded'
        ? new OruSessionError(
            'monthlyBudgetExceeded',
            'the monthly usage limit is reached (monthly_budget_exceeded)',
          )
        : new OruSessionError(
            'rateLimited',
            `oru-api: too many requests — try again ${seconds ? `in ${seconds}s` : 'shortly'}`,
          );
    case 503:
      return new OruSessionError('unavailable', `oru-api is unavailable${told} — try again shortly`);
    default:
      // The status must go along, since it decides whether a later try may help.
      return new OruSessionError('failed', `oru-api session failed: HTTP ${status}${told}`, { status });
  }
}

function modelEndpoint(value: unknown): ModelEndpoint | null {
  // Anything but an object becomes `{}`, whose missing fields then fail the text check.
  const { provider, protocol, base_url, api_key, models } = isRecord(value) ? value : {};
  const texts = [provider, base_url, api_key];
  if (!texts.every(text => typeof text === 'string' && text)) return null;
  // Built field by field, so unknown fields are left behind. Model ids that are not text are
  // dropped, and a missing list becomes an empty one.
  return {
    provider: provider as string,
    ...(typeof protocol === 'string' && protocol ? { protocol } : {}),
    base_url: base_url as string,
    api_key: api_key as string,
    models: Array.isArray(models) ? models.filter(model => typeof model === 'string') : [],
  };
}

/** A stored session again; null when it is none. */
export function readSession(text: string): ServiceSession | null {
  const stored = readJsonObject(text);
  if (!stored || typeof stored.expires_at !== 'string' || !Array.isArray(stored.endpoints)) return null;
  const endpoints = stored.endpoints.map(modelEndpoint);
  // A single bad endpoint voids the stored session; `ServerAccount` then gets a new one with its
  // token.
  return endpoints.includes(null) ? null : ({ ...stored, endpoints } as ServiceSession);
}

const hour = 3_600_000;

/** Whether it has not ended, or, with some time to spare, whether it need not be renewed yet. */
export function sessionHolds({ expires_at }: ServiceSession, now: number): boolean {
  // An unreadable date gives NaN, and a comparison with NaN is false, so such a session counts as
  // ended.
  return now < Date.parse(expires_at);
}

/**
 * `currentSession` renews in the background once this turns false while the session still holds. A
 * two-hour session has a margin of 30 minutes and is due after 90. When the lifetime is not
 * positive, as with a local clock running ahead, the full hour is used.
 */
export function sessionFresh(session: ServiceSession, now: number): boolean {
  const end = Date.parse(session.expires_at);
  const lifetime = end - Date.parse(session.issued_at);
  return now + (lifetime > 0 ? Math.min(hour, lifetime / 4) : hour) < end;
}

/**
 * The issuer comes separately because `ServerAccount` tries the configured one first and the
 * discovered one after it.
 */
export function sessionMatches(session: ServiceSession, server: SignInServer, issuer: string): boolean {
  return (
    session.api_url === server.apiUrl && session.issuer === issuer && session.client_id === server.clientId
  );
}

export function endpointKey({ endpoints }: ServiceSession, base: string): string | undefined {
  // Addresses are compared as exact text, so a trailing slash makes a difference; among duplicates
  // the first wins.
  return endpoints.find(({ base_url }) => base_url === base)?.api_key;
}

/** The name of this machine as the service shows it. */
export function deviceName(hostname: string): string {
  // Control characters become blanks before trimming, so a name made of nothing else falls back to
  // "windows".
  const printable = hostname.replace(/[\u0000-\u001f\u007f]/g, ' ').trim() || 'windows';
  // Cutting by code points keeps a surrogate pair whole; with the suffix of 14 the result is at
  // most 80.
  return `${[...printable].slice(0, 66).join('')} (oru-windows)`;
}
