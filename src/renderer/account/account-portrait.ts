/*
 * Turns the card that accountCard works out into elements: the letter and name, then a line each
 * for mail and login name. It keeps no state, so a change needs a new portrait.
 */
import type { AccountState } from '../../shared/messages/account.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { makeElement } from '../dom/elements.ts';
import { accountCard } from './account-view.ts';

/** Who is signed in: a letter, and beside it two or three lines. */
export function accountPortrait(state: AccountState | null): HTMLElement {
  const { initial, name, mail, username, badge } = accountCard(state);
  const portrait = makeElement('div', 'portrait');
  const avatar = makeElement('span', 'avatar', initial);
  avatar.ariaHidden = 'true';
  const person = makeElement('p', 'line');
  const strong = makeElement('strong', '', name);
  strong.title = catalogText('common.settings.account.name');
  person.append(strong);
  // Both are empty unless somebody is signed in. Then a missing one is "—", which counts as text,
  // so the badge and both lines appear.
  if (mail || username) {
    person.append(makeElement('span', 'badge', `${catalogText('common.settings.account.org')}: ${badge}`));
  }
  portrait.append(avatar, person);
  const lines = [
    [catalogText('common.settings.account.email'), mail],
    [catalogText('common.settings.account.loginId'), username],
  ] as const;
  for (const [label, value] of lines) {
    if (!value) continue;
    const line = makeElement('p', 'muted', `${label}: ${value}`);
    line.title = value;
    portrait.append(line);
  }
  return portrait;
}
