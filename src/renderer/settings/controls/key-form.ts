import { makeButton, makeElement } from '../../dom/elements.ts';
import type { Drafts } from './drafts.ts';

export type KeyForm = {
  id: string;
  name: string;
  placeholder: string;
  /** A key is in the secret store. */
  stored: boolean;
  /** Null removes the stored key. */
  send(key: string | null): void;
};

/** Takes a key for the secret store. Nobody is ever shown the one that is there. */
export function keyForm(drafts: Drafts, { id, name, placeholder, stored, send }: KeyForm): HTMLElement {
  const form = makeElement('form', 'item');
  const field = drafts.keyField(id, placeholder);
  field.ariaLabel = name;
  const save = makeElement('button', 'plain', '자격 증명 관리자에 저장');
  save.id = `${id}-save`;
  const typed = () => drafts.textOf(id).trim();
  save.disabled = !typed();
  form.append(field, save);
  if (stored) {
    const remove = makeButton('quiet', '지우기', () => send(null));
    remove.id = `${id}-remove`;
    form.append(remove);
  }
  // The field may outlive what stands beside it.
  form.addEventListener('input', () => {
    form.querySelector('button')!.disabled = !typed();
  });
  form.addEventListener('submit', event => {
    event.preventDefault();
    const key = typed();
    if (!key) return;
    drafts.forget(id);
    const shown = form.querySelector('input')!;
    shown.value = '';
    shown.focus();
    send(key);
  });
  return form;
}
