/** Runs in the page: every visible text that runs out of its box, or is cut off without dots or a way to scroll to it. */
export function spilledTexts(): string[] {
  const spilled = new Set<string>();
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  const range = document.createRange();
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    const parent = node.parentElement!;
    if (
      !node.textContent?.trim() ||
      // What is out of sight may not be laid out yet.
      !parent.checkVisibility({
        opacityProperty: true,
        visibilityProperty: true,
        contentVisibilityAuto: true,
      })
    )
      continue;
    // Terminals and open selects lay out their own lines, and some texts are only for screen readers.
    if (parent.closest('.xterm, option, .for-readers')) continue;
    range.selectNodeContents(node);
    const text = range.getBoundingClientRect();
    if (text.width === 0) continue;
    const { whiteSpace, fontSize } = getComputedStyle(parent);
    // A blank at the end of a line hangs over the edge.
    const hanging = whiteSpace === 'pre-wrap' ? Number.parseFloat(fontSize) / 3 : 0;
    let across = true;
    let down = true;
    for (let box: Element | null = parent; box && (across || down); box = box.parentElement) {
      const { display, overflowX, overflowY, textOverflow } = getComputedStyle(box);
      if (display === 'inline' || display === 'contents') continue;
      const { left, right, top, bottom } = box.getBoundingClientRect();
      if (/auto|scroll/.test(overflowX) || textOverflow === 'ellipsis') across = false;
      if (/auto|scroll/.test(overflowY)) down = false;
      const wide = across && (text.left < left - 1 || text.right > right + 1 + hanging);
      const high = down && (text.top < top - 4 || text.bottom > bottom + 4);
      if (!wide && !high) continue;
      // Left out as a whole, not cut.
      if (overflowY === 'hidden' && text.top >= bottom) break;
      const name = (element: Element) => element.id || element.className || element.tagName;
      spilled.add(`${name(parent)} out of ${name(box)}: ${node.textContent.trim().slice(0, 30)}`);
      break;
    }
  }
  return [...spilled];
}
