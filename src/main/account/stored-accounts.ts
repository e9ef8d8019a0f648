import { messageOf } from '../../shared/errors.ts';
import type { SignInServer } from './sign-in/device-login.ts';
import { type NewSignIn, ServerAccount, type ServerAccountDeps } from './sign-in/server-account.ts';

const lastServer = 'oru-windows.account';

export const sameServer = (one: SignInServer, other: SignInServer | undefined) =>
  other !== undefined &&
  (['issuer', 'clientId', 'apiUrl', 'scopes', 'name'] as const).every(field => one[field] === other[field]);

/** The sign-ins on this machine, of which the last one counts. */
export class StoredAccounts {
  private readonly deps: ServerAccountDeps;
  /** One for each server, so that a sign-out reaches whatever is under way for it. */
  private readonly accounts = new Map<string, ServerAccount>();
  /** Why nobody can say which account was used last. */
  problem: unknown = null;

  constructor(deps: ServerAccountDeps) {
    this.deps = deps;
  }

  at(server: SignInServer): ServerAccount {
    const known = this.accounts.get(server.id);
    if (known && sameServer(known.server, server)) return known;
    const account = new ServerAccount(server, this.deps);
    this.accounts.set(server.id, account);
    return account;
  }

  /** The account that was used last, if its server is still there. */
  last(servers: SignInServer[]): ServerAccount | null {
    const id = this.lastId();
    const server = servers.find(one => one.id === id);
    return server ? this.at(server) : null;
  }

  async settled(): Promise<void> {
    await Promise.all([...this.accounts.values()].map(account => account.settled()));
  }

  /** Puts a new sign-in in the place of whatever was there. When it cannot be written, nothing changes. */
  replace(account: ServerAccount, signIn: NewSignIn): void {
    account.keep(signIn);
    try {
      this.remember(account.server);
    } catch (error) {
      account.signOut();
      throw error;
    }
    this.endAll(account.server.id);
  }

  remember({ id }: SignInServer): void {
    if (this.lastId() !== id) this.deps.store.write(lastServer, id);
  }

  /** Ends the sign-ins on this machine, but for that at the server `but`. */
  endAll(but?: string): void {
    for (const id of ['organization', 'personal'].filter(one => one !== but)) {
      this.accounts.get(id)?.retire();
      try {
        this.deps.store.deleteAll(`oru-windows.${id}.`);
      } catch (error) {
        this.deps.log('sign-out:', messageOf(error));
      }
    }
  }

  private lastId(): string | null {
    this.problem = null;
    try {
      return this.deps.store.read(lastServer);
    } catch (error) {
      this.problem = error;
      this.deps.log('stored account unread', messageOf(error));
      return null;
    }
  }
}
