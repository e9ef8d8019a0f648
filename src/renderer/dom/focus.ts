import { makeElement, requireElement } from './elements.ts';

/**
 * True while the user writes, also a first syllable, or is in a terminal, a menu or a dialog. What comes by itself
 * then leaves the focus where it is: the rest of a sentence must not become the answer to something else.
 */
export function isUserBusy(): boolean {
  const at = document.activeElement;
  if (!at) return false;
  // A text is marked with the mouse button held down: another focus would end that.
  if (document.body.matches(':active')) return true;
  if (at.closest('.xterm, [role=menu], dialog')) return true;
  return at instanceof HTMLTextAreaElement ? at.value !== '' : at.matches('input, select');
}

/** True while a text is marked in the page, or is about to be. Another focus would end that. */
export const isMarking = (): boolean =>
  !document.getSelection()!.isCollapsed || document.body.matches(':active');

/**
 * Gives the focus to the dialog that is open, else to the prompt box, when what had it is gone. What is marked in the
 * conversation would be lost to the box, and could not be copied any more.
 */
export function catchFocus(): void {
  if (document.activeElement !== document.body) return;
  const dialog = [...document.querySelectorAll('dialog[open]')].at(-1);
  if (dialog) dialog.querySelector<HTMLElement>('[tabindex="0"], .closes')?.focus();
  else if (!isMarking()) requireElement('prompt').focus();
}

const controls = 'a[href], button, input, select, textarea, summary';
/** What a user is in the middle of: a text being written, a list being looked through. */
const inUse = 'select:open, textarea, input:not([type=checkbox], [type=radio])';

const nameOf = (control: Element) => control.id || control.textContent || control.getAttribute('value');

/**
 * Puts new content in the place of the old. Who was at a control is at the one of the same id or name then; of several
 * with one name, at the same of them. A field keeps its caret, and a text that differs from its default value: it stays
 * in the document, with its listeners and those of what it stands in, and all around it is made new.
 */
export function redraw(element: HTMLElement, ...content: Node[]): void {
  const focused = element.contains(document.activeElement)
    ? document.activeElement!.closest<HTMLElement>(controls)
    : null;
  const fresh = makeElement('div');
  fresh.append(...content);
  const twin = focused && twinOf(focused, element, fresh);
  if (focused && twin && focused.matches(inUse) && renewAround(focused, twin, element, fresh)) {
    takeValue(focused, twin);
    return;
  }
  element.replaceChildren(...fresh.childNodes);
  twin?.focus({ preventScroll: true });
}

function twinOf(control: Element, element: Element, fresh: Element): HTMLElement | undefined {
  const alike = (root: Element) =>
    [...root.querySelectorAll<HTMLElement>(controls)].filter(other => nameOf(other) === nameOf(control));
  const twins = alike(fresh);
  return twins[alike(element).indexOf(control as HTMLElement)] ?? twins.at(-1);
}

/** Taken out of the document for a moment, a field would lose the syllable that an input method is composing. */
function renewAround(field: Element, twin: Element, element: Element, fresh: Element): boolean {
  const pairs: [Element, Element][] = [];
  let [old, made] = [field, twin];
  while (old !== element && made !== fresh) {
    pairs.push([old, made]);
    [old, made] = [old.parentElement!, made.parentElement!];
  }
  if (old !== element || made !== fresh) return false;
  for (const [kept, replaced] of pairs) {
    for (const node of [...kept.parentNode!.childNodes]) if (node !== kept) node.remove();
    const nodes = [...replaced.parentNode!.childNodes];
    const at = nodes.indexOf(replaced);
    kept.before(...nodes.slice(0, at));
    kept.after(...nodes.slice(at + 1));
  }
  return true;
}

function takeValue(field: Element, twin: Element): void {
  if (!(field instanceof HTMLInputElement && twin instanceof HTMLInputElement)) return;
  field.disabled = twin.disabled;
  const written = field.value !== field.defaultValue;
  field.defaultValue = twin.defaultValue;
  if (!written) field.value = twin.value;
}
