import { makeButton, makeElement, requireElement } from '../../dom/elements.ts';
import { catchFocus } from '../../dom/focus.ts';
import { type IconName, iconElement } from '../../dom/icons.ts';

/** Something that goes on by itself, or waits for a word of the user, with the button for it. */
export type WorkRow = {
  /** The same row keeps its id. */
  id: string;
  text: string;
  /** How far it is. The text gives way before this does. */
  state?: string;
  /** In place of the dot that breathes while something is at work. */
  icon?: IconName;
  help?: string;
  button?: { text: string; help?: string; action(): void };
};

type Shown = {
  element: HTMLElement;
  text: HTMLElement;
  state: HTMLElement;
  row: WorkRow;
  button: HTMLButtonElement;
};

/**
 * Gives what shows the rows of one room above the prompt box. Rows change in place: they may do so many times a second,
 * and a button keeps its press and its focus.
 */
export function workRows(name: string): (rows: WorkRow[]) => void {
  const list = makeElement('div', 'work');
  list.role = 'group';
  list.ariaLabel = name;
  requireElement('work-rows').append(list);
  const shown = new Map<string, Shown>();

  const make = (row: WorkRow): Shown => {
    const element = makeElement('div', 'work-row');
    const text = makeElement('span', 'what');
    const state = makeElement('span');
    element.append(row.icon ? iconElement(row.icon, 14) : makeElement('span', 'dot working'), text, state);
    const button = makeButton('quiet', '', () => made.row.button?.action());
    element.append(button);
    const made: Shown = { element, text, state, row, button };
    return made;
  };

  return rows => {
    const ids = new Set(rows.map(({ id }) => id));
    for (const [id, { element }] of shown) {
      if (ids.has(id)) continue;
      const focused = element.contains(document.activeElement);
      element.remove();
      shown.delete(id);
      if (focused) catchFocus();
    }
    rows.forEach((row, at) => {
      const line = shown.get(row.id) ?? make(row);
      shown.set(row.id, line);
      line.row = row;
      write(line.text, row.text, row.help ?? row.text);
      write(line.state, row.state ?? '');
      write(line.button, row.button?.text ?? '', row.button?.help);
      line.button.hidden = !row.button;
      if (list.children[at] !== line.element) list.insertBefore(line.element, list.children[at] ?? null);
    });
  };
}

function write(element: HTMLElement, text: string, title = ''): void {
  if (element.textContent !== text) element.textContent = text;
  if (element.title !== title) element.title = title;
}
