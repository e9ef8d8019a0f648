import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { requireElement } from '../dom/elements.ts';
import { catchFocus } from '../dom/focus.ts';
import { closeMenu } from '../dom/menu.ts';
import type { PageFacts } from '../facts.ts';
import { type AccountAction, accountView } from './account-view.ts';
import { isLocked, loginModel } from './login-model.ts';
import { LoginScreen } from './login-screen.ts';
import { OrgKeyActions } from './org-key.ts';

/**
 * Follows the account of the host, and shows nothing but the login screen while nobody is signed in. Gives what
 * carries out the user's choices, wherever they are offered.
 */
export function followAccount(
  account: DesktopApi['account'],
  facts: PageFacts,
  tellError: (text: string) => void,
): (action: AccountAction) => void {
  const layout = requireElement('layout');
  let chosen: string | null = null;
  /** The last attempt was started here. */
  let tried = false;
  let wantsPage = false;
  /** What is wrong with an account that is signed in all the same. */
  let told: string | null = null;

  const act = (action: AccountAction) => {
    if (action.kind !== 'signIn') {
      account[action.kind]();
      return;
    }
    tried = true;
    wantsPage = true;
    account.signIn(action.serverId);
  };
  const choose = (serverId: string) => {
    chosen = serverId;
    draw();
  };
  const orgKey = new OrgKeyActions(account);
  const screen = new LoginScreen({ act, choose, orgKey });
  const draw = () => screen.show(loginModel(facts.account.value, { app: facts.app.value, chosen, tried }));

  facts.app.follow(draw);
  facts.account.follow(state => {
    const locked = isLocked(state);
    const changed = layout.classList.contains('login-locked') !== locked;
    layout.classList.toggle('login-locked', locked);
    if (changed && locked) closeWhatIsAbove();
    if (state?.phase === 'signedIn') {
      const why = accountView(state).error;
      // Somebody wanted another account, and has the old one again.
      if (why && why !== told) {
        tellError(tried ? `계정을 바꾸지 못해 이전 계정으로 돌아왔습니다: ${why}` : why);
      }
      told = why;
      tried = false;
    } else told = null;
    draw();
    if (changed && !locked) catchFocus();
    if (state?.phase !== 'code' || !wantsPage) return;
    // Only once: a user who has closed the page can open it again.
    wantsPage = false;
    account.openBrowser();
  });
  account.onState(state => facts.account.set(state));
  void account.get().then(state => {
    // What was pushed meanwhile is newer.
    if (state && !facts.account.value) facts.account.set(state);
    const why = state?.orgKey.broken;
    if (why) tellError(`조직 키 파일을 쓸 수 없어 조직 로그인을 끕니다: ${why}`);
  });
  return act;
}

function closeWhatIsAbove(): void {
  closeMenu();
  for (const dialog of document.querySelectorAll<HTMLDialogElement>('dialog[open]')) dialog.close();
}

/**
 * Says in the status bar when a connection is lost, and tells the host when the network comes and goes. `recovered`
 * hears that it may be back.
 */
export function followConnection(connection: DesktopApi['connection'], recovered: () => void): void {
  const line = requireElement('status-connection');
  window.addEventListener('online', recovered);
  connection.onStatus(phase => {
    if (phase === 'connected') recovered();
    line.textContent = phase && catalogText(`common.connection.status.${phase}`);
  });
  for (const type of ['online', 'offline']) {
    window.addEventListener(type, () => connection.network(navigator.onLine));
  }
  if (!navigator.onLine) connection.network(false);
}

/** Tells whenever somebody else is signed in than before, or nobody any more. */
export function followIdentity(facts: PageFacts, changed: () => void): void {
  let known: string | null = null;
  facts.account.follow(state => {
    // Whoever is being restored is most often the same as before.
    if (state?.phase !== 'signedIn' && state?.phase !== 'signedOut') return;
    const { serverId = '', user, username } = state;
    const identity = state.phase === 'signedIn' ? `${serverId}|${user ?? username ?? ''}` : null;
    if (known !== null && identity !== known) changed();
    known = identity;
  });
}
