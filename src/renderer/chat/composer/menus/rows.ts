/**
 * Whether another row stands above the caret, or below it, also where only the box has broken the line. The caret tries
 * it: it alone knows on which of two rows it stands at a break, and keeps its column on the way there and back.
 */
export function hasRowBeyond(box: HTMLTextAreaElement, up: boolean): boolean {
  const { value, selectionStart, selectionEnd, selectionDirection } = box;
  const from = up ? selectionStart : selectionEnd;
  if ((up ? value.slice(0, from) : value.slice(from)).includes('\n')) return true;
  const selection = getSelection()!;
  const [there, back] = up ? ['backward', 'forward'] : ['forward', 'backward'];
  const edge = up ? 0 : value.length;
  if (selectionStart !== selectionEnd) box.setSelectionRange(from, from);
  selection.modify('move', there, 'line');
  let isThere = box.selectionStart !== edge;
  selection.modify('move', back, 'line');
  if (!isThere) {
    // From the first and the last row the caret goes to the edge of the text, but so it may from the row beside them.
    const returned = box.selectionStart;
    box.setSelectionRange(edge, edge);
    selection.modify('move', back, 'lineboundary');
    const end = box.selectionStart;
    // At a break between the two it comes back only to the row beside. The blank there takes no room.
    const isBreak = /^[^\n]{2}$/.test(value.slice(end - 1, end + 1));
    isThere = from === end ? isBreak && Math.abs(returned - from) < 2 : from > end === up;
  }
  if (box.selectionStart !== from || selectionStart !== selectionEnd)
    box.setSelectionRange(selectionStart, selectionEnd, selectionDirection);
  return isThere;
}
