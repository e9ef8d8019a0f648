import { makeButton, makeElement, requireElement } from '../../dom/elements.ts';
import type { ChatSessionState } from '../session-state.ts';

const text = '닫힌 세션을 보고 있습니다. 열면 이어서 대화하고 다른 세션에서 요청을 받을 수 있습니다.';

/**
 * Stands in the composer's place while a closed session is only looked at. The prompt box is behind it, out of sight,
 * and has the focus: at a button the input method is off, and "어제" would become "dㅓ제".
 */
export class PreviewBar {
  private readonly composer = requireElement('composer');
  private readonly box = requireElement('prompt');
  private readonly bar = makeElement('div', 'preview-bar');
  private readonly button: HTMLButtonElement;

  constructor(open: () => void) {
    this.button = makeButton('primary', '열기', open);
    const about = makeElement('span', '', text);
    about.id = 'preview-text';
    this.bar.append(about, this.button);
    this.bar.hidden = true;
    this.composer.before(this.bar);
  }

  show({ preview, ahead }: Pick<ChatSessionState, 'preview' | 'ahead'>): void {
    this.bar.hidden = !preview || ahead === 'opening';
    const isBehind = preview && ahead === null;
    if (this.isBehind === isBehind) return;
    this.composer.classList.toggle('behind', isBehind);
    if (isBehind) this.box.setAttribute('aria-describedby', 'preview-text');
    else this.box.removeAttribute('aria-describedby');
    if (isBehind && this.composer.contains(document.activeElement)) this.button.focus();
  }

  /** The keys of the button, and those that would bring an earlier prompt into the box. */
  takesKey({ key, code, ctrlKey }: KeyboardEvent): boolean {
    if (!this.isBehind) return false;
    const presses = key === 'Enter' || key === ' ';
    if (presses) this.button.click();
    return presses || key.startsWith('Arrow') || (ctrlKey && code === 'KeyR');
  }

  private get isBehind(): boolean {
    return this.composer.classList.contains('behind');
  }

  /** It is not before the sign-in, nor below a pane that fills the window. */
  get inSight(): boolean {
    return this.bar.checkVisibility({ visibilityProperty: true });
  }

  focus(): void {
    this.box.focus();
  }
}
