import { isDeepStrictEqual } from 'node:util';
import { messageOf } from '../../shared/errors.ts';
import type { AccountState, OrgKeySummary } from '../../shared/messages/account.ts';
import type { AccountModel } from '../../shared/messages/host-records.ts';
import {
  ReconnectController,
  type ReconnectEnvironment,
  type ReconnectPhase,
} from '../../shared/reconnect.ts';
import {
  about,
  failed,
  type HeldAccount,
  isNotSignedIn,
  isUnreachable,
  lacksModels,
  type StateChange,
  signedInState,
} from './account-state.ts';
import { McpClientTokens } from './mcp-tokens.ts';
import {
  defaultModelOf,
  listAccountModels,
  type ModelList,
  needsModelListing,
  sameModelLists,
  sameOffer,
} from './models/account-models.ts';
import { deleteModelsCache, readModelsCache, writeModelsCache } from './models/models-cache.ts';
import type { DeviceLoginStart, SignInServer } from './sign-in/device-login.ts';
import {
  isPending,
  type NewSignIn,
  type ServerAccount,
  type ServerAccountDeps,
} from './sign-in/server-account.ts';
import type { ServiceSession } from './sign-in/service-session.ts';
import { StoredAccounts, sameServer } from './stored-accounts.ts';

/** The account in use, as the engine is to know it. */
export type UsedAccount = { server: SignInServer; models: AccountModel[]; defaultModel: string | null };

export type AccountManagerDeps<Timer> = ServerAccountDeps & {
  servers: SignInServer[];
  orgKey: OrgKeySummary;
  reconnect: ReconnectEnvironment<Timer>;
  /** Where the models of the last listing are kept for the next start. */
  savedModelsFile: string;
  refreshLimitMs?: number;
  onConnection(source: string, phase: ReconnectPhase): void;
  onState(state: AccountState): void;
  /** After every change of the account or its models; null without an account. */
  onModels(used: UsedAccount | null): void;
};

const signInFirst = 'not signed in — sign in from Settings > 계정';
const signInOver = '로그인이 끝났습니다. 다시 로그인하세요.';
const nothingListed: ModelList = { models: [], skipped: [], dropped: 0, failed: false };

const organizationIn = (servers: SignInServer[]) => servers.find(({ id }) => id === 'organization');

/** The one account of the application: signs in and out, keeps its models and answers for its keys. */
export class AccountManager<Timer> {
  private readonly deps: AccountManagerDeps<Timer>;
  private servers: SignInServer[];
  private orgKey: OrgKeySummary;
  private readonly accounts: StoredAccounts;
  private readonly clients: McpClientTokens;
  private readonly recon: { [K in 'restore' | 'models']: ReconnectController<Timer> };
  private held: HeldAccount | null = null;
  private told: UsedAccount | null = null;
  /** The attempt to get an account that is under way. The page is shown that one, whatever else happens. */
  private signing: AbortController | null = null;
  private state: AccountState;

  constructor(deps: AccountManagerDeps<Timer>) {
    this.deps = deps;
    this.servers = deps.servers;
    this.orgKey = deps.orgKey;
    this.state = this.base({});
    this.accounts = new StoredAccounts(deps);
    this.clients = new McpClientTokens({ ...deps, server: () => this.server() });
    const loop = (name: string, step: () => Promise<unknown>) =>
      new ReconnectController(deps.reconnect, step, phase => deps.onConnection(`account.${name}`, phase));
    this.recon = {
      restore: loop('restore', () => this.tryRestore()),
      models: loop('models', () => this.refreshModels()),
    };
  }

  current(): AccountState {
    return this.state;
  }

  /** Goes on with the sign-in of an earlier run. Without one the page is told nothing, unless `quiet`. */
  async restore(quiet = false): Promise<void> {
    const account = this.accounts.last(this.servers);
    if (!account?.hasSignIn) {
      if (quiet) this.set(account ? about(account.server) : {});
      return;
    }
    const { server } = account;
    const shown: StateChange | null = quiet ? null : { phase: 'restoring', ...about(server) };
    const outcome = await this.attempt(shown, () => account.currentSession());
    if (!outcome) return;
    if ('result' in outcome) return this.signedIn(account, outcome.result);
    const { error } = outcome;
    if (isPending(error)) return this.holdPending(server);
    this.set({ ...about(server), ...failed(error) });
    if (isNotSignedIn(error)) this.all(() => account.signOut());
    else if (isUnreachable(error) && !quiet) this.recon.restore.start();
  }

  /** Tries at once what waits for its next try. */
  kick(): void {
    for (const loop of Object.values(this.recon)) loop.kick();
  }

  /** Gives up whatever is under way or would be tried again. */
  stop(): void {
    this.stopRecon();
    this.signing?.abort();
    this.signing = null;
  }

  /** Waits for what the end of the program would cut off: a renewed token that got lost would end the sign-in. */
  async settled(): Promise<void> {
    await Promise.all([this.accounts.settled(), this.clients.settled()]);
  }

  /** Leads the user through a sign-in. The account before it stays until the new one stands. */
  async signIn(serverId: string): Promise<void> {
    const server = this.servers.find(({ id }) => id === serverId);
    if (!server) return;
    this.stopRecon();
    const account = this.accounts.at(server);
    const showCode = ({ userCode, verificationUri, verificationUriComplete }: DeviceLoginStart) => {
      const code = { userCode, uri: verificationUri, uriComplete: verificationUriComplete };
      this.set({ phase: 'code', ...about(server), code });
    };
    const outcome = await this.attempt({ phase: 'starting', ...about(server) }, async signal => {
      const signIn = await account.signIn(showCode, signal);
      if (!signal.aborted) this.adopt(account, signIn);
      return signIn;
    });
    if (!outcome) return;
    if ('error' in outcome) {
      const { error } = outcome;
      const where = isUnreachable(error) && !this.held ? about(server) : {};
      this.afterCancel({ ...failed(error), ...where });
    } else if (outcome.result.session) await this.signedIn(account, outcome.result.session);
    else this.holdPending(server);
  }

  cancelSignIn(): void {
    // The page may ask twice, or once more when the sign-in already stands.
    if (!this.signing || !['starting', 'code'].includes(this.state.phase)) return;
    this.signing.abort();
    this.signing = null;
    this.afterCancel({ errorKind: 'cancelled' });
  }

  /** Asks whether the account that waits for approval has got it. */
  async recheckPending(): Promise<void> {
    const server = this.servers.find(({ id }) => id === this.state.serverId);
    if (!this.state.accountPending || !server) return;
    const account = this.accounts.at(server);
    const outcome = await this.attempt({ phase: 'restoring', ...about(server) }, () => account.recheck());
    if (!outcome) return;
    if ('result' in outcome) return this.signedIn(account, outcome.result);
    const { error } = outcome;
    if (isPending(error)) return this.holdPending(server);
    this.set({
      ...about(server),
      ...failed(error),
      ...(isUnreachable(error) ? { accountPending: true } : {}),
    });
    if (isNotSignedIn(error)) this.all(() => account.signOut());
  }

  /** Leaves nothing of the account on this machine, at once. The promise waits for the server. */
  async signOut(signal?: AbortSignal): Promise<void> {
    const account = this.held?.account ?? this.accounts.last(this.servers);
    let cleanup: Promise<void> | undefined;
    this.stop();
    this.all(
      () => this.clients.clear(),
      () => {
        cleanup = account?.signOutEverywhere(signal);
      },
      () => this.accounts.endAll(),
      () => this.deps.store.deleteAll('oru-windows.'),
      () => deleteModelsCache(this.deps.savedModelsFile),
    );
    this.forget();
    this.set({});
    await cleanup;
  }

  /** Whether `setServers` with this list would sign the account out. */
  leavesWith(servers: SignInServer[]): boolean {
    const server = this.server();
    return server?.id === 'organization' && !sameServer(server, organizationIn(servers));
  }

  /** The organisation's key has changed. An account at a server that is another one now is signed out. */
  setServers(servers: SignInServer[], orgKey: OrgKeySummary): void {
    const before = organizationIn(this.servers);
    const leaves = this.leavesWith(servers);
    this.servers = servers;
    this.orgKey = orgKey;
    if (before && !sameServer(before, organizationIn(servers))) {
      if (leaves) {
        void this.signOut();
        return;
      }
      const shown = this.state.serverId === 'organization';
      if (shown) this.stop();
      this.all(() => this.accounts.at(before).signOut());
      if (shown) {
        this.afterCancel({});
        return;
      }
    }
    this.set(this.state);
  }

  server(): SignInServer | null {
    return this.held?.account.server ?? null;
  }

  /** An access token for an MCP server with a client of its own. */
  async clientToken(clientId: string): Promise<string> {
    if (!this.held) throw new Error(signInFirst);
    return this.clients.token(clientId);
  }

  clientSignIn(
    clientId: string,
    onCode: (start: DeviceLoginStart) => void,
    signal: AbortSignal,
  ): Promise<void> {
    return this.clients.signIn(clientId, onCode, signal);
  }

  accessToken(): Promise<string> {
    return this.use(({ account }) => account.accessToken());
  }

  async renewAccessToken(): Promise<string> {
    if (!this.held) throw new Error(signInFirst);
    const token = await this.held.account.renewAccessToken();
    this.kick();
    return token;
  }

  /** The key of a model endpoint; another one than `rejected` when there is one to be had. */
  key(endpoint: string, rejected: string | null): Promise<string> {
    return this.use(({ account }) =>
      rejected === null ? account.key(endpoint) : account.replaceKey(endpoint, rejected),
    );
  }

  renewSession(): Promise<void> {
    return this.use(async ({ account }) => {
      // What the endpoints offer may have changed with the session.
      if (needsModelListing(await account.renewSession())) this.recon.models.start();
    });
  }

  /** Does something for the engine. What ends the account here ends it for everybody. */
  private async use<T>(task: (held: HeldAccount) => Promise<T>): Promise<T> {
    const { held } = this;
    if (!held) throw new Error(signInFirst);
    try {
      const result = await task(held);
      if (this.held === held) return result;
    } catch (error) {
      this.lose(held, error);
      throw new Error(messageOf(error));
    } finally {
      this.takeSession(held);
    }
    throw new Error(signInFirst);
  }

  /** Gives the account up when the error says that it has ended. */
  private lose(held: HeldAccount, error: unknown): void {
    if (this.held !== held) return;
    const { account } = held;
    if (isPending(error)) {
      this.holdPending(account.server);
    } else if (isNotSignedIn(error)) {
      this.stopRecon();
      this.all(() => account.signOut());
      this.forget();
      this.report({ ...about(account.server), error: signInOver });
    }
  }

  /** What came of the work, or null when a later attempt, a cancel or a sign-out has taken its place. */
  private async attempt<T>(
    shown: StateChange | null,
    work: (signal: AbortSignal) => Promise<T>,
  ): Promise<{ result: T } | { error: unknown } | null> {
    this.signing?.abort();
    const mine = new AbortController();
    this.signing = mine;
    if (shown) this.set(shown);
    const outcome = await work(mine.signal).then(
      result => ({ result }),
      (error: unknown) => ({ error }),
    );
    if (mine.signal.aborted) return null;
    this.signing = null;
    return outcome;
  }

  /** From here on the new sign-in is the account, and the one before it is gone. */
  private adopt(account: ServerAccount, signIn: NewSignIn): void {
    const { held } = this;
    this.accounts.replace(account, signIn);
    const user = signIn.session?.user;
    const samePerson = user && held?.account === account && held.session.user === user;
    if (!samePerson) this.all(() => this.clients.clear());
    this.forget();
  }

  private async signedIn(account: ServerAccount, session: ServiceSession): Promise<void> {
    this.recon.models.stop();
    const held = { account, session, list: nothingListed, stale: false };
    this.held = held;
    const cached = needsModelListing(session) ? readModelsCache(this.deps.savedModelsFile, session) : null;
    // The code has done its work, and the models may take a while.
    if (!cached && this.state.phase === 'code') this.report({ phase: 'restoring', ...about(account.server) });
    const list = cached ?? (await this.listModels(held));
    if (this.held !== held) return;
    this.useModels(held, list);
    if (cached || held.session !== session) this.recon.models.start();
  }

  private async listModels(held: HeldAccount, timeoutMs?: number): Promise<ModelList> {
    const { session } = held;
    const list = await listAccountModels(session, this.deps.http, timeoutMs);
    if (this.held === held && !list.failed && needsModelListing(session)) {
      writeModelsCache(this.deps.savedModelsFile, session, list.models);
    }
    return list;
  }

  private useModels(held: HeldAccount, list: ModelList): void {
    const { server } = held.account;
    if (list.pending && server.id === 'personal') {
      this.holdPending(server);
      return;
    }
    if (list.dropped > 0) this.deps.log('account models dropped', { dropped: list.dropped });
    held.list = list;
    held.stale = false;
    const { models } = list;
    const used = { server, models, defaultModel: defaultModelOf(held.session, models) };
    if (!isDeepStrictEqual(used, this.told)) this.deps.onModels(used);
    this.told = used;
    this.report(signedInState(held));
    if (lacksModels(held)) this.recon.models.start();
  }

  /** Asks for the models again. The ones in use stay until there is a whole new list. */
  private async refreshModels(): Promise<'ok' | 'fail' | 'stop'> {
    const { held } = this;
    if (!held) return 'stop';
    try {
      await held.account.currentSession();
      this.takeSession(held);
    } catch (error) {
      this.lose(held, error);
      if (this.held === held) this.keepStale(held);
      return 'fail';
    }
    const list = await this.listModels(held, this.deps.refreshLimitMs ?? 30_000);
    if (this.held !== held) return 'stop';
    const before = held.list.models;
    const waits = list.pending && held.account.server.id === 'personal';
    if (list.failed && !waits && before.length > 0) {
      this.keepStale(held);
      return 'fail';
    }
    if (!sameModelLists(before, list.models)) {
      this.deps.log(`sign-in models changed: ${before.length} -> ${list.models.length}`);
    }
    this.useModels(held, list);
    return lacksModels(held) ? 'fail' : 'ok';
  }

  private keepStale(held: HeldAccount): void {
    if (held.stale || held.list.models.length === 0) return;
    held.stale = true;
    this.report(signedInState(held));
  }

  /** Takes up a session that has been renewed meanwhile. Its models may be others, or elsewhere. */
  private takeSession(held: HeldAccount): void {
    const session = held.account.latestSession;
    if (this.held !== held || !session || session === held.session) return;
    const same = sameOffer(session, held.session);
    held.session = session;
    if (this.state.phase === 'signedIn') this.report(signedInState(held));
    if (!same) this.recon.models.start();
  }

  private async tryRestore(): Promise<'ok' | 'fail' | 'stop'> {
    await this.restore(true);
    if (this.held) return 'ok';
    return this.state.unreachable ? 'fail' : 'stop';
  }

  /** The account waits for approval. Its sign-in stays, to ask again with. */
  private holdPending(server: SignInServer): void {
    this.stopRecon();
    this.forget();
    this.all(() => this.accounts.remember(server));
    this.report({ ...about(server), accountPending: true });
  }

  /** What was there before an attempt that has come to nothing is shown and goes on. */
  private afterCancel(change: StateChange): void {
    const { held } = this;
    this.set(held ? { ...signedInState(held), ...change } : change);
    if (!held) {
      if (this.accounts.last(this.servers)?.hasSignIn) this.recon.restore.start();
    } else if (held.stale || lacksModels(held)) {
      this.recon.models.start();
    }
  }

  private forget(): void {
    if (!this.held) return;
    this.held = null;
    this.told = null;
    this.deps.onModels(null);
  }

  private stopRecon(): void {
    for (const loop of Object.values(this.recon)) loop.stop();
  }

  /** Each step is done, also when one before it has failed. */
  private all(...steps: (() => unknown)[]): void {
    for (const step of steps) {
      try {
        step();
      } catch (error) {
        this.deps.log('sign-out:', messageOf(error));
      }
    }
  }

  private base(change: StateChange): AccountState {
    const servers = this.servers.map(({ id, name }) => ({ id, name }));
    return { phase: 'signedOut', ...change, servers, orgKey: this.orgKey };
  }

  private set(change: StateChange): void {
    this.state = this.base(change);
    this.deps.onState(this.state);
  }

  /** News that do not come from an attempt: while one is shown, they wait for its end. */
  private report(change: StateChange): void {
    if (!this.signing) this.set(change);
  }
}
