/*
 * Draws the login card from a `LoginModel` and hands what the user does back through
 * `LoginActions`. `show` is the way in: it compares the model with the last one drawn, has `card`
 * and its helpers build new elements, then sees to the focus. Nothing of the account is kept here
 * but the text of the last model, so a choice or a press takes full effect only when its owner
 * calls `show` with a changed model.
 */
import { catalogText } from '../../shared/texts/catalogue.ts';
import { makeButton, makeElement, requireElement } from '../dom/elements.ts';
import { redraw } from '../dom/focus.ts';
import { iconElement } from '../dom/icons.ts';
import { logoMark } from '../dom/logo.ts';
import type { AccountAction } from './account-view.ts';
import type { LoginChip, LoginModel } from './login-model.ts';
import type { OrgKeyActions } from './org-key.ts';

export type LoginActions = {
  act(action: AccountAction): void;
  choose(serverId: string): void;
  orgKey: OrgKeyActions;
};

/** All there is to see of the window before somebody has signed in. */
export class LoginScreen {
  private readonly screen = requireElement('login-screen');
  private readonly actions: LoginActions;
  /**
   * No model serialises to an empty text, and null gives "null", so the first `show` goes through
   * whatever it gets.
   */
  private drawn = '';

  constructor(actions: LoginActions) {
    this.actions = actions;
  }

  show(model: LoginModel | null): void {
    // Compared as text, because the model is a new object each time. Drawing an equal one again
    // would replace the buttons and radios under the user's hands.
    const drawn = JSON.stringify(model);
    if (drawn === this.drawn) return;
    this.drawn = drawn;
    this.screen.hidden = model === null;
    if (!model) {
      this.screen.replaceChildren();
      return;
    }
    const card = this.card(model);
    redraw(this.screen, card);
    // Focus that is already inside the screen stays where it is. Otherwise it goes to the first
    // primary button, or to the card itself when there is none, as while the app only waits.
    if (this.screen.contains(document.activeElement)) return;
    (card.querySelector<HTMLElement>('.primary') ?? card).focus();
  }

  private card({ chips, status, working, code, warning, rows, error, actions, orgKey, ...foot }: LoginModel) {
    const card = makeElement('section');
    card.role = 'group';
    card.ariaLabel = catalogText('common.login.title');
    // Lets `show` focus the card by script, without making it a stop for the Tab key.
    card.tabIndex = -1;
    card.append(
      logoMark(64, 'oru-mark', true),
      makeElement('h1', '', catalogText('desktop.win.app.name')),
      makeElement('p', '', catalogText('common.login.subtitle')),
    );
    if (chips.length > 0) card.append(this.chips(chips));
    if (status) {
      const line = makeElement('p', working ? 'line' : '', status);
      if (working) line.prepend(makeElement('span', 'dot working'));
      card.append(line);
    }
    if (code) card.append(makeElement('output', '', code));
    if (warning) {
      const line = makeElement('p', 'caution high');
      line.append(iconElement('shieldWarning', 16), makeElement('span', '', warning));
      card.append(line);
    }
    for (const { label, value } of rows) card.append(makeElement('p', 'muted', `${label}: ${value}`));
    if (error) card.append(makeElement('p', 'error-line', error));
    card.append(...actions.map(action => this.button(action)));
    // What is under way has its own buttons.
    if (!working && !code) card.append(this.orgKey(orgKey));
    card.append(footOf(foot));
    return card;
  }

  private chips(chips: LoginChip[]) {
    const row = makeElement('div', 'choices');
    for (const { id, label, selected, pressable } of chips) {
      const chip = makeElement('label', 'choice', label);
      const input = makeElement('input');
      input.type = 'radio';
      // The shared name makes the radios one group, of which the browser lets only one be checked.
      input.name = 'login-server';
      input.value = id;
      input.checked = selected;
      input.disabled = !pressable;
      input.addEventListener('change', () => this.actions.choose(id));
      chip.prepend(input);
      row.append(chip);
    }
    return row;
  }

  /**
   * Can show two messages: `problem` comes from the model and tells why the present file does not
   * hold, while `orgKey.error` tells how the last import or removal failed. The latter is one
   * lasting element, which appending moves into each new section with its text.
   */
  private orgKey({ problem, removable }: LoginModel['orgKey']) {
    const { orgKey } = this.actions;
    const section = makeElement('div', 'org-key');
    if (problem !== null) {
      section.append(makeElement('p', 'error-line', `조직 키 파일을 쓸 수 없습니다: ${problem}`));
    }
    const line = makeElement('div', 'line');
    line.append(
      makeElement('span', 'muted', '조직 키 파일'),
      makeButton('quiet', '가져오기…', () => void orgKey.bring()),
    );
    if (removable) line.append(makeButton('quiet', '지우기', () => orgKey.remove()));
    section.append(line, orgKey.error);
    return section;
  }

  private button(action: AccountAction) {
    // These kinds carry the sign-in forward and look primary, which also makes them what `show`
    // focuses.
    const leadsOn = ['signIn', 'openBrowser', 'recheck'].includes(action.kind);
    const button = makeButton(leadsOn ? 'primary' : 'plain', action.label, () => {
      // The page can be opened again; for everything else one press is enough.
      button.disabled = action.kind !== 'openBrowser';
      this.actions.act(action);
    });
    return button;
  }
}

/**
 * Without a privacy address the name still stands there, as plain text with a note that it is
 * pending.
 */
function footOf({ version, privacy }: Pick<LoginModel, 'version' | 'privacy'>) {
  const foot = makeElement('footer', 'line muted');
  if (version) foot.append(makeElement('span', '', version));
  const name = catalogText('common.about.privacy');
  if (privacy) {
    const link = makeElement('a', '', name);
    link.href = privacy;
    link.target = '_blank';
    link.rel = 'noreferrer';
    foot.append(link);
  } else {
    const pending = catalogText('common.settings.about.privacyPending');
    foot.append(makeElement('span', '', `${name}: ${pending}`));
  }
  return foot;
}
