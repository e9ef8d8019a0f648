import { makeElement } from '../../dom/elements.ts';

/** A list to choose one from; in a narrow place the chosen one ends in dots. */
export function makeSelect(options: { value: string; label: string }[], chosen: string): HTMLSelectElement {
  const select = makeElement('select');
  const button = makeElement('button');
  button.type = 'button';
  button.append(document.createElement('selectedcontent'));
  select.append(button, ...options.map(({ value, label }) => new Option(label, value)));
  select.value = chosen;
  return select;
}
