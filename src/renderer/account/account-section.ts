/*
 * Draws the portrait, the account's facts and actions, and the key file's section anew whenever
 * the account changes. Between these redraws, a change of activity only updates the buttons
 * collected in `idle`. The choices go out through `act`, except those for the key file, which
 * OrgKeyActions carries out.
 */
import type { AccountState, OrgKeySummary } from '../../shared/messages/account.ts';
import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import { factList, lineOf } from '../dom/fact-list.ts';
import { redraw } from '../dom/focus.ts';
import { watchPress } from '../dom/press.ts';
import type { PageFacts } from '../facts.ts';
import { accountPortrait } from './account-portrait.ts';
import { type AccountAction, accountView } from './account-view.ts';
import { OrgKeyActions } from './org-key.ts';
import { disableDuringRun } from './sign-out.ts';

export type AccountSectionDeps = {
  api: DesktopApi['account'];
  facts: PageFacts;
  act(action: AccountAction): void;
};

const loading = '로그인 상태를 불러오는 중입니다…';
const keyNote =
  '관리자가 서명해 준 키 파일(oru-org-key/1)만 받습니다. 바꾸거나 지워서 로그인 서버가 달라지면 이전 조직 로그인은 지워집니다.';

/** What the card above them says already. */
const onCard = [catalogText('desktop.account.name'), catalogText('desktop.account.email')];

/**
 * Keeps the account in the element: who it is, what there is to know and to do, and the organisation's key file. It can
 * only be seen while somebody is signed in; everything before that is the business of the login screen.
 */
export function showAccount(element: HTMLElement, { api, facts, act }: AccountSectionDeps): void {
  const draw = () => {
    // A redraw would replace the button under the pointer, and its click would be lost.
    if (pressed()) return;
    const state = facts.account.value;
    // The old buttons leave the page with this redraw; view and keyFile fill the list again.
    idle = [];
    // The key object outlives the redraws, so what it holds has to be dropped when the sign-in is
    // gone.
    if (state?.phase !== 'signedIn') key.forget();
    const about = state ? [view(state), keyFile(state.orgKey)] : [makeElement('p', '', loading)];
    redraw(element, accountPortrait(state), ...about);
  };
  const pressed = watchPress(element, draw);

  /** A run would lose the account that it works with. */
  let idle: HTMLButtonElement[] = [];
  const idleButton = (text: string, action: () => void, look = 'plain') => {
    const button = makeButton(look, text, action);
    idle.push(button);
    disableDuringRun(button, facts);
    return button;
  };

  function view(state: AccountState) {
    const { status, rows, notice, error, actions } = accountView(state);
    const section = makeElement('section');
    section.append(makeElement('p', '', status));
    section.append(factList(rows.filter(({ label }) => !onCard.includes(label))));
    if (notice) section.append(makeElement('p', 'muted', notice));
    if (error) section.append(makeElement('p', 'error-line', error));
    // The dialog around this section has its own button for signing out.
    const buttons = actions
      .filter(({ kind }) => kind !== 'signOut')
      .map(action => idleButton(action.label, () => act(action)));
    if (buttons.length > 0) section.append(lineOf(buttons));
    return section;
  }

  const key = new OrgKeyActions(api);

  function keyFile({ imported, broken, rows }: OrgKeySummary) {
    const section = makeElement('section');
    const bring = idleButton('가져오기…', async () => {
      // A second click must not start another import while this one waits. Afterwards the state of
      // the run decides, as one may have begun meanwhile.
      bring.disabled = true;
      await key.bring();
      disableDuringRun(bring, facts);
    });
    // A function, so that no button gets into `idle` that is not shown.
    const remove = () => idleButton('지우기', () => key.remove(), 'danger');
    // A broken file can be removed too, even though it does not count as imported.
    const buttons = imported || broken !== null ? [bring, remove()] : [bring];
    section.append(
      makeElement('h4', '', '조직 키 파일'),
      factList(rows, broken === null ? '' : 'error-line'),
      lineOf(buttons),
      key.error,
      makeElement('p', 'muted', keyNote),
    );
    return section;
  }

  // Has to stay behind the declarations: draw uses `pressed`, `idle` and `key`, which cannot be
  // read before they are set.
  facts.account.follow(draw);
  facts.activity.follow(() => {
    for (const button of idle) disableDuringRun(button, facts);
  });
}
