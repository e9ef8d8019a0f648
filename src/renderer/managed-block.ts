/*
 * Asks the host for the state of the managed settings and, when that names a problem, covers the
 * page with an alert whose one button checks again.
 */
import type { DesktopApi, ManagedState } from '../shared/messages/desktop-api.ts';
import { managedPolicyTexts } from '../shared/settings/managed-policy.ts';
import { makeButton, makeElement, requireElement } from './dom/elements.ts';

type ManagedApi = Pick<DesktopApi, 'managedState' | 'managedRecheck'>;

/** Nothing of the window can be used while the administrator's settings are broken. */
export async function checkManagedState(api: ManagedApi): Promise<void> {
  const state = await api.managedState();
  if (state?.problem) showManagedBlock(api, state);
}

function showManagedBlock(api: ManagedApi, state: ManagedState): void {
  const problem = makeElement('pre', 'managed-problem');
  const help = makeElement('p', 'muted');
  const tell = (told: ManagedState) => {
    problem.textContent = told.problem;
    help.textContent = managedPolicyTexts.blockedHelp(told.file);
  };
  const again = makeButton('primary', '다시 확인', async () => {
    again.disabled = true;
    // A failed call counts as no answer: the old text stays, and the button can be pressed again.
    const answer = await api.managedRecheck().catch(() => null);
    again.disabled = false;
    // When the file is sound the host loads the page anew, without this screen.
    if (answer?.problem) tell(answer);
  });
  const screen = makeElement('div', 'managed-blocked');
  // `listenToKeys` looks for this role, so that the page's shortcuts do not run while the screen
  // stands.
  screen.role = 'alertdialog';
  screen.ariaModal = 'true';
  screen.ariaLabel = managedPolicyTexts.blocked;
  tell(state);
  screen.append(makeElement('h1', '', managedPolicyTexts.blocked), problem, help, again);
  // The screen goes into the body and not into the layout, or its button would be inert too.
  requireElement('layout').inert = true;
  document.body.append(screen);
  again.focus();
}
