/*
 * Shows or hides the banner and chooses its text from the account: an error comes first, then a
 * notice, then the status. The hint about other models follows in each case. When the banner is
 * hidden its text is emptied too.
 */
import type { AccountState } from '../../shared/messages/account.ts';
import { accountView } from '../account/account-view.ts';
import { requireElement } from '../dom/elements.ts';
import { noModelText } from './obstacle.ts';

const otherModels = '다른 provider는 설정의 모델 탭에서 추가할 수 있습니다.';

/** Stands above the conversation while there is no model, and says why. */
export class SignInBanner {
  private readonly element = requireElement('signin-banner');

  constructor(signIn: () => void) {
    requireElement('signin-go').addEventListener('click', signIn);
  }

  show(on: boolean, account: AccountState | null): void {
    this.element.hidden = !on;
    const text = on ? `${whyNone(account)} ${otherModels}` : '';
    const line = this.element.querySelector('p')!;
    // Whoever has it read aloud hears it once.
    if (line.textContent !== text) line.textContent = text;
  }
}

/**
 * With no account yet, or one signed in without error or notice, the status would not explain the
 * missing model, so the general text is used.
 */
function whyNone(account: AccountState | null): string {
  if (!account) return noModelText;
  const { error, notice, status } = accountView(account);
  return error ?? notice ?? (account.phase === 'signedIn' ? noModelText : status);
}
