import { type FileHandle, lstat, mkdir, open, unlink } from 'node:fs/promises';
import { dirname } from 'node:path';
import { type PlatformKind, platformKind } from '../../../shared/paths.ts';
import { isPassedUnseen, type MayLookUp, otherMachine, realPathThroughAncestor } from '../../places/paths.ts';
import type { WriteTarget } from '../types.ts';
import { overwrite, type WrittenText } from './overwrite.ts';

export const pathChangedDenial =
  'denied: the path changed while it was checked (a folder on it became a link) — check the path and try again';

export class PathChangedError extends Error {
  override readonly name = 'PathChangedError';

  constructor(path: string, code?: string) {
    const change = 'a folder on it became a link, or the file is linked elsewhere';
    const advice = 'nothing was written; check the path and try again';
    const detail = code ? ` (${code})` : '';
    super(`cannot write ${path}: the path changed after it was checked (${change}) — ${advice}${detail}`);
  }
}

/**
 * What a write to the path would change now. Nobody may have approved the call yet, so other machines are not
 * asked about the path unless `mayLookUp` accepts it.
 */
export async function captureWriteTarget(
  path: string,
  platform: PlatformKind = platformKind(),
  mayLookUp: MayLookUp = () => false,
): Promise<WriteTarget> {
  const elsewhere = otherMachine(path, platform, mayLookUp);
  if (elsewhere !== null) return { path: elsewhere, links: 0 };
  const real = realPathThroughAncestor(path, platform) ?? path;
  const status = await lstat(real, { bigint: true }).catch(() => null);
  if (!status?.isFile()) return { path: real, links: 0 };
  return { path: real, links: Number(status.nlink), device: status.dev, inode: status.ino };
}

export function sameWriteTarget(a: WriteTarget, b: WriteTarget): boolean {
  return a.path === b.path && a.links === b.links && a.device === b.device && a.inode === b.inode;
}

/**
 * Writes the text only when the open file is the one the target names. A file that fails the test is not changed, and
 * one that was made here for nothing is not left behind. `guard` fails when the text that is there has to stay.
 */
export async function writeLinkSafe(
  target: WriteTarget,
  text: string,
  createParents: boolean,
  guard: (digest: string) => void,
  keepEnds: boolean,
): Promise<WrittenText> {
  const { path } = target;
  if (createParents) await mkdir(dirname(path), { recursive: true });
  const { file, created } = await openWithoutChange(path);
  try {
    await refuseOtherFile(file, target);
    return overwrite(file.fd, text, created ? () => {} : guard, keepEnds, path);
  } catch (error) {
    if (created) await removeCreated(file, path);
    throw error;
  } finally {
    await file.close();
  }
}

async function openWithoutChange(path: string): Promise<{ file: FileHandle; created: boolean }> {
  try {
    return { file: await open(path, 'wx+'), created: true };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    return { file: await open(path, 'r+'), created: false };
  }
}

async function refuseOtherFile(file: FileHandle, { path, links, device, inode }: WriteTarget) {
  const refusal = (error?: NodeJS.ErrnoException) => new PathChangedError(path, error?.code);
  const status = (place: string) =>
    lstat(place, { bigint: true }).catch(error => {
      if (place !== path && isPassedUnseen(error)) return null;
      throw refusal(error);
    });
  for (let place = path, below = ''; place !== below; place = dirname(place)) {
    if ((await status(place))?.isSymbolicLink()) throw refusal();
    below = place;
  }
  const opened = await file.stat({ bigint: true });
  const approved = inode === undefined || isSameFile(opened, { dev: device, ino: inode });
  const linkedMore = opened.nlink > Math.max(links, 1);
  if (!approved || linkedMore || !isSameFile(opened, (await status(path))!)) throw refusal();
}

type FileIdentity = { dev: bigint | undefined; ino: bigint };
const isSameFile = (a: FileIdentity, b: FileIdentity) => a.dev === b.dev && a.ino === b.ino;

/** Where the path leads elsewhere by now, the file there is not ours to remove. */
async function removeCreated(file: FileHandle, path: string) {
  const named = await lstat(path, { bigint: true }).catch(() => null);
  if (named && isSameFile(named, await file.stat({ bigint: true }))) await unlink(path);
}
