/** A path and what is known of it before anything is typed: there may be tens of thousands. */
type Entry = {
  path: string;
  lower: string;
  /** Where its last part begins. */
  lastStart: number;
  /** Which characters it holds, roughly: a bit stands for several. */
  low: number;
  high: number;
};

const scores = { nameStart: 400, name: 300, pathStart: 250, path: 200, looseName: 100, loosePath: 50 };

function maskOf(text: string): [low: number, high: number] {
  let low = 0;
  let high = 0;
  for (let at = 0; at < text.length; at += 1) {
    const bit = text.charCodeAt(at) & 63;
    if (bit < 32) low |= 1 << bit;
    else high |= 1 << (bit - 32);
  }
  return [low, high];
}

/** Finds the files of a folder that a few typed characters may mean, the best first. */
export class AtPathMatcher {
  /** There are more paths than the list holds. */
  readonly partial: boolean;
  private readonly entries: Entry[];

  constructor(paths: readonly string[], partial = false) {
    this.partial = partial;
    this.entries = paths.map(path => {
      // A file from a Mac holds the Hangul of its name in pieces.
      const lower = path.normalize().toLowerCase();
      const [low, high] = maskOf(lower);
      // A folder ends with a slash, which begins nothing.
      return { path, lower, lastStart: lower.lastIndexOf('/', lower.length - 2) + 1, low, high };
    });
  }

  match(typed: string, limit: number): string[] {
    if (limit <= 0) return [];
    if (typed === '') return this.entries.slice(0, limit).map(({ path }) => path);
    const query = typed.normalize().toLowerCase();
    // Of other characters, too many share a bit with what was typed.
    const [low, high] = /^[\0-\x7f]*$/.test(query) ? maskOf(query) : [0, 0];
    const found: { path: string; score: number }[] = [];
    for (const { path, lower, lastStart, low: hasLow, high: hasHigh } of this.entries) {
      if ((hasLow & low) !== low || (hasHigh & high) !== high) continue;
      if (lower === query && query.endsWith('/')) continue;
      const score = scoreAtPath(lower, lastStart, query);
      if (score > 0) found.push({ path, score });
    }
    const encoder = new TextEncoder();
    const best = found.sort((one, other) => other.score - one.score);
    const last = best[limit - 1]?.score ?? 0;
    return best
      .filter(({ score }) => score >= last)
      .map(each => ({ ...each, length: encoder.encode(each.path).length }))
      .sort((one, other) => other.score - one.score || one.length - other.length)
      .slice(0, limit)
      .map(({ path }) => path);
  }
}

/** How well a path in small letters fits what was typed; 0 when it does not. */
export function scoreAtPath(path: string, lastStart: number, query: string): number {
  const inName = path.indexOf(query, lastStart);
  if (inName === lastStart) return scores.nameStart;
  if (inName > 0) return scores.name;
  const inPath = path.indexOf(query);
  if (inPath === 0) return scores.pathStart;
  if (inPath > 0) return scores.path;
  if (hasInOrder(path, lastStart, query)) return scores.looseName;
  return hasInOrder(path, 0, query) ? scores.loosePath : 0;
}

function hasInOrder(path: string, from: number, query: string): boolean {
  let at = from;
  for (const character of query) {
    const found = path.indexOf(character, at);
    if (found < 0) return false;
    at = found + character.length;
  }
  return true;
}
