import { lstat, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { regionFile } from '../install/pack-files.ts';
import { readRepoFile } from '../install/paths.ts';
import { localConfigPath } from '../install/plan-local-config.ts';
import { readManagedRegion } from '../install/plan-pack-file.ts';
import { wrapManagedRegion } from '../install/region.ts';
import type { WorkflowGit } from '../install/types.ts';
import { type InitEnv, initDocuments, type PackView } from '../setup/env.ts';
import { initializationMode, readInitialization } from '../setup/stored-record.ts';

// An initialization may have been ended at any step. What it had written by then must not stop the next one.

export const isThere = (folder: string, path: string): Promise<boolean> =>
  lstat(join(folder, path)).then(
    () => true,
    () => false,
  );

/** An earlier run has begun to copy the pack's files, which now look like those of a template. */
export async function copiedBefore(
  folder: string,
  packName: string,
  git: Pick<WorkflowGit, 'tracked'>,
): Promise<boolean> {
  const mode = initializationMode(await readInitialization(folder));
  if (mode !== undefined) return mode === 'copy-into-existing-target';
  // Written before those documents, and by a copy only; somebody may have committed them all since.
  if (hasRegion(folder, packName)) return true;
  let copied = false;
  for (const path of [initDocuments.initialization, initDocuments.bootstrap]) {
    if (!(await isThere(folder, path))) continue;
    if (await git.tracked(folder, path)) return false;
    copied = true;
  }
  return copied;
}

const hasRegion = (folder: string, packName: string): boolean => {
  try {
    const { bytes } = readRepoFile(folder, regionFile);
    return bytes !== null && readManagedRegion(packName, bytes).found;
  } catch {
    // The plan says what is wrong with the file.
    return false;
  }
};

/** Whether a tracked file differs from its last commit only by what an initialization adds at its end. */
export function addedBefore(
  folder: string,
  { committed }: Pick<InitEnv, 'committed'>,
  view: Pick<PackView, 'name' | 'files'>,
): (path: string) => Promise<boolean> {
  const additionTo = (path: string): string | null => {
    if (path === '.gitignore') return `/${localConfigPath}`;
    const file = path === regionFile && view.files().find(file => file.path === path);
    return file ? Buffer.from(wrapManagedRegion(view.name, file.content)).toString('utf8') : null;
  };
  return async path => {
    const addition = additionTo(path);
    const before = addition === null ? null : await committed(folder, path);
    if (addition === null || before === null) return false;
    const now = withLf(await readFile(join(folder, path), 'utf8').catch(() => ''));
    const old = withLf(before);
    return now.startsWith(old) && now.slice(old.length).trim() === addition.trim();
  };
}

const withLf = (text: string) => text.replaceAll('\r\n', '\n');
