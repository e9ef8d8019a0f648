import { isAbsolute, relative, resolve, sep } from 'node:path';
import { addExcludes, excludeFileOf } from '../../node/programs/git.ts';
import { realPathThroughAncestor } from '../places/paths.ts';

/** Members work in repositories of their own: that of the orchestrator leaves them out. Gives the new lines. */
export async function excludeMemberFolders(folder: string, members: readonly string[]): Promise<string[]> {
  const found = await excludeFileOf(folder);
  if (!found) return [];
  const { top, file } = found;
  const inside = (path: string) =>
    path !== '' && path !== '..' && !path.startsWith(`..${sep}`) && !isAbsolute(path);
  // Git names the top as it really lies, whichever way the user has come there.
  const real = (path: string) => realPathThroughAncestor(resolve(path)) ?? path;
  const lines = members
    .map(member => relative(real(top), real(member)))
    .filter(inside)
    .map(path => `/${path.split(sep).join('/')}/`);
  return addExcludes(file, '# oru workgroup members (each its own repository)', lines);
}
