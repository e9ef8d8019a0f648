import { makeElement } from '../../dom/elements.ts';
import { showPath } from '../../dom/paths.ts';

/** A heading that names a file or a folder. Where room is short, the folders give way first. */
export function headingWithPath(name: string, path: string): HTMLElement {
  const heading = makeElement('h3', 'with-path', name);
  const place = makeElement('span', 'path');
  showPath(place, path);
  heading.append(' ', place);
  heading.title = path;
  return heading;
}
