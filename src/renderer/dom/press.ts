/** For what changes under the mouse: the second click of a double click would press what has taken a button's place. */
export function dropSecondClicks(element: HTMLElement): void {
  const onClick = (event: MouseEvent) => {
    if (event.detail > 1) event.stopPropagation();
  };
  element.addEventListener('click', onClick, true);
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
