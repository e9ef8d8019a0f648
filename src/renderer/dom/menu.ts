import { moveWithArrows } from './arrows.ts';
import { makeButton, makeElement } from './elements.ts';
import { catchFocus } from './focus.ts';

export type MenuItem = {
  text: string;
  /** The keys that do the same. */
  keys?: string;
  disabled?: boolean;
  action(): void;
};

const margin = 4;

let closeOpen: (() => void) | null = null;

export function closeMenu(): void {
  closeOpen?.();
}

/**
 * Opens a menu at a point, or below the button that was pressed: a second press closes it again. It takes the focus,
 * and gives it back when it closes.
 */
export function openMenu(
  items: MenuItem[],
  at: { x: number; y: number } | HTMLElement,
  className = 'menu',
): void {
  const button = at instanceof HTMLElement ? at : null;
  const again = button?.ariaExpanded === 'true';
  closeMenu();
  if (again || items.length === 0) return;

  const before = document.activeElement;
  const menu = makeElement('div', className);
  const ended = new AbortController();
  const close = () => {
    closeOpen = null;
    ended.abort();
    const focused = menu.contains(document.activeElement);
    menu.remove();
    if (button) button.ariaExpanded = 'false';
    if (!focused) return;
    if (before instanceof HTMLElement) before.focus({ preventScroll: true });
    catchFocus();
  };
  closeOpen = close;

  menu.role = 'menu';
  // Above a dialog too, and within it: all else does not answer while one is open.
  menu.popover = 'manual';
  menu.append(...items.map(item => menuButton(item, close)));
  (document.activeElement?.closest('dialog') ?? document.body).append(menu);
  menu.showPopover();
  place(menu, at instanceof HTMLElement ? below(at) : at);
  if (button) button.ariaExpanded = 'true';

  moveWithArrows(menu, 'button:enabled', { round: true });
  menu.addEventListener('keydown', event => {
    if (event.key !== 'Escape' && event.key !== 'Tab') return;
    event.preventDefault();
    event.stopPropagation();
    close();
  });
  const outside = ({ target }: Event) => {
    if (!menu.contains(target as Node) && !button?.contains(target as Node)) close();
  };
  // It would stand beside something else once the page is scrolled under it.
  for (const type of ['pointerdown', 'wheel'])
    document.addEventListener(type, outside, { capture: true, signal: ended.signal });
  // The press that closes it again leaves the focus in it, to be given back.
  button?.addEventListener('mousedown', event => event.preventDefault(), { signal: ended.signal });
  window.addEventListener('blur', close, { signal: ended.signal });
  menu.querySelector<HTMLElement>('button:enabled')?.focus();
}

function menuButton({ text, keys, disabled = false, action }: MenuItem, close: () => void) {
  const button = makeButton('', text, () => {
    close();
    action();
  });
  button.role = 'menuitem';
  button.tabIndex = -1;
  button.disabled = disabled;
  if (keys) button.append(makeElement('kbd', '', keys));
  return button;
}

function below(button: HTMLElement) {
  const { left, bottom } = button.getBoundingClientRect();
  return { x: left, y: bottom + margin };
}

/** At the point, but never beyond the edges of the window. */
function place(menu: HTMLElement, { x, y }: { x: number; y: number }) {
  const { width, height } = menu.getBoundingClientRect();
  menu.style.left = `${Math.max(margin, Math.min(x, window.innerWidth - width - margin))}px`;
  menu.style.top = `${Math.max(margin, Math.min(y, window.innerHeight - height - margin))}px`;
}
