/**
 * Tells whether a mouse button is held down on the element: what is taken away under it loses its click.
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
  // The click comes right after the button is up.
  const up = () => setTimeout(release);
  element.addEventListener('pointerdown', () => {
    pressed = true;
    for (const type of ['pointerup', 'pointercancel', 'blur'])
      window.addEventListener(type, up, { once: true });
  });
  return () => {
    putOff ||= pressed;
    return pressed;
  };
}
