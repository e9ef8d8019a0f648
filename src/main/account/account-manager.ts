import { messageOf } from '../../shared/errors.ts';
import type { AccountState, OrgKeySummary } from '../../shared/messages/account.ts';
import { ReconnectController } from '../../shared/reconnect.ts';
import { type AccountEnd, AccountInUse, type AccountInUseDeps, signInFirst } from './account-in-use.ts';
import {
  about,
  failed,
  isNotSignedIn,
  isUnreachable,
  type StateChange,
  signedInState,
} from './account-state.ts';
import { McpClientTokens } from './mcp-tokens.ts';
import { deleteModelsCache } from './models/models-cache.ts';
import { ShownAccount } from './shown-account.ts';
import type { DeviceLoginStart, SignInServer } from './sign-in/device-login.ts';
import {
  isPending,
  type KeptSignIn,
  type NewSignIn,
  type ServerAccount,
  type ServerAccountDeps,
} from './sign-in/server-account.ts';
import { StoredAccounts, sameServer } from './stored-accounts.ts';

export type AccountManagerDeps<Timer> = ServerAccountDeps &
  AccountInUseDeps<Timer> & {
    servers: SignInServer[];
    orgKey: OrgKeySummary;
    onState(state: AccountState): void;
  };

const stillAtServer: { [why in KeptSignIn]: string } = {
  unanswered: '이 기기의 로그인은 끝났지만, 서버에 연결하지 못해 서버의 로그인은 끝내지 못했습니다.',
  refused: '이 기기의 로그인은 끝났지만, 서버가 요청을 거절해 서버의 로그인은 끝내지 못했습니다.',
};
const signInOver = '로그인이 끝났습니다. 다시 로그인하세요.';

const organizationIn = (servers: SignInServer[]) => servers.find(({ id }) => id === 'organization');

/** The one account of the application: how it is come by, and how it ends. */
export class AccountManager<Timer> {
  readonly inUse: AccountInUse<Timer>;
  private readonly deps: AccountManagerDeps<Timer>;
  private servers: SignInServer[];
  private readonly shown: ShownAccount;
  private readonly accounts: StoredAccounts;
  private readonly clients: McpClientTokens;
  private readonly restoring: ReconnectController<Timer>;

  constructor(deps: AccountManagerDeps<Timer>) {
    this.deps = deps;
    this.servers = deps.servers;
    this.shown = new ShownAccount(deps.servers, deps.orgKey, deps.onState);
    this.inUse = new AccountInUse(deps, this.shown, (account, how) => this.ended(account, how));
    this.accounts = new StoredAccounts(deps);
    this.clients = new McpClientTokens({ ...deps, server: () => this.server() });
    this.restoring = new ReconnectController(
      deps.reconnect,
      () => this.tryRestore(),
      phase => deps.onConnection('account.restore', phase),
    );
  }

  current(): AccountState {
    return this.shown.state;
  }

  /** Goes on with the sign-in of an earlier run. Without one the page is told nothing, unless `quiet`. */
  async restore(quiet = false): Promise<void> {
    const account = this.accounts.last(this.servers);
    if (!account?.hasSignIn) {
      const { problem } = this.accounts;
      if (problem) this.shown.set(failed(problem));
      else if (quiet) this.shown.set(account ? about(account.server) : {});
      return;
    }
    const { server } = account;
    const shown: StateChange | null = quiet ? null : { phase: 'restoring', ...about(server) };
    const outcome = await this.shown.attempt(shown, () => account.currentSession());
    if (!outcome) return;
    if ('result' in outcome) return this.inUse.begin(account, outcome.result);
    const { error } = outcome;
    if (isPending(error)) return this.holdPending(server);
    // What is tried again by itself is told once.
    if (!quiet || !isUnreachable(error)) this.deps.log('sign-in not restored', server.id, messageOf(error));
    this.shown.set({ ...about(server), ...failed(error) });
    if (isNotSignedIn(error)) this.all(() => account.signOut());
    else if (isUnreachable(error) && !quiet) this.restoring.start();
  }

  /** Tries at once what waits for its next try. */
  kick(): void {
    this.restoring.kick();
    this.inUse.kick();
  }

  /** Gives up whatever is under way or would be tried again. */
  stop(): void {
    this.stopTrying();
    this.shown.stopAttempt();
  }

  /** Waits for what the end of the program would cut off: a renewed token that got lost would end the sign-in. */
  async settled(): Promise<void> {
    await Promise.all([this.accounts.settled(), this.clients.settled()]);
  }

  /** Leads the user through a sign-in. The account before it stays until the new one stands. */
  async signIn(serverId: string): Promise<void> {
    const server = this.servers.find(({ id }) => id === serverId);
    if (!server) return;
    this.stopTrying();
    const account = this.accounts.at(server);
    const showCode = ({ userCode, verificationUri, verificationUriComplete }: DeviceLoginStart) => {
      const code = { userCode, uri: verificationUri, uriComplete: verificationUriComplete };
      this.shown.set({ phase: 'code', ...about(server), code });
    };
    const outcome = await this.shown.attempt({ phase: 'starting', ...about(server) }, async signal => {
      const signIn = await account.signIn(showCode, signal);
      try {
        signal.throwIfAborted();
        this.adopt(account, signIn);
      } catch (error) {
        account.giveUp(signIn.token);
        throw error;
      }
      return signIn;
    });
    if (!outcome) return;
    if ('error' in outcome) {
      const { error } = outcome;
      this.deps.log('sign-in failed', server.id, messageOf(error));
      const where = isUnreachable(error) && !this.inUse.held ? about(server) : {};
      this.afterCancel({ ...failed(error), ...where });
    } else if (outcome.result.session) await this.inUse.begin(account, outcome.result.session);
    else this.holdPending(server);
  }

  cancelSignIn(): void {
    // The page may ask twice, or once more when the sign-in already stands.
    if (!this.shown.isSigningIn) return;
    this.shown.stopAttempt();
    this.afterCancel({ errorKind: 'cancelled' });
  }

  /** Asks whether the account that waits for approval has got it. */
  async recheckPending(): Promise<void> {
    const server = this.servers.find(({ id }) => id === this.shown.state.serverId);
    if (!this.shown.state.accountPending || !server) return;
    const account = this.accounts.at(server);
    const outcome = await this.shown.attempt({ phase: 'restoring', ...about(server) }, () =>
      account.recheck(),
    );
    if (!outcome) return;
    if ('result' in outcome) return this.inUse.begin(account, outcome.result);
    const { error } = outcome;
    if (isPending(error)) return this.holdPending(server);
    this.deps.log('approval not asked for', server.id, messageOf(error));
    this.shown.set({
      ...about(server),
      ...failed(error),
      ...(isUnreachable(error) ? { accountPending: true } : {}),
    });
    if (isNotSignedIn(error)) this.all(() => account.signOut());
  }

  /** Leaves nothing of the account on this machine, at once. The promise waits for the server. */
  async signOut(signal?: AbortSignal): Promise<void> {
    const account = this.inUse.held?.account ?? this.accounts.last(this.servers);
    let cleanup: Promise<KeptSignIn | null> | undefined;
    let left: unknown = null;
    this.stop();
    this.all(
      () => this.clients.clear(),
      () => {
        cleanup = account?.signOutEverywhere(signal);
      },
      () => this.accounts.endAll(),
      () => {
        try {
          this.deps.store.deleteAll('oru-windows.');
        } catch (error) {
          // The next start would go on with it.
          left = error;
          throw error;
        }
      },
      () => deleteModelsCache(this.deps.savedModelsFile),
    );
    this.inUse.forget();
    this.shown.set(left ? failed(left) : {});
    const { state } = this.shown;
    const kept = await cleanup;
    // Whatever has happened since is more important.
    if (kept && !left && this.shown.state === state) this.shown.report({ notice: stillAtServer[kept] });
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
    this.shown.setServers(servers, orgKey);
    if (before && !sameServer(before, organizationIn(servers))) {
      if (leaves) {
        void this.signOut();
        return;
      }
      const shown = this.shown.state.serverId === 'organization';
      if (shown) this.stop();
      this.all(() => this.accounts.at(before).signOut());
      if (shown) {
        this.afterCancel({});
        return;
      }
    }
    this.shown.set(this.shown.state);
  }

  server(): SignInServer | null {
    return this.inUse.held?.account.server ?? null;
  }

  /** An access token for an MCP server with a client of its own. */
  async clientToken(clientId: string): Promise<string> {
    if (!this.inUse.held) throw new Error(signInFirst);
    return this.clients.token(clientId);
  }

  clientSignIn(
    clientId: string,
    onCode: (start: DeviceLoginStart) => void,
    signal: AbortSignal,
  ): Promise<void> {
    return this.clients.signIn(clientId, onCode, signal);
  }

  /** The server wants no more of the account that was in use. */
  private ended(account: ServerAccount, how: AccountEnd): void {
    if (how === 'pending') {
      this.holdPending(account.server);
      return;
    }
    this.stopTrying();
    this.all(() => account.signOut());
    this.inUse.forget();
    this.deps.log('sign-in has ended', account.server.id);
    this.shown.report({ ...about(account.server), error: signInOver, errorKind: 'notSignedIn' });
  }

  /** From here on the new sign-in is the account, and the one before it is gone. */
  private adopt(account: ServerAccount, signIn: NewSignIn): void {
    const { held } = this.inUse;
    this.accounts.replace(account, signIn);
    const user = signIn.session?.user;
    const samePerson = user && held?.account === account && held.session.user === user;
    if (!samePerson) this.all(() => this.clients.clear());
    this.inUse.forget();
  }

  private async tryRestore(): Promise<'ok' | 'fail' | 'stop'> {
    await this.restore(true);
    if (this.inUse.held) return 'ok';
    return this.shown.state.unreachable ? 'fail' : 'stop';
  }

  /** The account waits for approval. Its sign-in stays, to ask again with. */
  private holdPending(server: SignInServer): void {
    this.stopTrying();
    this.inUse.forget();
    this.all(() => this.accounts.remember(server));
    this.shown.report({ ...about(server), accountPending: true });
  }

  /** What was there before an attempt that has come to nothing is shown and goes on. */
  private afterCancel(change: StateChange): void {
    const { held } = this.inUse;
    this.shown.set(held ? { ...signedInState(held), ...change } : change);
    if (held) this.inUse.retry();
    else if (this.accounts.last(this.servers)?.hasSignIn) this.restoring.start();
  }

  private stopTrying(): void {
    this.restoring.stop();
    this.inUse.stop();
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
}
