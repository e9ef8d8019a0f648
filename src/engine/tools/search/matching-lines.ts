export type MatchingLine = {
  /** From 1. */
  number: number;
  text: string;
  /** Where in the line the match begins. */
  match: number;
};

/** What lets an expression match across the end of a line, or look there. A harmless expression may have it too. */
const leavesLine = /\[\^|\\b-|\\[^wdSbB\W]|\(\?[^:]|[\0-\x1f]/;

/** Gives the lines of a text that the expression matches, each taken by itself. */
export function lineMatcher(source: string, ignoreCase: boolean) {
  const flags = ignoreCase ? 'i' : '';
  const inLine = new RegExp(source, flags);
  // Most expressions can look for their next line in the whole text, which is much faster than line by line.
  const inText = leavesLine.test(source) ? null : new RegExp(source, `${flags}gm`);

  return function* matchingLines(text: string): Generator<MatchingLine> {
    let start = 0;
    for (let number = 1; start < text.length; number += 1) {
      if (inText) {
        inText.lastIndex = start;
        const hit = inText.exec(text);
        if (!hit) return;
        for (let end = lineEnd(text, start); end < hit.index; end = lineEnd(text, start)) {
          start = end + 1;
          number += 1;
        }
        if (start === text.length) return;
      }
      const end = lineEnd(text, start);
      const returns = end > start && text.startsWith('\r\n', end - 1);
      const line = text.slice(start, returns ? end - 1 : end);
      const match = line.search(inLine);
      if (match >= 0) yield { number, text: line, match };
      start = end + 1;
    }
  };
}

function lineEnd(text: string, start: number): number {
  const end = text.indexOf('\n', start);
  return end < 0 ? text.length : end;
}
