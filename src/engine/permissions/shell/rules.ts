import type { PlatformKind } from '../../../shared/paths.ts';
import { wildcardMatches } from '../../places/globs.ts';
import { readPlainCommand, splitShellCommand } from './powershell-scanner.ts';
import { byCmdletName, spellingsOf, startedCommands } from './started-commands.ts';

const collapseSpaces = (text: string) => text.trim().replace(/\s+/g, ' ');

/**
 * A specifier "git:*" covers "git" and everything that starts with "git "; any other is a pattern for the whole
 * text, which has single blanks. Case never counts.
 */
function shellRuleMatches(spec: string, command: string): boolean {
  const text = command.toLowerCase();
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
    const variants = variantsOfCall(command, platform);
    if (variants.some(text => shellRuleMatches(spec, text))) return true;
    const named = byCmdletName(spec);
    return platform === 'win32' && variants.some(text => shellRuleMatches(named, byCmdletName(text)));
  }
  const steps = readPlainCommand(command, platform) ?? [];
  return steps.length > 0 && steps.every(step => shellRuleMatches(spec, step.text));
}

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

/** Every text in which a deny or ask rule looks for its command. */
function shellRuleVariants(command: string, platform?: PlatformKind, depth = 0): string[] {
  const plain = readPlainCommand(command, platform) !== null;
  const found = new Set([command, ...splitShellCommand(command)]);
  // A backtick in a name, "de`l", changes nothing for PowerShell.
  for (const form of new Set([command, command.replace(/`\r?\n/g, ' ').replaceAll('`', '')])) {
    for (const part of form.split(/\$\(|@\(|[{}()]/)) {
      // Where the text is not understood, a quote may hide a separator that counts.
      const pieces = [...splitShellCommand(part), ...(plain ? [] : part.split(/[;|&\r\n]/))];
      for (const piece of pieces) found.add(piece);
    }
  }
  const texts = new Set([...found].flatMap(spellingsOf).map(collapseSpaces));
  for (const text of [...texts]) {
    texts.add(text.replace(/ ?[\d*]?>.*$/s, ''));
    if (depth === deepest) continue;
    for (const started of startedCommands(text)) {
      for (const variant of shellRuleVariants(started, platform, depth + 1)) texts.add(variant);
    }
  }
  texts.delete('');
  return [...texts];
}
