/*
 * Builds the account section and its sign-out button once, and puts the same elements into a
 * dialog at each click. The section follows the facts by itself, so nothing is drawn anew on
 * opening.
 */
import { closeButton, openDialog } from '../dom/dialog.ts';
import { makeElement, requireElement } from '../dom/elements.ts';
import { type AccountSectionDeps, showAccount } from './account-section.ts';
import { signOutButton } from './sign-out.ts';

/** Opens the account from the foot of the session column. */
export function accountDialog(deps: AccountSectionDeps): void {
  const account = makeElement('section', 'account');
  showAccount(account, deps);
  const signOut = signOutButton(deps.facts, deps.act);
  requireElement('account-open').addEventListener('click', () => {
    openDialog({
      id: 'account',
      title: '계정',
      body: [account],
      buttons: [signOut, closeButton('닫기', 'apart')],
    });
  });
}
