import { makeElement } from '../../dom/elements.ts';

/** Things that stand together, one below the other. */
export function cardOf(items: HTMLElement[]): HTMLElement {
  const card = makeElement('div', 'card');
  card.append(...items);
  return card;
}

/** One of them: what it is, what is to be known, what can be done. */
export function itemOf(...content: Node[]): HTMLElement {
  const item = makeElement('div', 'item');
  item.append(...content);
  return item;
}

/**
 * Takes an item out of a list. The next one moves up into its place: the second half of a double click must not take
 * that too.
 */
export function removeButton(title: string, remove: () => void): HTMLButtonElement {
  const button = makeElement('button', 'quiet', '지우기');
  Object.assign(button, { type: 'button', title });
  button.addEventListener('click', ({ detail }) => {
    if (detail !== 2) remove();
  });
  return button;
}
