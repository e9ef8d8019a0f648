import { comparablePath, type PlatformKind, resolvePath } from '../../../shared/paths.ts';
import { type PlainStep, readPlainCommand } from './powershell-scanner.ts';
import { type ReadingStep, readingStep } from './read-only.ts';

/**
 * The sub-commands that an allow rule has to speak for. Many commands first go to the folder they are in already and
 * shorten their output in the end: that never needs a question, and a rule for the command between would not hold.
 */
export function ruledSteps(command: string, folder: string, platform: PlatformKind): PlainStep[] {
  const steps = readPlainCommand(command, platform) ?? [];
  let end = steps.length;
  while (end > 1 && readingStep(steps[end - 1]!, platform)?.use === 'nothing') end -= 1;
  const first = end > 1 ? readingStep(steps[0]!, platform) : null;
  return steps.slice(first && staysIn(folder, first, platform) ? 1 : 0, end);
}

/** Changes the folder to the one it runs in. */
export function staysIn(
  folder: string,
  { use, paths: [path] }: ReadingStep,
  platform: PlatformKind,
): boolean {
  if (use !== 'folder' || path === undefined) return false;
  const target = resolvePath(folder, path, platform);
  return comparablePath(target, platform) === comparablePath(folder, platform);
}
