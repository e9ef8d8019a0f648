import { createReadStream } from 'node:fs';
import { lstat, realpath, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { gitRootAndBranch } from '../../../node/programs/git.ts';
import { readableText } from '../../../node/text-encoding.ts';
import { comparablePath, isInside, type PlatformKind, resolvePath } from '../../../shared/paths.ts';
import { otherMachine } from '../../places/paths.ts';

const byteLimit = 32_768;

/** What decides whether a file may be read without a question. */
export type InstructionGuard = {
  /** Real folders that a link may lead into. */
  roots: string[];
  platform: PlatformKind;
  readDenied: (path: string) => boolean;
};

/** The root of the repository around a folder, or the folder itself outside of any. */
export async function projectRoot(folder: string): Promise<{ root: string; branch: string | null }> {
  const { root, branch } = await gitRootAndBranch(folder);
  // Git tells the real path: the same place under another name would be read twice.
  const same = root === null || (await realPath(root)) === (await realPath(folder));
  return { root: same ? folder : root, branch };
}

/** In the order in which they are read: the later ones stand closer to the work. */
export function instructionFilePaths(
  dataDir: string,
  root: string,
  folder: string,
  platform: PlatformKind,
): string[] {
  const paths = [
    resolvePath(dataDir, 'ORU.md', platform),
    ...[root, folder].flatMap(place =>
      ['AGENTS.md', 'ORU.md'].map(name => resolvePath(place, name, platform)),
    ),
  ];
  const places = paths.map(path => comparablePath(path, platform));
  return paths.filter((_path, index) => places.indexOf(places[index]!) === index);
}

/** The texts of the files for the model. Files that were left out for safety add their names to `skipped`. */
export async function readInstructionFiles(
  paths: string[],
  skipped: string[],
  guard: InstructionGuard,
): Promise<string> {
  const blocks: string[] = [];
  for (const path of paths) {
    if (await skipInstructionFile(path, guard)) {
      skipped.push(basename(path));
      continue;
    }
    const file = await readStart(path);
    if (!file) continue;
    const note = file.whole ? '' : '\n[truncated at 32 KiB]';
    blocks.push(`<instructions file="${path}">\n${file.text}${note}\n</instructions>`);
  }
  return blocks.join('\n\n');
}

/** A file that is not there is not skipped: reading it finds nothing. */
async function skipInstructionFile(
  path: string,
  { roots, platform, readDenied }: InstructionGuard,
): Promise<boolean> {
  const inRoots = (place: string) => roots.some(root => isInside(root, place, platform));
  const status = await lstat(path).catch(() => null);
  if (!status) return false;
  if (status.isSymbolicLink()) {
    // On another machine not even the look at the target would be harmless.
    if (otherMachine(path, platform, inRoots)) return true;
    const target = await realpath(path).catch(() => null);
    if (target === null || !inRoots(target) || readDenied(target)) return true;
    if (!(await stat(target).catch(() => null))?.isFile()) return true;
  } else if (!status.isFile()) {
    return true;
  }
  return readDenied(path);
}

export function skippedInstructionsNotice(names: string[]): string {
  const distinct = [...new Set(names)].join(', ');
  return `instruction files not loaded (a link out of the folder, or a Read deny rule): ${distinct}`;
}

/** The instruction files of a folder, for the reports. */
export async function listInstructionFiles(
  folder: string,
  dataDir: string,
  platform: PlatformKind,
): Promise<{ path: string; bytes: number }[]> {
  const { root } = await projectRoot(folder);
  const files: { path: string; bytes: number }[] = [];
  for (const path of instructionFilePaths(dataDir, root, folder, platform)) {
    const file = await readStart(path);
    if (file) files.push({ path, bytes: Buffer.byteLength(file.text) });
  }
  return files;
}

/** Null for a file that cannot be read or says nothing. */
async function readStart(path: string): Promise<{ text: string; whole: boolean } | null> {
  try {
    // Opening anything but a file, a pipe for example, may never end.
    if (!(await stat(path)).isFile()) return null;
    const chunks: Buffer[] = [];
    for await (const chunk of createReadStream(path, { end: byteLimit })) chunks.push(chunk as Buffer);
    const bytes = Buffer.concat(chunks);
    const whole = bytes.length <= byteLimit;
    const text = readableText(bytes.subarray(0, byteLimit), !whole).replace(/^\ufeff/, '');
    return text.trim() === '' ? null : { text, whole };
  } catch {
    return null;
  }
}

export const realPath = (path: string): Promise<string> => realpath(path).catch(() => path);
