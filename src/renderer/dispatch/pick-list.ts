import { moveWithArrows } from '../dom/arrows.ts';
import { makeElement } from '../dom/elements.ts';

export type PickRow = {
  key: string;
  text: string[];
  picked: boolean;
  /** Nothing to pick: it only shows what is there. */
  fixed?: boolean;
  button?: HTMLButtonElement;
};

/** Rows to pick one or several of, with the mouse or the keyboard. Whoever is at one stays there. */
export class PickList {
  readonly element = makeElement('div', 'pick-list');
  private readonly stopAt: (item: HTMLElement | null) => void;
  private readonly pick: (key: string) => void;

  constructor(name: string, pick: (key: string) => void, several = false) {
    this.pick = pick;
    this.element.role = 'listbox';
    this.element.ariaLabel = name;
    this.element.ariaMultiSelectable = String(several);
    this.stopAt = moveWithArrows(this.element, '[role=option]:not([aria-disabled])');
  }

  /** In place of rows there may be a word on why there are none. */
  show(rows: (PickRow | string)[], empty = ''): void {
    const focused = (document.activeElement as HTMLElement | null)?.dataset.key;
    const drawn = rows.map(row =>
      typeof row === 'string' ? makeElement('p', 'muted divider', row) : this.row(row),
    );
    this.element.replaceChildren(...(drawn.length > 0 ? drawn : [makeElement('p', 'muted', empty)]));
    const options = [...this.element.querySelectorAll<HTMLElement>('[role=option]:not([aria-disabled])')];
    const again = options.find(option => option.dataset.key === focused);
    this.stopAt(again ?? options.find(option => option.ariaSelected === 'true') ?? options[0] ?? null);
    again?.focus();
  }

  private row({ key, text, picked, fixed, button }: PickRow): HTMLElement {
    const row = makeElement('div', `option pick-row ${picked ? 'selected' : ''}`);
    row.role = 'option';
    row.ariaSelected = String(picked);
    for (const part of text) {
      const span = makeElement('span', '', part);
      // All of it, when there is no room for it; a mark says nothing more.
      if (part.length > 1) span.title = part;
      row.append(span);
    }
    if (button) row.append(button);
    if (fixed) {
      row.ariaDisabled = 'true';
      return row;
    }
    row.tabIndex = -1;
    row.dataset.key = key;
    row.addEventListener('click', ({ target }) => {
      if (!button?.contains(target as Node)) this.pick(key);
    });
    row.addEventListener('keydown', event => {
      if (event.target !== row || (event.key !== 'Enter' && event.key !== ' ')) return;
      event.preventDefault();
      this.pick(key);
    });
    return row;
  }
}
