import { lstatSync, readlinkSync, realpathSync } from 'node:fs';
import { type PlatformKind, platformKind, resolvePath } from '../../shared/paths.ts';

/**
 * A share or a device: everything that starts with two slashes on Windows, except a drive spelled in full
 * (`\\?\C:\x`). Looking such a path up sends the user's name and password hash to whoever answers.
 */
export function isNetworkPath(path: string, platform = platformKind()): boolean {
  if (platform !== 'win32' || !/^[\\/]{2}/.test(path)) return false;
  return !/^..[.?][\\/][a-z]:(?:[\\/]|$)/i.test(path) || path.includes('..');
}

/** Whether a path on another machine may be looked up. */
export type MayLookUp = (path: string) => boolean;

/**
 * Where a path that may not exist yet would really lie: the real path of its deepest existing folder and the rest
 * of its names. The path itself when nothing of it exists, null when the real path cannot be worked out. A path or
 * a link that leads to a machine `mayLookUp` refuses is answered from its text alone.
 */
export function realPathThroughAncestor(
  path: string,
  platform = platformKind(),
  mayLookUp?: MayLookUp,
): string | null {
  if (mayLookUp) {
    const away = otherMachine(path, platform, mayLookUp);
    if (away) return away;
  }
  const { names, upTo } = stepsOf(path, platform);
  for (let count = names.length; count >= 0; count -= 1) {
    const found = exists(upTo(count));
    if (found === null) return null;
    if (found) return realPathOf(upTo(count), names.slice(count), platform);
  }
  return path;
}

/** The names of an absolute path, and the path that its first `count` names make. */
function stepsOf(path: string, platform: PlatformKind) {
  const separator = platform === 'win32' ? '\\' : '/';
  const root = resolvePath(path, '/', platform);
  const names = resolvePath(path, '.', platform).slice(root.length).split(separator).filter(Boolean);
  return { names, upTo: (count: number) => root + names.slice(0, count).join(separator) };
}

/** Null when the system does not say. */
function exists(path: string): boolean | null {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch (error) {
    // The path goes on below a file.
    return (error as NodeJS.ErrnoException).code === 'ENOTDIR' ? false : null;
  }
}

function realPathOf(path: string, missing: string[], platform: PlatformKind): string | null {
  try {
    const real = realpathSync.native(path);
    return missing.length === 0 ? real : resolvePath(real, `./${missing.join('/')}`, platform);
  } catch {
    return null;
  }
}

/**
 * The place on another machine that a path leads to, found without looking there; null when it stays here or
 * `mayLookUp` accepts the place.
 */
export function otherMachine(path: string, platform: PlatformKind, mayLookUp: MayLookUp): string | null {
  let current = platform === 'win32' ? path : null;
  // Windows follows no more links than this in one path.
  for (let links = 0; current !== null && links < 64; links += 1) {
    if (isNetworkPath(current, platform) && !mayLookUp(current)) return current;
    current = throughFirstLink(current);
  }
  return null;
}

/** The path with its first link replaced by what the link names; null when it holds none. */
function throughFirstLink(path: string): string | null {
  const { names, upTo } = stepsOf(path, 'win32');
  try {
    for (let count = 1; count <= names.length; count += 1) {
      const status = lstatSync(upTo(count), { throwIfNoEntry: false });
      if (!status) return null;
      if (!status.isSymbolicLink()) continue;
      const target = resolvePath(upTo(count - 1), readlinkSync(upTo(count)), 'win32');
      return resolvePath(target, `./${names.slice(count).join('/')}`, 'win32');
    }
  } catch {
    // Not to be looked at, so the real path fails as well.
  }
  return null;
}

/** A second name of the file may lie anywhere, so writing it here writes there. */
export function isHardLinkedFile(path: string): boolean {
  try {
    const status = lstatSync(path);
    return status.isFile() && status.nlink > 1;
  } catch {
    return false;
  }
}
