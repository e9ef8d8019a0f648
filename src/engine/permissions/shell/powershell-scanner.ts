import { type PlatformKind, platformKind } from '../../../shared/paths.ts';

// PowerShell takes the typographic quotes for the plain ones.
const single = "['‘’‚‛]";
const notSingle = "[^'‘’‚‛]";
const double = '["“”„]';

/** Everything of a command text that is no code: here-strings, strings, comments, escaped characters. */
const nonCode = new RegExp(
  [
    String.raw`@${single}[ \t]*(?=[\r\n])[\s\S]*?(?:[\r\n]${single}@|$)`,
    String.raw`@${double}[ \t]*(?=[\r\n])[\s\S]*?(?:[\r\n]${double}@|$)`,
    `${single}${notSingle}*(?:${single}{2}${notSingle}*)*(?:${single}|$)`,
    String.raw`${double}[^"“”„\x60]*(?:(?:${double}{2}|\x60[\s\S]?)[^"“”„\x60]*)*(?:${double}|$)`,
    String.raw`<#[\s\S]*?(?:#>|$)`,
    String.raw`(?<=^|[\s;|&(){}])#[^\r\n]*`,
    String.raw`\x60[\s\S]?`,
  ].join('|'),
  'g',
);

/** A text of the same length with a blank for every character that is no code; line feeds stay. */
export function maskNonCode(command: string): string {
  return command.replace(nonCode, part => part.replace(/[^\n]/g, ' '));
}

const separators = /&&|\|\||[;|\r\n]/g;

/** The sub-commands between the separators of a command text. */
export function splitShellCommand(command: string): string[] {
  const code = command.replace(nonCode, part => ' '.repeat(part.length));
  const pieces: string[] = [];
  let start = 0;
  for (const { index, 0: separator } of code.matchAll(separators)) {
    pieces.push(command.slice(start, index));
    start = index + separator.length;
  }
  pieces.push(command.slice(start));
  return pieces.map(piece => piece.trim()).filter(piece => piece !== '');
}

export type ShellWord = {
  /** Without its quotes. */
  text: string;
  /** Begins with a quote, so it is never an option. */
  quoted: boolean;
  /** Holds a variable. */
  variable: boolean;
  /** Belongs with the word before: they are one list, "a,b". */
  listed: boolean;
};

export type PlainStep = {
  /** As written, with single blanks between the words. */
  text: string;
  words: ShellWord[];
  /** Gets what the one before puts out. */
  fed: boolean;
};

const plainString = String.raw`'[^'‘’‚‛\0]*'`;
// "$" alone only inserts a variable; "$(" and "${" run code.
const plainText = String.raw`[^"“”„\x60$\0]*`;
const expandingString = String.raw`"${plainText}(?:\$(?![({])${plainText})*"`;
const bare = String.raw`[\p{L}\p{M}\p{N}$_.\/\\:*?=+~^%!\-\[\]][\p{L}\p{M}\p{N}$_.\/\\:*?=+~^%!\-\[\]@]*`;
const wordEnd = String.raw`(?=[ \t\r\n;|&,]|$)`;
const word = new RegExp(
  `(?:(?<bare>${bare})(?:(?<=[=:])(?<value>${plainString}|${expandingString}))?|(?<string>${plainString}|${expandingString}))${wordEnd}`,
  'uy',
);
/** Errors go where the output goes: nothing is written anywhere. */
const merge = /2>&1(?=[ \t\r\n;|&]|$)/y;
const gap = /[ \t]*(?:(?<comma>,)[ \t]*|(?<separator>&&|\|\||[;|\r\n])|$)?/y;

/**
 * The sub-commands and words of a command that is made of nothing but plain words, simple strings, lists and
 * separators. Null for every other command: it may do more than its words say.
 */
export function readPlainCommand(command: string, platform = platformKind()): PlainStep[] | null {
  // Only PowerShell ends a line there: to /bin/sh it is a letter, and what follows belongs to the same command.
  if (platform === 'posix' && command.includes('\r')) return null;
  const steps: PlainStep[] = [];
  let words: ShellWord[] = [];
  let text = '';
  let start = 0;
  let at = 0;
  let listed = false;
  let fed = false;

  const endStep = (end: number, separator = '') => {
    // A line may end behind a "|": what comes next is still fed.
    const piped = separator === '|' || (fed && words.length === 0);
    if (words.length > 0) steps.push({ text: singleBlanks(text + command.slice(start, end)), words, fed });
    words = [];
    text = '';
    fed = piped;
  };

  for (;;) {
    gap.lastIndex = at;
    const { comma, separator } = gap.exec(command)?.groups ?? {};
    if (comma) {
      if (words.length === 0 || listed) return null;
      listed = true;
    } else if (listed && (separator || gap.lastIndex === command.length)) return null;
    if (separator) endStep(at, separator);
    at = gap.lastIndex;
    if (separator) start = at;
    if (comma || separator) continue;
    if (at === command.length) break;
    merge.lastIndex = at;
    if (words.length > 0 && !listed && merge.test(command)) {
      text += command.slice(start, at);
      at = merge.lastIndex;
      start = at;
      continue;
    }
    word.lastIndex = at;
    const found = word.exec(command);
    const next = found && shellWord(found, listed, platform);
    if (!next || (words.length === 0 && startsNoCommand(next))) return null;
    words.push(next);
    listed = false;
    at = word.lastIndex;
  }
  endStep(at);
  return steps;
}

const singleBlanks = (text: string) =>
  text.trim().replace(/'[^']*'|"[^"]*"|[ \t]+/g, part => (part.trim() === '' ? ' ' : part));

function shellWord(found: RegExpExecArray, listed: boolean, platform: PlatformKind): ShellWord | null {
  const { bare = '', value = '', string = '' } = found.groups!;
  const literal = value + string;
  // What follows "--%" is passed on as it stands, separators and quotes included.
  if (bare.startsWith('--%')) return null;
  // To /bin/sh a backslash escapes, also the quote that ends a string.
  const escapes = platform === 'posix' && (bare + (literal.startsWith("'") ? '' : literal)).includes('\\');
  if (escapes) return null;
  return {
    text: bare + literal.slice(1, -1),
    quoted: string !== '',
    variable: bare.includes('$') || (literal.startsWith('"') && literal.includes('$')),
    listed,
  };
}

/** A string is a value, and a lone dot runs a script in place. */
const startsNoCommand = ({ text, quoted }: ShellWord) => quoted || text === '.' || text.startsWith('[');
