import { comparablePath, isInside, type PlatformKind, resolveToolPath } from '../../shared/paths.ts';
import { coveringGlobMatcher } from './globs.ts';

/**
 * Path rules as plain data: each is an absolute pattern, so that a search worker can hold the Read deny rules and
 * match them itself. Nothing here touches the file system.
 */

/** Covers every path. */
export const everyPath = '**';

/** The path part of a rule, seen from the session's folder. */
export function pathPattern(spec: string, folder: string, home: string, platform: PlatformKind): string {
  const windows = platform === 'win32';
  // Behind however many slashes, a drive is that drive.
  const [, drive, below = ''] = (windows && /^[\\/]*([a-z]:)[\\/]*(.*)$/is.exec(spec)) || [];
  if (drive) return comparablePath(`${drive}/${below}`, platform);
  // Windows has no root above its drives: there, two slashes and a name are a share.
  const isShare = windows && /^(?:\/\/|\\\\)[^\\/]+[\\/]/.test(spec);
  return comparablePath(isShare ? spec : resolveToolPath(spec, folder, home, platform), platform);
}

/**
 * `pattern` comes from `pathPattern`; the path is absolute. A pattern covers everything below what it matches, also where
 * the disk holds the Hangul of a name in pieces.
 */
export function pathPatternMatches(pattern: string, path: string, platform: PlatformKind): boolean {
  if (pattern === everyPath) return true;
  const wanted = comparablePath(path, platform).normalize();
  const composed = pattern.normalize();
  if (!/[*?]/.test(composed)) return isInside(composed, wanted, platform);
  return coveringGlobMatcher(composed)(wanted);
}

/** Whether a Read deny rule closes the path, which must be a real path: links are not followed here. */
export function isClosedPath(patterns: readonly string[], path: string, platform: PlatformKind): boolean {
  return patterns.some(pattern => pathPatternMatches(pattern, path, platform));
}
