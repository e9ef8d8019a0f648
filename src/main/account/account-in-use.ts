import { isDeepStrictEqual } from 'node:util';
import { messageOf } from '../../shared/errors.ts';
import type { AccountModel } from '../../shared/messages/host-records.ts';
import {
  ReconnectController,
  type ReconnectEnvironment,
  type ReconnectPhase,
} from '../../shared/reconnect.ts';
import {
  about,
  barredUse,
  failed,
  type HeldAccount,
  isNotSignedIn,
  isUnreachable,
  lacksModels,
  type StateChange,
  signedInState,
} from './account-state.ts';
import {
  defaultModelOf,
  listAccountModels,
  type ModelList,
  needsModelListing,
  sameModelLists,
  sameOffer,
} from './models/account-models.ts';
import { readModelsCache, writeModelsCache } from './models/models-cache.ts';
import type { ShownAccount } from './shown-account.ts';
import type { SignInServer } from './sign-in/device-login.ts';
import { isPending, type ServerAccount, type ServerAccountDeps } from './sign-in/server-account.ts';
import { OruSessionError, type ServiceSession } from './sign-in/service-session.ts';

/** The account in use, as the engine is to know it. */
export type UsedAccount = { server: SignInServer; models: AccountModel[]; defaultModel: string | null };

export type AccountInUseDeps<Timer> = Pick<ServerAccountDeps, 'http' | 'log'> & {
  reconnect: ReconnectEnvironment<Timer>;
  /** Where the models of the last listing are kept for the next start. */
  savedModelsFile: string;
  refreshLimitMs?: number;
  onConnection(source: string, phase: ReconnectPhase): void;
  /** After every change of the account or its models; null without an account. */
  onModels(used: UsedAccount | null): void;
};

/** What the server says of an account that can be used no longer. */
export type AccountEnd = 'pending' | 'signedOut';

export const signInFirst = 'not signed in — sign in from Settings > 계정';
/** By these words the engine knows that only the connection is missing. */
const outOfReach = 'cannot reach oru-api';
const nothingListed: ModelList = { models: [], skipped: [], dropped: 0, failed: false };

/** The account that is signed in: keeps its models up to date and gives the engine its keys. */
export class AccountInUse<Timer> {
  held: HeldAccount | null = null;
  private readonly deps: AccountInUseDeps<Timer>;
  private readonly shown: ShownAccount;
  private readonly ended: (account: ServerAccount, how: AccountEnd) => void;
  private readonly refreshing: ReconnectController<Timer>;
  private told: UsedAccount | null = null;
  /** The page has been told why the account is of no use. */
  private barred = false;

  constructor(
    deps: AccountInUseDeps<Timer>,
    shown: ShownAccount,
    ended: (account: ServerAccount, how: AccountEnd) => void,
  ) {
    this.deps = deps;
    this.shown = shown;
    this.ended = ended;
    this.refreshing = new ReconnectController(
      deps.reconnect,
      () => this.refreshModels(),
      phase => deps.onConnection('account.models', phase),
    );
  }

  async begin(account: ServerAccount, session: ServiceSession): Promise<void> {
    this.refreshing.stop();
    const held = { account, session, list: nothingListed, stale: false };
    this.held = held;
    const cached = needsModelListing(session) ? readModelsCache(this.deps.savedModelsFile, session) : null;
    // The code has done its work, and the models may take a while.
    if (!cached && this.shown.state.phase === 'code') {
      this.shown.report({ phase: 'restoring', ...about(account.server) });
    }
    const list = cached ?? (await this.listModels(held));
    if (this.held !== held) return;
    this.useModels(held, list);
    if (cached || held.session !== session) this.refreshing.start();
  }

  /** Nobody is signed in any more. */
  forget(): void {
    if (!this.held) return;
    this.held = null;
    this.told = null;
    this.deps.onModels(null);
  }

  /** Asks for the models again if the last answer was none. */
  retry(): void {
    if (this.held && (this.held.stale || lacksModels(this.held))) this.refreshing.start();
  }

  kick(): void {
    this.refreshing.kick();
  }

  /** Asks for no models any more, until there is a new reason. */
  stop(): void {
    this.refreshing.stop();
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
      if (needsModelListing(await account.renewSession())) this.refreshing.start();
    });
  }

  /** Does something for the engine. What ends the account here ends it for everybody. */
  private async use<T>(task: (held: HeldAccount) => Promise<T>): Promise<T> {
    const { held } = this;
    if (!held) throw new Error(signInFirst);
    try {
      const result = await task(held);
      if (this.held === held) {
        if (this.barred) this.show(held);
        return result;
      }
    } catch (error) {
      this.lose(held, error);
      const why = barredUse(error);
      if (this.held === held && why) this.show(held, why);
      throw new Error(forEngine(error));
    } finally {
      this.takeSession(held);
    }
    throw new Error(signInFirst);
  }

  /** An account that works may still have something that the user must see to. */
  private show(held: HeldAccount, why?: StateChange): void {
    this.barred = why !== undefined;
    const { unwritten } = held.account;
    this.shown.report({ ...signedInState(held), ...(unwritten ? failed(unwritten) : {}), ...why });
  }

  /** Gives the account up when the error says that it has ended. */
  private lose(held: HeldAccount, error: unknown): void {
    if (this.held !== held) return;
    if (isPending(error)) this.ended(held.account, 'pending');
    else if (isNotSignedIn(error)) this.ended(held.account, 'signedOut');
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
      this.ended(held.account, 'pending');
      return;
    }
    if (list.dropped > 0) this.deps.log('account models dropped', { dropped: list.dropped });
    held.list = list;
    held.stale = false;
    const { models } = list;
    const used = { server, models, defaultModel: defaultModelOf(held.session, models) };
    if (!isDeepStrictEqual(used, this.told)) this.deps.onModels(used);
    this.told = used;
    this.show(held);
    this.retry();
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
    this.show(held);
  }

  /** Takes up a session that has been renewed meanwhile. Its models may be others, or elsewhere. */
  private takeSession(held: HeldAccount): void {
    const session = held.account.latestSession;
    if (this.held !== held || !session || session === held.session) return;
    const same = sameOffer(session, held.session);
    held.session = session;
    if (this.shown.state.phase === 'signedIn') this.show(held);
    if (!same) this.refreshing.start();
  }
}

function forEngine(error: unknown): string {
  const message = messageOf(error);
  // Whoever answers like that is there.
  const isThere = !isUnreachable(error) || (error instanceof OruSessionError && error.kind === 'invalid');
  return isThere || message.startsWith(outOfReach) ? message : `${outOfReach}: ${message}`;
}
