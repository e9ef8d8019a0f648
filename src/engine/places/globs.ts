/** Patterns come from models and settings files, so they are walked step by step: no text makes that slow. */
type Step =
  | { kind: 'char'; char: string }
  /** One character, any but "/" when `inName`. */
  | { kind: 'one'; inName: boolean }
  | { kind: 'run'; inName: boolean }
  /** Whole folder names, each with its "/"; always followed by a `folderName` step, the inside of such a name. */
  | { kind: 'folders' }
  | { kind: 'folderName' };

export type Matcher = (text: string) => boolean;

function pathSteps(pattern: string): Step[] {
  const steps: Step[] = [];
  for (const [part] of pattern.matchAll(/\*\*\/|\*\*|[\s\S]/gu)) {
    if (part === '**/') steps.push({ kind: 'folders' }, { kind: 'folderName' });
    else if (part === '**') steps.push({ kind: 'run', inName: false });
    else if (part === '*') steps.push({ kind: 'run', inName: true });
    else if (part === '?') steps.push({ kind: 'one', inName: true });
    else steps.push({ kind: 'char', char: part });
  }
  return steps;
}

function textSteps(pattern: string): Step[] {
  return [...pattern].map(char => {
    if (char === '*') return { kind: 'run', inName: false };
    return char === '?' ? { kind: 'one', inName: false } : { kind: 'char', char };
  });
}

/**
 * Follows every way through the steps at once, so the time is at most text length times pattern length. With
 * `covering`, what lies below a matching folder matches too.
 */
function matcher(steps: Step[], covering = false): Matcher {
  const reached = new Uint32Array(steps.length + 1);
  let round = 0;

  const enter = (places: number[], at: number) => {
    if (reached[at] === round) return;
    reached[at] = round;
    places.push(at);
    const kind = steps[at]?.kind;
    if (kind === 'run') enter(places, at + 1);
    else if (kind === 'folders') enter(places, at + 2);
  };

  const advance = (places: number[], at: number, char: string) => {
    const step = steps[at];
    if (!step) return;
    if (step.kind === 'char') {
      if (step.char === char) enter(places, at + 1);
    } else if (step.kind === 'one') {
      if (!step.inName || char !== '/') enter(places, at + 1);
    } else if (step.kind === 'run') {
      if (!step.inName || char !== '/') enter(places, at);
    } else if (step.kind === 'folders') {
      if (char !== '/') enter(places, at + 1);
    } else enter(places, char === '/' ? at - 1 : at);
  };

  return text => {
    round = 1;
    reached.fill(0);
    let places: number[] = [];
    enter(places, 0);
    for (const char of text) {
      if (covering && char === '/' && reached[steps.length] === round) return true;
      const next: number[] = [];
      round += 1;
      for (const at of places) advance(next, at, char);
      if (next.length === 0) return false;
      places = next;
    }
    return reached[steps.length] === round;
  };
}

const cache = new Map<string, Matcher>();

function cached(key: string, make: () => Matcher): Matcher {
  const known = cache.get(key);
  if (known) return known;
  if (cache.size > 500) cache.clear();
  const made = make();
  cache.set(key, made);
  return made;
}

/**
 * Matches a whole path: `**` followed by "/" is any number of folders, `**` any text, `*` any text within a name,
 * `?` one character of a name.
 */
export function globMatcher(pattern: string, ignoreCase: boolean): Matcher {
  if (!ignoreCase) return cached(`path ${pattern}`, () => matcher(pathSteps(pattern)));
  const lower = cached(`path ${pattern.toLowerCase()}`, () => matcher(pathSteps(pattern.toLowerCase())));
  return text => lower(text.toLowerCase());
}

/** Like `globMatcher`, case counting, but a pattern that matches a folder covers everything in it. */
export function coveringGlobMatcher(pattern: string): Matcher {
  return cached(`cover ${pattern}`, () => matcher(pathSteps(pattern), true));
}

/** The name test of the search tools: "*.ts" also finds files in folders below. */
export function globMatches(pattern: string, name: string, ignoreCase: boolean): boolean {
  const glob = pattern.replaceAll('\\', '/').replace(/^\.\//, '');
  if (globMatcher(glob, ignoreCase)(name)) return true;
  return !/^(?:\*\*|\/)/.test(glob) && globMatcher(`**/${glob}`, ignoreCase)(name);
}

/** `*` is any text and `?` any one character, of the whole text. */
export function wildcardMatches(pattern: string, text: string): boolean {
  return cached(`text ${pattern}`, () => matcher(textSteps(pattern)))(text);
}
