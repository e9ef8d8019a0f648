export type MatchingLine = {
  /** From 1. */
  number: number;
  text: string;
  /** Where in the line the match begins. */
  match: number;
};

/** Gives the lines of a text that the expression matches, each taken by itself. */
export function lineMatcher(source: string, ignoreCase: boolean) {
  const flags = ignoreCase ? 'i' : '';
  const inLine = new RegExp(source, flags);
  // Most expressions can look for their next line in the whole text, which is much faster than line by line.
  const withoutFeeds = neverMatchingFeeds(source);
  const inText = withoutFeeds === null ? null : new RegExp(withoutFeeds, `${flags}gm`);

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

const escapeOrClass = /\\.|\[(?:\\.|[^\]\\])*\]/gs;
const withoutFeed: { [part: string]: string } = {
  '\\s': '[^\\S\\n]',
  '\\W': '[^\\w\\n]',
  '\\D': '[^\\d\\n]',
};

/**
 * The expression changed so that no part of it matches a line feed: in a line by itself it finds the same. Null when
 * it looks around, or holds something rare.
 */
function neverMatchingFeeds(source: string): string | null {
  let rare = /\(\?[^:]|[\0-\x1f]/.test(source);
  const changed = source.replace(escapeOrClass, part => {
    if (withoutFeed[part]) return withoutFeed[part];
    if (part.startsWith('[^')) {
      rare ||= part.endsWith('-]');
      return `${part.slice(0, -1)}\\n]`;
    }
    // The escapes that never stand for a line feed, nor in a class begin a range that may hold one.
    rare ||= part.startsWith('[') ? /\\[^wdStrfv\W]|\\\w-/.test(part) : /\\[^wdSbBtrfv\W]/.test(part);
    return part;
  });
  return rare ? null : changed;
}
