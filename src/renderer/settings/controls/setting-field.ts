import { isComposing, makeElement } from '../../dom/elements.ts';

export type SettingField = {
  /** What is stored; empty where nothing is. */
  text: string;
  placeholder: string;
  /** The field takes whole numbers from this one on. */
  min?: number;
  /** Takes the trimmed text; false for one that cannot be stored. */
  store(text: string): boolean;
};

/** A field that takes effect when it is left. What cannot be stored gives way to what is. */
export function settingField({ text, placeholder, min, store }: SettingField): HTMLInputElement {
  const field = makeElement('input');
  Object.assign(field, {
    type: 'text',
    placeholder,
    defaultValue: text,
    autocomplete: 'off',
    spellcheck: false,
  });
  if (min !== undefined) Object.assign(field, { type: 'number', min, step: 1 });
  field.addEventListener('change', () => {
    const typed = field.value.trim();
    if (!field.validity.badInput && typed !== field.defaultValue && store(typed)) field.defaultValue = typed;
    field.value = field.defaultValue;
  });
  return restoredByEscape(field);
}

/** Escape closes the settings too, and half a text or number must not be stored then. */
export function restoredByEscape(field: HTMLInputElement): HTMLInputElement {
  field.addEventListener('keydown', event => {
    if (event.key === 'Escape' && !isComposing(event)) field.value = field.defaultValue;
  });
  return field;
}

export function settingSwitch(on: boolean, store: (on: boolean) => void): HTMLInputElement {
  const field = makeElement('input');
  field.type = 'checkbox';
  field.checked = on;
  field.addEventListener('change', () => store(field.checked));
  return field;
}
