/*
 * Tries the lookup of the hooks folder against real git repositories in a temporary home. HOME
 * points there too, so that git and the lookup read the same user settings.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { gitFolder, hooksPathLookup } from './hooks-path.ts';

let home: string;
beforeEach(() => {
  // The temporary folder may itself lie behind a link, and the answers are compared as real paths.
  home = realpathSync(mkdtempSync(join(tmpdir(), 'oru-hooks-')));
  vi.stubEnv('HOME', home);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

test('finds the folder of the hooks, and asks git again only after its settings changed', async () => {
  const repository = join(home, 'repository');
  const worktree = join(home, 'worktree');
  const inside = join(repository, 'src');
  mkdirSync(inside, { recursive: true });
  const git = (...args: string[]) => execFileSync('git', ['-C', repository, ...args], { stdio: 'pipe' });
  git('init', '-q');
  git('-c', 'user.name=a', '-c', 'user.email=a', 'commit', '-q', '--allow-empty', '-m', 'a');
  git('worktree', 'add', '-q', worktree);
  const lookup = hooksPathLookup(home);
  await lookup.prepare(inside);
  expect([inside, worktree, home].map(lookup.of)).toEqual([null, null, null]);

  // The linked worktree has no settings of its own here: its ".git" file leads on to the shared
  // folder, whose config has now changed. A relative path counts from the root of each.
  git('config', 'core.hooksPath', 'own/hooks');
  await lookup.prepare(inside);
  const path = process.env.PATH;
  expect([inside, worktree].map(lookup.of)).toEqual([
    join(repository, 'own', 'hooks'),
    join(worktree, 'own', 'hooks'),
  ]);
  // Without a PATH git cannot be found, so this answer must be the one that `prepare` kept.
  vi.stubEnv('PATH', '');
  expect(lookup.of(inside)).toBe(join(repository, 'own', 'hooks'));
  vi.stubEnv('PATH', path);

  // Nothing is prepared this time: `of` sees the changed config and asks git itself.
  git('config', 'core.hooksPath', '~/hooks');
  expect(lookup.of(inside)).toBe(join(home, 'hooks'));
});

test('a repository kept on another machine is not looked up', () => {
  writeFileSync(join(home, '.git'), 'gitdir: \\\\host\\share\\repository\n');
  expect(gitFolder(home, 'win32')).toBeNull();
  writeFileSync(join(home, '.git'), 'gitdir: ../elsewhere\n');
  expect(gitFolder(home)).toBe(join(home, '..', 'elsewhere'));
});

test.skipIf(process.platform === 'win32')('a ".git" that would never end is not read', async () => {
  const pipe = join(home, '.git');
  execFileSync('mkfifo', [pipe]);
  // The writer waits until someone opens the pipe to read. A lookup that did so would get "gitdir:
  // read" and answer with another path than the pipe's own.
  const writer = spawn('/bin/sh', ['-c', 'echo "gitdir: read" > "$0"', pipe]);
  const gone = once(writer, 'exit');
  try {
    expect(gitFolder(home)).toBe(pipe);
  } finally {
    // While the folder is taken away, it would make a new file there.
    writer.kill();
    await gone;
  }
});
