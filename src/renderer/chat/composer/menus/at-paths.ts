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

/** How long a list is worked on before keys have their turn. */
const stretchMs = 8;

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

function entryOf(path: string): Entry {
  // A file from a Mac holds the Hangul of its name in pieces.
  const lower = path.normalize().toLowerCase();
  const [low, high] = maskOf(lower);
  // A folder ends with a slash, which begins nothing.
  return { path, lower, lastStart: lower.lastIndexOf('/', lower.length - 2) + 1, low, high };
}

/** Finds the files of a folder that a few typed characters may mean, the best first. */
export class AtPathMatcher {
  /** There are more paths than the list holds. */
  readonly partial: boolean;
  private readonly entries: readonly Entry[];

  private constructor(entries: readonly Entry[], partial: boolean) {
    this.entries = entries;
    this.partial = partial;
  }

  /** In small steps: the list may come while somebody types. */
  static async of(paths: readonly string[], partial = false): Promise<AtPathMatcher> {
    const entries: Entry[] = [];
    let until = performance.now() + stretchMs;
    for (const path of paths) {
      entries.push(entryOf(path));
      if (entries.length % 1_000 > 0 || performance.now() < until) continue;
      await new Promise(resolve => setTimeout(resolve));
      until = performance.now() + stretchMs;
    }
    return new AtPathMatcher(entries, partial);
  }

  match(typed: string, limit: number): string[] {
    if (limit <= 0) return [];
    if (typed === '') return this.entries.slice(0, limit).map(({ path }) => path);
    const query = typed.normalize().toLowerCase();
    // Of other characters, too many share a bit with what was typed.
    const [low, high] = /^[\0-\x7f]*$/.test(query) ? maskOf(query) : [0, 0];
    const best: Found[] = [];
    for (const { path, lower, lastStart, low: hasLow, high: hasHigh } of this.entries) {
      if ((hasLow & low) !== low || (hasHigh & high) !== high) continue;
      if (lower === query && query.endsWith('/')) continue;
      // Most paths need not be looked at any closer than it takes to see that others are better.
      const worst = best.length === limit ? best.at(-1)! : null;
      const least = worst ? worst.score + (path.length < worst.length ? 0 : 1) : 0;
      const score = scoreAtPath(lower, lastStart, query, least);
      if (score === 0) continue;
      const found = { path, score, length: encoder.encode(path).length };
      const place = best.findLastIndex(other => !isBetter(found, other)) + 1;
      best.splice(place, 0, found);
      best.length = Math.min(best.length, limit);
    }
    return best.map(({ path }) => path);
  }
}

const encoder = new TextEncoder();

/** `length` is that of the path in bytes, never less than in characters. */
type Found = { path: string; score: number; length: number };

const isBetter = (one: Found, other: Found) =>
  one.score === other.score ? one.length < other.length : one.score > other.score;

/** How well a path in small letters fits what was typed; 0 when it does not, or less than is asked for. */
export function scoreAtPath(path: string, lastStart: number, query: string, least = 0): number {
  if (least > scores.nameStart) return 0;
  const inName = path.indexOf(query, lastStart);
  if (inName === lastStart) return scores.nameStart;
  if (least > scores.name) return 0;
  if (inName > 0) return scores.name;
  if (least > scores.pathStart) return 0;
  const inPath = path.indexOf(query);
  if (inPath === 0) return scores.pathStart;
  if (least > scores.path) return 0;
  if (inPath > 0) return scores.path;
  if (least > scores.looseName) return 0;
  if (hasInOrder(path, lastStart, query)) return scores.looseName;
  if (least > scores.loosePath) return 0;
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
