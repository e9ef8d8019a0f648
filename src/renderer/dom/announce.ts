import { makeElement, requireElement } from './elements.ts';

/** Says something short to who hears the window instead of seeing it, and leaves the focus where it is. */
export function announce(text: string): void {
  // A new element is read out also when it says the same as the last.
  requireElement('announcer').replaceChildren(makeElement('span', '', text));
}
