/*
 * Gathers the file paths a folder can offer for mentions, at most `mentionGatherCap` of them.
 * Git's listing is used when there is one; otherwise the folder is walked depth first, in code
 * point order. Both routes feed the same picker list, which may cut the result further.
 */
import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { gitFiles } from '../../../node/git.ts';
import { compareCodePoints } from '../../../shared/code-points.ts';
import { mentionGatherCap, mentionPickerList } from '../../../shared/mentions.ts';
import { breather } from '../context/breather.ts';
import { alwaysIgnored, GitignoreMatcher } from './gitignore.ts';

/** What the @ picker offers for a folder. */
export async function listMentionCandidates(folder: string): Promise<{ paths: string[]; partial: boolean }> {
  const listed = await gitFiles(folder);
  // An empty listing is still an array and does not start the walk. Duplicates go before the cut,
  // so they take up no places.
  const files = listed ? [...new Set(listed)].slice(0, mentionGatherCap) : await walkWorkspaceFiles(folder);
  const { paths, cut } = mentionPickerList(files);
  return { paths, partial: cut || files.length >= mentionGatherCap };
}

/** The files of a folder that git cannot list, without what its own .gitignore leaves out. */
export async function walkWorkspaceFiles(folder: string): Promise<string[]> {
  const ignored = new GitignoreMatcher(join(folder, '.gitignore'));
  const files: string[] = [];
  const breathe = breather();

  async function visit(parent: string): Promise<void> {
    await breathe();
    const entries = await readdir(join(folder, parent), { withFileTypes: true }).catch((): Dirent[] => []);
    for (const entry of entries.sort((a, b) => compareCodePoints(a.name, b.name))) {
      // Checked per entry, so once the cap is hit the parent folders stop too as the recursion
      // unwinds.
      if (files.length >= mentionGatherCap) return;
      const path = parent === '' ? entry.name : `${parent}/${entry.name}`;
      if (entry.isDirectory()) {
        if (!alwaysIgnored.has(entry.name) && !ignored.match(path, true)) await visit(path);
      } else if ((entry.isFile() || (await linksToFile(entry, path))) && !ignored.match(path, false)) {
        files.push(path);
      }
    }
  }

  async function linksToFile(entry: Dirent, path: string): Promise<boolean> {
    if (!entry.isSymbolicLink()) return false;
    // The directory entry describes the link itself, while `stat` follows it. A broken link gives
    // null and is left out, as is a link to a folder, which keeps link cycles out of the walk.
    const target = await stat(join(folder, path)).catch(() => null);
    return target !== null && !target.isDirectory();
  }

  await visit('');
  return files;
}
