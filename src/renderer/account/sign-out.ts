/*
 * Makes the sign-out button and keeps it in step with the account and the running work. A press
 * only asks; the `signOut` action goes out once the question is confirmed.
 */
import { catalogText } from '../../shared/texts/catalogue.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import { askFirst } from '../dom/question.ts';
import type { PageFacts } from '../facts.ts';
import { type AccountAction, canSignOut } from './account-view.ts';

/** The button that ends the sign-in, hidden while there is none. */
export function signOutButton(facts: PageFacts, act: (action: AccountAction) => void): HTMLButtonElement {
  const label = catalogText('common.account.logout');
  const button = makeButton('danger', label, () =>
    askFirst(
      {
        id: 'sign-out-dialog',
        title: catalogText('common.account.logout.confirm.title'),
        body: [makeElement('p', '', catalogText('common.account.logout.confirm.message'))],
        button: label,
      },
      () => {
        // Set before `act`, so that a second press cannot send the action again. It holds until
        // `draw` next runs and puts back the label and the state.
        button.disabled = true;
        button.textContent = catalogText('desktop.win.account.loggingOut');
        act({ kind: 'signOut', label });
      },
    ),
  );
  const draw = () => {
    button.hidden = !canSignOut(facts.account.value);
    button.textContent = label;
    disableDuringRun(button, facts);
  };
  facts.account.follow(draw);
  facts.activity.follow(draw);
  return button;
}

/** Nothing that ends the account can be pressed while a run may be working with it. */
export function disableDuringRun(button: HTMLButtonElement, { activity }: PageFacts): void {
  // Sets the button both ways: with one run going it is disabled and its title says why, with none
  // it is enabled and the title emptied. Any other reason to disable it is overwritten here.
  button.disabled = activity.value.running.length > 0;
  button.title = button.disabled ? catalogText('desktop.win.account.busy') : '';
}
