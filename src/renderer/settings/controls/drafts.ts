import { whenClosed } from '../../dom/dialog.ts';
import { makeElement } from '../../dom/elements.ts';
import { makeSelect } from './select.ts';

/**
 * What is being put into the forms of a tab, by the id of the field: whatever else changes, a form is drawn anew with
 * it. A key is forgotten as soon as its dialog closes.
 */
export class Drafts {
  private readonly texts = new Map<string, string>();

  textOf(id: string, otherwise = ''): string {
    return this.texts.get(id) ?? otherwise;
  }

  field(id: string, placeholder: string, otherwise = ''): HTMLInputElement {
    const field = makeElement('input');
    Object.assign(field, { id, placeholder, autocomplete: 'off', spellcheck: false });
    field.value = this.textOf(id, otherwise);
    field.addEventListener('input', () => this.texts.set(id, field.value));
    return field;
  }

  /** The longest key that can be stored is 8,191 characters long. */
  keyField(id: string, placeholder: string): HTMLInputElement {
    const field = this.field(id, placeholder);
    Object.assign(field, { type: 'password', maxLength: 8_191 });
    field.addEventListener('focus', () => {
      const dialog = field.closest('dialog');
      const forget = () => {
        this.texts.delete(id);
        // It may have been drawn anew since; and its form goes by what stands in it.
        const shown = [...dialog!.querySelectorAll('input')].find(other => other.id === id);
        if (!shown) return;
        shown.value = '';
        shown.dispatchEvent(new Event('input', { bubbles: true }));
      };
      if (dialog) whenClosed(dialog, forget);
    });
    return field;
  }

  select(id: string, options: { value: string; label: string }[], otherwise: string): HTMLSelectElement {
    const chosen = this.textOf(id, otherwise);
    const select = makeSelect(options, options.some(({ value }) => value === chosen) ? chosen : otherwise);
    select.id = id;
    select.addEventListener('change', () => this.texts.set(id, select.value));
    return select;
  }

  /** Forgets all fields whose ids begin so. */
  forget(start: string): void {
    for (const id of this.texts.keys()) if (id.startsWith(start)) this.texts.delete(id);
  }
}
