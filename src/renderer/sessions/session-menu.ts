/*
 * Shows a single floating menu that is built once, hidden, and refilled for each opening. Opening
 * remembers the focused element, fills and places the menu, then focuses its first item. Choosing,
 * Escape, a press outside or a blurred window hides it again.
 */
import { makeButton, makeElement } from '../dom/elements.ts';
import type { SessionAction } from './rules.ts';

const margin = 4;

/** The menu of a session row. */
export class SessionMenu {
  private readonly menu = makeElement('div', 'session-menu');
  private opener: Element | null = null;

  constructor() {
    this.menu.role = 'menu';
    this.menu.hidden = true;
    document.body.append(this.menu);
    this.menu.addEventListener('keydown', event => this.onKey(event));
    document.addEventListener('pointerdown', event => {
      if (!this.menu.contains(event.target as Node)) this.close();
    });
    window.addEventListener('blur', () => this.close());
  }

  open(
    items: { action: SessionAction; text: string }[],
    x: number,
    y: number,
    chosen: (action: SessionAction) => void,
  ): void {
    if (items.length === 0) return;
    this.opener = document.activeElement;
    this.menu.replaceChildren(
      ...items.map(({ action, text }) => {
        const item = makeButton('session-menu-item', text, () => {
          // Closed first, so focus is back at the opener before the chosen action runs and may
          // move it on.
          this.close();
          chosen(action);
        });
        item.role = 'menuitem';
        return item;
      }),
    );
    this.menu.hidden = false;
    // Measured after it is shown, because a hidden element has no size.
    const { width, height } = this.menu.getBoundingClientRect();
    // Kept inside the window: x 790 with a width of 100 in a window of 800 gives 696. The outer
    // max wins if the menu is wider than the window.
    this.menu.style.left = `${Math.max(margin, Math.min(x, window.innerWidth - width - margin))}px`;
    this.menu.style.top = `${Math.max(margin, Math.min(y, window.innerHeight - height - margin))}px`;
    (this.menu.firstElementChild as HTMLElement).focus();
  }

  private close(): void {
    if (this.menu.hidden) return;
    // Read before hiding, which can itself take the focus away.
    const hadFocus = this.menu.contains(document.activeElement);
    this.menu.hidden = true;
    if (hadFocus && this.opener instanceof HTMLElement) this.opener.focus();
  }

  private onKey(event: KeyboardEvent): void {
    const items = [...this.menu.children] as HTMLElement[];
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      // Wraps at both ends: of three items, down from the last gives 3 % 3 = 0, and up from the
      // first gives -1, which at() reads as the last.
      const at = items.indexOf(document.activeElement as HTMLElement) + step;
      items.at(at % items.length)?.focus();
    } else if (event.key === 'Escape') this.close();
    else return;
    event.preventDefault();
    event.stopPropagation();
  }
}
