/** What a press does something with. All else is text, or a row that a double click opens. */
const pressable = 'button, select, summary, .popup .option, [type=checkbox], label:has([type=checkbox])';
/** Pages are turned back one after the other. */
const repeated = '#browser-back, #browser-forward';

/** When the mouse button last went down. */
let pressedAt = 0;
/** It followed another click at once. */
let isNext = false;
/** That press was refused. */
let wasTooSoon = false;

/**
 * Whether a press was meant for what stood there before: nobody sees at once what is there `since` then, and a double
 * click has a second half. One that was refused is no first half: whoever clicks again is heard.
 */
export function isTooSoon({ detail, timeStamp }: MouseEvent, since: number): boolean {
  const [at, longest] = detail === 0 ? [timeStamp, 300] : [pressedAt, isNext ? 500 : 300];
  wasTooSoon = at - since < longest;
  return wasTooSoon;
}

/**
 * Keeps such clicks from a question that has come by itself. Nor do they take the focus to an answer, which the next
 * Enter would press.
 */
export function refuseHaste(question: HTMLElement): void {
  const asked = performance.now();
  const refuse = (event: MouseEvent) => {
    // Without a mouse nobody meets it by chance.
    if (event.detail === 0 || !isTooSoon(event, asked)) return;
    event.preventDefault();
    event.stopPropagation();
  };
  for (const type of ['mousedown', 'click'] as const) question.addEventListener(type, refuse, true);
}

/**
 * A double click is one click. What has come under the mouse since gets neither its second half nor the focus: the next
 * row of a list, a dialog that has opened, the page below one that has closed. Whoever clicks on is heard again.
 */
export function takeDoubleClicksAsOne(): void {
  let pressed: Element | null = null;
  let isDropped = false;
  /** Which of several clicks that is. */
  let second = 2;
  let count = 0;
  const drop = (event: MouseEvent) => {
    if (event.type === 'mousedown') {
      const first = pressed;
      pressed = (event.target as Element).closest(pressable);
      isDropped = (first ?? pressed) !== null && !pressed?.matches(repeated);
      if (event.detail === 1 || wasTooSoon) second = event.detail + 1;
      // The browser counts to three, and begins anew.
      isNext = event.detail > 1 || (count === 3 && event.timeStamp - pressedAt < 500);
      count = event.detail;
      [pressedAt, wasTooSoon] = [event.timeStamp, false];
    }
    if (!isDropped || event.detail !== second) return;
    // It can still mark a word of a summary.
    if (event.type === 'mousedown' && pressed?.matches('summary')) return;
    event.preventDefault();
    event.stopPropagation();
  };
  for (const type of ['mousedown', 'click', 'dblclick'] as const) window.addEventListener(type, drop, true);
}

/**
 * Tells whether a mouse button or the space bar is held down on the element: what is taken away under it loses its
 * click.
 * Whoever is told so puts his changes off and makes them in `later`.
 */
export function watchPress(element: HTMLElement, later: () => void): () => boolean {
  let pressed = false;
  let putOff = false;
  const release = () => {
    pressed = false;
    if (putOff) later();
    putOff = false;
  };
  const ends = ['pointerup', 'pointercancel', 'keyup', 'blur'];
  const up = () => {
    // Whichever did not come would hold the element for as long as the page lives.
    for (const type of ends) window.removeEventListener(type, up);
    // The click comes right after the button is up.
    setTimeout(release);
  };
  const down = () => {
    pressed = true;
    for (const type of ends) window.addEventListener(type, up);
  };
  element.addEventListener('pointerdown', down);
  element.addEventListener('keydown', ({ key }) => {
    if (key === ' ') down();
  });
  return () => {
    putOff ||= pressed;
    return pressed;
  };
}
