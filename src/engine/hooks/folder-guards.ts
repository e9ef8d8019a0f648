import { existsSync } from 'node:fs';
import { basename, relative, resolve } from 'node:path';
import { isExistingFile } from '../../node/programs/find-command.ts';
import { lastRan, type RanHook } from '../../node/settings/agreements.ts';
import { mergeHookLayers } from '../../node/settings/hook-layers.ts';
import type { LayeredConfig } from '../../node/settings/layers.ts';
import { localConfigPath, projectConfigPath } from '../../node/settings/paths.ts';
import { isInside } from '../../shared/paths.ts';
import type { HookEntry, HookEvent, HooksConfig } from '../settings/engine-settings.ts';
import { parseHooksConfig } from './config.ts';
import type { HookOutcome } from './result.ts';

/** Their hooks can forbid something. */
const guardEvents = ['PreToolUse', 'UserPromptSubmit'] as const satisfies HookEvent[];

/**
 * The hooks of the folder's own settings that can forbid something. While others wait there for the user's yes, those
 * that ran last go on: nobody knows which of them the new ones are to replace.
 */
export function folderGuards(dataDir: string, folder: string, config: LayeredConfig): RanHook[] {
  const { project, local } = config.layers;
  const own = parseHooksConfig(mergeHookLayers([project?.hooks, local?.hooks]));
  const now = guardEvents.flatMap(event =>
    (own[event] ?? []).map(hook => ({ event, ...hook, files: filesIn(hook.command, folder) })),
  );
  const open = guardEvents.filter(event => newHookWaits(folder, config, event));
  if (open.length === 0) return now;
  const last = lastRan(dataDir, folder).filter(
    hook =>
      open.some(event => event === hook.event) &&
      !now.some(other => other.event === hook.event && isSameHook(other, hook)),
  );
  return [...now, ...last];
}

/** The folder's settings bring a hook of this kind that the user has yet to agree to, or cannot be read. */
export function newHookWaits(folder: string, { unagreed, layers }: LayeredConfig, event: string): boolean {
  const files = { project: projectConfigPath(folder), local: localConfigPath(folder) };
  return (
    unagreed.some(({ path: [section, name] }) => section === 'hooks' && (name || event) === event) ||
    (['project', 'local'] as const).some(layer => !layers[layer] && existsSync(files[layer]))
  );
}

/** All hooks that hold in a folder, with its own guards among them. */
export function withGuards(hooks: HooksConfig, guards: RanHook[]): HooksConfig {
  const all = { ...hooks };
  for (const event of guardEvents) {
    const own = guards.filter(guard => guard.event === event);
    const others = (hooks[event] ?? []).filter(hook => !own.some(guard => isSameHook(guard, hook)));
    if (own.length > 0) all[event] = [...others, ...own];
  }
  return all;
}

const isSameHook = (one: HookEntry, other: HookEntry) =>
  one.matcher === other.matcher && one.command === other.command;

const folderItself = /\$(?:PWD|\{PWD\}|\(pwd\)|\(git rev-parse --show-toplevel\))/g;

/** The files of the folder that a command names. */
function filesIn(command: string, folder: string): string[] {
  const plain = command.replace(folderItself, '.');
  const words = [...plain.split(/["']/), ...plain.replace(/["']/g, '').split(/[\s;|&<>()=]+/)];
  const paths = words.map(word => resolve(folder, word));
  const files = paths.filter(path => isInside(folder, path) && isExistingFile(path));
  return [...new Set(files.map(path => relative(folder, path)))];
}

/**
 * The file that a hook has missed. Whoever is to start a script that is not there names it, but may end as if all was
 * well: what PowerShell then ends with is 0 to Git's bash.
 */
export function missedFile(
  { files = [] }: HookEntry,
  folder: string,
  { code, stdout, stderr }: HookOutcome,
): string | undefined {
  const hasFailed = code > 0 && code !== 2;
  return files.find(
    file =>
      !existsSync(resolve(folder, file)) && (hasFailed || `${stdout}${stderr}`.includes(basename(file))),
  );
}
