import { makeButton, makeElement, requireElement } from '../../dom/elements.ts';
import type { ChatSessionState } from '../session-state.ts';

const text = '닫힌 세션을 보고 있습니다. 열면 이어서 대화하고 다른 세션에서 요청을 받을 수 있습니다.';

/** Stands in the composer's place while a closed session is only looked at. */
export class PreviewBar {
  private readonly composer = requireElement('composer');
  private readonly bar = makeElement('div', 'preview-bar');
  private readonly button: HTMLButtonElement;

  constructor(open: () => void) {
    this.button = makeButton('primary', '열기', open);
    this.bar.append(makeElement('span', '', text), this.button);
    this.bar.hidden = true;
    this.composer.before(this.bar);
  }

  show({ preview, ahead }: Pick<ChatSessionState, 'preview' | 'ahead'>): void {
    this.bar.hidden = !preview || ahead === 'opening';
    this.composer.hidden = preview && ahead === null;
    if (this.composer.hidden && this.composer.contains(document.activeElement)) this.focus();
  }

  /** It is not before the sign-in, nor below a pane that fills the window. */
  get inSight(): boolean {
    return this.bar.checkVisibility({ visibilityProperty: true });
  }

  focus(): void {
    this.button.focus();
  }
}
