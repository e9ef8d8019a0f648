import { execFile } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { findGit } from '../../src/node/programs/git.ts';
import type { Project, World } from './state.ts';

const run = promisify(execFile);
const somebody = { NAME: 'GitLab', EMAIL: 'gitlab@gitlab.test' };

const folderOf = (world: World, path: string) => join(world.repositories, `${path}.git`);
export const addressOf = (world: World, path: string): string =>
  world.site === null ? pathToFileURL(folderOf(world, path)).href : `${world.site}/${path}.git`;

/** What git prints, trimmed; null when it refuses. */
async function git(world: World, { path_with_namespace: path }: Project, ...args: string[]) {
  const env: NodeJS.ProcessEnv = { ...process.env, LC_ALL: 'C' };
  for (const [name, value] of Object.entries(somebody)) {
    env[`GIT_AUTHOR_${name}`] = value;
    env[`GIT_COMMITTER_${name}`] = value;
  }
  const all = ['--git-dir', folderOf(world, path), ...args];
  return run(findGit() ?? 'git', all, { env }).then(
    ({ stdout }) => stdout.trim(),
    () => null,
  );
}

export async function createRepository(world: World, project: Project): Promise<void> {
  mkdirSync(folderOf(world, project.path_with_namespace), { recursive: true });
  const made = await git(world, project, 'init', '-q', '--bare', '-b', project.default_branch);
  if (made === null) throw new Error('git could not create a repository');
}

/** The newest commit of each branch. */
export async function branchesOf(world: World, project: Project): Promise<Map<string, string>> {
  const format = '--format=%(objectname) %(refname:lstrip=2)';
  const lines = (await git(world, project, 'for-each-ref', format, 'refs/heads'))?.split('\n') ?? [];
  return new Map(lines.filter(Boolean).map(line => [line.slice(line.indexOf(' ') + 1), line.split(' ')[0]!]));
}

export async function commitMessage(world: World, project: Project, sha: string): Promise<string> {
  return (await git(world, project, 'log', '-1', '--format=%B', sha)) ?? '';
}

/** The id of a file's content in a branch or commit; null when there is none. */
export const fileIn = (world: World, project: Project, ref: string, path: string) =>
  git(world, project, 'rev-parse', '--verify', '-q', `${ref}:${path}`);

/** The tree that a merge of two commits has; null when they conflict. */
export const mergedTree = (world: World, project: Project, target: string, source: string) =>
  git(world, project, 'merge-tree', '--write-tree', target, source);

type Commits = { target: string; source: string };

/** A merge of both that no branch has; null when they conflict. */
export async function mergeCommit(
  world: World,
  project: Project,
  { target, source }: Commits,
  message: string,
): Promise<string | null> {
  const tree = await mergedTree(world, project, target, source);
  return tree && git(world, project, 'commit-tree', tree, '-p', target, '-p', source, '-m', message);
}

/** Moves the target branch to a merge of both. */
export async function merge(
  world: World,
  project: Project,
  branch: string,
  commits: Commits,
  message: string,
): Promise<boolean> {
  const made = await mergeCommit(world, project, commits, message);
  if (made === null) return false;
  return (await git(world, project, 'update-ref', `refs/heads/${branch}`, made, commits.target)) !== null;
}

/** Null for a commit that is not there. */
export async function parentsOf(world: World, project: Project, sha: string): Promise<string[] | null> {
  const line = await git(world, project, 'rev-list', '--parents', '-1', sha);
  return line?.split(' ').slice(1) ?? null;
}
