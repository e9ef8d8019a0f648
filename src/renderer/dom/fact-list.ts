import { makeElement } from './elements.ts';

/** What is to be known, with its name. `look` is a class of its own for the value. */
export type Fact = { label: string; value: string; look?: string };

export function factList(rows: Fact[], look = ''): HTMLElement {
  const list = makeElement('dl', 'facts');
  for (const { label, value, look: own = look } of rows) {
    list.append(makeElement('dt', '', label), makeElement('dd', own, value));
  }
  return list;
}

export function lineOf(buttons: HTMLButtonElement[]): HTMLElement {
  const line = makeElement('div', 'line');
  line.append(...buttons);
  return line;
}
