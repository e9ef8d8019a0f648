import { type PlatformKind, platformKind } from '../../../shared/paths.ts';
import { type Cmdlet, type Program, readOnlyCommand, type Use, type WordKind } from './commands.ts';
import { gitReading } from './git/reading.ts';
import {
  type PlainStep,
  readPlainCommand,
  type ShellWord,
  setsPythonEncoding,
} from './powershell-scanner.ts';

/** One sub-command that only reads. */
export type ReadingStep = {
  use: Use;
  /** For git, the settings that could make it start a program. */
  follows?: string[];
  /** Every word that may name a file or folder. */
  paths: string[];
};

/** A sub-command, and what it reads when it is certain that it does nothing else. */
export type CommandPart = PlainStep & { reading: ReadingStep | null };

/**
 * The sub-commands of a command, null when it is no plain one. Certain is what is made of plain words alone, each of
 * them known: whatever PowerShell or a program might understand in another way is left to the user.
 */
export function commandParts(command: string, platform = platformKind()): CommandPart[] | null {
  const steps = readPlainCommand(command, platform) ?? [];
  let source: Source = 'anything';
  const parts = steps.map(step => {
    const reading = readingStep(step, platform, source);
    source = reading ? sourceAfter(step, source) : 'anything';
    return { ...step, reading };
  });
  return parts.length === 0 ? null : parts;
}

/**
 * What a command is fed with: files found where it was told to look, something that names no others ("known"), or
 * what may have the path of any file.
 */
type Source = 'files' | 'known' | 'anything';

function sourceAfter({ words, fed }: PlainStep, source: Source): Source {
  const [name, ...options] = words.map(word => word.text.toLowerCase()) as [string, ...string[]];
  if (/^(?:where|sort)(?:-object)?$/.test(name)) return fed ? source : 'known';
  if (/^(?:get-childitem|gci|ls|dir|get-item|gi)$/.test(name) && !options.includes('-name')) return 'files';
  // Programs lie anywhere.
  return /^(?:get-command|gcm)$/.test(name) || (fed && source === 'anything') ? 'anything' : 'known';
}

function readingStep(step: PlainStep, platform: PlatformKind, source: Source): ReadingStep | null {
  const { words, fed } = step;
  if (setsPythonEncoding(step, platform)) return { use: 'nothing', paths: [] };
  if (words.some(word => word.variable)) return null;
  const [{ text: name }] = words as [ShellWord];
  if (name === 'git' || (platform === 'win32' && /^git(?:\.exe)?$/i.test(name))) {
    const known = reachGitUnchanged(words, platform) ? gitReading(words, platform) : null;
    return known && { use: 'facts', follows: known.follows, paths: known.targets };
  }
  const command = readOnlyCommand(name, platform);
  if (!command || (fed && 'order' in command && namesOthers(command, source))) return null;
  const args = words.slice(1);
  const paths = 'order' in command ? cmdletPaths(command, args) : programPaths(command, args, platform);
  return paths?.every(path => isPlainPath(path, platform)) ? { use: command.use, paths } : null;
}

const namesOthers = ({ takes }: Cmdlet, source: Source) =>
  takes === 'text' ? source !== 'files' : takes === 'things' && source === 'anything';

/** The paths among the words of a PowerShell command, found the way PowerShell gives words to options. */
function cmdletPaths({ options, order }: Cmdlet, words: ShellWord[]): string[] | null {
  const lists: ShellWord[][] = [];
  for (const word of words) {
    if (word.listed) lists.at(-1)?.push(word);
    else lists.push([word]);
  }
  const given = new Map<string, WordKind>();
  const values: { kind: WordKind; list: ShellWord[] }[] = [];
  const free: ShellWord[][] = [];
  for (let at = 0; at < lists.length; at += 1) {
    const list = lists[at]!;
    if (!isOption(list)) {
      free.push(list);
      continue;
    }
    const name = optionNamed(list[0]!.text.slice(1).toLowerCase(), options);
    const kind = options.get(name);
    if (!kind || list.length > 1 || given.has(name)) return null;
    if (kind === 'switch') continue;
    at += 1;
    const value = lists[at];
    if (!value || isOption(value)) return null;
    given.set(name, kind);
    values.push({ kind, list: value });
  }
  const places = order.filter(name => !given.has(name)).map(name => options.get(name) as WordKind);
  const spare = places.at(-1);
  if (free.length > 0 && !spare) return null;
  for (const [at, list] of free.entries()) values.push({ kind: places[at] ?? spare!, list });
  return pathsIn(values.flatMap(({ kind, list }) => list.map(word => ({ kind, text: word.text }))));
}

/** "-5" and "---" are values. */
const isOption = ([first]: ShellWord[]) => !first!.quoted && /^-(?:[\p{L}_?]|-?$)/u.test(first!.text);

/** The beginning of a name is enough when no other begins like that. */
function optionNamed(written: string, options: Cmdlet['options']): string {
  if (options.has(written)) return written;
  const [name, ...others] = [...options.keys()].filter(each => each.startsWith(written));
  return name !== undefined && others.length === 0 ? name : written;
}

function programPaths({ options, first, rest }: Program, words: ShellWord[], platform: PlatformKind) {
  if (!arriveUnchanged(words, platform)) return null;
  const targets: { kind: WordKind; text: string }[] = [];
  let patternGiven = false;
  for (const { text, quoted } of words) {
    // /bin/sh puts file names for a pattern, and a file may be named like an option.
    if (platform === 'posix' && !quoted && /^[*?[]/.test(text) && !options.test('--any')) return null;
    if (options.test(text)) patternGiven ||= /^\/c:/i.test(text);
    else if (!rest || text.startsWith('-') || (platform === 'win32' && text.startsWith('/'))) return null;
    else targets.push({ kind: rest, text });
  }
  if (first && !patternGiven && targets[0]) targets[0].kind = first;
  return pathsIn(targets);
}

function pathsIn(values: { kind: WordKind; text: string }[]): string[] | null {
  if (values.some(({ kind, text }) => kind === 'name' && !/^[\w.*?-]+$/.test(text))) return null;
  return values.filter(({ kind }) => kind === 'path').map(({ text }) => text);
}

/**
 * Whether a program gets its words as they are written: Windows PowerShell joins them to one line without care for
 * quotes inside them, and a list loses its form.
 */
export const arriveUnchanged = (words: ShellWord[], platform: PlatformKind): boolean =>
  platform === 'posix' ||
  (reachGitUnchanged(words, platform) && !words.some(({ text }) => /[&|<>]/.test(text)));

/** Git is no batch file, to which some signs mean something. */
function reachGitUnchanged(words: ShellWord[], platform: PlatformKind): boolean {
  if (platform === 'posix') return true;
  const isPlain = (text: string) => /^[\x20-\x7e\p{L}\p{M}\p{N}]+$/u.test(text) && !looksLikeQuote.test(text);
  return keepApart(words, platform) && words.every(({ text, listed }) => isPlain(text) && !listed);
}

/** Whether a program gets as many words as are written, whatever other signs they hold. */
export const keepApart = (words: ShellWord[], platform: PlatformKind): boolean =>
  platform === 'posix' ||
  !words.some(({ text }) => text.includes('"') || (text.endsWith('\\') && /\s/.test(text)));

/** Programs that know no Unicode get a plain quote for some of these letters. */
const looksLikeQuote = /["\u02b0-\u02ff]|\u030e/;

/** No other machine, no registry, no environment ("env:"), no name that Windows would read in another way. */
function isPlainPath(path: string, platform: PlatformKind): boolean {
  if (platform === 'posix') return path !== '';
  // \??\ leads to devices and other machines, as two slashes do.
  if (path.trim() !== path || path === '' || /^[\\/][\\/?]/.test(path)) return false;
  const names = path.replace(/^[a-z]:/i, '').split(/[\\/]/);
  return !names.some(name => /[:"<>|\x00-\x1f]/.test(name) || /^(?!\.{1,2}$)[. ]+$/.test(name));
}

/** Whether a command lists files or shows what they hold: the agent has better tools for that. */
export function readsFilesByShell(command: string, platform?: PlatformKind): boolean {
  const reading = commandParts(command, platform)?.map(part => part.reading) ?? [];
  return reading.every(step => step !== null) && reading.some(step => step.use === 'contents');
}
