/*
 * Builds a labelled group of radio buttons and passes the value to a callback when the user picks
 * another one.
 */
import { makeElement } from '../../dom/elements.ts';

type Choice<T extends string> = { value: T; label: string };

/** One of a few, all in sight, with a name above them. */
export function makeChoices<T extends string>(
  name: string,
  choices: Choice<T>[],
  chosen: T,
  choose: (value: T) => void,
): HTMLElement {
  const field = makeElement('div', 'field');
  const row = makeElement('div', 'choices');
  row.role = 'radiogroup';
  row.ariaLabel = name;
  for (const { value, label } of choices) {
    const choice = makeElement('label', 'choice', label);
    const input = makeElement('input');
    // The name also ties the radios together, so two groups with the same name in one form would
    // unset each other's choice.
    Object.assign(input, { type: 'radio', name, value, defaultChecked: value === chosen });
    input.addEventListener('change', () => choose(value));
    choice.prepend(input);
    row.append(choice);
  }
  field.append(makeElement('span', '', name), row);
  return field;
}
