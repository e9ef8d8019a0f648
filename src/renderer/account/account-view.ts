/*
 * Translates the host's account state into words and choices for the screens, without touching the
 * page. accountView takes the entry of `phases` for the state's phase and lays it over common
 * defaults; accountCard makes the short form and falls back on that status while nobody is signed
 * in. Actions are plain data here: whoever shows them has to carry them out.
 */
import type { AccountState } from '../../shared/messages/account.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { deviceCodeWarning } from '../../shared/texts/device-code.ts';
import { refusalText } from './refusals.ts';

export type AccountAction =
  | { kind: 'signIn'; label: string; serverId: string }
  | { kind: 'cancel' | 'openBrowser' | 'recheck' | 'signOut'; label: string };

export type AccountRow = { label: string; value: string };

/** What there is to say of the account, and what the user can do. */
export type AccountView = {
  status: string;
  rows: AccountRow[];
  /**
   * Filled in the code phase alone, as is the warning.
   */
  code: string | null;
  warning: string | null;
  actions: AccountAction[];
  notice: string | null;
  error: string | null;
};

export type AccountCard = {
  initial: string;
  name: string;
  mail: string;
  username: string;
  badge: string;
};

/**
 * Stands for a missing value on the card of somebody signed in; an empty text there means that the
 * part is not shown at all.
 */
const none = '—';
const signOut: AccountAction = { kind: 'signOut', label: catalogText('common.account.logout') };

/** The text as it is when it names no time. */
function localDateTime(text: string): string {
  // "2026-03-14T18:20:31" becomes "2026-03-14 18:20", while "soon" gives NaN and is returned
  // unchanged.
  const time = Date.parse(text);
  // The form of this locale is the one that sorts.
  return Number.isNaN(time)
    ? text
    : new Date(time).toLocaleString('sv-SE', { dateStyle: 'short', timeStyle: 'short' });
}

/**
 * Status and actions are required of each phase; what else it gives replaces the defaults in
 * accountView.
 */
type Phase = Pick<AccountView, 'status' | 'actions'> & Partial<AccountView>;

/**
 * Keyed by the phases of the state, so a new phase does not compile until it has an entry. `name`
 * is the server's name, or empty while that is unknown.
 */
const phases: { [P in AccountState['phase']]: (state: AccountState, name: string) => Phase } = {
  signedOut({ accountPending, servers }) {
    if (accountPending) {
      const recheck = catalogText('desktop.win.account.pending.recheck');
      return {
        status: catalogText('desktop.win.account.pending.status'),
        actions: [{ kind: 'recheck', label: recheck }, signOut],
      };
    }
    if (servers.length === 0)
      return { status: catalogText('desktop.win.account.noLoginConfig'), actions: [] };
    // One server needs no name on its button; with two, each button says where it leads.
    const label = (name: string) =>
      servers.length === 1
        ? catalogText('desktop.win.account.signIn')
        : catalogText('desktop.win.account.signInServer', { name });
    return {
      status: catalogText('desktop.win.account.signedOut'),
      actions: servers.map(({ id, name }) => ({ kind: 'signIn', label: label(name), serverId: id })),
    };
  },
  restoring: (_, name) => ({ status: catalogText('desktop.win.account.restoring', { name }), actions: [] }),
  starting: (_, name) => ({
    status: catalogText('desktop.win.account.starting', { name }),
    actions: [{ kind: 'cancel', label: '취소' }],
  }),
  // The code itself may be missing in this phase. Then the defaults of accountView stay, and the
  // buttons are there all the same.
  code: ({ code }) => ({
    status: catalogText('desktop.win.account.codeStatus'),
    actions: [
      { kind: 'openBrowser', label: catalogText('desktop.win.account.openBrowser') },
      { kind: 'cancel', label: '취소' },
    ],
    ...(code
      ? {
          code: code.userCode,
          warning: deviceCodeWarning,
          rows: [{ label: catalogText('desktop.win.account.address'), value: code.uri }],
        }
      : {}),
  }),
  signedIn(state, name) {
    const { keyExpiresAt: expires, modelCount } = state;
    // Rows whose value is missing or blank are dropped below. The count is compared with
    // undefined, since 0 models is worth a row.
    const facts: [label: string, value: string | null | undefined][] = [
      [catalogText('desktop.account.name'), state.displayName],
      [catalogText('desktop.account.username'), state.username],
      [catalogText('desktop.account.email'), state.email],
      [catalogText('desktop.account.kind'), name],
      [
        catalogText('desktop.account.keyExpires'),
        expires && catalogText('desktop.win.account.keyExpiresValue', { time: localDateTime(expires) }),
      ],
      [catalogText('desktop.account.defaultModel'), state.defaultModel],
      [
        catalogText('desktop.account.modelCountLabel'),
        modelCount === undefined ? '' : catalogText('desktop.account.modelCountValue', { n: modelCount }),
      ],
    ];
    // Changing the account is a sign-in at another server, so the current one is left out.
    const others = state.servers.filter(({ id }) => id !== state.serverId);
    return {
      status: catalogText('desktop.win.account.signedInAs', { name }),
      rows: facts.flatMap(([label, value]) => (value?.trim() ? [{ label, value }] : [])),
      actions: [
        signOut,
        ...others.map(
          ({ id, name }): AccountAction => ({
            kind: 'signIn',
            label: catalogText('desktop.win.account.switchTo', { name }),
            serverId: id,
          }),
        ),
      ],
    };
  },
};

/** What a system says of its files helps nobody. */
const ofFiles = ['secretUnread', 'secretsBlocked', 'secretsLeft', 'unprotected'];

/** What helps, and the words of the sign-in itself. */
function errorText(state: AccountState): string | null {
  const { error, errorKind = '' } = state;
  const refusal = refusalText(state);
  // With just one of the two texts, that one is shown; with neither there is no error.
  if (refusal === null || !error) return refusal ?? error ?? null;
  if (ofFiles.includes(errorKind)) return refusal;
  // A message that begins in Korean is already meant for the user. Another one goes in brackets
  // behind the explanation: "… (sign-in was denied)".
  return /^[가-힣]/.test(error) ? error : `${refusal} (${error})`;
}

export function accountView(state: AccountState): AccountView {
  // The status is taken out of the rest, or the spread at the end would put the untrimmed one
  // back.
  const { status, ...phase } = phases[state.phase](state, state.serverName ?? '');
  const unreachable = catalogText('desktop.win.account.unreachable');
  // The weakest but one: models that cannot be reached are told first, then this, then the host's
  // own notice.
  const stale = state.modelsStale ? catalogText('desktop.win.models.staleNotice') : null;
  return {
    status: status.trim(),
    rows: [],
    code: null,
    warning: null,
    notice: state.modelsUnreachable ? unreachable : (stale ?? state.notice ?? null),
    error: state.unreachable ? unreachable : errorText(state),
    ...phase,
  };
}

/**
 * Asks the actions rather than the phase, because an account that waits for approval is signed out
 * and can still sign out.
 */
export const canSignOut = (state: AccountState | null): boolean =>
  state !== null && accountView(state).actions.some(({ kind }) => kind === 'signOut');

/**
 * The first text that is more than blanks, trimmed, or an empty one.
 */
const firstText = (...texts: (string | null | undefined)[]) =>
  texts.map(text => text?.trim() ?? '').find(Boolean) ?? '';

/** Who is signed in, at a glance. What is empty is not shown. */
export function accountCard(state: AccountState | null): AccountCard {
  const card = { initial: '?', name: '', mail: '', username: '', badge: '' };
  if (!state) return { ...card, name: '불러오는 중입니다…' };
  const person = firstText(state.displayName, state.username, state.user);
  const mail = firstText(state.email);
  // Mail, login name and badge stay empty on this path, and the portrait leaves them out for that
  // reason.
  if (state.phase !== 'signedIn') {
    const signedOut = catalogText('desktop.win.settings.card.signedOut');
    const { phase, accountPending, unreachable, error } = state;
    // Signed out with nothing to explain.
    const plain = phase === 'signedOut' && !accountPending && !unreachable && !error;
    // A known person comes first, then the short text for the plain case. Otherwise the status
    // tells more, such as that approval is pending.
    return { ...card, name: person || (plain && signedOut) || accountView(state).status || signedOut };
  }
  // Takes the first whole character, even one outside the basic plane. When all three are empty
  // there is none, and "?" stands in: a blank family name and "kim" give "K".
  const [initial = '?'] = firstText(state.familyName, person, mail);
  return {
    initial: initial.toUpperCase(),
    name: person || mail || none,
    mail: mail || none,
    username: firstText(state.username) || none,
    badge: state.serverId === 'organization' ? catalogText('common.account.organization') : none,
  };
}
