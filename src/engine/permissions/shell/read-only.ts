import { type PlatformKind, platformKind } from '../../../shared/paths.ts';
import { type Cmdlet, type Program, readOnlyCommand, type Use, type WordKind } from './commands.ts';
import { gitTargets } from './git.ts';
import { type PlainStep, readPlainCommand, type ShellWord } from './powershell-scanner.ts';
import { shellLaunchers } from './started-commands.ts';

/** One sub-command that only reads. */
export type ReadingStep = {
  use: Use;
  git: boolean;
  /** Every word that may name a file or folder. */
  paths: string[];
};

/**
 * What a command reads, or null when it is not certain that it only reads. Certain is what is made of plain words
 * alone, each of them known: whatever PowerShell or a program might understand in another way is left to the user.
 */
export function readingSteps(command: string, platform = platformKind()): ReadingStep[] | null {
  const steps = readPlainCommand(command, platform);
  if (!steps || steps.length === 0) return null;
  const found = steps.map(step => readingStep(step, platform));
  return found.every(step => step !== null) ? found : null;
}

export function readingStep({ words }: PlainStep, platform: PlatformKind): ReadingStep | null {
  if (words.some(word => word.variable)) return null;
  const [{ text: name }] = words as [ShellWord];
  if (name === 'git' || (platform === 'win32' && /^git(?:\.exe)?$/i.test(name))) {
    const paths = arriveUnchanged(words, platform) ? gitTargets(words, platform) : null;
    return paths && { use: 'facts', git: true, paths };
  }
  const command = readOnlyCommand(name, platform);
  if (!command) return null;
  const args = words.slice(1);
  const paths = 'order' in command ? cmdletPaths(command, args) : programPaths(command, args, platform);
  return paths?.every(path => isPlainPath(path, platform)) ? { use: command.use, git: false, paths } : null;
}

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
    const name = list[0]!.text.slice(1).toLowerCase();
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

const isOption = ([first]: ShellWord[]) => !first!.quoted && first!.text.startsWith('-');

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
function arriveUnchanged(words: ShellWord[], platform: PlatformKind): boolean {
  if (platform === 'posix') return true;
  return words.every(({ text, listed }) => {
    const plain = /^[\x20-\x7e\p{L}\p{M}\p{N}]+$/u.test(text) && !looksLikeSign.test(text);
    return plain && !listed && !(text.includes(' ') && text.endsWith('\\'));
  });
}

/** Programs that know no Unicode get a plain quote for some of these letters. */
const looksLikeSign = /["&|<>\u02b0-\u02ff]|\u030e/;

/** No other machine, no registry, no environment ("env:"), no name that Windows would read in another way. */
function isPlainPath(path: string, platform: PlatformKind): boolean {
  if (platform === 'posix') return path !== '';
  // \??\ leads to devices and other machines, as two slashes do.
  if (path.trim() !== path || path === '' || /^[\\/][\\/?]/.test(path)) return false;
  const names = path.replace(/^[a-z]:/i, '').split(/[\\/]/);
  return !names.some(name => /[:[\]"<>|\x00-\x1f]/.test(name) || /^(?!\.{1,2}$)[. ]+$/.test(name));
}

export const isReadOnlyShellCommand = (command: string, platform?: PlatformKind): boolean =>
  readingSteps(command, platform) !== null;

/** Whether a command lists files or shows what they hold: the agent has better tools for that. */
export function readsFilesByShell(command: string, platform?: PlatformKind): boolean {
  return readingSteps(command, platform)?.some(step => step.use === 'contents') ?? false;
}

/** Holds more than plain words, so that no allow rule can speak for it. */
export const isComplexShellCommand = (command: string, platform?: PlatformKind): boolean =>
  readPlainCommand(command, platform) === null;

/** Whether a rule that names the beginning of the command would say what it lets through. */
export function isSuggestableShellCommand(command: string, platform?: PlatformKind): boolean {
  const steps = readPlainCommand(command, platform) ?? [];
  return (
    steps.length > 0 &&
    steps.every(({ words: [first] }) => {
      const name = first!.text.toLowerCase().replace(/^.*[\\/]|\.exe$/g, '');
      return !name.startsWith('$') && !shellLaunchers.has(name);
    })
  );
}
