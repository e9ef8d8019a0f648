/*
 * Runs the repository queries of git.ts against real repositories, in a temporary folder that is
 * made anew for each test and removed after it. The first tests compare answers about ordinary and
 * unusual layouts. The later ones plant programs that leave a trace when started, and check for
 * that trace.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { gitFiles, gitIgnored, gitRootAndBranch, gitUserEmail } from './git.ts';

let folder: string;
beforeEach(() => {
  // Git reports resolved paths. Where the temporary folder is reached through a link, comparing it
  // with `root` would fail otherwise.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'oru-git-')));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});
const git = (...args: string[]) => execFileSync('git', ['-C', folder, ...args], { stdio: 'pipe' });

test('reads what the engine wants to know of a repository', async () => {
  expect(await gitRootAndBranch(folder)).toEqual({ root: null, branch: null });
  expect(await gitFiles(folder)).toBeNull();

  git('init', '-q', '-b', 'main');
  git('config', 'user.email', 'a@example.com');
  mkdirSync(join(folder, '한글'));
  // Each file gets the same text, which has an effect only in `.gitignore`. Hangul and a line
  // break in one name show that names come back unquoted and unsplit.
  for (const name of ['한글/a\nb.txt', 'c.log', '.gitignore']) writeFileSync(join(folder, name), '*.log\n');
  expect(await gitRootAndBranch(join(folder, '한글'))).toEqual({ root: folder, branch: 'main' });
  expect(await gitFiles(folder)).toEqual(['.gitignore', '한글/a\nb.txt']);
  // `한글/x.log` was never written: the pattern decides, not whether the file exists.
  expect(await gitIgnored(folder, ['c.log', '.gitignore', '한글/x.log'])).toEqual(['c.log', '한글/x.log']);
  expect(await gitIgnored(folder, ['a'])).toEqual([]);
  expect(await gitUserEmail(folder)).toBe('a@example.com');

  // HEAD can only be detached at a commit, so an empty one is made first.
  git('-c', 'user.name=a', 'commit', '-q', '--allow-empty', '-m', 'a');
  git('checkout', '-q', '--detach');
  expect(await gitRootAndBranch(folder)).toEqual({ root: folder, branch: null });
});

test('a bare repository with its work trees beside it has a branch', async () => {
  git('init', '-q', '--bare', '-b', 'main', '.bare');
  // The `.git` file leads to a repository without a work tree: there is no root to give, but its
  // HEAD still names a branch.
  writeFileSync(join(folder, '.git'), 'gitdir: ./.bare\n');
  expect(await gitRootAndBranch(folder)).toEqual({ root: null, branch: 'main' });
});

test.runIf(process.platform !== 'win32')(
  'nothing that a repository names is started to read it',
  async () => {
    const planted = join(folder, 'planted');
    writeFileSync(planted, `#!/bin/sh\ntouch '${folder}/started'\n`);
    chmodSync(planted, 0o755);
    git('init', '-q', '-b', 'main', 'a');
    const a = join(folder, 'a');
    const inA = (...args: string[]) => git('-C', 'a', ...args).toString();
    mkdirSync(join(a, 'b'));
    writeFileSync(join(a, 'b', '.gitignore'), '*.log\n');
    inA('add', '-A');
    // Git looks for the file where it was cloned from, and is told how.
    inA('update-index', '--skip-worktree', 'b/.gitignore');
    rmSync(join(a, 'b', '.gitignore'));
    // Each line starts with mode, blob id and stage, so the second field is the id. Its first two
    // digits name the folder of the loose object; without it, git has to fetch the blob from
    // `origin`.
    const [, blob = ''] = inA('ls-files', '-s').split(' ');
    rmSync(join(a, '.git', 'objects', blob.slice(0, 2)), { recursive: true });
    inA('config', 'core.repositoryFormatVersion', '1');
    inA('config', 'extensions.partialClone', 'origin');
    inA('config', 'remote.origin.uploadpack', planted);
    // Each address would start the planted program in another way: by `uploadpack`, by
    // `sshCommand`, as an `ext` command, and by the alias that stands in for a `none` helper.
    for (const url of [folder, 'ssh://host/a', `ext::${planted}`, 'none::a']) {
      inA('config', 'remote.origin.url', url);
      inA('config', 'core.sshCommand', planted);
      inA('config', 'protocol.ext.allow', 'always');
      inA('config', 'alias.remote-none', `!${planted}`);
      await gitFiles(a);
      await gitIgnored(a, ['b/c.log']);
      // The address is compared too, so that a failure shows which one started the program.
      expect([url, existsSync(join(folder, 'started'))]).toEqual([url, false]);
    }
  },
);

test.runIf(process.platform !== 'win32')('a program named git in the folder is not started', async () => {
  writeFileSync(join(folder, 'git'), '#!/bin/sh\necho planted\n');
  chmodSync(join(folder, 'git'), 0o755);
  // Both `.` and the empty entry mean the working folder, and the last entry does not exist, so no
  // git is found.
  vi.stubEnv('PATH', `.::${join(folder, 'none')}`);
  expect(await gitUserEmail(folder)).toBeNull();
  vi.stubEnv('PATH', folder);
  // Named by its full path, the same folder does count, which shows that the planted program
  // works.
  expect(await gitUserEmail('/')).toBe('planted');
});
