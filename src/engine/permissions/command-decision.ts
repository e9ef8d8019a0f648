import type { ToolInput } from '../tools/types.ts';
import { ask, askOnce, type PermissionDecision } from './decision.ts';
import type { SessionFolder } from './session-folder.ts';
import type { Touch } from './shell/acting-commands.ts';
import { repositoryReaches } from './shell/git/programs.ts';
import type { CommandPart } from './shell/read-only.ts';
import { leaves, readingAsks } from './shell/reading-asks.ts';
import { sessionRule } from './shell/session-rule.ts';

export type CommandRules = {
  grants: readonly string[];
  /** The allow rule for one part of a command. `trusted`: the folder's own files could not have brought it. */
  allowRule: (command: string, trusted: boolean) => string | null;
  /** Whether a place needs no question of its own when a command touches it. */
  stays: (path: string, touch: Touch) => boolean;
  /** Some files are not to be read, or not without a question. */
  readRules: boolean;
  hooks: (folder: string) => string | null;
};

const programsText =
  "git would start programs, or reach machines or folders, that this repository's own settings name";

const holdsVariable = ({ words }: CommandPart) => words.some(({ variable }) => variable);

/**
 * A command runs when each of its parts would run alone. Null when all it does is read and nothing speaks against it.
 */
export function decideCommand(
  parts: CommandPart[],
  input: ToolInput,
  folder: SessionFolder,
  rules: CommandRules,
): PermissionDecision | null {
  const { platform, home } = folder;
  const readingSteps = parts.flatMap(part => part.reading ?? []);
  const reason = readingAsks(readingSteps, input, folder, rules.readRules);
  if (reason) return ask(reason.source, reason.why);

  const start = folder.startOf(input);
  const isOwnFolder = folder.same(start, folder.path);
  const isElsewhere = (path: string) => folder.otherMachine(path) !== null;
  const allowed: PermissionDecision[] = [];
  const missing: (string | null)[] = [];
  let moved = false;
  let why: string | undefined;
  for (const part of parts) {
    const { reading, text, fed } = part;
    const settled = allowed.length + missing.length === 0;
    const around = { platform, home, hooks: rules.hooks, isElsewhere, command: text, settled };
    const reached = reading?.follows ? repositoryReaches(start, reading.follows, around) : null;
    if (reached === 'objects') return ask('protected', programsText);
    if (reading && !reached) {
      moved ||= leaves(start, reading, folder);
      continue;
    }
    const { rule, earlier } = sessionRule(part, platform, rules.stays);
    // To a batch file "$PWD" is a command when the folder is called "a&calc".
    const named = platform === 'win32' && !isOwnFolder && /[&|<>%]/.test(start) && holdsVariable(part);
    // No rule speaks of what a command is fed with, nor of a folder it is taken to.
    const apart = fed || moved || named;
    const grant =
      !apart && isOwnFolder ? [rule, earlier].find(each => each && rules.grants.includes(each)) : null;
    const found = grant ?? (apart ? null : rules.allowRule(text, reached !== null));
    if (found) {
      allowed.push({ decision: 'allow', source: grant ? 'grant' : 'rule', rule: found, grantable: false });
    } else {
      missing.push(apart || !isOwnFolder ? null : rule);
      if (reached) why = programsText;
    }
  }
  if (missing.length === 0) return allowed[0] ?? null;
  const source = why ? 'protected' : 'default';
  const grants = [...new Set(missing)].filter(rule => rule !== null);
  return missing.includes(null) ? ask(source, why) : askOnce(source, grants, why);
}
