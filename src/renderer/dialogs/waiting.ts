import { makeElement } from '../dom/elements.ts';

/** Stands where the answer will be, until it comes. */
export function waitingLine(text: string): HTMLElement {
  const line = makeElement('p', 'line');
  line.append(makeElement('span', 'dot working'), text);
  return line;
}
