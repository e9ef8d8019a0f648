import type { PlatformKind } from '../../../shared/paths.ts';
import { wildcardMatches } from '../../places/globs.ts';
import {
  everySeparator,
  type PlainStep,
  readPlainCommand,
  splitShellCommand,
  withoutComments,
} from './powershell-scanner.ts';
import { assignedCommand, byCmdletName, isCmdlet, spellingsOf, startedCommands } from './started-commands.ts';

/** Single blanks stay untouched: a text may hold very many. */
const collapseSpaces = (text: string) => text.trim().replace(/[^\S ]\s*| \s+/g, ' ');

/**
 * A specifier "git:*" covers "git" and everything that starts with "git "; any other is a pattern for the whole
 * text, which has single blanks. Case counts as far as `inOneCase` leaves it.
 */
function shellRuleMatches(spec: string, command: string, inOneCase = lowerCase): boolean {
  const text = inOneCase(command);
  const wanted = inOneCase(spec);
  if (!wanted.endsWith(':*')) return wildcardMatches(wanted, text);
  const start = collapseSpaces(wanted.slice(0, -2));
  return text === start || text.startsWith(`${start} `) || text.startsWith(`${start}:`);
}

const lowerCase = (text: string) => text.toLowerCase();

/** To most programs "-d" and "-D", also in "-fd", are two options. Longer ones are words. */
const exceptLetters = (text: string) =>
  text.replace(
    /((?<![^\s"'])-[a-z]{1,3}(?![a-z]))|[^-]+|-/gi,
    (part, option) => option ?? part.toLowerCase(),
  );

/** An allow rule has to cover all of a command that can be read; a deny or ask rule any part of any command. */
export function shellRuleCovers(
  spec: string,
  command: string,
  list: 'allow' | 'ask' | 'deny',
  platform: PlatformKind,
): boolean {
  if (list !== 'allow') {
    const variants = variantsOfCall(command, platform);
    if (variants.some(text => shellRuleMatches(spec, text))) return true;
    const named = byCmdletName(spec);
    return platform === 'win32' && variants.some(text => shellRuleMatches(named, byCmdletName(text)));
  }
  const steps = readPlainCommand(command, platform) ?? [];
  const isOpen = /[*?]/.test(spec);
  const covers = (step: PlainStep) => {
    const inOneCase = platform === 'win32' && isCmdlet(step.words[0]!.text) ? lowerCase : exceptLetters;
    return (
      shellRuleMatches(spec, step.text, inOneCase) && !(platform === 'win32' && mayStartMore(step, isOpen))
    );
  };
  return steps.length > 0 && steps.every(covers);
}

/**
 * Whether a program may be a batch file and take a part of its words for another command. Who allowed one text as it
 * stands (`isOpen` is false) has seen all of it but what its variables hold.
 */
export function mayStartMore({ words: [program, ...args] }: PlainStep, isOpen: boolean): boolean {
  const name = program!.text;
  if (/^git$|\.exe$/i.test(name) || isCmdlet(name)) return false;
  // PowerShell puts quotes around words with blanks, and none that hold for a word with quotes of its own.
  const splits = (text: string) => /[&|<>%]/.test(text) && (!blank.test(text) || text.includes('"'));
  // One of the others holds the text of the whole command.
  const isKnown = (text: string) => !text.replaceAll(knownVariable, '').includes('$');
  return args.some(({ text, variable }) => (isOpen && splits(text)) || (variable && !isKnown(text)));
}

/** PowerShell takes a byte order mark for a letter. */
const blank = /[^\S\ufeff]/;
const knownVariable = /\$(?:env:\w+|home|pwd|true|false|null)\b/gi;

let lastCall = { command: '', platform: 'win32' as PlatformKind, variants: [] as string[] };

/** All rules are asked about one call after the other. */
function variantsOfCall(command: string, platform: PlatformKind): string[] {
  if (lastCall.command !== command || lastCall.platform !== platform) {
    lastCall = { command, platform, variants: shellRuleVariants(command, platform) };
  }
  return lastCall.variants;
}

/** Shells in shells; deeper ones are no longer looked into. */
const deepest = 3;

/** Without comments, and without the files it reads and writes. */
const commandAlone = (text: string) => withoutComments(text).replace(redirection, ' ');
const redirection = /[\d*]?(?:>>?|<)(?:&\d|\s*(?:"[^"]*"|'[^']*'|[^\s"';|&]+))/g;

/** Every text in which a deny or ask rule looks for its command. */
function shellRuleVariants(command: string, platform: PlatformKind): string[] {
  const texts = new Set<string>();
  const seen = new Set([command]);
  let waiting = [command];
  for (let depth = 0; depth <= deepest; depth += 1) {
    const spelled = new Set(waiting.flatMap(each => commandsIn(each, platform)).flatMap(spellingsOf));
    for (const text of new Set([...spelled].map(collapseSpaces))) {
      texts.add(text).add(text.replace(/ ?[\d*]?>.*$/s, ''));
    }
    const started = new Set([...spelled].flatMap(startedCommands).map(text => text.trim()));
    waiting = [...started].filter(text => !seen.has(text));
    for (const text of waiting) seen.add(text);
  }
  texts.delete('');
  return [...texts];
}

/** The whole text, and every part of it that may be a command. */
function commandsIn(written: string, platform: PlatformKind): string[] {
  // PowerShell takes both for blanks.
  const command = written.replace(/[\u0085\0]/g, ' ');
  const steps = readPlainCommand(command, platform);
  const holdsVariable = steps?.some(({ words }) => words.some(({ variable }) => variable));
  // Many lines that a variable keeps may be run later.
  const plain = steps !== null && !(holdsVariable && /@["'][ \t]*\r?\n/.test(command));
  const found = new Set<string>();
  // Another shell may be given several lines.
  const add = (text: string) => found.add(text.trim().replace(/[^\S \n][^\S\n]*| [^\S\n]+/g, ' '));
  // Those of a block may hold brackets in their strings, which cut the text apart below.
  for (const { text } of steps ?? []) add(text);
  // A backtick in a name, "de`l", changes nothing for PowerShell.
  const forms = [command, command.replace(/`\r?\n/g, ' ').replaceAll('`', '')];
  for (const form of new Set([...forms, ...forms.map(commandAlone)])) {
    for (const part of new Set([form, ...form.split(/\$\(|@\(|[{}()]/)])) {
      add(part);
      const pieces = [...splitShellCommand(part), ...splitShellCommand(part, everySeparator)];
      // Where the text is not understood, a quote may hide a separator that counts.
      if (!plain) pieces.push(...part.split(/[;|&\r\n]/));
      for (const piece of new Set(pieces)) {
        add(piece);
        add(commandAlone(piece));
      }
    }
  }
  for (const text of [...found]) add(assignedCommand(text));
  return [...found];
}
