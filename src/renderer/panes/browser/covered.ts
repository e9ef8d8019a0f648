/**
 * Whether something of the page stands over the element. The host draws above all of it, so its picture must go, or
 * the user sees half a menu and no dialog at all.
 */
export function isCovered(element: HTMLElement): boolean {
  if (document.querySelector('dialog[open], select:open')) return true;
  const room = element.getBoundingClientRect();
  return [...document.querySelectorAll('[role=menu]')].some(menu => {
    const { left, right, top, bottom } = menu.getBoundingClientRect();
    return left < room.right && right > room.left && top < room.bottom && bottom > room.top;
  });
}
