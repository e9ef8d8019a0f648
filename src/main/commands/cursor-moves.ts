const lineEndOrMove = /\n|\x1b\[(\d*)(?:;(\d*))?([CH])/g;
/** No terminal is larger: who goes further only wants to know where it ends. */
const mostRows = 500;
const mostColumns = 1_000;

/**
 * The console of Windows passes over empty lines and wide gaps by moving the cursor, which plain text knows nothing
 * of: there "one", an empty line and "two" would be "onetwo". Here they are line ends and blanks again. Moves to what
 * has been written before stay.
 */
export function withoutCursorMoves(raw: string): string {
  let row = 1;
  let lowest = 1;
  return raw.replace(lineEndOrMove, (found, first = '', second = '', kind = '') => {
    const count = Number(first) || 1;
    if (kind === 'C') return count > mostColumns ? found : ' '.repeat(count);
    if (kind === 'H' && count > mostRows) return found;
    const before = lowest;
    row = kind === 'H' ? count : row + 1;
    lowest = Math.max(lowest, row);
    if (kind !== 'H' || row <= before) return found;
    const column = Math.min(Number(second) || 1, mostColumns);
    return '\r\n'.repeat(row - before) + ' '.repeat(column - 1);
  });
}
