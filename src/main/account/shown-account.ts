import type { AccountState, OrgKeySummary } from '../../shared/messages/account.ts';
import type { StateChange } from './account-state.ts';
import type { SignInServer } from './sign-in/device-login.ts';

/** What the page is shown of the account. While somebody tries to get one, it is that attempt, whatever else happens. */
export class ShownAccount {
  state: AccountState;
  private servers: SignInServer[];
  private orgKey: OrgKeySummary;
  private readonly onState: (state: AccountState) => void;
  private signing: AbortController | null = null;

  constructor(servers: SignInServer[], orgKey: OrgKeySummary, onState: (state: AccountState) => void) {
    this.servers = servers;
    this.orgKey = orgKey;
    this.onState = onState;
    this.state = this.with({});
  }

  /** The user can still turn back. */
  get isSigningIn(): boolean {
    return this.signing !== null && ['starting', 'code'].includes(this.state.phase);
  }

  set(change: StateChange): void {
    this.state = this.with(change);
    this.onState(this.state);
  }

  /** News that do not come from an attempt: while one is shown, they wait for its end. */
  report(change: StateChange): void {
    if (!this.signing) this.set(change);
  }

  /** From the next change on. */
  setServers(servers: SignInServer[], orgKey: OrgKeySummary): void {
    this.servers = servers;
    this.orgKey = orgKey;
  }

  /** What came of the work, or null when a later attempt, a cancel or a sign-out has taken its place. */
  async attempt<T>(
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

  stopAttempt(): void {
    this.signing?.abort();
    this.signing = null;
  }

  private with(change: StateChange): AccountState {
    const servers = this.servers.map(({ id, name }) => ({ id, name }));
    return { phase: 'signedOut', ...change, servers, orgKey: this.orgKey };
  }
}
