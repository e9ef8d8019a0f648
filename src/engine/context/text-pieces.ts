const wholeTextLimit = 512;
const runSliceLength = 128;
/** Small enough to be counted within a millisecond. */
const pieceLength = 4_000;

/**
 * The parts in which a text is counted. The tokenizer's cost grows with the square of a run without blanks, so
 * such runs (encoded data) come in short slices. All other cuts lie where a token begins in any case.
 */
export function* textPieces(text: string): Generator<string> {
  if (text.length <= wholeTextLimit) {
    yield text;
    return;
  }
  let at = 0;
  // Without the look behind, every character of a shorter run would be tried as the beginning of a long one. Only
  // the beginning is looked for: a search to the end of a run of millions takes more memory than it may have.
  for (const { index } of text.matchAll(/(?<!\S)\S{513}/g)) {
    yield* cutAtBlanks(text, at, index);
    const length = text.slice(index).search(/\s/);
    at = length < 0 ? text.length : index + length;
    for (let start = index; start < at; start += runSliceLength) {
      yield text.slice(start, Math.min(at, start + runSliceLength));
    }
  }
  yield* cutAtBlanks(text, at, text.length);
}

function* cutAtBlanks(text: string, from: number, to: number): Generator<string> {
  for (let start = from; start < to; ) {
    const end = start + pieceLength < to ? lastBlank(text, start + pieceLength) : to;
    yield text.slice(start, end);
    start = end;
  }
}

/** The last place, not after `end`, at which blanks begin. Within endless blanks any place will do. */
function lastBlank(text: string, end: number): number {
  for (let at = end; at > end - pieceLength / 2; at -= 1) {
    if (text.charCodeAt(at) === 0x20 && text.charCodeAt(at - 1) > 0x20) return at;
  }
  return end;
}
