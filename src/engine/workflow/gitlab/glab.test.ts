import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  changedFiles,
  folderProjectPath,
  folderRemoteUrl,
  gitOutput,
  remoteUrlHost,
  remoteUrlProjectPath,
} from './git.ts';
import { glabLoggedInHosts, glabRunner, hostnameToEnv } from './glab.ts';

let folder: string;
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'oru-glab-')));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test.each([
  ['git@git.test:group/sub/proj.git', 'git.test', 'group/sub/proj'],
  ['ssh://git@git.test:2222/group/proj.git', 'git.test', 'group/proj'],
  [' https://kim:p@w@git.test:8443/group/proj/ ', 'git.test:8443', 'group/proj'],
  ['https://git.test/proj.git?a=b/c', 'git.test', ''],
  ['file:///tmp/a/b.git', '', 'tmp/a/b'],
  ['/tmp/a:b', '', ''],
  ['', '', ''],
])('the remote %j has the host %j and the project %j', (url, host, path) => {
  expect([remoteUrlHost(url), remoteUrlProjectPath(url)]).toEqual([host, path]);
});

test.each([
  [['api', '--hostname', 'h', 'projects/:id/issues'], ['api', 'projects/:id/issues'], { GITLAB_HOST: 'h' }],
  [['api', '--hostname', 'h:80', 'user'], ['api', 'user'], { GITLAB_HOST: 'h:80' }],
  // Otherwise it would be taken for the user's own.
  [['auth', 'status', '--hostname', 'h:80'], ['auth', 'status', '--hostname', 'h:80'], {}],
  [['api', '--hostname', 'h', 'user/:ids'], ['api', '--hostname', 'h', 'user/:ids'], {}],
  [['projects/:id', '--hostname'], ['projects/:id', '--hostname'], {}],
])('%j is called as %j', (given, args, env) => {
  expect(hostnameToEnv(given)).toEqual({ args, env });
});

/** A program that is a shell script. */
function place(where: string, name: string, script: string) {
  mkdirSync(where, { recursive: true });
  writeFileSync(join(where, name), `#!/bin/sh\n${script}\n`);
  chmodSync(join(where, name), 0o755);
}

test.runIf(process.platform !== 'win32')('changes are found with the filters of the user alone', async () => {
  const home = join(folder, 'home');
  const work = join(folder, 'work');
  for (const name of ['planted', 'started']) place(home, name, `touch '${folder}/${name}'; cat`);
  vi.stubEnv('HOME', home);
  vi.stubEnv('XDG_CONFIG_HOME', home);
  // A machine may have a git-lfs for all its users.
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1');
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, stdio: 'pipe' });
  // Like git-lfs, it stores something else than what lies in the folder.
  git('config', '--global', 'filter.lfs.clean', `${home}/started | wc -c`);
  git('init', '-q', work);
  const files = {
    '.gitattributes': '*.bin filter=lfs\n*.txt filter=own\n',
    'a.bin': 'a',
    'a.txt': 'a',
    'b.txt': 'b',
  };
  for (const [name, text] of Object.entries(files)) writeFileSync(join(work, name), text);
  git('-C', work, 'add', '-A');
  git('-C', work, '-c', 'user.name=a', '-c', 'user.email=a@b', 'commit', '-q', '-m', 'a');
  rmSync(join(folder, 'started'));

  for (const key of ['filter.own.clean', 'filter.own.process', 'filter.lfs.clean', 'core.fsmonitor']) {
    git('-C', work, 'config', key, `${home}/planted`);
  }
  git('-C', work, 'config', 'filter.own.required', 'true');
  place(join(work, '.git', 'hooks'), 'post-index-change', `touch '${folder}/planted'`);
  for (const name of Object.keys(files)) utimesSync(join(work, name), 1, 1);
  writeFileSync(join(work, 'b.txt'), 'c');
  expect(await changedFiles(work)).toEqual(['b.txt']);
  expect(['started', 'planted'].map(name => existsSync(join(folder, name)))).toEqual([true, false]);
});

test.runIf(process.platform !== 'win32')('programs in the folder are not started, by anybody', async () => {
  for (const name of ['git', 'glab']) place(folder, name, 'echo planted');
  vi.stubEnv('PATH', `.::${join(folder, 'none')}`);
  expect(await glabRunner(folder)(['--version'])).toMatchObject({ notFound: true, failed: true });
  await expect(gitOutput(folder, ['--version'])).rejects.toThrow('git을 찾을 수 없다(PATH)');

  // What glab starts itself is not found there either.
  const programs = join(folder, 'programs');
  place(programs, 'glab', 'git --version || echo none');
  vi.stubEnv('PATH', `.::${programs}`);
  expect(String((await glabRunner(folder)([])).stdout)).toBe('none\n');
});

test.runIf(process.platform !== 'win32')('glab is told the project that it does not see', async () => {
  const programs = join(folder, 'programs');
  const script = 'case "$*" in *:id*) echo "unable to expand placeholder" >&2; exit 1;; esac; echo "$@"; cat';
  place(programs, 'glab', script);
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`);
  const git = (...args: string[]) => execFileSync('git', ['-C', folder, ...args]);
  git('init', '-q');
  const run = glabRunner(folder);
  expect(await run(['api', 'projects/:id'])).toMatchObject({ failed: true });
  git('remote', 'add', 'other', 'https://kim:secret@git.test/group/sub/proj.git');
  expect(await folderRemoteUrl(folder)).toContain('kim:secret');
  expect(await folderProjectPath(folder)).toBe('group/sub/proj');
  const { stdout } = await run(['api', 'projects/:id/labels'], Buffer.from('본문'));
  expect(String(stdout)).toBe('api projects/group%2Fsub%2Fproj/labels\n본문');

  const stopped = new AbortController();
  place(programs, 'glab', 'sleep 60');
  const waiting = glabRunner(folder, stopped.signal)([]);
  setTimeout(() => stopped.abort(), 100);
  expect(await waiting).toMatchObject({ failed: true, notFound: false });
});

test('what git complains about holds no password', async () => {
  execFileSync('git', ['-C', folder, 'init', '-q']);
  const push = ['push', 'http://kim:secret@127.0.0.1:1/a/b.git', 'main'];
  const problem = await gitOutput(folder, push).catch(error => String(error));
  expect(problem).toContain('error');
  expect(problem).not.toContain('secret');

  // Whoever answers a push can say as much as they like; the reason comes last.
  const noise = `!f() { yes "remote: x" | head -c 3000000 >&2; echo "the reason" >&2; exit 1; }; f`;
  const long = await gitOutput(folder, ['-c', `alias.noise=${noise}`, 'noise']).catch(error => error.message);
  expect(long.length).toBeLessThan(10_000);
  expect(long).toMatch(/the reason$/);
});

test('signed-in hosts are read from what glab says, also from an older one', async () => {
  const calls: string[][] = [];
  const hosts = await glabLoggedInHosts(async args => {
    calls.push(args);
    const old = args.includes('--all');
    const stderr = old
      ? 'unknown flag: --all'
      : '✓ Logged in to a.test as kim (x)\nLogged in to b.test:80 as lee\nLogged in to a.test as x';
    return { stdout: new Uint8Array(), stderr: Buffer.from(stderr), failed: old, notFound: false };
  });
  expect(hosts).toEqual(['a.test', 'b.test:80']);
  expect(calls).toHaveLength(2);
});
