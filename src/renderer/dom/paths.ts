import { makeElement } from './elements.ts';

/** Shows a path in an element of the class "path": where room is short, the folders give way before the last name. */
export function showPath(element: HTMLElement, path: string): void {
  const [, folders = '', name = path] = /^(.*[\\/])([^\\/]+[\\/]*)$/s.exec(path) ?? [];
  element.replaceChildren(makeElement('span', '', folders), makeElement('bdi', '', name));
}
