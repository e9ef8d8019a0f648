/**
 * For a button that becomes another one, or begins something: the second click of a double click would undo what the
 * first has done, or do it twice. Nor does it take the focus from where the first one has led.
 */
export function dropSecondClicks(element: HTMLElement): void {
  const onPress = (event: MouseEvent) => {
    if (event.detail < 2) return;
    if (event.type === 'click') event.stopPropagation();
    // Its form is not sent either. Beside buttons a double click marks a word.
    if (buttonAt(event)) event.preventDefault();
  };
  element.addEventListener('mousedown', onPress, true);
  element.addEventListener('click', onPress, true);
}

/**
 * A double click is for the button that its first half has pressed. What has come under the mouse since gets neither
 * the second half nor the focus: the next row of a list, a dialog that has opened, the page below one that has closed.
 */
export function keepDoubleClicksTogether(): void {
  let pressed: Element | null = null;
  let stray = false;
  const drop = (event: MouseEvent) => {
    if (event.type === 'mousedown') {
      const before = pressed;
      pressed = buttonAt(event);
      const isOnce = event.detail === 2 && pressed?.closest(once) != null;
      // A third click is meant: so one takes away one after the other, each with a button that looks the same.
      const isSame = pressed === before || (event.detail > 2 && before?.isEqualNode(pressed));
      stray = event.detail > 1 && before !== null && (!isSame || isOnce);
    }
    if (!stray || event.detail < 2) return;
    event.preventDefault();
    event.stopPropagation();
  };
  for (const type of ['mousedown', 'click', 'dblclick'] as const) window.addEventListener(type, drop, true);
}

/** Nothing there is meant to be pressed twice: it would open two windows, or close one session twice. */
const once = 'dialog, .session-close, .tab-close';

/** What is pressed there: a button, or a line of the lists above the prompt box. */
const buttonAt = ({ target }: Event) => (target as Element).closest('button, .popup .option');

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
