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

/** With a blank for every comment. */
export const withoutComments = (command: string): string =>
  command.replace(nonCode, part => (/^<?#/.test(part) ? ' ' : part));

const usualSeparators = /&&|\|\||[;|\r\n]/g;
/** With the "&" that starts one command beside the next. */
export const everySeparator = /&&|\|\||(?<!>)[;|&\r\n]/g;

/** The sub-commands between the separators of a command text. */
export function splitShellCommand(command: string, separators = usualSeparators): string[] {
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

const plainString = String.raw`'[^'‘’‚‛\0]*(?:''[^'‘’‚‛\0]*)*'`;
// "$" alone only inserts a variable; "$(" and "${" run code.
const plainText = String.raw`[^"“”„\x60$\0]*`;
const expandingString = String.raw`"${plainText}(?:\$(?![({])${plainText})*"`;
const hereStrings = [
  String.raw`@'[ \t]*\r?\n(?:(?!${single}@)[^\r\n\0]*\r?\n)*'@`,
  String.raw`@"[ \t]*\r?\n(?:(?!${double}@)(?:[^\r\n\0\x60$]|\$(?![({]))*\r?\n)*"@`,
].join('|');
const inOption = String.raw`\p{L}\p{M}\p{N}$_\/\\*?=+~^%!\-\]@#`;
// With a "/" a name behind "@" is one of a package; else it stands for a variable.
const bare = String.raw`(?:[\p{L}\p{M}\p{N}$_.\/\\:*?=+~^%!\-\[]|@\w[\w\-]*\/)[${inOption}.:\[]*`;
const wordEnd = String.raw`(?=[ \t\r\n;|&,]|$)`;
const word = new RegExp(
  `(?:(?<bare>${bare})(?:(?<=[=:]|[ \\t]-[a-zA-Z])(?<value>${plainString}|${expandingString}))?|(?<string>${plainString}|${expandingString}|${hereStrings}))${wordEnd}`,
  'uy',
);
/** PowerShell ends an option at one of these signs and takes what follows for a word of its own. */
const option = String.raw`-[\p{L}_?][${inOption}]*`;
const cutOption = new RegExp(String.raw`${option}(?=[.\[])`, 'uy');
const cutListedOption = new RegExp(String.raw`${option}(?::|(?=[.\[]))`, 'uy');
/** A "$" before anything else is a letter, but a word of its own behind a lone dot. */
const insertsVariable = /^\.\$|\$[\p{L}\p{N}_$?^:@*#!-]/u;
/** Errors go where the output goes: nothing is written anywhere. */
const merge = /2>&1(?=[ \t\r\n;|&]|$)/y;
const gap = /[ \t]*(?:(?<comma>,)[ \t]*|(?<separator>&&|\|\||[;|\r\n])|$)?/y;

/** What runs only after a success is read as if it always ran: behind a ";" it would, too. */
const onSuccess = /if[ \t]*\((?:\$LASTEXITCODE -eq 0|\$\?)\)[ \t]*\{/iy;
const endOfBlock = /\}(?=[ \t]*(?:[;\r\n]|$))/y;

/** The system prompt has commands begin with it: no rule needs to speak of it. */
export const setsPythonEncoding = ({ text }: PlainStep, platform: PlatformKind): boolean =>
  platform === 'win32' && /^\$env:PYTHONIOENCODING ?= ?(['"])utf-?8\1$/i.test(text);

/** Behind a variable or a number "#" may begin a comment, also in the middle of a word: "$a[0]#". */
function mayHoldComment({ text }: PlainStep): boolean {
  if (!text.includes('#')) return false;
  const code = maskNonCode(text);
  const value = code.search(/\$|^(?:[+!-]|\.?\d)/);
  return value >= 0 && code.lastIndexOf('#') > value;
}

/**
 * The sub-commands and words of a command that is made of nothing but plain words, simple strings, lists and
 * separators. Null for every other command: it may do more than its words say.
 */
export function readPlainCommand(command: string, platform = platformKind()): PlainStep[] | null {
  // Only PowerShell ends a line there: to /bin/sh it is a letter, and what follows belongs to the same command.
  if (platform === 'posix' && command.includes('\r')) return null;
  const steps: PlainStep[] = [];
  let words: ShellWord[] = [];
  let written: string[] = [];
  let between = '';
  let at = 0;
  let listed = false;
  let fed = false;
  let inBlock = false;

  const endStep = (separator = '') => {
    // A line may end behind a "|": what comes next is still fed.
    const piped = separator === '|' || (fed && words.length === 0);
    if (words.length > 0) steps.push({ text: written.join(''), words, fed });
    words = [];
    written = [];
    fed = piped;
  };

  for (;;) {
    gap.lastIndex = at;
    const { 0: space, groups = {} } = gap.exec(command)!;
    const { comma, separator } = groups;
    at = gap.lastIndex;
    if (comma) {
      if (words.length === 0 || listed) return null;
      listed = true;
      between = space.replace(/[ \t]+/g, ' ');
      continue;
    }
    if (listed && (separator || at === command.length)) return null;
    if (separator) {
      endStep(separator);
      continue;
    }
    if (at === command.length) break;
    const edge = inBlock ? endOfBlock : onSuccess;
    edge.lastIndex = at;
    if (platform === 'win32' && !listed && (inBlock || (words.length === 0 && !fed)) && edge.test(command)) {
      endStep();
      inBlock = !inBlock;
      at = edge.lastIndex;
      continue;
    }
    merge.lastIndex = at;
    if (words.length > 0 && !listed && merge.test(command)) {
      at = merge.lastIndex;
      continue;
    }
    if (!listed) between = words.length > 0 && /[ \t]/.test(command[at - 1]!) ? ' ' : '';
    const next = wordAt(command, at, { listed, first: words.length === 0, platform });
    if (!next) return null;
    words.push(next.word);
    written.push(between, command.slice(at, next.end));
    listed = false;
    at = next.end;
  }
  endStep();
  if (inBlock || (platform === 'win32' && steps.some(mayHoldComment))) return null;
  const others = steps.filter(step => !setsPythonEncoding(step, platform));
  return others.length > 0 ? others : steps;
}

type Position = { listed: boolean; first: boolean; platform: PlatformKind };

function wordAt(command: string, at: number, { listed, first, platform }: Position) {
  if (platform === 'win32' && !first) {
    const cut = listed ? cutListedOption : cutOption;
    cut.lastIndex = at;
    const [text] = cut.exec(command) ?? [];
    if (text !== undefined) {
      const word = { text, quoted: false, variable: insertsVariable.test(text), listed };
      return { word, end: cut.lastIndex };
    }
  }
  word.lastIndex = at;
  const found = word.exec(command);
  const next = found && shellWord(found, listed, platform);
  return next && !(first && startsNoCommand(next)) ? { word: next, end: word.lastIndex } : null;
}

function shellWord(found: RegExpExecArray, listed: boolean, platform: PlatformKind): ShellWord | null {
  const { bare = '', value = '', string = '' } = found.groups!;
  const literal = value + string;
  // What follows "--%" is passed on as it stands, separators and quotes included; "#" begins a comment behind "-x:".
  if (/^(?:-[^:]*:)*(?:--%|[#\]])/.test(bare)) return null;
  const expands = /^@?"/.test(literal);
  // To /bin/sh a backslash escapes, also the quote that ends a string, and "@" is a letter.
  if (platform === 'posix' && ((bare + (expands ? literal : '')).includes('\\') || literal.startsWith('@'))) {
    return null;
  }
  return {
    text: bare + textOf(literal, platform),
    quoted: string !== '',
    variable: insertsVariable.test(bare) || (expands && insertsVariable.test(literal)),
    listed,
  };
}

function textOf(literal: string, platform: PlatformKind): string {
  if (literal.startsWith('@')) return literal.slice(literal.indexOf('\n') + 1, -2).replace(/\r?\n$/, '');
  const text = literal.slice(1, -1);
  // /bin/sh takes them for the end of one string and the beginning of the next.
  return literal.startsWith("'") ? text.replaceAll("''", platform === 'posix' ? '' : "'") : text;
}

/** A string is a value, and a lone dot runs a script in place. */
const startsNoCommand = ({ text, quoted }: ShellWord) => quoted || text === '.' || /^[[@]/.test(text);
