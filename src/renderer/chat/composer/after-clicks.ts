import { requireElement } from '../../dom/elements.ts';
import { isMarking } from '../../dom/focus.ts';

/** How far the keys that read turn the conversation. */
const turns: { [key: string]: number } = { ArrowUp: -40, ArrowDown: 40, Home: -1e9, End: 1e9 };
/** So long the conversation goes on moving after a key: another one would not turn it any more from the box. */
const glideMs = 300;

/**
 * Leads to the box whoever clicks where nothing can be written. The input method is off there, and takes no part in the
 * first letter: "한글" would become "gㅏㄴ글". Until something is written, the keys that read, and a click with Shift,
 * go on from where the user has clicked.
 */
export function writeAfterClicks(box: HTMLTextAreaElement, elsewhere: string): void {
  const selection = document.getSelection()!;
  let clicked: Range | null = null;
  const readOn = () => {
    const { startContainer, startOffset } = clicked!;
    box.blur();
    selection.collapse(startContainer, startOffset);
  };
  const lead = (at: Range | null) => {
    box.focus({ preventScroll: true });
    // What is open above the box closes, as with any click beside it.
    box.dispatchEvent(new FocusEvent('blur'));
    if (document.activeElement === box) clicked = at;
  };
  // Whoever has read on, and marked nothing, writes next.
  let read: Range | null = null;
  let rest = 0;
  document.addEventListener('keyup', () => {
    if (!read) return;
    clearTimeout(rest);
    rest = window.setTimeout(() => {
      if (document.activeElement === document.body && !isMarking()) lead(read);
      read = null;
    }, glideMs);
  });
  // Who presses a button around the conversation goes on writing: Enter would press it again, and send nothing.
  document.addEventListener('mousedown', event => {
    if (document.activeElement !== box) return;
    if (!(event.target as Element).closest('button:not(#messages button)')) return;
    event.preventDefault();
    // So a syllable that is being composed ends with the click.
    box.blur();
    lead(null);
  });
  document.addEventListener('click', event => {
    // What was marked before is so until the click is over. Without a mouse, Enter goes on pressing the same button.
    setTimeout(() => {
      const isLeft = document.activeElement!.matches('body, #messages :is(.md-code-copy, .md-link, summary)');
      if (event.detail === 0 || !isLeft || isMarking()) return;
      const target = event.target as Element;
      if (target.closest(elsewhere)) return;
      const at = selection.rangeCount > 0 ? selection.getRangeAt(0).cloneRange() : new Range();
      // A click on what is marked leaves no caret.
      if (selection.rangeCount === 0) at.selectNodeContents(target);
      lead(target.closest('#messages') && at);
    });
  });
  // Whoever clicks into the box, or gets something put into it, is there.
  for (const type of ['blur', 'mousedown', 'input'])
    box.addEventListener(type, () => {
      clicked = null;
    });
  document.addEventListener(
    'mousedown',
    event => {
      if (clicked && event.shiftKey && event.target !== box) readOn();
    },
    true,
  );
  box.addEventListener('keydown', event => {
    const { key, code, ctrlKey, shiftKey } = event;
    if (!clicked || /^(?:Shift|Control|Alt|Meta)/.test(code)) return;
    const turn = ctrlKey || shiftKey ? undefined : turns[key];
    const reads = turn !== undefined || key === ' ' || /^Page/.test(key) || (ctrlKey && code === 'KeyA');
    if (reads) {
      read = clicked;
      readOn();
      event.stopImmediatePropagation();
    }
    clicked = null;
    if (turn === undefined) return;
    event.preventDefault();
    requireElement('messages').scrollBy(0, turn);
  });
}
