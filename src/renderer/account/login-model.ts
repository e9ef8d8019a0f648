import type { AccountState } from '../../shared/messages/account.ts';
import type { AppInfo } from '../../shared/messages/desktop-api.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { type AccountAction, type AccountRow, accountView } from './account-view.ts';
import { refusalText } from './refusals.ts';

export type LoginChip = { id: string; label: string; selected: boolean; pressable: boolean };

export type LoginModel = {
  chips: LoginChip[];
  status: string | null;
  /** Something is under way that the user only waits for. */
  working: boolean;
  code: string | null;
  warning: string | null;
  rows: AccountRow[];
  error: string | null;
  actions: AccountAction[];
  /** The organisation's key file: why it does not hold, and whether there is one to take away. */
  orgKey: { problem: string | null; removable: boolean };
  version: string | null;
  privacy: string | null;
};

export type LoginOptions = {
  app: Pick<AppInfo, 'version' | 'privacy'> | null;
  /** The server that the user has chosen here. */
  chosen: string | null;
  /** The last attempt was the user's own: nobody will try it again but he. */
  tried: boolean;
};

/** Only a working account opens the window. Before anything is known of it, nothing is locked. */
export const isLocked = (state: AccountState | null): boolean => state !== null && state.phase !== 'signedIn';

const places: { [serverId: string]: number } = { personal: 0, organization: 1 };

/** An organisation with a key file of its own has its people sign in nowhere else. */
function loginServers({ servers, orgKey }: AccountState): AccountState['servers'] {
  const organization = servers.filter(({ id }) => id === 'organization');
  if (orgKey.imported && organization.length > 0) return organization;
  return servers.toSorted((a, b) => (places[a.id] ?? 2) - (places[b.id] ?? 2));
}

function loginError(state: AccountState, tried: boolean): string | null {
  if (state.errorKind === 'network') return catalogText('common.login.error.network');
  if (state.unreachable) {
    return catalogText(tried ? 'desktop.win.account.unreachable' : 'common.login.error.unreachable');
  }
  if (state.errorKind === 'cancelled' && state.phase === 'signedOut') {
    return catalogText('common.login.error.cancelled');
  }
  return refusalText(state) ?? (state.error ? catalogText('common.login.error.generic') : null);
}

/** What stands on the login screen; null while there is none. */
export function loginModel(
  state: AccountState | null,
  { app, chosen, tried }: LoginOptions,
): LoginModel | null {
  if (!state || !isLocked(state)) return null;
  const servers = loginServers(state);
  const [first] = servers;
  const offers = (id: string | null | undefined) => servers.find(server => server.id === id);
  const plain = state.phase === 'signedOut' && !state.accountPending;
  // What is under way belongs to its own server, whatever was chosen.
  const server = (plain && offers(chosen)) || offers(state.serverId) || first;
  const { status, actions, code, warning, rows } = accountView({ ...state, servers });
  const working = state.phase === 'starting' || state.phase === 'restoring';
  const { imported, broken } = state.orgKey;
  const foot = {
    orgKey: { problem: broken, removable: imported || broken !== null },
    version: app && catalogText('common.settings.version', { v: app.version }),
    privacy: app?.privacy[server?.id === 'organization' ? 'organization' : 'personal'] ?? null,
  };
  if (!server) {
    const error = catalogText('common.login.noRealm');
    return {
      chips: [],
      status: null,
      working: false,
      code: null,
      warning: null,
      rows: [],
      error,
      actions: [],
      ...foot,
    };
  }
  const chips = servers.map(({ id }) => ({
    id,
    label: catalogText(id === 'organization' ? 'common.login.envOrg' : 'common.login.envPersonal'),
    selected: id === server.id,
    pressable: plain && servers.length > 1,
  }));
  if (app?.version.includes('-dev.')) {
    chips.push({ id: '', label: catalogText('common.login.envDev'), selected: false, pressable: false });
  }
  return {
    chips,
    status: plain ? (state.notice ?? null) : working ? catalogText('common.login.working') : status,
    working,
    code,
    warning,
    rows,
    error: loginError(state, tried),
    actions: plain
      ? [{ kind: 'signIn', label: catalogText('common.login.button'), serverId: server.id }]
      : actions.filter(({ kind }) => kind !== 'signIn'),
    ...foot,
  };
}
