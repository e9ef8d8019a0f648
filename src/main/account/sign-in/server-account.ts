import { messageOf } from '../../../shared/errors.ts';
import type { Log } from '../../log.ts';
import { JoinedWork } from '../joined-work.ts';
import type { SecretFileStore } from '../secrets/secret-files.ts';
import {
  DeviceLoginClient,
  type DeviceLoginDeps,
  type DeviceLoginStart,
  type OidcDiscovery,
  SignInError,
  type SignInServer,
  type TokenRecord,
} from './device-login.ts';
import { readJsonObject } from './http.ts';
import { accountRoleStatus } from './profile.ts';
import {
  accountPending,
  endpointKey,
  OruSessionError,
  readSession,
  requestServiceSession,
  type ServiceSession,
  type SessionDeps,
  sessionFresh,
  sessionHolds,
  sessionMatches,
} from './service-session.ts';

export type ServerAccountDeps = SessionDeps & DeviceLoginDeps & { store: SecretFileStore; log: Log };

/** A sign-in that stands but has not been written anywhere. Without a session it waits for approval. */
export type NewSignIn = { token: TokenRecord; session: ServiceSession | null };

/** Why a sign-in has not ended at its server although it was called. */
export type KeptSignIn = 'unanswered' | 'refused';

/** A stored token of this client; null for anything else. */
export function readToken(text: string | null, clientId: string): TokenRecord | null {
  const token = text === null ? null : readJsonObject(text);
  return typeof token?.access_token === 'string' && token.client_id === clientId
    ? (token as TokenRecord)
    : null;
}

/** The account at one sign-in server: its token and its session, both stored and renewed. */
export class ServerAccount {
  readonly server: SignInServer;
  readonly tokenName: string;
  readonly sessionName: string;
  private readonly deps: ServerAccountDeps;
  private readonly oidc: DeviceLoginClient;
  private discovery: OidcDiscovery | null = null;
  private session: ServiceSession | null = null;
  /** A renewed token that could not be written. */
  private unsaved: TokenRecord | null = null;
  /** Why the last token or session could not be written. */
  unwritten: unknown = null;
  private readonly pending = new JoinedWork<ServiceSession>();
  private cleanup: Promise<unknown> = Promise.resolve();
  private readonly tokenPending = new JoinedWork<TokenRecord>();
  /** Raised when a sign-in ends, so that what is still under way then writes nothing back. */
  private generation = 0;
  /** Sign-ins before this generation were ended at the server too. */
  private revoked = 0;

  constructor(server: SignInServer, deps: ServerAccountDeps) {
    this.server = server;
    this.deps = deps;
    this.oidc = new DeviceLoginClient(server, deps);
    this.tokenName = `oru-windows.${server.id}.signin`;
    this.sessionName = `oru-windows.${server.id}.session`;
  }

  /** Also true for secrets that do not open now. */
  get hasSignIn(): boolean {
    return [this.tokenName, this.sessionName].some(name => {
      try {
        return this.deps.store.read(name) !== null;
      } catch {
        return true;
      }
    });
  }

  /** Leads the user through a device sign-in. Nothing is written before `keep`. */
  async signIn(onCode: (start: DeviceLoginStart) => void, signal: AbortSignal): Promise<NewSignIn> {
    const stopIfAsked = () => {
      if (signal.aborted) throw new SignInError('cancelled');
    };
    const discovery = await this.discover();
    stopIfAsked();
    const start = await this.oidc.startDeviceLogin(discovery, signal);
    stopIfAsked();
    onCode(start);
    const token = await this.oidc.waitForToken(discovery, start, signal);
    try {
      const session = await this.requestSession(token).catch(error => {
        if (isPending(error)) return null;
        throw error;
      });
      stopIfAsked();
      return { token, session };
    } catch (error) {
      this.giveUp(token);
      throw error;
    }
  }

  /** A new sign-in that comes to nothing is worth nothing at the server either. That in the browser stays. */
  giveUp({ idToken: _, ...token }: TokenRecord): void {
    void this.endAtServer(token);
  }

  /** Writes a new sign-in over the one that was there, which stays when that fails. */
  keep({ token, session }: NewSignIn): void {
    const { store } = this.deps;
    const former = this.knownToken();
    store.write(this.tokenName, JSON.stringify(token));
    try {
      if (session) store.write(this.sessionName, JSON.stringify(session));
      else store.delete(this.sessionName);
    } catch (error) {
      if (former) store.write(this.tokenName, JSON.stringify(former));
      else store.delete(this.tokenName);
      throw error;
    }
    this.retire();
    this.session = session;
  }

  /** A session that has not ended. One that ends soon is renewed meanwhile, and nobody waits for that. */
  async currentSession(): Promise<ServiceSession> {
    const held = await this.heldSession();
    if (held && sessionFresh(held, this.deps.now())) return held;
    const renewal = this.pending.run(() => this.renewed());
    if (!held) return renewal;
    renewal.catch(error => this.deps.log('service session not renewed', messageOf(error)));
    return held;
  }

  /** The last one there was, without asking anybody. */
  get latestSession(): ServiceSession | null {
    return this.session;
  }

  async key(endpoint: string): Promise<string> {
    return keyOf(await this.currentSession(), endpoint);
  }

  /** Another key than the one that was rejected, when there is one to be had. */
  async replaceKey(endpoint: string, rejected: string): Promise<string> {
    const held = await this.heldSession();
    const key = held && endpointKey(held, endpoint);
    if (key && key !== rejected) return key;
    return keyOf(await this.pending.run(() => this.renewed()), endpoint);
  }

  async renewSession(): Promise<ServiceSession> {
    this.needToken();
    return this.pending.run(() => this.renewed());
  }

  async accessToken(): Promise<string> {
    return (await this.usableToken()).access_token;
  }

  /** Never the token that there was before. */
  async renewAccessToken(): Promise<string> {
    this.needToken();
    return (await this.usableToken(true)).access_token;
  }

  /** Asks again for an account that waits for approval: only a new token tells of it. */
  async recheck(): Promise<ServiceSession> {
    this.needToken();
    const { generation } = this;
    return this.pending.run(async () => this.newSession(await this.usableToken(true), generation));
  }

  /** Waits until a token that the server is renewing has been written, and one that was given up has ended there. */
  async settled(): Promise<void> {
    await Promise.all([this.tokenPending.settled(), this.cleanup]);
  }

  /** Whatever is under way for the sign-in that was here comes to nothing. */
  retire(): void {
    this.generation += 1;
    this.session = null;
    this.unsaved = null;
    this.unwritten = null;
    this.pending.leave();
    this.tokenPending.leave();
  }

  /** Ends the sign-in on this machine. */
  signOut(): void {
    this.retire();
    const { store } = this.deps;
    try {
      store.delete(this.tokenName);
    } finally {
      store.delete(this.sessionName);
    }
  }

  /** Ends the sign-in here at once, then at the server, which the promise waits for. */
  async signOutEverywhere(signal?: AbortSignal): Promise<KeptSignIn | null> {
    const token = this.knownToken();
    this.revoked = this.generation + 1;
    try {
      this.signOut();
    } catch (error) {
      // What cannot be deleted must at least be worth nothing.
      this.deps.log('sign-out:', messageOf(error));
    }
    return token ? this.endAtServer(token, signal) : null;
  }

  private endAtServer(token: TokenRecord, signal?: AbortSignal): Promise<KeptSignIn | null> {
    const cleanup = this.serverCleanup(token, signal);
    this.cleanup = cleanup;
    return cleanup;
  }

  /** What came of it stands in the log, too. */
  private async serverCleanup(token: TokenRecord, signal?: AbortSignal): Promise<KeptSignIn | null> {
    const { log } = this.deps;
    if (!token.refresh_token && !token.idToken) return null;
    try {
      const timeoutMs = this.oidc.logoutTimeoutMs;
      const discovery = this.discovery ?? (await this.oidc.discover({ timeoutMs, signal }));
      if (token.issuer !== discovery.issuer && token.issuer !== this.server.issuer) {
        log('sign-out server: skipped (other issuer)');
        return null;
      }
      const { revoke, endSession } = await this.oidc.serverSignOut(token, discovery, signal);
      log(`sign-out server: revoke=${revoke} end_session=${endSession}`);
      if (!token.refresh_token) return null;
      // Many servers have only one of the two.
      const outcome = revoke.startsWith('skipped') ? endSession : revoke;
      if (outcome === 'ok' || outcome.startsWith('skipped')) return null;
      return outcome.startsWith('http') ? 'refused' : 'unanswered';
    } catch (error) {
      log('sign-out server: skipped (discovery failed)');
      return error instanceof SignInError && error.noAnswer ? 'unanswered' : 'refused';
    }
  }

  /** A token may have ended although the clock says otherwise. Only a new one that is refused ends the sign-in. */
  private async renewed(): Promise<ServiceSession> {
    const { generation } = this;
    const token = await this.usableToken();
    try {
      return await this.newSession(token, generation);
    } catch (error) {
      const refused = error instanceof SignInError && error.kind === 'notSignedIn';
      if (!refused || generation !== this.generation) throw error;
    }
    return this.newSession(await this.usableToken(true), generation);
  }

  private async discover(): Promise<OidcDiscovery> {
    this.discovery ??= await this.oidc.discover();
    return this.discovery;
  }

  private async heldSession(): Promise<ServiceSession | null> {
    const { generation } = this;
    const session = this.session ?? this.loadSession();
    if (!session || !sessionHolds(session, this.deps.now())) return null;
    if (session !== this.session && !(await this.matches(session))) return null;
    this.stillSignedIn(generation);
    this.session = session;
    return session;
  }

  private async matches(session: ServiceSession): Promise<boolean> {
    if (sessionMatches(session, this.server, this.server.issuer)) return true;
    return sessionMatches(session, this.server, (await this.discover()).issuer);
  }

  private loadSession(): ServiceSession | null {
    try {
      const text = this.deps.store.read(this.sessionName);
      return text === null ? null : readSession(text);
    } catch (error) {
      // The token gets another one.
      this.deps.log('stored service session unread', messageOf(error));
      return null;
    }
  }

  private storedToken(): TokenRecord | null {
    return this.unsaved ?? readToken(this.deps.store.read(this.tokenName), this.server.clientId);
  }

  /** Null also for a token that does not open. */
  private knownToken(): TokenRecord | null {
    try {
      return this.storedToken();
    } catch {
      return null;
    }
  }

  private needToken(): void {
    if (!this.storedToken()) throw new SignInError('notSignedIn');
  }

  private stillSignedIn(generation: number): void {
    if (generation !== this.generation) throw new SignInError('notSignedIn');
  }

  private async usableToken(renewed = false): Promise<TokenRecord> {
    if (!renewed && !this.tokenPending.active) {
      const { generation } = this;
      const token = this.storedToken();
      if (
        token &&
        this.oidc.isFresh(token) &&
        (await this.isIssuer(token.issuer)) &&
        !this.tokenPending.active
      ) {
        this.stillSignedIn(generation);
        return token;
      }
    }
    return this.tokenPending.run(() => this.renewToken());
  }

  private async isIssuer(issuer: string): Promise<boolean> {
    return issuer === this.server.issuer || issuer === (await this.discover()).issuer;
  }

  private async renewToken(): Promise<TokenRecord> {
    const { generation } = this;
    const discovery = await this.discover();
    this.stillSignedIn(generation);
    const token = this.storedToken();
    if (token?.issuer !== discovery.issuer) throw new SignInError('notSignedIn');
    const renewed = await this.oidc.refresh(token, discovery);
    // The server has ended the former token for this one, so the sign-out has missed it.
    if (renewed && generation < this.revoked) void this.endAtServer(renewed);
    this.stillSignedIn(generation);
    if (!renewed) throw new SignInError('notSignedIn');
    this.unsaved = this.saved(this.tokenName, renewed) ? null : renewed;
    return renewed;
  }

  private async requestSession(token: TokenRecord): Promise<ServiceSession> {
    const { server } = this;
    if (server.id === 'personal' && accountRoleStatus(token.access_token) === 'pending')
      throw accountPending();
    return requestServiceSession(server, token, this.deps).catch(error => {
      const refused = error instanceof OruSessionError && error.kind === 'notSignedIn';
      throw refused ? new SignInError('notSignedIn') : error;
    });
  }

  private async newSession(token: TokenRecord, generation: number): Promise<ServiceSession> {
    const session = await this.requestSession(token);
    this.stillSignedIn(generation);
    this.saved(this.sessionName, session);
    this.session = session;
    return session;
  }

  /** A sign-in that works is not given up because the disk is full. */
  private saved(name: string, content: TokenRecord | ServiceSession): boolean {
    try {
      this.deps.store.write(name, JSON.stringify(content));
      this.unwritten = null;
      return true;
    } catch (error) {
      this.unwritten = error;
      this.deps.log('sign-in not saved', messageOf(error));
      return false;
    }
  }
}

export const isPending = (error: unknown) =>
  error instanceof OruSessionError && error.kind === 'accountPending';

function keyOf(session: ServiceSession, endpoint: string): string {
  const key = endpointKey(session, endpoint);
  if (!key) throw new OruSessionError('invalid', 'the session no longer offers this server');
  return key;
}
