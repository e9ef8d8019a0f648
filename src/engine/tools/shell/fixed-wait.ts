/*
 * Finds a foreground wait of fixed length in a shell command and gives its text, so that the
 * caller can refuse the command. The command is masked first, then each candidate name goes to a
 * reader for method calls or for commands, which gives where the wait ends and how many seconds it
 * takes. The first wait that is long enough and not inside a background job is returned. Positions
 * found in the masked text are used to cut the original command, so masking must keep every
 * character in its place.
 */
import { maskNonCode } from '../../permissions/shell/powershell-scanner.ts';

/** A foreground wait of so many seconds is refused. */
const longestWait = 10;

export const fixedWaitRefusal = (wait: string) =>
  `refused a fixed wait (${wait}): it takes the whole time even when the work is done early. Re-run a check with until (a regular expression for its output) and interval_s instead: it stops as soon as the output matches. A wait under 10s or one in a background job (Start-Job) runs as usual`;

export const fixedWaitAdvice =
  'To wait for something (CI, a deploy, a server), do not wait for a fixed time: a foreground Start-Sleep (or timeout /t) of 10 seconds or more is refused. Pass until (a regular expression) instead: the command is re-run every interval_s seconds until its output matches, within timeout_ms, and the result says whether it matched.';

/**
 * The lookarounds refuse names inside longer words: without them the sleep in my-sleep or sleeper
 * would count as a wait.
 */
const waits =
  /(?<![\p{L}\p{N}_-])(?:start-sleep|sleep|timeout(?:\.exe)?)(?![\p{L}\p{N}_-])|\[(?:system\.)?threading\.thread\]::sleep\s*\(/giu;

type Wait = { end: number; seconds: number | null };

/** The text of the first wait that is refused, if there is one. */
export function findFixedWait(command: string): string | null {
  const code = maskNonCode(command);
  // End of the last wait read. A name before it belongs to that wait's arguments, as the inner one
  // in Start-Sleep (sleep 5), and is not read again.
  let from = 0;
  for (const { index, 0: name } of code.matchAll(waits)) {
    if (index < from) continue;
    const wait = name.endsWith('(') ? methodWait(code, index + name.length) : commandWait(code, index, name);
    if (!wait) continue;
    from = wait.end;
    // A null length means that the arguments hold no plain number, as with a variable; such a wait
    // is not refused. Exactly 10 seconds is refused, 9.9 is not.
    if (wait.seconds === null || wait.seconds < longestWait || insideStartJob(code, index)) continue;
    return command.slice(index, wait.end).trim().replace(/\s+/g, ' ');
  }
  return null;
}

/**
 * Reads up to the first closing parenthesis and turns milliseconds into seconds: 15000 gives 15.
 * Without a closing parenthesis there is no wait.
 */
function methodWait(code: string, start: number): Wait | null {
  const end = code.indexOf(')', start);
  if (end < 0) return null;
  const milliseconds = parseNumber(code.slice(start, end).trim());
  return { end: end + 1, seconds: milliseconds === null ? null : milliseconds / 1000 };
}

/**
 * The name counts only where a statement can begin, so Get-Help Start-Sleep is no wait.
 */
function commandWait(code: string, index: number, name: string): Wait | null {
  if (!isStatementStart(code, index)) return null;
  const start = index + name.length;
  const end = commandExtentEnd(code, start);
  const parse = /^timeout/i.test(name) ? parseTimeoutSeconds : parseSleepSeconds;
  return { end, seconds: parse(code.slice(start, end)) };
}

/**
 * Takes plain digits with an optional fraction. A sign, a variable or an empty text gives null,
 * where Number would make 0 of the empty text.
 */
const parseNumber = (text: string) => (/^\d+(?:\.\d+)?$/.test(text) ? Number(text) : null);
const wordsOf = (text: string) => text.split(/\s+/).filter(word => word !== '');

/** Seconds to wait, from the arguments of `Start-Sleep`. */
function parseSleepSeconds(args: string): number | null {
  const words = wordsOf(args);
  let unit = 1;
  let value: string | undefined;
  for (let at = 0; at < words.length; at += 1) {
    const word = words[at]!;
    if (!word.startsWith('-')) {
      // The first bare word is the value; a named parameter further on replaces it.
      value ??= word;
      continue;
    }
    const [, name = '', joined] = /^-([^:]*)(?::(.*))?$/.exec(word)!;
    const parameter = name.toLowerCase();
    // Every string starts with the empty string, so a lone dash would otherwise be taken for
    // milliseconds below.
    if (parameter === '') return null;
    // Parameters may be shortened to a prefix: -m 20000 gives 20 seconds, -s 30 gives 30.
    if (parameter === 'ms' || 'milliseconds'.startsWith(parameter)) unit = 0.001;
    else if ('seconds'.startsWith(parameter)) unit = 1;
    else return null;
    // With -s:30 the value is in the same word. Otherwise the next word is the value, and at is
    // moved on so that the loop does not read it again.
    if (!joined) at += 1;
    value = joined || words[at];
  }
  const amount = value === undefined ? null : parseNumber(value);
  return amount === null ? null : amount * unit;
}

/** Seconds to wait, from the arguments of `timeout`; it waits for ever with -1. */
function parseTimeoutSeconds(args: string): number | null {
  const words = wordsOf(args);
  for (const [at, word] of words.entries()) {
    if (/^[/-]t$/i.test(word)) {
      const value = words[at + 1] ?? '';
      // Infinity passes the length check like any long wait, where -1 itself would look short.
      return value === '-1' ? Number.POSITIVE_INFINITY : parseNumber(value);
    }
    if (/^\d+$/.test(word)) return Number(word);
  }
  return null;
}

/** Whether a command can begin at `at`. */
function isStatementStart(code: string, at: number): boolean {
  let before = at - 1;
  // A line feed is not skipped, because it is itself one of the separators tested next.
  while (before >= 0 && /[ \t\r]/.test(code[before]!)) before -= 1;
  if (before < 0 || /[;|{(=\n]/.test(code[before]!)) return true;
  return code[before] === '&' && code[before - 1] === '&';
}

/**
 * Gives the position of the first separator after the name, or the end of the text. In Start-Sleep
 * 30; ls the search starts at 11 and finds the semicolon 3 further on, so the wait ends at 14.
 */
function commandExtentEnd(code: string, at: number): number {
  const end = code.slice(at).search(/[;|\n})]|&&/);
  return end < 0 ? code.length : at + end;
}

/** Whether a script block around `at` is the work of a background job. */
function insideStartJob(code: string, at: number): boolean {
  // Counts blocks that are already closed on the way left, so that their opening braces are not
  // taken for ones around the position.
  let depth = 0;
  for (let place = at - 1; place >= 0; place -= 1) {
    if (code[place] === '}') depth += 1;
    if (code[place] !== '{') continue;
    if (depth > 0) {
      depth -= 1;
      continue;
    }
    // Takes the text between the previous separator and the brace, as in $j = Start-Job {. If it
    // names no job, the walk goes on to the next block outward.
    let start = place;
    while (start > 0 && !/[;|\n{}]/.test(code[start - 1]!)) start -= 1;
    if (/\b(?:start-job|start-threadjob|sajb)\b/i.test(code.slice(start, place))) return true;
  }
  return false;
}
