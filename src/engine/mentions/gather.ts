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
  const listed = await gitFiles(folder);
  const files = listed ? [...new Set(listed)].slice(0, mentionGatherCap) : walkWorkspaceFiles(folder);
  const { paths, cut } = mentionPickerList(files);
  // A repository inside the repository is listed by git as a folder, and found again as its own parent.
  return { paths: [...new Set(paths)], partial: cut || files.length >= mentionGatherCap };
}

/** The files of a folder that git cannot list, without what its own .gitignore leaves out. */
function walkWorkspaceFiles(folder: string): string[] {
  const ignored = new GitignoreMatcher(join(folder, '.gitignore'));
  const files: string[] = [];

  function visit(parent: string) {
    for (const entry of entriesOf(join(folder, parent))) {
      if (files.length >= mentionGatherCap) return;
      const path = parent + entry.name;
      if (entry.isDirectory()) {
        if (!alwaysIgnored.has(entry.name) && !ignored.match(path, true)) visit(`${path}/`);
      } else if (isFile(entry, join(folder, path)) && !ignored.match(path, false)) {
        files.push(path);
      }
    }
  }

  visit('');
  return files;
}

/** A link that leads to another machine is not followed. */
function isFile(entry: FolderEntry, path: string): boolean {
  if (!entry.isSymbolicLink()) return entry.isFile();
  return !otherMachine(path, platformKind(), () => false) && isExistingFile(path);
}

function entriesOf(folder: string): FolderEntry[] {
  try {
    return folderEntries(folder).sort((a, b) => compareCodePoints(a.name, b.name));
  } catch {
    return [];
  }
}
