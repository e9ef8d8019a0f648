import { appendFileSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, isAbsolute, relative, resolve, sep } from 'node:path';
import { excludeFileOf } from '../../node/programs/git.ts';
import { realPathThroughAncestor } from '../places/paths.ts';

/** Members work in repositories of their own: that of the orchestrator leaves them out. Gives the new lines. */
export async function excludeMemberFolders(folder: string, members: readonly string[]): Promise<string[]> {
  const found = await excludeFileOf(folder);
  if (!found) return [];
  const { top, file } = found;
  let text = '';
  try {
    text = readFileSync(file, 'utf8');
  } catch {
    // There is none before the first line.
  }
  const known = new Set(text.split('\n').map(line => line.trim()));
  const inside = (path: string) =>
    path !== '' && path !== '..' && !path.startsWith(`..${sep}`) && !isAbsolute(path);
  // Git names the top as it really lies, whichever way the user has come there.
  const real = (path: string) => realPathThroughAncestor(resolve(path)) ?? path;
  const lines = members
    .map(member => relative(real(top), real(member)))
    .filter(inside)
    .map(path => `/${path.split(sep).join('/')}/`)
    .filter(line => !known.has(line));
  if (lines.length === 0) return [];
  mkdirSync(dirname(file), { recursive: true });
  const start = text === '' || text.endsWith('\n') ? '' : '\n';
  const heading = '# oru workgroup members (each its own repository)';
  // Only added to: somebody else may write there at the same time.
  appendFileSync(file, `${start}${[heading, ...lines].join('\n')}\n`);
  return lines;
}
