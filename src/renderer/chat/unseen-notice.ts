import { requireElement } from '../dom/elements.ts';
import { catchFocus } from '../dom/focus.ts';

const storageKey = 'oru.unseen-notice';

/** What the user has to have read. It stands above the conversation until he says so, also in the next window. */
export class UnseenNotice {
  private readonly element = requireElement('notice-banner');

  constructor() {
    requireElement('notice-seen').addEventListener('click', () => {
      localStorage.removeItem(storageKey);
      this.draw('');
      catchFocus();
    });
    this.draw(localStorage.getItem(storageKey) ?? '');
  }

  show(text: string): void {
    this.draw(text);
    try {
      localStorage.setItem(storageKey, text);
    } catch {
      // Half-written prompts may fill it: then the notice stands as long as the window.
    }
  }

  private draw(text: string): void {
    this.element.querySelector('p')!.textContent = text;
    this.element.hidden = text === '';
  }
}
