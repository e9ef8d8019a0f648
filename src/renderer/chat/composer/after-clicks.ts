import { requireElement } from '../../dom/elements.ts';
import { isMarking } from '../../dom/focus.ts';
import { keyName } from '../../keys.ts';

/** How many times its height each key that reads turns a view. */
const turns: { [key: string]: number } = {
  ArrowUp: -0.07,
  ArrowDown: 0.07,
  PageUp: -0.9,
  PageDown: 0.9,
  'Shift+ ': -0.9,
  ' ': 0.9,
  Home: -1e6,
  End: 1e6,
  'Ctrl+Home': -1e6,
  'Ctrl+End': 1e6,
};

/** Where the focus is once something in the conversation was clicked or marked. Nothing can be written there. */
const inConversation = 'body, #messages :is(.md-code-copy, .md-link, summary)';

/** Turns what was clicked, or what is around it once that is at its end. False when there is nothing to turn. */
export function readOn(clicked: Node | null, key: string): boolean {
  const turn = turns[key];
  let reads = false;
  let view = clicked instanceof Element ? clicked : clicked?.parentElement;
  for (; turn && view; view = view.parentElement) {
    const { scrollTop, scrollHeight, clientHeight } = view;
    if (scrollHeight <= clientHeight || getComputedStyle(view).overflowY !== 'auto') continue;
    reads = true;
    view.scrollBy(0, clientHeight * turn);
    if (view.scrollTop !== scrollTop) break;
  }
  return reads;
}

/**
 * Leads to the box whoever clicks where nothing can be written, has copied, or comes back from another window. The input
 * method is off there, and takes no part in the first letter: "한글" would become "gㅏㄴ글". Where the caret blinks, there
 * the keys go; only an empty box leaves those that read to what was clicked in the conversation. An arrow that the box
 * has no use for reads on there, too: that is what the given function does. It is false when the arrow may fetch an
 * earlier prompt.
 */
export function writeAfterClicks(box: HTMLTextAreaElement, elsewhere: string): (key: string) => boolean {
  const selection = document.getSelection()!;
  /** Where that was, if nothing else was clicked or written since. */
  let clicked: Range | null = null;
  /** What was marked and copied, under the same condition. */
  let copied: Parameters<Selection['setBaseAndExtent']> | null = null;
  const lead = () => {
    box.focus({ preventScroll: true });
    // What is open above the box closes, as with any click beside it.
    box.dispatchEvent(new FocusEvent('blur'));
  };
  document.addEventListener('mousedown', event => {
    const target = event.target as Element;
    const before = clicked;
    copied = null;
    if (!target.closest('#messages')) clicked = null;
    else if (box.value !== '') {
      // Beside a draft also where the box gets the focus in another way: from an answered question, or another window.
      clicked = new Range();
      clicked.selectNodeContents(target);
    }
    if (document.activeElement !== box || target === box) return;
    // Who presses a button around the conversation goes on writing: Enter would press it again, and send nothing.
    if (target.closest('button:not(#messages button)')) {
      event.preventDefault();
      // So a syllable that is being composed ends with the click.
      box.blur();
      lead();
    } else if (event.shiftKey && before && clicked) {
      // It marks the text from the click before.
      box.blur();
      selection.collapse(before.startContainer, before.startOffset);
    }
  });
  document.addEventListener('click', event => {
    // What was marked before is so until the click is over. Without a mouse, Enter goes on pressing the same button.
    setTimeout(() => {
      const isLeft = document.activeElement!.matches(inConversation);
      const target = event.target as Element;
      if (event.detail === 0 || !isLeft || isMarking() || target.closest(elsewhere)) return;
      const messages = target.closest('#messages');
      // A click on what is marked leaves no caret, and one on a button leaves it in the box.
      if (selection.rangeCount === 0 || messages?.contains(selection.anchorNode) === false)
        selection.collapse(target);
      if (messages) clicked = selection.getRangeAt(0).cloneRange();
      // What was marked in the box is no more, either.
      box.selectionStart = box.selectionEnd;
      lead();
    });
  });
  box.addEventListener('keydown', event => {
    const key = keyName(event);
    const copies = key === 'Ctrl+C' || key === 'Ctrl+Insert';
    // Pressed twice, it is meant for the same text, and not for what was marked in the box before.
    if (copies && copied) event.preventDefault();
    // Whoever switches to Korean, or copies twice, has written nothing yet.
    if (/^(?:Shift|Control|Alt|Meta|Lang)/.test(event.code) || copies) return;
    // The box of a closed session is out of sight, and Space presses its button.
    const isHidden = box.matches('.behind *');
    // Whether the box has a use for them, only its menus and its rows can tell.
    const asksBox = box.value === '' ? /^Arrow(?:Up|Down)$/ : /^(?:Arrow|Page)(?:Up|Down)$/;
    if (!isHidden && asksBox.test(key)) return;
    const place = clicked?.startContainer ?? (isHidden && key !== ' ' ? requireElement('messages') : null);
    const node = isHidden || box.value === '' ? place : null;
    if (copied && copied[0] === node && /Shift\+(?:Arrow|Page|Home|End)/.test(key)) {
      // Goes on marking, which is the browser's part.
      box.blur();
      selection.setBaseAndExtent(...copied);
      return;
    }
    if (key === 'Ctrl+A' && node) {
      box.blur();
      selection.selectAllChildren(requireElement('messages'));
    } else if (!readOn(node, key)) {
      clicked = null;
      copied = null;
      return;
    }
    event.preventDefault();
    event.stopImmediatePropagation();
  });
  // Whoever has copied writes next, and what he has marked is where he reads on.
  document.addEventListener('copy', () => {
    // Others have yet to read what is marked.
    setTimeout(() => {
      const { anchorNode, anchorOffset, focusNode, focusOffset, isCollapsed } = selection;
      if (!document.activeElement!.matches(inConversation) || isCollapsed) return;
      copied = [anchorNode!, anchorOffset, focusNode!, focusOffset];
      if (requireElement('messages').contains(anchorNode)) {
        clicked = new Range();
        clicked.setStart(anchorNode!, anchorOffset);
      }
      box.focus({ preventScroll: true });
    });
  });
  // What is still marked then is yet to be copied for the other window.
  window.addEventListener('focus', () => {
    if (document.activeElement === document.body && String(selection) === '') box.focus();
  });
  // Nothing to turn is no reason to take the place of a draft.
  return key => readOn(clicked?.startContainer ?? null, key) || (clicked !== null && box.value !== '');
}
