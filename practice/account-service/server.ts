/*
 * Runs a sign-in server and the service behind it on loopback, over plain HTTP and over TLS, with
 * both listeners feeding one handler. A device question opens a login in memory, a decision turns
 * it into a grant or a refusal, and the next poll fetches the outcome. Later questions find the
 * grant by access token, refresh token or id. Grants and ports sit in one kept object, which is
 * saved when tokens are issued or a grant is revoked. Faults queued for a question delay or
 * replace its answer.
 */
import { writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type RequestListener, type ServerResponse } from 'node:http';
import { createServer as createTlsServer } from 'node:https';
import { join } from 'node:path';
import { isRecord } from '../../src/shared/checks.ts';
import { readBody, serveAgain } from '../serve.ts';
import { type Certificate, makeCertificate } from './certificate.ts';
import { commit, type Fault, type Question, questions } from './faults.ts';
import { type Grant, type PracticeUser, Records, secret, webToken } from './grants.ts';
import { askForCodePage, codePage, type Decision, decisions, donePage } from './pages.ts';

export type AccountServiceOptions = {
  /** Address of the practice model server, which answers the account's prompts. */
  models: string;
  /** Keeps the ports, what was issued and the certificate. Without it nothing outlives the service. */
  folder?: string;
  /** How long tokens and model keys last, in seconds. */
  tokenSeconds?: number;
  sessionSeconds?: number;
  /** Seconds between two questions for a token. Whoever asks sooner is told to slow down. */
  interval?: number;
};

export type ReceivedQuestion = { question: Question; fields: { [name: string]: unknown }; bearer: string };

export type AccountService = {
  url: string;
  /** Where people of this kind sign in, and where their service is. */
  address(realm: Realm): string;
  /** How an application of a development build finds the service, and trusts its certificate. */
  environment: { [name: string]: string };
  certificate: string;
  /** For other services that the application has to trust. */
  tls: Certificate;
  /** Whose access token it is; null for none of ours. */
  userOf(token: string): string | null;
  /**
   * In order of arrival, with those that a fault answered; the array is live and keeps growing.
   */
  received: ReceivedQuestion[];
  /** Who signs in from now on. */
  user: PracticeUser;
  /**
   * The live list: it grows with each approval and shrinks when a grant is revoked.
   */
  grants: readonly Grant[];
  /** What the page's buttons do. */
  decide(userCode: string, decision: Decision): void;
  /** The next answers to a question. */
  next(question: Question, ...faults: Fault[]): void;
  close(): Promise<void>;
};

/** The application's client, and one for an MCP server that wants its own. */
export const clientId = 'oru-practice';
export const mcpClientId = 'practice-mcp';
const realms = ['organization', 'personal'] as const;
export type Realm = (typeof realms)[number];
/**
 * A device login between its start and the poll that collects the outcome. It lives in memory
 * only, so a restart forgets it, while grants can be kept.
 */
type Login = {
  client: string;
  realm: Realm;
  userCode: string;
  ends: number;
  /**
   * Time of the last poll; the start of the login counts as the first.
   */
  asked: number;
  /**
   * Missing until somebody decides.
   */
  grant?: Grant | 'denied';
};
type Asked = { realm: Realm; fields: { [name: string]: unknown }; bearer: string };
type Reply = [status: number, body: object];

const json = (response: ServerResponse, [status, body]: Reply) =>
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
const html = (response: ServerResponse, text: string) =>
  response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(text);
const refused = (error: string, status = 400): Reply => [status, { error }];

/** A sign-in server with device login and the service behind it, for organisations and for persons. */
export async function startAccountService(options: AccountServiceOptions): Promise<AccountService> {
  const { models, folder, tokenSeconds = 300, sessionSeconds = 28_800, interval = 1 } = options;
  const records = new Records(folder);
  // The same object that `records.save` writes, so it has to be changed in place and not replaced.
  const { kept } = records;
  const logins = new Map<string, Login>();
  const faults = new Map<Question, Fault[]>(questions.map(question => [question, []]));
  const received: ReceivedQuestion[] = [];
  // Made anew at each start, so a client has to take up the current certificate after a restart.
  const certificate = makeCertificate();

  // Compares exactly; codes are made in capitals, which is why the sign-in page raises what was
  // typed.
  const loginOf = (code: unknown) => [...logins.values()].find(({ userCode }) => userCode === code);

  // Works once per login: an unknown code or a second decision throws, which the sign-in page's
  // caller sees as status 400. The application learns the outcome at its next poll.
  function decide(userCode: string, decision: Decision): void {
    const login = loginOf(userCode);
    if (!login || login.grant) throw new Error(`no sign-in waits under ${userCode}`);
    if (decision === 'deny') {
      login.grant = 'denied';
      return;
    }
    // A copy, so admitting this account later does not change `service.user`, and a new
    // `service.user` leaves earlier grants alone.
    const user = { ...service.user, ...(decision === 'wait' ? { approved: false } : {}) };
    const { client, realm } = login;
    login.grant = { id: secret('grant'), realm, client, user, refresh: '', access: {} };
    // Listed before any token exists, so the sign-in page can already offer to admit a waiting
    // account.
    kept.grants.push(login.grant);
  }

  /** New tokens for a grant; the refresh token before them is worth nothing any more. */
  function tokens(grant: Grant): Reply {
    const { user, realm, client, id } = grant;
    const names = {
      preferred_username: user.username,
      family_name: user.familyName,
      given_name: user.givenName,
    };
    // Claims count in whole seconds, the grant in milliseconds. At 1000.9 seconds with 300 to run,
    // exp is 1300 and the grant keeps 1300000.
    const exp = Math.floor(Date.now() / 1_000) + tokenSeconds;
    const access = webToken({
      iss: service.address(realm),
      sub: user.username,
      exp,
      jti: secret('id'),
      resource_access: user.approved ? { 'oru-api': { roles: ['user'] } } : {},
    });
    grant.access[access] = exp * 1_000;
    // The grant's id stands before the dot, so even a refresh token that was replaced still leads
    // `revoke` to its grant.
    grant.refresh = `${id}.${secret('refresh')}`;
    // Saved before the answer leaves, so a restart right after it still knows these tokens.
    records.save();
    return [
      200,
      {
        access_token: access,
        refresh_token: grant.refresh,
        id_token: webToken({ aud: client, sid: id, ...names }),
        expires_in: tokenSeconds,
        token_type: 'Bearer',
      },
    ];
  }

  // Each refusal but the first leaves the login in place or has it expired; a device code bound to
  // another client is treated like an unknown one.
  function poll(code: string, client: unknown): Reply {
    const login = logins.get(code);
    if (!login || login.client !== client) return refused('invalid_grant');
    // Allows 50 ms for timers that fire early: with an interval of 1, a poll after 940 ms is too
    // soon and one after 960 ms is fine.
    const sooner = Date.now() - login.asked < interval * 1_000 - 50;
    // Set for refused polls too, so whoever asks too soon starts the wait again.
    login.asked = Date.now();
    if (login.ends < Date.now()) return refused('expired_token');
    if (sooner) return refused('slow_down');
    if (!login.grant) return refused('authorization_pending');
    // A device code pays out once; a further poll with it gets invalid_grant.
    logins.delete(code);
    return login.grant === 'denied' ? refused('access_denied') : tokens(login.grant);
  }

  // Keyed by every question, so a new one in the list does not compile until it has an answer
  // here.
  const answers: { [Q in Question]: (asked: Asked) => Reply } = {
    // Revoking and logging out are announced under the TLS address, the rest under the plain one.
    discovery({ realm }) {
      const issuer = service.address(realm);
      return [
        200,
        {
          issuer,
          device_authorization_endpoint: `${issuer}/device`,
          token_endpoint: `${issuer}/token`,
          revocation_endpoint: `${tlsUrl}/${realm}/revoke`,
          end_session_endpoint: `${tlsUrl}/${realm}/logout`,
          scopes_supported: ['openid', 'profile', 'email', 'offline_access'],
        },
      ];
    },
    device({ realm, fields }) {
      const client = [clientId, mcpClientId].find(one => one === fields.client_id);
      if (!client) return refused('invalid_client', 401);
      // Eight characters of a secret in capitals, with dash and underscore turned into X so it is
      // easy to type: aB3_x-9k becomes AB3XXX9K.
      const userCode = secret('')
        .slice(1, 9)
        .toUpperCase()
        .replace(/[^A-Z0-9]/g, 'X');
      const code = secret('device');
      // Ten minutes, the same span that expires_in tells the client in seconds.
      const ends = Date.now() + 600_000;
      // The first question may come after one interval.
      logins.set(code, { client, realm, userCode, ends, asked: Date.now() });
      // The page has no realm in its path; the user code alone finds the login, which knows its
      // realm.
      const page = `${url}/sign-in`;
      return [
        200,
        {
          device_code: code,
          user_code: userCode,
          verification_uri: page,
          verification_uri_complete: `${page}?user_code=${userCode}`,
          expires_in: 600,
          interval,
        },
      ];
    },
    token({ fields }) {
      const { grant_type: type, device_code: code, refresh_token: refresh, client_id: client } = fields;
      if (type === 'urn:ietf:params:oauth:grant-type:device_code') return poll(String(code), client);
      if (type !== 'refresh_token') return refused('unsupported_grant_type');
      // A grant holds just its newest refresh token, so a replaced one matches nothing, and
      // neither does a token sent by another client.
      const grant = kept.grants.find(one => one.refresh === refresh && one.client === client);
      return grant ? tokens(grant) : refused('invalid_grant');
    },
    // An unknown or ended token, or one from the other realm, gets 401; a known account that waits
    // gets 403. Approval is read from the grant and not from the token, so admitting somebody
    // works without new tokens.
    session({ realm, bearer }) {
      const grant = records.holderOf(bearer);
      if (!grant || grant.realm !== realm) return refused('unauthorized', 401);
      if (!grant.user.approved) return refused('account_pending', 403);
      const { username, familyName, givenName, email } = grant.user;
      return [
        200,
        {
          api_key_expires_at: new Date(Date.now() + sessionSeconds * 1_000).toISOString(),
          default_model: 'practice-1',
          user: { username, familyName, givenName, email },
          // It names no models: the application is to ask there.
          endpoints: [{ provider: 'practice', protocol: 'openai', base_url: models, api_key: secret('key') }],
        },
      ];
    },
    // What the application tells of its runs.
    traces: ({ bearer }) => (records.holderOf(bearer) ? [200, {}] : refused('unauthorized', 401)),
    revoke({ fields }) {
      // Cuts the grant's id off the refresh token. An unknown id also ends in 200, so revoking
      // twice does no harm.
      records.revoke(String(fields.token).split('.')[0]!);
      return [200, {}];
    },
    logout({ fields }) {
      const claims = String(fields.id_token_hint).split('.')[1] ?? '';
      // The id token's middle part holds the claims, and `tokens` put the grant's id there as sid.
      records.revoke(JSON.parse(Buffer.from(claims, 'base64url').toString() || '{}').sid);
      return [200, {}];
    },
  };

  // GET shows a page that fits the code in the query; POST carries a pressed button, either to
  // admit or to decide.
  async function signInPage(request: IncomingMessage, response: ServerResponse, query: URLSearchParams) {
    if (request.method !== 'POST') {
      const code = query.get('user_code')?.trim().toUpperCase();
      const someoneWaits = kept.grants.some(({ user }) => !user.approved);
      if (!code) return html(response, askForCodePage('', someoneWaits));
      // A code that was already decided counts as unknown here, since `decide` would throw on it.
      const waits = loginOf(code) && !loginOf(code)!.grant;
      return html(response, waits ? codePage(code) : askForCodePage('이 코드를 기다리는 로그인이 없습니다.'));
    }
    const form = new URLSearchParams(await readBody(request));
    if (form.has('admit')) {
      // Approves the users inside the grants, so the next session question of each sees it.
      for (const { user } of kept.grants) user.approved = true;
      return html(response, askForCodePage('기다리던 계정을 승인했습니다.'));
    }
    const decision = decisions.find(one => one === form.get('decision'));
    if (!decision) return json(response, refused('invalid_request'));
    decide(form.get('user_code') ?? '', decision);
    return html(response, donePage(decision));
  }

  // Path after the realm, mapped to the question that faults and answers are keyed by.
  const routes: { [path: string]: Question } = {
    '.well-known/openid-configuration': 'discovery',
    device: 'device',
    token: 'token',
    'api/cli/session': 'session',
    'api/cli/otel/v1/traces': 'traces',
    revoke: 'revoke',
    logout: 'logout',
  };

  async function handle(request: IncomingMessage, response: ServerResponse) {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://practice');
    if (pathname === '/sign-in') return signInPage(request, response, searchParams);
    // The path /personal/api/cli/session gives first = personal and rest = api, cli, session,
    // which are joined again for the lookup.
    const [, first, ...rest] = pathname.split('/');
    // Told so from outside: POST /next/token with a list of faults.
    if (first === 'next' && request.method === 'POST') {
      // An unknown question name has no queue, so this throws and the caller gets 400.
      service.next(rest[0] as Question, ...JSON.parse(await readBody(request)));
      return json(response, [200, {}]);
    }
    const realm = realms.find(one => one === first);
    const question = routes[rest.join('/')];
    if (!realm || !question) return json(response, refused('not_found', 404));
    const body = await readBody(request);
    // Form fields are the default; a body is parsed as JSON only when its content type says so.
    const fields = request.headers['content-type']?.includes('json')
      ? JSON.parse(body)
      : Object.fromEntries(new URLSearchParams(body));
    const bearer = request.headers.authorization?.replace('Bearer ', '') ?? '';
    // Noted before any fault acts, so `received` also shows questions that were never answered.
    received.push({ question, fields: isRecord(fields) ? fields : {}, bearer });
    // Takes one fault per question. When it answers itself, the usual answer never runs, so no
    // login or token changes; a fault that only waits falls through to it.
    const fault = faults.get(question)!.shift();
    if (fault && (await commit(fault, response))) return undefined;
    return json(response, answers[question]({ realm, fields, bearer }));
  }

  const listener: RequestListener = (request, response) => {
    // A client that counts on its connection would stumble over a restart.
    response.setHeader('connection', 'close');
    // Bad JSON and a refused `decide` end up here. Once headers are out, a second answer would
    // throw.
    handle(request, response).catch(error => {
      if (!response.headersSent) json(response, [400, { error: 'invalid_request', detail: String(error) }]);
    });
  };
  // The kept ports go in so that a restart can return to addresses that clients already know.
  const plain = await serveAgain(() => createServer(listener), kept.port);
  const tls = await serveAgain(() => createTlsServer(certificate, listener), kept.tlsPort);
  const url = `http://127.0.0.1:${plain.port}`;
  const tlsUrl = `https://127.0.0.1:${tls.port}`;
  // Saved at once, so the ports are kept even if no token is ever issued.
  Object.assign(kept, { port: plain.port, tlsPort: tls.port });
  records.save();

  // The functions above read address, user and next from this object when called, so setting
  // `service.user` takes effect at the next decision.
  const service: AccountService = {
    url,
    address: realm => `${url}/${realm}`,
    environment: {
      ORU_DESKTOP_OIDC_CLIENT_ID: clientId,
      ORU_DESKTOP_ORG_OIDC_ISSUER: `${url}/organization`,
      ORU_DESKTOP_ORG_API_URL: `${url}/organization`,
      ORU_DESKTOP_PERSONAL_OIDC_ISSUER: `${url}/personal`,
      ORU_DESKTOP_PERSONAL_API_URL: `${url}/personal`,
    },
    certificate: certificate.cert,
    tls: certificate,
    // An ended token gives null just like an unknown one.
    userOf: token => records.holderOf(token)?.user.username ?? null,
    received,
    user: {
      username: 'practice',
      familyName: '홍',
      givenName: '길동',
      email: 'practice@example.com',
      approved: true,
    },
    grants: kept.grants,
    decide,
    // Adds behind the faults already waiting, so they come in the order they were told.
    next: (question, ...more) => void faults.get(question)!.push(...more),
    async close() {
      await Promise.all([plain.close(), tls.close()]);
    },
  };
  // NODE_EXTRA_CA_CERTS takes a path and Node reads it at process start, so the file has to exist
  // before the application is spawned.
  if (folder !== undefined) {
    const file = join(folder, 'account-service.pem');
    writeFileSync(file, certificate.cert);
    service.environment.NODE_EXTRA_CA_CERTS = file;
  }
  return service;
}
