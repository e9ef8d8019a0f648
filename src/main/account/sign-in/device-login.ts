/*
 * Signs somebody in at one OpenID Connect server with the OAuth device flow, renews the tokens and
 * signs out again. The endpoints from `discover` go into `startDeviceLogin`; its codes and the
 * same endpoints go into `waitForToken`, which polls until there is a `TokenRecord`. That record,
 * again with the endpoints, is what `refresh` and `serverSignOut` work on, so the caller has to
 * hold both. Failed requests surface as `SignInError`, whose flags tell a final refusal from a
 * server that may answer later, while sign-out turns them into words.
 */
import { messageOf } from '../../../shared/errors.ts';
import {
  formPost,
  type HostHttp,
  type HostHttpRequest,
  isOfflineError,
  isSuccess,
  joinUrl,
  RedirectError,
  readJsonObject,
  safeErrorCode,
  TimeoutError,
} from './http.ts';

/** Where somebody can sign in. */
export type SignInServer = {
  /** Names the secrets of the account. */
  id: 'organization' | 'personal';
  name: string;
  /**
   * The base address for discovery. When it is https, the device and token endpoints have to be
   * https too.
   */
  issuer: string;
  clientId: string;
  apiUrl: string;
  /** Asked for instead of what the server is known to offer. */
  scopes?: string;
};

export type OidcDiscovery = {
  issuer: string;
  deviceEndpoint: string;
  tokenEndpoint: string;
  scopesSupported: string[];
  revocationEndpoint?: string;
  endSessionEndpoint?: string;
};

export type DeviceLoginStart = {
  deviceCode: string;
  userCode: string;
  verificationUri: string;
  verificationUriComplete: string | null;
  /** Seconds; 0 when the server did not say. */
  expiresIn: number;
  /**
   * Seconds between two polls; 0 when the server did not say, and then the client's own floor
   * decides.
   */
  interval: number;
};

/** As it is stored. */
export type TokenRecord = {
  issuer: string;
  client_id: string;
  access_token: string;
  refresh_token?: string;
  idToken?: string;
  /**
   * An ISO time in UTC, worked out from the token's lifetime when the answer was read.
   */
  expiry: string;
};

/**
 * The keys are also the kinds of `SignInError`, so a new entry here widens `SignInProblem`.
 * Entries without a parameter drop the detail they are given.
 */
const signInMessages = {
  notSignedIn: () => 'not signed in — sign in again',
  discovery: (detail: string) => `cannot read the sign-in server settings: ${detail}`,
  noDeviceLogin: () => 'the sign-in server does not offer device login',
  deviceStart: (detail: string) => `device login could not start: ${detail}`,
  codeExpired: () => 'the login code expired — sign in again',
  denied: () => 'sign-in was denied',
  failed: (detail: string) => `sign-in failed: ${detail}`,
  cancelled: () => 'sign-in was cancelled',
};
export type SignInProblem = keyof typeof signInMessages;

type Reasons = { unreachable?: boolean; offline?: boolean; noAnswer?: boolean };

export class SignInError extends Error {
  override readonly name = 'SignInError';
  readonly kind: SignInProblem;
  /** The server was not reached or answered like a broken one: trying again later may help. */
  readonly unreachable: boolean;
  /** It looks as if there were no network at all. */
  readonly offline: boolean;
  /** The question got lost, or its answer. */
  readonly noAnswer: boolean;

  constructor(kind: SignInProblem, detail = '', reasons: Reasons = {}) {
    super(signInMessages[kind](detail));
    this.kind = kind;
    this.unreachable = reasons.unreachable === true;
    this.offline = reasons.offline === true;
    this.noAnswer = reasons.noAnswer === true;
  }
}

/** The failure of a request that was never answered. */
function unanswered(kind: SignInProblem, error: unknown): SignInError {
  // A redirect is an answer, so it does not count as a lost one: `poll` goes on after a lost
  // answer but gives up on a redirect.
  return new SignInError(kind, messageOf(error), {
    unreachable: true,
    offline: isOfflineError(error),
    noAnswer: !(error instanceof RedirectError),
  });
}

export type Sleep = (seconds: number, signal?: AbortSignal) => Promise<void>;

/** Fails as soon as the signal fires. */
export const sleepSeconds: Sleep = (seconds, signal) =>
  new Promise((resolve, reject) => {
    const cancel = () => {
      clearTimeout(timer);
      reject(new SignInError('cancelled'));
    };
    const timer = setTimeout(() => {
      // Without this, a signal that outlives many waits would gather one listener for each of
      // them.
      signal?.removeEventListener('abort', cancel);
      resolve();
    }, seconds * 1_000);
    // A signal that has already fired sends no second event, so it is checked by hand. The timer
    // has to exist by now, because `cancel` clears it.
    if (signal?.aborted) cancel();
    else signal?.addEventListener('abort', cancel, { once: true });
  });

export type DeviceLoginDeps = {
  http: HostHttp;
  /** Milliseconds since the epoch. */
  now(): number;
  sleep?: Sleep | undefined;
  /** The shortest time between two questions for a token, in seconds. */
  pollFloor?: number | undefined;
  logoutTimeoutMs?: number | undefined;
};

const isHttps = (address: string) => /^https:/i.test(address);
const filled = (value: unknown): value is string => typeof value === 'string' && value !== '';
/**
 * Text is not converted: 5.9 becomes 5, but the string "5" becomes 0. Negative numbers stay
 * negative.
 */
const wholeSeconds = (value: unknown) => (Number.isFinite(value) ? Math.trunc(value as number) : 0);

/** Speaks with one sign-in server: device login, renewal and sign-out. It keeps nothing. */
export class DeviceLoginClient {
  readonly server: SignInServer;
  readonly now: () => number;
  readonly logoutTimeoutMs: number;
  private readonly http: HostHttp;
  private readonly sleep: Sleep;
  private readonly pollFloor: number;

  constructor(server: SignInServer, deps: DeviceLoginDeps) {
    this.server = server;
    this.http = deps.http;
    this.now = deps.now;
    this.sleep = deps.sleep ?? sleepSeconds;
    // Keeps a server interval of 0 or less from making the poll loop run without a pause.
    this.pollFloor = deps.pollFloor ?? 1;
    this.logoutTimeoutMs = deps.logoutTimeoutMs ?? 5_000;
  }

  async discover(more: Pick<HostHttpRequest, 'timeoutMs' | 'signal'> = {}): Promise<OidcDiscovery> {
    const { issuer } = this.server;
    const url = joinUrl(issuer, '.well-known/openid-configuration');
    const { status, body } = await this.http({ url, headers: { Accept: 'application/json' }, ...more }).catch(
      error => {
        throw unanswered('discovery', error);
      },
    );
    if (!isSuccess(status)) {
      // A 503 counts as a passing fault, a 404 as a lasting one.
      throw new SignInError('discovery', `HTTP ${status}`, { unreachable: status >= 500 });
    }
    const answer = readJsonObject(body);
    if (!answer) throw new SignInError('discovery', 'unreadable answer', { unreachable: true });
    const { device_authorization_endpoint: deviceEndpoint, token_endpoint: tokenEndpoint } = answer;
    if (!filled(deviceEndpoint) || !filled(tokenEndpoint)) throw new SignInError('noDeviceLogin');
    // Behind a proxy a server easily names itself wrongly, and codes and tokens would go out in the clear.
    const open = [deviceEndpoint, tokenEndpoint].find(address => !isHttps(address));
    if (isHttps(issuer) && open) throw new SignInError('discovery', `not an https address: ${open}`);
    const { scopes_supported: scopes, revocation_endpoint: revoke, end_session_endpoint: end } = answer;
    // The name the server gives itself wins over the configured one, and `tokenRequest` writes it
    // into the stored record.
    return {
      issuer: filled(answer.issuer) ? answer.issuer : issuer,
      deviceEndpoint,
      tokenEndpoint,
      scopesSupported: Array.isArray(scopes) ? scopes.filter(scope => typeof scope === 'string') : [],
      ...(filled(revoke) ? { revocationEndpoint: revoke } : {}),
      ...(filled(end) ? { endSessionEndpoint: end } : {}),
    };
  }

  /**
   * Configured scopes are taken as they are, even an empty text, since `??` gives way only to null
   * and undefined. Otherwise `offline_access`, the standard scope for a refresh token, is added
   * just when the server lists it.
   */
  scopes({ scopesSupported }: OidcDiscovery): string {
    const usual = 'openid profile email';
    return (
      this.server.scopes ?? (scopesSupported.includes('offline_access') ? `${usual} offline_access` : usual)
    );
  }

  async startDeviceLogin(discovery: OidcDiscovery, signal?: AbortSignal): Promise<DeviceLoginStart> {
    const request = formPost(discovery.deviceEndpoint, [
      ['client_id', this.server.clientId],
      ['scope', this.scopes(discovery)],
    ]);
    const { status, body } = await this.http({ ...request, signal }).catch(error => {
      throw unanswered('deviceStart', error);
    });
    const answer = readJsonObject(body);
    if (!isSuccess(status) || !answer) {
      // An unreadable body counts as passing whatever the status: a 400 with an HTML page is
      // marked unreachable, a 400 with a JSON object is not.
      throw new SignInError('deviceStart', `HTTP ${status}`, { unreachable: status >= 500 || !answer });
    }
    const { device_code: deviceCode, user_code: userCode, verification_uri: verificationUri } = answer;
    if (!filled(deviceCode) || typeof userCode !== 'string' || !filled(verificationUri)) {
      const detail = 'incomplete answer from the sign-in server';
      throw new SignInError('deviceStart', detail, { unreachable: true });
    }
    const { verification_uri_complete: complete } = answer;
    return {
      deviceCode,
      userCode,
      verificationUri,
      verificationUriComplete: filled(complete) ? complete : null,
      expiresIn: wholeSeconds(answer.expires_in),
      interval: wholeSeconds(answer.interval),
    };
  }

  /** Asks until the user has decided or the code has ended. An answer that got lost only costs its turn. */
  async waitForToken(
    discovery: OidcDiscovery,
    start: DeviceLoginStart,
    signal?: AbortSignal,
  ): Promise<TokenRecord> {
    // The server can lengthen the pause but not push it below the floor. With a floor of 1 and an
    // interval of 5 the first question goes out after 5 seconds, and after one `slow_down` the
    // pause is 10 for the rest of the wait.
    let interval = Math.max(this.pollFloor, start.interval);
    // An `expiresIn` of 0 means the server did not say, and the wait then lasts 600 seconds.
    const deadline = this.now() + (start.expiresIn || 600) * 1_000;
    for (;;) {
      await this.sleep(interval, signal);
      const answer = await this.poll(discovery, start, signal);
      if (typeof answer !== 'string') return answer;
      if (answer === 'slow_down') interval += 5;
      // Looked at only after the answer, so a token that arrives just past the deadline still
      // counts. The last question may therefore go out after it.
      if (this.now() > deadline) throw new SignInError('codeExpired');
    }
  }

  /**
   * Asks once. Only the two answers that mean "go on" are returned as text; a token is returned as
   * its record, and a final refusal throws.
   */
  private async poll(
    discovery: OidcDiscovery,
    { deviceCode }: DeviceLoginStart,
    signal?: AbortSignal,
  ): Promise<TokenRecord | 'authorization_pending' | 'slow_down'> {
    const stopIfAsked = () => {
      if (signal?.aborted) throw new SignInError('cancelled');
    };
    stopIfAsked();
    let answer: TokenRecord | TokenRefusal;
    try {
      const pairs: [string, string][] = [
        ['grant_type', 'urn:ietf:params:oauth:grant-type:device_code'],
        ['device_code', deviceCode],
        ['client_id', this.server.clientId],
      ];
      answer = await this.tokenRequest(discovery, pairs, signal);
    } catch (error) {
      // A cancel makes the running request fail as well. Without this check it would pass for a
      // lost answer, and the caller would hear of it only at the next wait.
      stopIfAsked();
      if (error instanceof SignInError && error.noAnswer) return 'authorization_pending';
      throw error;
    }
    // A cancel wins even over a token that has already arrived: the token is dropped.
    stopIfAsked();
    if (!('error' in answer)) return answer;
    switch (answer.error) {
      case 'authorization_pending':
      case 'slow_down':
        return answer.error;
      case 'expired_token':
        throw new SignInError('codeExpired');
      case 'access_denied':
        throw new SignInError('denied');
      default:
        throw new SignInError('failed', answer.error, { unreachable: isPassing(answer) });
    }
  }

  /** Null when the server has ended the sign-in. */
  async refresh(token: TokenRecord, discovery: OidcDiscovery): Promise<TokenRecord | null> {
    if (!token.refresh_token) return null;
    const answer = await this.tokenRequest(discovery, [
      ['grant_type', 'refresh_token'],
      ['refresh_token', token.refresh_token],
      ['client_id', this.server.clientId],
    ]);
    if ('error' in answer) {
      // The standard code for a refresh token that is expired, revoked or unknown. Other refusals
      // throw, so that a passing fault does not look like an ended sign-in.
      if (answer.error === 'invalid_grant') return null;
      throw new SignInError('failed', `token refresh: ${answer.error}`, { unreachable: isPassing(answer) });
    }
    const { refresh_token, idToken } = token;
    // The answer comes last, so a new refresh token replaces the old one. When the server sends
    // none, the old one stays, because `tokenRequest` leaves the field out; a field set to
    // undefined would wipe it.
    return { refresh_token, ...(idToken === undefined ? {} : { idToken }), ...answer };
  }

  /** Never fails: the outcomes are for the log. */
  async serverSignOut(token: TokenRecord, discovery: OidcDiscovery, signal?: AbortSignal) {
    const { clientId } = this.server;
    const { refresh_token: refresh, idToken } = token;
    const revoke = refresh
      ? await this.logoutCall(
          discovery.revocationEndpoint,
          [
            ['client_id', clientId],
            ['token', refresh],
            ['token_type_hint', 'refresh_token'],
          ],
          signal,
        )
      : 'skipped_no_token';
    // Runs also when the revocation failed, since `logoutCall` returns a word instead of throwing.
    // The calls follow each other, so with 5,000 ms for each, both can take about 10 seconds.
    const endSession = idToken
      ? await this.logoutCall(
          discovery.endSessionEndpoint,
          [
            ['client_id', clientId],
            ['id_token_hint', idToken],
          ],
          signal,
        )
      : 'skipped_no_token';
    return { revoke, endSession };
  }

  async logoutCall(
    endpoint: string | undefined,
    pairs: [string, string][],
    signal?: AbortSignal,
  ): Promise<string> {
    if (!endpoint) return 'skipped_no_endpoint';
    // Holds even when the issuer itself is plain http: these calls carry a token in their body.
    if (!/^https:\/\/./.test(endpoint) || !URL.canParse(endpoint)) return 'skipped_insecure_endpoint';
    if (signal?.aborted) return 'aborted';
    try {
      const request = { ...formPost(endpoint, pairs), signal, timeoutMs: this.logoutTimeoutMs };
      const { status } = await this.http(request);
      return isSuccess(status) ? 'ok' : `http_${status}`;
    } catch (error) {
      // Comes first because an abort also shows up as a failed request and would be logged as
      // `network_error`.
      if (signal?.aborted) return 'aborted';
      if (error instanceof RedirectError) return 'http_redirect';
      return error instanceof TimeoutError ? 'timeout' : 'network_error';
    }
  }

  isFresh({ access_token, expiry }: TokenRecord): boolean {
    // The margin of 30 seconds keeps a token from running out on its way: with 20 seconds left it
    // is stale, with 40 it is fresh. An unreadable expiry gives NaN, the comparison is false, and
    // the token counts as stale.
    return access_token !== '' && this.now() + 30_000 < Date.parse(expiry);
  }

  /**
   * Refusals with a code are returned, not thrown, because `poll` and `refresh` read the codes
   * differently. A lost answer, an unreadable body or a missing token throws.
   */
  async tokenRequest(
    discovery: OidcDiscovery,
    pairs: [string, string][],
    signal?: AbortSignal,
  ): Promise<TokenRecord | TokenRefusal> {
    const request = { ...formPost(discovery.tokenEndpoint, pairs), signal };
    const { status, body } = await this.http(request).catch(error => {
      throw unanswered('failed', error);
    });
    const answer = readJsonObject(body);
    const told = `token endpoint answered HTTP ${status}`;
    if (!answer) {
      // Without a JSON object, 200 and 503 count as passing and 404 does not. `noAnswer` stays
      // false, so a poll ends here too.
      throw new SignInError('failed', told, { unreachable: status >= 500 || status < 400 });
    }
    // Read before the status, since OAuth sends even `authorization_pending` with a 400. A code
    // that is not fit to be shown becomes the plain word `error`.
    if (filled(answer.error)) return { error: safeErrorCode(answer.error) ?? 'error', status };
    const { access_token, refresh_token, id_token, expires_in: lifetime } = answer;
    // What cannot stand in a header would be quoted by the error that says so.
    if (!isSuccess(status) || !filled(access_token) || !/^[\x20-\x7e]+$/.test(access_token))
      throw new SignInError('failed', `${told} without a token`);
    // A lifetime that is missing, text, zero or negative becomes 300 seconds. A huge one is cut to
    // `latestTime` below, because `toISOString` throws for a later date.
    const seconds = Number.isFinite(lifetime) && (lifetime as number) > 0 ? (lifetime as number) : 300;
    return {
      issuer: discovery.issuer,
      client_id: this.server.clientId,
      access_token,
      ...(filled(refresh_token) ? { refresh_token } : {}),
      ...(filled(id_token) ? { idToken: id_token } : {}),
      expiry: new Date(Math.min(this.now() + seconds * 1_000, latestTime)).toISOString(),
    };
  }
}

type TokenRefusal = { error: string; status: number };

/** The last moment that a date can name. */
const latestTime = 8.64e15;

/**
 * A 400 with `temporarily_unavailable` passes, a 400 with `invalid_client` does not.
 */
const isPassing = ({ error, status }: TokenRefusal) => status >= 500 || error === 'temporarily_unavailable';
