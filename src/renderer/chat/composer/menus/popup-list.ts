import { makeElement } from '../../../dom/elements.ts';

export type PopupRow = {
  /** What the row shows; the first element is its name. */
  content: HTMLElement[];
  title?: string;
  choose(): void;
};

export type PopupContent = {
  name: string;
  rows: PopupRow[];
  selected: number;
  notes: string[];
};

/** The list above the prompt box. The keyboard stays in the box, which says what is chosen in the list. */
export class PopupList {
  private readonly list: HTMLElement;
  private readonly box: HTMLElement;

  constructor(list: HTMLElement, box: HTMLElement) {
    this.list = list;
    this.box = box;
    list.role = 'listbox';
  }

  show({ name, rows, selected, notes }: PopupContent): void {
    const { list, box } = this;
    list.ariaLabel = name;
    list.hidden = false;
    list.replaceChildren(
      ...rows.map((row, at) => this.option(row, at === selected)),
      ...notes.map(text => makeElement('p', 'muted', text)),
    );
    if (rows[selected]) box.setAttribute('aria-activedescendant', 'prompt-choice');
    else box.removeAttribute('aria-activedescendant');
  }

  hide(): void {
    if (this.list.hidden) return;
    this.list.hidden = true;
    this.list.replaceChildren();
    this.box.removeAttribute('aria-activedescendant');
  }

  private option({ content, title, choose }: PopupRow, isSelected: boolean): HTMLElement {
    const option = makeElement('div', 'option');
    option.role = 'option';
    option.ariaSelected = String(isSelected);
    if (isSelected) option.id = 'prompt-choice';
    if (title) option.title = title;
    option.append(...content);
    option.addEventListener('mousedown', event => {
      // The box keeps the focus, and the list stands as long as it does.
      event.preventDefault();
      if (event.button === 0) choose();
    });
    return option;
  }
}
