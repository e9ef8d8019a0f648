/** Changes what a view shows without moving the mark that the reader has before his eyes. */
export function keepPlace(view: Element, mark: Element, change: () => void): void {
  const { top: edge } = view.getBoundingClientRect();
  const before = mark.getBoundingClientRect().top;
  change();
  const { top, height } = mark.getBoundingClientRect();
  // Whoever read far down in something long is taken to its beginning when it folds.
  const folded = before < edge && before + height < edge + 40;
  view.scrollTop += top - (folded ? edge + 12 : before);
}

/** The row in the middle of a view. */
export function rowInView(view: Element, rows: string): Element | null {
  const { left, top, width, height } = view.getBoundingClientRect();
  for (const aside of [0, 16, -16]) {
    const [found] = document.elementsFromPoint(left + width / 2, top + height / 2 + aside);
    const row = found && view.contains(found) ? found.closest(rows) : null;
    if (row) return row;
  }
  return null;
}

/** Whether all of an element is to be seen in the view that scrolls it, or as much as the view can hold. */
export function inSight(element: Element): boolean {
  const view = element.closest('#messages');
  if (!view?.checkVisibility()) return false;
  const { top, bottom, height } = element.getBoundingClientRect();
  const edges = view.getBoundingClientRect();
  const seen = Math.min(bottom, edges.bottom) - Math.max(top, edges.top);
  return seen > Math.min(height, edges.height) - 24;
}
