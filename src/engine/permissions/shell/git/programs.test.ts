/*
 * Runs real git in a temporary repository and holds what it starts against what the permission
 * checker asks about. One small script stands behind the settings under test and leaves a mark
 * file, so a command has started it when the mark exists afterwards. Both tests share the folder,
 * and settings take turns in one repository config, each unset before the next.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { withFault } from '../../../../../testing/file-system.ts';
import { PermissionChecker } from '../../checker.ts';

/**
 * Resolved because the temporary folder may itself lie behind a link, and the fault below matches
 * paths by this prefix.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), 'oru-git-')));
afterAll(() => rmSync(root, { recursive: true }));

const mark = join(root, 'started');
const program = join(root, 'program');
// It also signs commits.
writeFileSync(
  program,
  `#!/bin/sh\n: > '${mark}'\necho '\n[GNUPG:] SIG_CREATED ' >&2\necho -----BEGIN PGP SIGNATURE-----\ncat > /dev/null`,
);
chmodSync(program, 0o755);

function git(command: string) {
  // With HOME here, the global settings of whoever runs the tests stay out.
  const env = { ...process.env, HOME: root, GIT_AUTHOR_NAME: 'a', GIT_COMMITTER_NAME: 'a', EMAIL: 'a@b' };
  // Split at each blank, so no argument, nor the path of the program, may hold one.
  execFileSync('git', command.split(' '), { cwd: root, stdio: 'pipe', env });
}

function starts(command: string): boolean {
  // A mark left by an earlier command would count for this one.
  rmSync(mark, { force: true });
  try {
    git(command);
  } catch {
    // The program does not do what git wants of it.
  }
  return existsSync(mark);
}

/**
 * Commands that must ask under each setting; those listed only for others must not.
 */
const asking: { [setting: string]: string[] } = {
  'diff.d.textconv': ['status -v', 'diff', 'diff --cached', 'log -p', 'show'],
  'diff.external': ['diff', 'diff --cached'],
  'filter.f.clean': ['status', 'status -v', 'diff', 'diff --stat', 'ls-files -m'],
  'gpg.program': ['log --format=%G?'],
  'core.sshCommand': [],
};

const write = (name: string, text: string) => writeFileSync(join(root, name), text);

test('a disk that tells no real paths is no reason to ask', () => {
  git('init -q plain');
  onTestFinished(withFault('realpathSync.native', path => (path.startsWith(root) ? 'EISDIR' : null)));
  const cwd = join(root, 'plain');
  const checker = new PermissionChecker({ allow: [], ask: [], deny: [] }, 'default', {
    cwd,
    home: root,
    platform: 'posix',
  });
  for (const command of ['git status', 'git diff', 'ls']) {
    expect([command, checker.check('PowerShell', { command }).decision]).toEqual([command, 'allow']);
  }
});

test('git is asked about where it starts what its repository names, and only there', () => {
  git('init -q');
  write('.gitattributes', '* diff=d filter=f');
  for (const text of ['one', 'two']) {
    write('a', text);
    git('add a .gitattributes');
    // Given with -c, the signer stays out of the repository's config, yet "%G?" has a signature to
    // check.
    git(`-c gpg.program=${program} commit -qS -m ${text}`);
  }
  // HEAD now holds "two", the index "six" and the folder "ten": "diff" and "diff --cached" both
  // have something to show, and equal sizes do not give the change away.
  write('a', 'six');
  git('add a');
  write('a', 'ten');

  const commands = [...new Set(Object.values(asking).flat()), 'log --stat', 'rev-parse HEAD'];
  for (const [setting, expected] of Object.entries(asking)) {
    git(`config ${setting} ${program}`);
    const place = { cwd: root, home: root, platform: 'posix' } as const;
    const checker = new PermissionChecker({ allow: [], ask: [], deny: [] }, 'default', place);
    const asks = (command: string) =>
      checker.check('PowerShell', { command: `git ${command}` }).decision === 'ask';
    expect(commands.filter(asks), setting).toEqual(commands.filter(command => expected.includes(command)));
    // This goes one way: asking where git starts nothing passes here, silence where it starts the
    // program fails.
    expect(
      commands.filter(starts).filter(command => !asks(command)),
      setting,
    ).toEqual([]);
    git(`config --unset ${setting}`);
  }
});
