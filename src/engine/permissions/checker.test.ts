/*
 * Checks, mostly in tables, what `PermissionChecker` decides for a tool call under a given mode,
 * rules, grants and surroundings, and which source it names for that. The first half works with
 * made-up Windows paths. From `root` on, a real temporary folder with links and git repositories
 * is built while the module loads, and the checker is told that the platform is posix. Those tests
 * share the folder and overwrite its `.git/config`, so each writes the config it needs right
 * before it checks, and they have to run one after another.
 */
import { execFileSync } from 'node:child_process';
import { linkSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { PermissionMode } from '../../shared/messages/fields.ts';
import type { PermissionRules } from '../settings/engine-settings.ts';
import { PermissionChecker } from './checker.ts';
import type { PermissionContext } from './session-folder.ts';

type Setup = Partial<PermissionRules & PermissionContext> & { mode?: PermissionMode; grants?: string[] };

/**
 * What isn't a mode, a grant or a rule lands in `context` and is spread last, so a row can replace
 * the working folder, the home folder or the platform. `grants` is handed over as the array
 * itself, which lets a test read afterwards what was added.
 */
function checker({ mode = 'default', grants, allow = [], ask = [], deny = [], ...context }: Setup = {}) {
  return new PermissionChecker(
    { allow, ask, deny },
    mode,
    { cwd: 'C:\\proj', home: 'C:\\Users\\kim', platform: 'win32', ...context },
    grants,
  );
}

const write = (path: string) => ['Write', { file_path: path }] as const;
const read = (path: string) => ['Read', { file_path: path }] as const;
/**
 * `directory` is the folder that the command starts in. Left out, it is undefined and the working
 * folder counts.
 */
const shell = (command: string, directory?: string) => ['PowerShell', { command, directory }] as const;
const fetchOf = (url: string) => ['WebFetch', { url }] as const;
const report = 'mcp__dispatch-bugs__bug_report';
const home = 'C:\\Users\\kim';
const atHome = { mode: 'acceptEdits', cwd: home } as const;
const startup = 'AppData\\Roaming\\Microsoft\\Windows\\Start Menu\\Programs\\Startup';

type Call = readonly [tool: string, input: { [key: string]: unknown }];

// An expected string is the decision, its source and, where a yes can be kept, the rule it would
// add. Seen from `C:\proj`, `..\a` is `C:\a`, so the label is `Write(//C:/a)`, and a grant of that
// doesn't cover `C:\b`. A grant of plain `Write` holds in the working folder and still asks about
// `..\a`. Deny and ask rules count under `bypassPermissions` too, and `confined` makes that mode
// refuse writes outside the working and temporary folders.
test.each<[Setup, Call, string]>([
  // Plan mode changes nothing and sends nothing out.
  [{ mode: 'plan' }, write('a'), 'deny mode'],
  [{ mode: 'plan' }, read('a'), 'allow mode'],
  [{ mode: 'plan' }, read('\\\\host\\share\\a'), 'deny mode'],
  [{ mode: 'plan' }, ['Grep', { path: '//host/share' }], 'deny mode'],
  [{ mode: 'plan' }, fetchOf('http://127.0.0.1'), 'deny mode'],
  [{ mode: 'plan' }, shell('git status'), 'allow mode'],
  [{ mode: 'plan' }, shell('Write-Output (Remove-Item x)'), 'deny mode'],
  [{ mode: 'plan' }, shell('dir', '\\\\host\\share'), 'deny mode'],
  [{ mode: 'plan', ask: ['Read'] }, read('a'), 'ask rule'],
  [{ mode: 'plan' }, ['Agent', {}], 'deny mode'],
  [{ mode: 'plan' }, ['WorkflowMR', { mode: 'merge' }], 'deny mode'],

  [{ mode: 'bypassPermissions' }, write('.git\\config'), 'allow mode'],
  [{ mode: 'bypassPermissions', deny: ['Write(.git)'] }, write('.git\\config'), 'deny rule'],
  [{ mode: 'bypassPermissions', ask: ['Write'] }, write('a'), 'ask rule'],
  [{ mode: 'bypassPermissions', confined: true }, write('src\\a'), 'allow mode'],
  [{ mode: 'bypassPermissions', confined: true }, write('..\\a'), 'deny protected'],
  [
    { mode: 'bypassPermissions', confined: true, tempDir: 'C:\\T~1' },
    write('C:\\T~1\\.oru\\config.json'),
    'deny protected',
  ],
  [{ mode: 'bypassPermissions', confined: true }, write('.git\\hooks\\x'), 'deny protected'],
  [{ mode: 'bypassPermissions', confined: true }, ['Edit', {}], 'deny protected'],

  [{ mode: 'acceptEdits' }, write('src\\a'), 'allow mode'],
  // Elsewhere on the disk a yes holds for the one file.
  [{ mode: 'acceptEdits' }, write('..\\a'), 'ask default Write(//C:/a)'],
  [{ grants: ['Write'] }, write('src\\a'), 'allow grant'],
  [{ grants: ['Write'] }, write('..\\a'), 'ask default Write(//C:/a)'],
  [{ grants: ['Write(//C:/a)'] }, write('..\\a'), 'allow grant'],
  [{ grants: ['Write(//C:/a)'] }, write('..\\b'), 'ask default Write(//C:/b)'],
  [{ mode: 'acceptEdits' }, write('package.json'), 'ask plant'],
  [{ mode: 'acceptEdits' }, write('.git\\config'), 'ask protected'],
  [{ mode: 'auto' }, write('.oru\\settings.json'), 'ask protected'],
  [{ mode: 'auto', allow: ['Write'] }, write('D:\\data\\sessions\\1\\meta.json'), 'ask protected'],
  [{ mode: 'auto', allow: ['Write'] }, write('D:\\data\\SETTINGS.json.'), 'ask protected'],
  [{ mode: 'auto', allow: ['Write'] }, write('\\\\localhost\\D$\\data\\settings.json'), 'ask protected'],
  [{ mode: 'auto', allow: ['Write'] }, write('\\\\?\\Volume{1}\\x'), 'ask protected'],
  [{ mode: 'auto', hooksPath: () => 'C:\\proj\\tools' }, write('tools\\x'), 'ask plant'],

  // The whole home folder is more than documents.
  [atHome, write('Documents\\a.txt'), 'allow mode'],
  [atHome, write('.ssh\\config'), 'ask protected'],
  [{ ...atHome, mode: 'auto', allow: ['Write'] }, write('.bashrc'), 'ask protected'],
  [{ ...atHome, cwd: 'C:\\' }, write(`Users\\KIM\\${startup}\\a.cmd`), 'ask protected'],
  [atHome, write('OneDrive\\문서\\WindowsPowerShell\\profile.ps1'), 'ask protected'],
  [atHome, write('repos\\PowerShell\\README.md'), 'allow mode'],
  [atHome, write('vimfiles\\plugin\\a.vim'), 'ask protected'],
  [atHome, write('miniconda3\\Lib\\site-packages\\a.pth'), 'ask protected'],
  [{ ...atHome, tempDir: `${home}\\AppData\\Local\\Temp` }, write('AppData\\Local\\Temp\\a'), 'allow mode'],
  [{ ...atHome, cwd: `${home}\\.dotfiles` }, write('a'), 'allow mode'],
  [{ ...atHome, mode: 'bypassPermissions' }, write('.bashrc'), 'allow mode'],
  [{ ...atHome, mode: 'bypassPermissions', confined: true }, write('.bashrc'), 'deny protected'],
  [{ ...atHome, grants: ['PowerShell(Set-Content:*)'] }, shell('Set-Content .bashrc x'), 'ask default'],

  [{ mode: 'auto', ownCommands: ['cd tools && ./Check.sh "$1"'] }, write('tools\\check.sh'), 'ask plant'],
  [{ mode: 'auto', ownCommands: ['eslint.js --fix; lint.json'] }, write('lint.js'), 'allow mode'],
  [{ mode: 'auto', ownCommands: ['node C:\\opt\\lint.js'] }, write('lint.js'), 'allow mode'],
  [{ mode: 'auto', ownCommands: ['{"args":["C:/proj/src/../Lint.js"]}'] }, write('lint.js'), 'ask plant'],
  [{ mode: 'auto', ownCommands: ['node "$PWD"/lint.js'] }, write('lint.js'), 'ask plant'],
  [{ mode: 'auto', ownCommands: ['docker run -i x'] }, write('Dockerfile'), 'allow mode'],
  [{ mode: 'auto', ownCommands: ['docker build .'] }, write('Dockerfile'), 'ask plant'],
  [{ mode: 'auto', ownCommands: ['npx eslint --fix .'] }, write('eslint.config.mjs'), 'ask plant'],
  [{ mode: 'auto', ownCommands: ['npx eslint --fix .'] }, write('vite.config.ts'), 'allow mode'],

  [{}, shell('dir ..\\other'), 'ask outside-cwd'],
  [{}, shell('dir', '..\\other'), 'ask outside-cwd'],
  [{}, shell('cd sub; type x'), 'allow mode'],
  [{}, shell('cd sub; cd x'), 'ask default'],
  [{}, shell('cd sub; git status'), 'ask default'],
  [{}, shell('cd C:\\proj; git status'), 'allow mode'],
  [{}, shell('cd ..; git status', 'sub'), 'ask default'],
  [{}, shell('cd ~'), 'ask default'],
  [{}, shell('popd'), 'ask default'],
  [{ deny: ['Read(secret/**)'] }, shell('echo hi'), 'allow mode'],
  [{ deny: ['Read(secret/**)'] }, shell('type a.txt'), 'ask rule'],
  [{}, shell('npm run build', '..\\other'), 'ask outside-cwd'],
  [{}, shell('git diff --output=x'), 'ask default PowerShell(git diff --output=x)'],
  [{ grants: ['PowerShell(npm run:*)'] }, shell('npm run build'), 'allow grant'],
  [{ grants: ['PowerShell(npm run:*)'] }, shell('npm run build', 'sub'), 'ask default'],
  [{}, shell('cd C:\\proj; npm test | select -Last 9'), 'ask default PowerShell(npm test:*)'],
  [{ grants: ['PowerShell(npm test:*)'] }, shell('cd C:\\proj; npm test | select -Last 9'), 'allow grant'],
  [{ grants: ['PowerShell(npm test:*)'] }, shell('cd sub; npm test'), 'ask default'],
  [{ grants: ['PowerShell(npm test:*)'] }, shell('echo y | npm test'), 'ask default'],
  [{ grants: ['PowerShell(npm test:*)'] }, shell('npm test; type x'), 'allow grant'],
  [{ allow: ['PowerShell(npm run:*)'] }, shell('npm run build', 'sub'), 'allow rule'],

  [{}, fetchOf('http://build/'), 'ask private'],
  [{ allow: ['WebFetch'] }, fetchOf('http://build/'), 'ask private'],
  [{}, fetchOf('https://a.example/x'), 'ask default WebFetch(domain:a.example)'],
  [{}, fetchOf('docs.python.org/3'), 'ask default'],
  [{}, read('\\\\host\\share\\a'), 'ask default Read(//host/share/**)'],
  [{}, read('\\\\host\\share공유\\a'), 'ask default Read(//host/share공유/**)'],
  [{}, read('//서버/공유 (1)/a'), 'ask default Read(//서버/공유 (1)/**)'],
  [{}, read('\\\\host\\share\u202e\\a'), 'ask default'],
  [{ grants: ['Read(//host/share 2.$/**)'] }, read('\\\\HOST\\Share 2.$\\b'), 'allow grant'],
  [{ grants: ['Read(//host/share/**)'] }, read('\\\\host\\share\\b'), 'allow grant'],
  [{}, read('D:\\a'), 'allow mode'],
  [{ cwd: '\\\\host\\share\\proj', mode: 'plan' }, read('a'), 'allow mode'],
  [{ cwd: '\\\\host\\share\\proj', mode: 'plan' }, read('..\\a'), 'deny mode'],
  [{}, ['mcp__a__b', {}], 'ask default mcp__a__b'],

  // A yes to one workflow call covers no other.
  [{ grants: ['WorkflowIssue'] }, ['WorkflowIssue', { mode: 'close' }], 'ask default'],
  [{ mode: 'auto' }, ['WorkflowNew', { mode: 'apply' }], 'ask protected'],
  [{ allow: ['WorkflowMR'] }, ['WorkflowMR', { mode: 'merge' }], 'allow rule'],
  [{ mode: 'plan' }, ['WorkflowSetup', { mode: 'apply', action: 'doctor' }], 'allow mode'],
  [{ deny: ['Read(secret/**)'] }, ['WorkflowIssue', { mode: 'plan', contract: ' secret\\a' }], 'deny rule'],
  [
    { mode: 'bypassPermissions', deny: ['Read(secret/**)'] },
    ['WorkflowMR', { mode: 'create', body_file: 'secret\\a' }],
    'deny rule',
  ],
  [
    { mode: 'plan', ask: ['Read(b)'] },
    ['WorkflowIssue', { mode: 'plan', contract: 'a', fields: 'b' }],
    'ask rule',
  ],
  [{}, ['WorkflowIssue', { mode: 'plan', fields: '\\\\host\\share\\a' }], 'ask protected'],
  [{ grants: [report] }, [report, { images: [{ path: 'a.png' }, 5] }], 'allow grant'],
  [
    { grants: [report], ask: ['Read(~/private/**)'] },
    [report, { images: [{ path: '~\\private\\a.png' }] }],
    'ask rule',
  ],
  [{ grants: [report] }, [report, { images: [{ path: '\\\\host\\share\\a.png' }] }], 'ask protected'],
])('%j: %j → %s', (setup, [tool, input], expected) => {
  // Stands for every row that doesn't bring its own. Several rows reach this folder by other
  // spellings that Windows accepts, such as `SETTINGS.json.` with a trailing dot or the share
  // `\\localhost\D$`, and must be asked about even with `Write` allowed.
  const protectedFolders = ['D:\\data'];
  const { decision, source, grantable, grantLabel } = checker({ protectedFolders, ...setup }).check(
    tool,
    input,
  );
  // A missing label is filtered out, so a row of two words also asserts that there is none.
  expect([decision, source, grantLabel].filter(Boolean).join(' ')).toBe(expected);
  // The two must agree: a question without a label can't be answered for the rest of the session.
  expect(grantable).toBe(grantLabel !== undefined);
});

test('A public name that resolves to a private address asks like one', () => {
  const call = fetchOf('https://a.example/');
  // `resolvedPrivate` passes in the result of a name lookup. Without it the same kind of address
  // gives `ask default` with a label for the domain; with it the yes can't be kept.
  const check = (setup: Setup) => checker(setup).check(...call, { resolvedPrivate: true });
  expect(check({})).toEqual({ decision: 'ask', source: 'private', grantable: false });
  expect(check({ mode: 'bypassPermissions' }).decision).toBe('allow');
});

test('Refusals and questions say what the source does not', () => {
  expect(checker({ mode: 'plan' }).check(...read('//host/share/a')).why).toContain('//host/share/a');
  // The reason names the resolved folder: `..\x` from `C:\proj` is `C:\x`.
  expect(checker().check(...shell('dir ..\\x')).why).toBe('runs in C:\\x, outside the working directory');
  expect(checker({ confined: true }).check(...write('..\\x')).why).toBe(
    'confined to the working folder and the temporary folder: writes outside them are refused',
  );
});

// The columns are the call, the rules a yes adds to the grants, and the rule to be saved. The two
// differ in reach: `git commit -m x` grants the prefix `git commit:*` but saves just the full
// command. A command of two parts grants one rule for each and saves none. Setting
// `$env:PYTHONIOENCODING` first doesn't count, so the rule is about `python a.py`. With `null`
// nothing is granted or saved.
test.each<[Call, string | null, string | null]>([
  [shell('git commit -m x'), 'PowerShell(git commit:*)', 'PowerShell(git commit -m x)'],
  [shell('npm run build && npm test'), 'PowerShell(npm run:*), PowerShell(npm test:*)', null],
  [
    shell("$env:PYTHONIOENCODING='utf-8'; python a.py"),
    'PowerShell(python a.py:*)',
    'PowerShell(python a.py)',
  ],
  [shell('npm  run "a*"'), 'PowerShell(npm run:*)', null],
  [shell('npm test', 'sub'), null, null],
  [shell('powershell -c x'), null, null],
  [shell('X=5 npm'), null, null],
  [fetchOf('https://u@a.example/x'), 'WebFetch(domain:a.example)', null],
  [fetchOf('https://a.example/x'), 'WebFetch(domain:a.example)', 'WebFetch(https://a.example/*)'],
  [write('a'), 'Write', null],
  [['mcp__a__b', {}], 'mcp__a__b', 'mcp__a__b'],
])('%j grants %s and saves %s', ([tool, input], granted, saved) => {
  const grants: string[] = [];
  const permissions = checker({ grants });
  expect(permissions.persistRule(tool, input)).toBe(saved);
  const decision = permissions.check(tool, input);
  // Granted twice, because a rule that is there already must not be added again: `Write` has to
  // stay `Write`, not `Write, Write`. A decision that can't be granted leaves the array empty.
  for (const _ of [1, 2]) permissions.grant(decision);
  expect(grants.join(', ')).toBe(granted ?? '');
});

test('Deny rules hide tools and close paths', () => {
  const permissions = checker({ deny: ['mcp__a', 'Edit', 'Read(secret/**)'] });
  // A rule for a server, `mcp__a`, hides its tools, but not a tool called `a` of server `b`.
  // `Read` stays visible, as its rule closes some paths and not the whole tool.
  expect(['mcp__a__b', 'mcp__b__a', 'Edit', 'Write', 'Read'].map(tool => permissions.hides(tool))).toEqual([
    true,
    false,
    true,
    false,
    false,
  ]);
  expect(['secret\\a', 'C:\\proj\\secret', 'a'].map(path => permissions.readDenied(path))).toEqual([
    true,
    false,
    false,
  ]);
});

/**
 * Resolved at once, since the system's temporary folder may itself be a link, and then paths built
 * from it would differ from the resolved ones.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), 'oru-checker-')));
afterAll(() => rmSync(root, { recursive: true }));
const cwd = join(root, 'proj');
mkdirSync(join(cwd, '.git', 'hooks'), { recursive: true });
mkdirSync(join(root, 'data', 'agents'), { recursive: true });
mkdirSync(join(root, 'other'));
symlinkSync(join(root, 'other'), join(cwd, 'out'));
// `gone` is not created, so this link can't be resolved to a target that exists, yet writing
// through it would create a file outside `proj`.
symlinkSync(join(root, 'gone'), join(cwd, 'dangling'));
writeFileSync(join(root, 'other', 'file'), '');
// A hard link has no target to follow: its resolved path stays inside `proj` although the content
// is shared with `other/file`. It has to be noticed in another way than by its path.
linkSync(join(root, 'other', 'file'), join(cwd, 'second-name'));
symlinkSync(join(cwd, '.git'), join(cwd, 'vcs'));
symlinkSync(join(root, 'data'), join(cwd, 'data'));
// The two names that Windows has for one folder.
mkdirSync(join(root, 'temporary'));
symlinkSync(join(root, 'temporary'), join(root, 'TEMPOR~1'));
/**
 * The temporary folder is given by its short name, so a write by the long name passes only if both
 * are resolved before they are compared.
 */
const confined = { mode: 'bypassPermissions', confined: true, tempDir: join(root, 'TEMPOR~1') } as const;
const here = { cwd, home: root, platform: 'posix' } as const;

test.each<[Setup, Call, string]>([
  // Hooks and the classifier would see a path in the folder.
  [{ mode: 'acceptEdits' }, write('out/a'), 'ask protected'],
  [{ mode: 'auto' }, write('out/a'), 'ask protected'],
  [{ mode: 'auto', allow: ['Write(out/**)'] }, write('out/a'), 'ask protected'],
  [{ mode: 'acceptEdits' }, write('dangling'), 'ask protected'],
  [{ mode: 'acceptEdits' }, write('vcs/hooks/x'), 'ask protected'],
  [{ mode: 'acceptEdits' }, write('data/agents/x.md'), 'ask protected'],
  [{ mode: 'bypassPermissions', confined: true }, write('out/a'), 'deny protected'],
  [{ mode: 'bypassPermissions', confined: true }, write('dangling'), 'deny protected'],
  [{ mode: 'bypassPermissions', confined: true }, write('second-name'), 'deny protected'],
  [confined, write(join(root, 'temporary', 'a')), 'allow mode'],
  [confined, write(join(root, 'TEMPOR~1', 'a')), 'allow mode'],
  [confined, write(join(root, 'other', 'a')), 'deny protected'],
  [{}, shell('cat out/a'), 'ask outside-cwd'],
  [{}, shell('cat a'), 'allow mode'],
])('Through a link, %j: %j → %s', (setup, [tool, input], expected) => {
  // Given by its real path, while the row writes to `data/agents/x.md` through the link in `proj`.
  const protectedFolders = [join(root, 'data', 'agents')];
  const { decision, source } = checker({ ...here, protectedFolders, ...setup }).check(tool, input);
  expect(`${decision} ${source}`).toBe(expected);
});

test('a server at a path with blanks in it is run from there alone', () => {
  mkdirSync(join(root, 'my tools'));
  writeFileSync(join(root, 'my tools', 'lint.js'), '');
  // The command has no quotes, so a blank may part two words or belong to the path. `my
  // tools/lint.js` exists and is taken as one path, which leaves `lint.js` in `proj` an ordinary
  // file. `my-node lint.js` doesn't exist, so `lint.js` is read as a word of its own and the write
  // counts as a plant.
  const sources = ['my tools/lint.js', 'my-node lint.js'].map(command => {
    const ownCommands = [`node ${join(root, command)}`];
    return checker({ ...here, mode: 'acceptEdits', ownCommands }).check(...write('lint.js')).source;
  });
  expect(sources).toEqual(['mode', 'plant']);
});

// Plan mode allows `git diff` unless the config can make it run a program or read from elsewhere.
// Some settings matter only together: `sshCommand` alone is allowed, but not beside a promisor
// remote, from which a diff may fetch. For `../out/../above`, the path goes from `.git` to
// `proj/out`, through the link to `other`, and up to `root/above`. Shortened as text it would be
// `proj/above`, which doesn't exist.
test.each([
  ['[core]\n\tbare = false\n[filter "lfs"]\n\tclean = git-lfs clean -- %f\n', 'allow'],
  ['[filter "lfs"] clean = "git-lfs clean -- %f; x"', 'ask'],
  ['[core] excludesFile = //host/share/x', 'ask'],
  ['[remote "origin"]\n url = //host/share/x', 'allow'],
  ['[remote "a"]\n promisor = true\n url = https://a.example/x', 'allow'],
  ['[remote "a"]\n promisor = true\n url = ext::sh -c x', 'ask'],
  ['[core] excludesFile = /\\\n""/host/share/x', 'ask'],
  ['\ufeff[include]\n path = ../included', 'ask'],
  ['[diff] external = x', 'ask'],
  ['[diff "a"]\n  TextConv=x', 'ask'],
  ['[includeIf "gitdir:x"] path = "../inclu\\\nded"', 'ask'],
  // The folder above "out" is the one above its target.
  ['[include]\n path = ../out/../above', 'ask'],
  ['[include]\n path = ../.gitconfig', 'allow'],
  ['[diff] external', 'ask'],
  ['[core] worktree = ../../other', 'ask'],
  ['[core] worktree = ..', 'allow'],
  ['[diff] external = "x', 'ask'],
  ['[core] sshCommand = x\n[gpg] program = x', 'allow'],
  ['[remote "a"]\n promisor = true\n url = https://a.example/x\n[core] sshCommand = x', 'ask'],
])('git is asked about when a repository brings programs: %j', (config, expected) => {
  writeFileSync(join(cwd, '.git', 'config'), config);
  // Both files name a program, so a row that includes one of them has to be asked about once the
  // include is followed.
  for (const file of [join(cwd, 'included'), join(root, 'above')]) writeFileSync(file, '[diff] external = x');
  const check = (hooksPath: string | null) =>
    checker({ ...here, mode: 'plan', hooksPath: () => hooksPath }).check(...shell('git diff')).decision;
  expect(check(null)).toBe(expected);
  // Git runs this hook when it has written its index, which a diff may do to refresh it. So the
  // answer becomes `ask` even for a config that was allowed a moment ago.
  writeFileSync(join(root, 'other', 'post-index-change'), '');
  expect(check(join(root, 'other'))).toBe('ask');
});

test.each([
  ['git show HEAD:a', 'allow'],
  // Twenty bytes of the model's choice, which git would ask the remote for.
  ['git show 68656c6c6f68656c6c6f68656c6c6f68656c6c6f', 'ask'],
  ['git log --ancestry-path=68656C6C6F68656C6C6F68656C6C6F68656C6C6F', 'ask'],
  ['git show 6*', 'ask'],
])('in a repository that fetches what it lacks, %s → %s', (command, expected) => {
  // Each command is checked twice, with a promisor remote and with an empty config. The second
  // answer has to be `allow`, which shows that it is the remote that makes the difference.
  const decisions = ['[remote "a"]\n promisor = true\n url = https://a.example/x', ''].map(config => {
    writeFileSync(join(cwd, '.git', 'config'), config);
    return checker({ ...here, mode: 'plan' }).check(...shell(command)).decision;
  });
  expect(decisions).toEqual([expected, 'allow']);
});

test('git is asked about when a repository inside brings programs', () => {
  const outer = join(root, 'outer');
  const inner = join(outer, 'lib', 'inner');
  // Name and address are passed along because a commit needs them and the machine may have none
  // set. A git command that fails throws, so a broken setup can't pass as a result.
  const git = (folder: string, ...args: string[]) =>
    execFileSync('git', ['-C', folder, '-c', 'user.name=a', '-c', 'user.email=a@b', ...args], {
      stdio: 'ignore',
    });
  mkdirSync(inner, { recursive: true });
  for (const folder of [outer, inner]) git(folder, 'init', '-q');
  // Git adds a nested repository to the outer one as an entry that points to a commit, so there
  // has to be one.
  git(inner, 'commit', '-q', '--allow-empty', '-m', 'a');
  git(outer, '-c', 'advice.addEmbeddedRepo=false', 'add', '.');
  const status = (folder = outer) =>
    checker({ ...here, cwd: folder, mode: 'plan' }).check(...shell('git status')).decision;
  expect(status()).toBe('allow');
  git(inner, 'config', 'filter.x.clean', 'x');
  expect(status()).toBe('ask');
  // Index version 4 shortens each path against the one before it, so the nested repository must be
  // found in that form too.
  git(outer, 'update-index', '--index-version', '4');
  expect(status()).toBe('ask');
  git(inner, 'config', '--unset', 'filter.x.clean');
  expect(status()).toBe('allow');
  // It may show what is new in there, each commit with its signature.
  git(inner, 'config', 'gpg.program', 'x');
  expect(status()).toBe('allow');
  // `gpg.program` alone changed nothing above; with signatures shown, git would run it.
  git(inner, 'config', 'log.showSignature', 'true');
  expect(status()).toBe('ask');
  // To git an empty one is none, and it looks above.
  git(outer, 'config', 'filter.x.clean', 'x');
  mkdirSync(join(outer, 'src', '.git'), { recursive: true });
  expect(status(join(outer, 'src'))).toBe('ask');
});

test('A link to another machine is not followed to find that out', () => {
  // What Windows calls C:\\proj\\docs is here a file of that name.
  const before = process.cwd();
  const drive = join(root, 'drive');
  mkdirSync(drive);
  // On posix a backslash is an ordinary character, so `C:\proj` is a plain name relative to the
  // current folder. Standing in `drive`, the checker finds the folders made below under its
  // Windows paths.
  process.chdir(drive);
  try {
    for (const name of ['C:\\', 'C:\\proj']) mkdirSync(name);
    symlinkSync('\\\\host\\share', 'C:\\proj\\docs');
    // `docs\a` reads like a file in the working folder, but the link's text leads to
    // `\\host\share\a`. The reason must name that path, so the link was read without a need to
    // reach the host.
    const decisions = (['plan', 'default', 'auto'] as const).map(mode => {
      const { decision, source, why } = checker({ mode }).check(...read('docs\\a'));
      return [decision, source, why?.includes('\\\\host\\share\\a')];
    });
    expect(decisions).toEqual([
      ['deny', 'mode', true],
      ['ask', 'protected', true],
      ['ask', 'protected', true],
    ]);
    expect(checker({ mode: 'plan' }).check(...shell('type docs\\a')).source).toBe('protected');
  } finally {
    // The current folder belongs to the whole process, so it is put back even when a check fails.
    process.chdir(before);
  }
});
