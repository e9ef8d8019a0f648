/** What the page shows of the connections, when they are worth a word. */
export type ConnectionPhase = 'connected' | 'connecting' | 'reconnecting' | 'offline';

export type OrgKeySummary = {
  imported: boolean;
  /** Why the stored key file does not hold. */
  broken: string | null;
  rows: { label: string; value: string }[];
};

/** Why an account cannot be had or used, where the user can do something about it. */
export const accountRefusals = [
  'notSignedIn',
  'denied',
  'codeExpired',
  'noDeviceLogin',
  'deviceStart',
  'failed',
  'discovery',
  'cliDisabled',
  'forbidden',
  'monthlyBudgetExceeded',
  'rateLimited',
  // What is kept on this machine.
  'secretUnread',
  'secretsBlocked',
  'secretsLeft',
  'unprotected',
] as const;
export type AccountRefusal = (typeof accountRefusals)[number];

/** The account as the page draws it. Each state is whole: what it leaves out does not hold any more. */
export type AccountState = {
  servers: { id: string; name: string }[];
  phase: 'signedOut' | 'restoring' | 'starting' | 'code' | 'signedIn';
  orgKey: OrgKeySummary;
  /** The server that the state is about. */
  serverId?: string;
  serverName?: string;
  /** What the user is to confirm in the browser, in the phase "code". */
  code?: { userCode: string; uri: string; uriComplete: string | null };
  error?: string;
  errorKind?: 'cancelled' | 'network' | AccountRefusal;
  /** The file or the folder that the error is about. */
  errorPlace?: string;
  unreachable?: boolean;
  /** The account waits for the approval of an administrator. */
  accountPending?: boolean;
  user?: string | null;
  displayName?: string | null;
  familyName?: string | null;
  username?: string | null;
  email?: string | null;
  keyExpiresAt?: string;
  defaultModel?: string | null;
  modelCount?: number;
  notice?: string;
  /** There are no models, because nobody answered. */
  modelsUnreachable?: boolean;
  /** The models are those of an earlier start. */
  modelsStale?: boolean;
};
