import type { AccountModels, HostRecord } from '../../shared/messages/host-records.ts';

export type AccountUpdate = Pick<AccountModels, 'models' | 'defaultModel' | 'signedIn'> &
  Partial<Omit<AccountModels, 'type'>>;

/** What the engine knows of the account. It is held here and told whole, so that an engine can begin at any time. */
export class AccountRecord {
  private readonly tell: (record: HostRecord) => void;
  private installBase = '';
  private account: AccountModels = {
    type: 'host.account',
    models: [],
    defaultModel: null,
    signedIn: false,
    server: null,
    serverName: null,
    apiUrl: null,
    personalDispatch: null,
    dispatchBugs: false,
    remoteOrgOff: false,
    modelsAway: false,
  };

  constructor(tell: (record: HostRecord) => void) {
    this.tell = tell;
  }

  /** For an engine that has just begun. */
  tellAll(): void {
    this.tell(this.account);
    this.tell({ type: 'host.installBase', base: this.installBase });
  }

  /** Replaces the account record whole; what the update leaves out counts as not given. */
  accountModels(update: AccountUpdate): void {
    const personalDispatch = update.signedIn ? (update.personalDispatch ?? null) : null;
    this.account = {
      type: 'host.account',
      models: update.models,
      defaultModel: update.defaultModel,
      signedIn: update.signedIn,
      server: update.server ?? null,
      serverName: update.serverName ?? null,
      apiUrl: update.apiUrl ?? null,
      personalDispatch,
      dispatchBugs: personalDispatch !== null && update.dispatchBugs === true,
      remoteOrgOff: update.remoteOrgOff ?? false,
      modelsAway: this.account.modelsAway,
      defaultMcp: update.signedIn ? (update.defaultMcp ?? []) : [],
    };
    this.tell(this.account);
  }

  workflowInstall(base: string): void {
    if (base === this.installBase) return;
    this.installBase = base;
    this.tell({ type: 'host.installBase', base });
  }

  remoteOrgOff(off: boolean): void {
    if (off === this.account.remoteOrgOff) return;
    this.account = { ...this.account, remoteOrgOff: off };
    this.tell(this.account);
  }

  /** An account has models that cannot be read now: no other model shall take their place. */
  modelsAway(away: boolean): void {
    if (away === this.account.modelsAway) return;
    this.account = { ...this.account, modelsAway: away };
    this.tell(this.account);
  }

  /** Changes only what belongs to the dispatch service; ignored while signed out. */
  dispatch(address: string | null, bugReports: boolean, defaultMcp: AccountModels['defaultMcp'] = []): void {
    if (!this.account.signedIn) return;
    this.accountModels({
      ...this.account,
      personalDispatch: address,
      dispatchBugs: bugReports,
      defaultMcp,
    });
  }
}
