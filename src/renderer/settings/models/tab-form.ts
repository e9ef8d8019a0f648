import { waitingLine } from '../../dialogs/waiting.ts';
import { makeButton, makeElement } from '../../dom/elements.ts';

/** A form that is open in the tab. */
export type OpenForm = {
  /** The beginning of the ids of its fields. */
  id: string;
  /** What it waits for. Nothing is sent meanwhile. */
  waitsFor: string | null;
  /** Why the last try failed. */
  problem: string | null;
};

export const newForm = (id: string): OpenForm => ({ id, waitsFor: null, problem: null });

export type TabForm = {
  form: OpenForm;
  heading: string;
  content: HTMLElement[];
  /** What the button says that sends it. */
  button: string;
  more?: HTMLButtonElement[];
  send(): void;
  cancel(): void;
};

export function tabForm({ form, heading, content, button, more = [], send, cancel }: TabForm): HTMLElement {
  const element = makeElement('form', 'form');
  element.ariaLabel = heading;
  const sends = makeElement('button', 'primary', button);
  sends.id = `${form.id}-send`;
  sends.disabled = form.waitsFor !== null;
  const closes = makeButton('plain apart', '취소', cancel);
  closes.id = `${form.id}-cancel`;
  const line = makeElement('div', 'line');
  line.append(closes, ...more, sends);
  element.append(makeElement('h4', '', heading), ...content);
  if (form.waitsFor !== null) element.append(waitingLine(form.waitsFor));
  if (form.problem !== null) {
    const problem = makeElement('p', 'error-line', form.problem);
    problem.role = 'alert';
    element.append(problem);
  }
  element.append(line);
  element.addEventListener('submit', event => {
    event.preventDefault();
    send();
  });
  return element;
}

export function labelled(name: string, control: HTMLElement): HTMLElement {
  // The text of a list within its label would be part of its name.
  control.ariaLabel = name;
  const label = makeElement('label', 'field');
  label.append(makeElement('span', '', name), control);
  return label;
}
