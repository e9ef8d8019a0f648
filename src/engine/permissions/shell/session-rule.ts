import type { PlatformKind } from '../../../shared/paths.ts';
import { escapeUnsafe } from '../../../shared/text/safe-text.ts';
import { actingCommand, type Touch } from './acting-commands.ts';
import type { PlainStep, ShellWord } from './powershell-scanner.ts';
import { arriveUnchanged, keepApart } from './read-only.ts';
import { mayStartMore } from './rules.ts';

export type SessionRule = {
  /** What a yes for the session grants; null when nothing would say what it lets through. */
  rule: string | null;
  /** Yeses once covered whole programs. Such a one still holds for a command that changes files of the folder. */
  earlier: string | null;
};

/** A longer rule could not be taken back in the settings. */
export const longestRule = 950;
const plainPath = /^(?:[a-z]:)?[\p{L}\p{M}\p{N}_./\\+@-]+$/iu;

/** `stays`: whether a place that a command touches needs no question of its own. */
export function sessionRule(
  step: PlainStep,
  platform: PlatformKind,
  stays: (path: string, touch: Touch) => boolean,
): SessionRule {
  const { text, words } = step;
  const [program, target] = words as [ShellWord, ShellWord?];
  // Only behind a folder are other letters no other spelling of a known name.
  const isProgram = plainPath.test(program.text) && /^[\w.+@-]+$|[\\/]/.test(program.text);
  const command = isProgram ? actingCommand(step) : null;
  if (!command) return { rule: null, earlier: null };
  const changes = command.touch !== 'names';
  // "env:PATH" and "HKCU:\x" are no files, but the same commands change them.
  const unknown = changes && platform === 'win32' ? /^~|(?<!^[a-z]):(?!\s)/i : /^~/;
  const home = command.places.every(
    word =>
      !holdsVariable(word) &&
      pathsIn(word.text).every(path => !unknown.test(path) && stays(path, command.touch)),
  );
  if (!home && (changes || command.git)) return { rule: null, earlier: null };

  // What is no git may be a batch file, to which these signs mean something.
  const arrives = command.git
    ? keepApart(words, platform)
    : arriveUnchanged(words, platform) &&
      (platform === 'posix' || !words.some(word => !/\s/.test(word.text) && /[()^%]/.test(word.text)));
  const tells = home && arrives && !command.open && target !== undefined && isPlainTarget(target, platform);
  const begins = tells && !namesMore(step, command.touch, platform);
  const spec = begins ? `${program.text} ${target.text}:*` : text;
  const shown = spec.replace(/[\n\t]/g, ' ');
  // A rule reads "*" and "?" as anything, and nobody can check what cannot be seen.
  const fits =
    (begins || !/[*?]/.test(text)) &&
    !(platform === 'win32' && mayStartMore(step, false)) &&
    escapeUnsafe(shown) === shown &&
    spec.length < longestRule;
  return {
    rule: fits ? `PowerShell(${spec})` : null,
    earlier: changes && !command.open ? `PowerShell(${program.text}:*)` : null,
  };
}

/** What stands behind one, "$true.x\y", may be another word. */
const holdsVariable = ({ text, variable }: ShellWord) =>
  variable && text.replace(/\$(?:true|false|null)$/i, '').includes('$');

/** Also of "--out=..\x", "-Path:..\x" and "-o..\x". */
function pathsIn(text: string): string[] {
  const value = /^-[\w-]*[:=](.*)$/s.exec(text)?.[1] ?? text.replace(/^-\w?/, '');
  return [value, ...value.split('=').slice(1)].filter(path => path !== '');
}

const isOption = (text: string, platform: PlatformKind) =>
  text.startsWith('-') || (platform === 'win32' && text.startsWith('/'));

const isPlainTarget = ({ text, quoted }: ShellWord, platform: PlatformKind) =>
  !quoted && plainPath.test(text) && !isOption(text, platform);

/** A yes to changing one file is none to changing the next, which may be the one that counts. */
function namesMore({ words }: PlainStep, touch: Touch, platform: PlatformKind): boolean {
  const rest = words.slice(2);
  if (rest[0]?.listed) return true;
  const isCmdlet = platform === 'win32' && !/\.exe$/i.test(words[0]!.text);
  if (touch === 'writes') return isCmdlet && rest.some(({ text }) => /^-(?:pat|psp|l|fi)/i.test(text));
  // A PowerShell command gives words to its options.
  const isValue = (at: number) => isCmdlet && rest[at - 1]?.text.startsWith('-');
  return touch === 'deletes' && rest.some(({ text }, at) => !text.startsWith('-') && !isValue(at));
}
