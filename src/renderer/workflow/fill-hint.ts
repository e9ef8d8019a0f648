import { makeElement, requireElement } from '../dom/elements.ts';

const id = 'workflow-fill';

/** Says above the prompt box what is still to be typed, for as long as the command that was begun stands there. */
export function showFillHint(begun: string, text: string): void {
  document.getElementById(id)?.remove();
  const hint = makeElement('p', 'muted', text);
  hint.id = id;
  hint.role = 'status';
  requireElement('composer').before(hint);
  const box = requireElement<HTMLTextAreaElement>('prompt');
  const ending = new AbortController();
  // Sending it, and going to another session, change the box without a word.
  const look = () => {
    if (hint.isConnected && box.value.includes(begun.trimEnd())) return;
    hint.remove();
    ending.abort();
  };
  for (const event of ['input', 'keyup', 'pointerup', 'focusin', 'submit']) {
    document.addEventListener(event, () => setTimeout(look), { signal: ending.signal });
  }
}
