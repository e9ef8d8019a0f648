/*
 * Brings the children of the line in agreement with a list of chips, matched by position. An
 * element is rebuilt only when its icon or its target differs; text, look and help are written
 * only if they changed. This keeps a button in place while it is being pressed or has the focus.
 */
import { makeElement } from '../../dom/elements.ts';
import { iconElement } from '../../dom/icons.ts';
import type { StatusChip } from './chips.ts';

/** Shows the chips, touching only those that changed: the run time changes ten times a second. */
export function renderStatusLine(line: HTMLElement, chips: StatusChip[], openable: boolean): void {
  chips.forEach((chip, at) => {
    let element = line.children[at] as HTMLElement | undefined;
    const { icon = '', opens = '', className = '' } = chip;
    // Tag, icon and arrow are settled when an element is made, so a change of these needs a new
    // one. A missing element differs as well.
    if (element?.dataset.icon !== icon || element.dataset.opens !== opens) {
      const made = makeElement(opens ? 'button' : 'span', 'status-chip');
      Object.assign(made.dataset, { icon, opens });
      if (chip.icon) made.append(iconElement(chip.icon, 12));
      made.append(makeElement('span', 'text'));
      if (opens) made.append(makeElement('span', 'more', '›'));
      if (element) element.replaceWith(made);
      else line.append(made);
      element = made;
    }
    if (element instanceof HTMLButtonElement) element.disabled = !openable;
    const look = `status-chip ${className}`.trim();
    if (element.className !== look) element.className = look;
    const text = element.querySelector('.text')!;
    if (text.textContent !== chip.text) text.textContent = chip.text;
    if (element.title !== chip.help) element.title = chip.help;
  });
  // Elements beyond the last chip are left from a longer list, such as that of a run now over.
  while (line.childElementCount > chips.length) line.lastElementChild!.remove();
}
