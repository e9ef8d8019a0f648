import type { PlatformKind } from '../../../../shared/tools/paths.ts';
import { wildcardMatches } from '../globs.ts';
import { readPlainCommand, splitShellCommand } from '../powershell-scanner.ts';

export const collapseSpaces = (text: string) => text.trim().replace(/\s+/g, ' ');

/**
 * A specifier "git:*" covers "git" and everything that starts with "git "; any other is a pattern for the whole
 * text. Case and the number of blanks never count.
 */
export function shellRuleMatches(spec: string, command: string): boolean {
  const text = collapseSpaces(command).toLowerCase();
  const wanted = spec.toLowerCase();
  if (!wanted.endsWith(':*')) return wildcardMatches(wanted, text);
  const start = collapseSpaces(wanted.slice(0, -2));
  return text === start || text.startsWith(`${start} `) || text.startsWith(`${start}:`);
}

/** An allow rule has to cover all of a command that can be read; a deny or ask rule any part of any command. */
export function shellRuleCovers(
  spec: string,
  command: string,
  list: 'allow' | 'ask' | 'deny',
  platform: PlatformKind,
): boolean {
  if (list !== 'allow') {
    return shellRuleVariants(command, platform).some(text => shellRuleMatches(spec, text));
  }
  const steps = readPlainCommand(command, platform) ?? [];
  return steps.length > 0 && steps.every(step => shellRuleMatches(spec, step.text));
}

/** Every text in which a deny or ask rule looks for its command. */
export function shellRuleVariants(command: string, platform?: PlatformKind): string[] {
  const plain = readPlainCommand(command, platform) !== null;
  const found = new Set([command, ...splitShellCommand(command)]);
  // A backtick in a name, "de`l", changes nothing for PowerShell.
  for (const form of new Set([command, command.replace(/`\r?\n/g, ' ').replaceAll('`', '')])) {
    for (const part of form.split(/\$\(|@\(|[{}()]/)) {
      // Where the text is not understood, a quote may hide a separator that counts.
      const pieces = [...splitShellCommand(part), ...(plain ? [] : part.split(/[;|&\r\n]/))];
      for (const piece of pieces) found.add(piece.replace(/^\s*&\s*/, ''));
    }
  }
  const texts = [...found].flatMap(text => [text, byBareName(text)]).map(collapseSpaces);
  return [...new Set(texts)].filter(text => text !== '');
}

/** `"C:\Program Files\Git\git.exe" push` as `git push`. */
function byBareName(text: string): string {
  const [, quoted, bare = quoted ?? '', rest = ''] =
    /^\s*(?:["']([^"']*)["']|([^\s"']+))(.*)$/s.exec(text) ?? [];
  const name = bare.replace(/^.*[\\/]/s, '').replace(/\.exe$/i, '');
  return name === '' ? text : name + rest;
}
