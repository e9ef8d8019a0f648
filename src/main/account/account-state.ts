import { messageOf } from '../../shared/errors.ts';
import { type AccountState, accountRefusals } from '../../shared/messages/account.ts';
import { defaultModelOf, type ModelList } from './models/account-models.ts';
import { SecretFailure } from './secrets/secret-files.ts';
import { SignInError, type SignInServer } from './sign-in/device-login.ts';
import { isOfflineError } from './sign-in/http.ts';
import { fullName } from './sign-in/profile.ts';
import type { ServerAccount } from './sign-in/server-account.ts';
import { OruSessionError, type ServiceSession } from './sign-in/service-session.ts';

/** An account that is signed in. Whoever has waited for something compares it: it may have been replaced. */
export type HeldAccount = {
  account: ServerAccount;
  session: ServiceSession;
  list: ModelList;
  /** The models are those of an earlier start, and asking for new ones has failed. */
  stale: boolean;
};

/** What a new state says; the sign-in servers and the organisation's key are in every one. */
export type StateChange = Partial<Omit<AccountState, 'servers' | 'orgKey'>>;

export const isNotSignedIn = (error: unknown) => error instanceof SignInError && error.kind === 'notSignedIn';
export const isUnreachable = (error: unknown) =>
  (error instanceof SignInError || error instanceof OruSessionError) && error.unreachable;

export const about = ({ id, name }: SignInServer): StateChange => ({ serverId: id, serverName: name });

export function failed(error: unknown): StateChange {
  const offline =
    error instanceof SignInError ? error.offline : error instanceof Error && isOfflineError(error.cause);
  const refusal = accountRefusals.find(kind => kind === (error as { kind?: unknown }).kind);
  const place = error instanceof SecretFailure ? error.place : null;
  const errorKind = offline ? 'network' : refusal;
  return {
    error: messageOf(error),
    ...(isUnreachable(error) ? { unreachable: true } : {}),
    ...(errorKind ? { errorKind } : {}),
    ...(place === null ? {} : { errorPlace: place }),
  };
}

const barring = ['cliDisabled', 'forbidden', 'monthlyBudgetExceeded', 'secretUnread', 'secretsBlocked'];

/** Why the account is of no use now, although nobody has signed out. */
export function barredUse(error: unknown): StateChange | null {
  const change = failed(error);
  return barring.includes(change.errorKind ?? '') ? change : null;
}

/** There is an account, as far as anybody can tell, whose models are not known yet. */
export const lacksKnownModels = ({
  phase,
  unreachable,
  modelsUnreachable,
}: Pick<AccountState, 'phase' | 'unreachable' | 'modelsUnreachable'>): boolean =>
  phase === 'signedIn' ? modelsUnreachable === true : phase !== 'signedOut' || unreachable === true;

export const lacksModels = ({ list }: HeldAccount) => list.failed && list.models.length === 0;

export function signedInState(held: HeldAccount): StateChange {
  const { account, session, list, stale } = held;
  const { family_name: family, given_name: given, username, email } = session.profile ?? {};
  const notices = [
    list.models.length === 0 && !list.failed ? '이 계정에서 쓸 수 있는 모델이 없습니다.' : '',
    list.skipped.length > 0 ? `모델 목록이 없어 뺀 모델 서버: ${list.skipped.join(', ')}` : '',
  ];
  const notice = notices.filter(Boolean).join(' ');
  return {
    phase: 'signedIn',
    ...about(account.server),
    user: session.user,
    displayName: fullName(family, given, username),
    familyName: family ?? null,
    username: username ?? null,
    email: email ?? null,
    keyExpiresAt: session.expires_at,
    defaultModel: defaultModelOf(session, list.models),
    modelCount: list.models.length,
    ...(notice ? { notice } : {}),
    ...(lacksModels(held) ? { modelsUnreachable: true } : {}),
    ...(stale ? { modelsStale: true } : {}),
  };
}
