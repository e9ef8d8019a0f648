const steps: { [key: string]: (at: number, count: number) => number } = {
  ArrowDown: at => at + 1,
  ArrowRight: at => at + 1,
  ArrowUp: at => at - 1,
  ArrowLeft: at => at - 1,
  Home: () => 0,
  End: (_, count) => count - 1,
};

/**
 * Makes a list one stop of the Tab key, with the arrows moving among the items that `selector` finds. Items are made
 * with the tab index -1; the returned function says at which of them the Tab key stops.
 */
export function moveWithArrows(
  list: HTMLElement,
  selector: string,
  { sideways = false, round = false } = {},
): (item: HTMLElement | null) => void {
  let stop: HTMLElement | null = null;
  const stopAt = (item: HTMLElement | null) => {
    if (stop) stop.tabIndex = -1;
    stop = item;
    if (stop) stop.tabIndex = 0;
  };
  const others = sideways ? ['ArrowUp', 'ArrowDown'] : ['ArrowLeft', 'ArrowRight'];
  list.addEventListener('focusin', ({ target }) => {
    const item = (target as Element).closest<HTMLElement>(selector);
    if (item) stopAt(item);
  });
  list.addEventListener('keydown', event => {
    const { key, ctrlKey, altKey, metaKey, shiftKey } = event;
    const step = steps[key];
    if (!step || others.includes(key) || ctrlKey || altKey || metaKey || shiftKey) return;
    event.preventDefault();
    const items = [...list.querySelectorAll<HTMLElement>(selector)];
    const to = step(items.indexOf(document.activeElement as HTMLElement), items.length);
    items.at(round ? to % items.length : Math.max(0, Math.min(to, items.length - 1)))?.focus();
  });
  return stopAt;
}
