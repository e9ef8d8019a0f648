import { existsSync, lstatSync } from 'node:fs';
import { join } from 'node:path';
import { type FolderEntry, folderEntries } from '../../node/folder-entries.ts';
import { isExistingFile } from '../../node/programs/find-command.ts';
import { gitFiles } from '../../node/programs/git.ts';
import { platformKind } from '../../shared/paths.ts';
import { mentionGatherCap, mentionPickerList } from '../../shared/prompt/mentions.ts';
import { compareCodePoints } from '../../shared/text/code-points.ts';
import { otherMachine } from '../places/paths.ts';
import { alwaysIgnored, GitignoreMatcher } from './gitignore.ts';

export type Candidates = { paths: string[]; partial: boolean };

/** Runs in a worker: a walk looks at every folder without a pause. */
export async function gatherCandidates(folder: string): Promise<Candidates> {
  const files = new Set<string>();
  await addFolder(folder, '', files);
  const { paths, cut } = mentionPickerList([...files]);
  // An empty repository inside the folder is listed as a folder, and found again as its own parent.
  return { paths: [...new Set(paths)], partial: cut || files.size >= mentionGatherCap };
}

async function addFolder(root: string, top: string, files: Set<string>): Promise<void> {
  if (!(await addRepository(root, top, files))) await walkWorkspaceFiles(root, top, files);
}

/**
 * What git lists of a repository and of those inside it, as far as it is on disk. False when git cannot speak for it.
 */
async function addRepository(root: string, parent: string, files: Set<string>): Promise<boolean> {
  const listed = await gitFiles(join(root, parent));
  const entryOf = folderReader(join(root, parent));
  for (const name of listed ?? []) {
    if (files.size >= mentionGatherCap) break;
    // A submodule is listed like a file, any other repository with a slash.
    const path = name.replace(/\/$/, '');
    const entry = entryOf(path);
    if (!entry) continue;
    const inner = `${parent}${path}/`;
    files.add(entry.isDirectory() ? inner : parent + path);
    const isRepository = entry.isDirectory() && existsSync(join(root, inner, '.git'));
    if (isRepository) await addFolder(root, inner, files);
  }
  return listed !== null;
}

/** Gives null for what is not there. Each folder is read once: a look at every file would take far longer. */
function folderReader(root: string): (path: string) => Pick<FolderEntry, 'isDirectory'> | null {
  const folders = new Map<string, Map<string, FolderEntry>>();
  return path => {
    const start = path.lastIndexOf('/') + 1;
    const folder = path.slice(0, start);
    let entries = folders.get(folder);
    entries ??= new Map(entriesOf(join(root, folder)).map(entry => [entry.name, entry]));
    folders.set(folder, entries);
    return entries.size === 0 ? null : (entries.get(path.slice(start)) ?? statusOf(join(root, path)));
  };
}

/** Git may know a file by another letter case than the disk. */
function statusOf(path: string) {
  try {
    return lstatSync(path);
  } catch {
    return null;
  }
}

/** The files of a folder that git cannot list, without what its own .gitignore leaves out. */
async function walkWorkspaceFiles(root: string, top: string, files: Set<string>): Promise<void> {
  const ignored = new GitignoreMatcher(join(root, top, '.gitignore'));

  async function visit(parent: string): Promise<void> {
    const entries = entriesOf(join(root, parent)).sort((a, b) => compareCodePoints(a.name, b.name));
    const has = (name: string) => entries.some(entry => entry.name === name);
    if (parent !== top && has('.git')) return addFolder(root, parent, files);
    // What git keeps for the work trees beside it.
    if (parent !== top && ['HEAD', 'objects', 'refs'].every(has)) return;
    for (const entry of entries) {
      if (files.size >= mentionGatherCap) return;
      // For work trees, ".git" is a file.
      if (alwaysIgnored.has(entry.name)) continue;
      const path = parent + entry.name;
      if (ignored.match(path.slice(top.length), entry.isDirectory())) continue;
      if (entry.isDirectory()) {
        await visit(`${path}/`);
      } else if (isFile(entry, join(root, path))) {
        files.add(path);
      }
    }
  }

  await visit(top);
}

/** A link that leads to another machine is not followed. */
function isFile(entry: FolderEntry, path: string): boolean {
  if (!entry.isSymbolicLink()) return entry.isFile();
  return !otherMachine(path, platformKind(), () => false) && isExistingFile(path);
}

function entriesOf(folder: string): FolderEntry[] {
  try {
    return folderEntries(folder);
  } catch {
    return [];
  }
}
