import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { forbiddingRules, parsePermissionRule } from '../../../node/settings/permission-rules.ts';
import { realPathThroughAncestor } from '../../places/paths.ts';
import {
  invalidPermissionRules,
  invalidRuleMessage,
  type RuleList,
  type RulePlace,
  ruleMatches,
} from './rules.ts';

const windows: RulePlace = {
  cwd: 'C:\\proj',
  home: 'C:\\Users\\kim',
  platform: 'win32',
  realPath: path => path,
};

function matches(
  rule: string,
  list: RuleList,
  tool: string,
  input: { [key: string]: unknown },
  place = windows,
) {
  return ruleMatches(parsePermissionRule(rule)!, tool, input, list, place);
}

test.each([
  ['Read', 'Read', undefined, false],
  [' Read (*) ', 'Read', undefined, true],
  ['Read( )', 'Read', undefined, false],
  ['PowerShell(a (b)\nc)', 'PowerShell', 'a (b)\nc', true],
  ['PowerShell(node -e "a), b(c")', 'PowerShell', 'node -e "a), b(c"', true],
  ['Read(1) API(초안), 끝 (2).md)', 'Read', '1) API(초안), 끝 (2).md', true],
  ['mcp__a*__b?', 'mcp__a*__b?', undefined, false],
])('%j parses', (raw, tool, spec, scoped) => {
  expect(parsePermissionRule(raw)).toEqual({ raw, tool, scoped, ...(spec && { spec }) });
});

test('Other texts are no rules', () => {
  for (const raw of ['', '7z', 'Read(', 'Read(a', 'Read a', '(a)', 'Réad']) {
    expect(parsePermissionRule(raw), raw).toBeNull();
    expect(invalidRuleMessage(raw)).toContain('도구 이름, 또는');
  }
  const several = [
    'Write(계획.txt), Read(계획.txt)',
    'PowerShell(npm test:*), Edit(src/**), WebFetch(domain:example.com)',
    'Read("C:\\a (1).txt")\nRead(b (2))Glob(c)',
    'Read("C:\\a" "C:\\b")',
    'Read, Write',
    'Read(a) b',
    'PowerShell(npm test:*) 또는 Edit(src/**) 또는 WebFetch(domain:example.com)',
    'Read(a)，Read(b) | Read(c)',
    'WebFetch(domain:a.example, domain:b.example)',
    'WebFetch(a.example, b.example)',
  ];
  for (const raw of several) {
    expect(parsePermissionRule(raw), raw).toBeNull();
    expect(invalidRuleMessage(raw)).toContain('한 번에 하나씩');
  }
  const allow = ['Read(', 'Read, Write', 'Read(a), Read(b)'];
  const bad = invalidPermissionRules({ allow, ask: [], deny: ['Read(a', ...several, 'Read(a),'] });
  expect(bad).toEqual(['Read(', 'Read, Write', 'Read(a', 'Read(a),']);
});

test.each([
  ['Write(계획.txt), Read(b (2))', ['Write(계획.txt)', 'Read(b (2))']],
  ['PowerShell(npm test:*) 또는 Edit(src/**) · mcp__a', ['PowerShell(npm test:*)', 'Edit(src/**)', 'mcp__a']],
  ['Read, Write;Glob(a)\nGrep', ['Read', 'Write', 'Glob(a)', 'Grep']],
  [
    'PowerShell(git commit -m "a), b(c"), Read(a, b.txt)',
    ['PowerShell(git commit -m "a), b(c")', 'Read(a, b.txt)'],
  ],
  ['Read("C:\\a, b" "C:\\c" d)', ['Read("C:\\a, b")', 'Read("C:\\c")', 'Read(d)']],
  [
    'WebFetch(domain:a.example, *.b.example), Read, WebFetch(c.example; domain:d.example)',
    [
      'WebFetch(domain:a.example)',
      'WebFetch(domain:*.b.example)',
      'Read',
      'WebFetch(domain:c.example)',
      'WebFetch(domain:d.example)',
    ],
  ],
  ['Read(a) b(c', []],
])('%j forbids %j', (text, rules) => {
  expect(forbiddingRules(text)).toEqual(rules.map(parsePermissionRule));
});

test.each<[string, RuleList, string, boolean]>([
  ['git:*', 'allow', 'git status && git  LOG', true],
  ['git:*', 'allow', 'git', true],
  ['git:*', 'allow', 'gitk', false],
  ['git:*', 'allow', 'git status; del x', false],
  ['git:*', 'allow', 'git log $(x)', false],
  ['git:*', 'allow', 'git log (x)', false],
  ['git:*', 'allow', "git log # don't\ndel x", false],
  ['git:*', 'allow', 'git log “a”; del x; “b”', false],
  ['git:*', 'allow', "git log --% 'a\ndel x #'", false],
  ['git:*', 'allow', 'git commit -m "a; b (c)"', true],
  ['npm test', 'allow', 'NPM   test', true],
  ['npm test', 'allow', 'npm test --watch', false],
  ['npm * --ci', 'allow', 'npm run a --ci', true],
  ['git branch -d work', 'allow', 'GIT branch  -d Work', true],
  ['git branch -d work', 'allow', 'git branch -D work', false],
  ['git clean "-fdX":*', 'allow', 'git clean "-fdx" src', false],
  ['git branch -D:*', 'deny', 'git branch -d work', true],
  ['rm -Recurse a', 'allow', 'rm -recurse a', true],
  ['Restart-Service -Name a', 'allow', 'restart-service -name a', true],
  ['del:*', 'deny', 'echo a; del x', true],
  ['del:*', 'deny', '& { del x }', true],
  ['del:*', 'deny', 'Write-Output $(del x)', true],
  ['del:*', 'deny', "echo # don't\ndel x", true],
  ['del:*', 'deny', 'de`l x', true],
  ['git push:*', 'ask', '& "C:\\Program Files\\Git\\git.exe" push', true],
  ['git push:*', 'ask', 'git commit -m "a; git push"', false],
  ['git push:*', 'deny', 'git "push" origin', true],
  ['git push:*', 'deny', '$out = & git.cmd push 2>&1', true],
  ['git push:*', 'deny', 'cmd /c "cd x && git push"', true],
  ['git push:*', 'deny', 'powershell -NoProfile -ExecutionPolicy Bypass -Command "git push"', true],
  ['git push:*', 'deny', 'pwsh -ExecutionPolicy RemoteSigned -enc ZwBpAHQAIABwAHUAcwBoAA==', true],
  ['git push:*', 'deny', 'Start-Process -FilePath git -ArgumentList "push","-f"', true],
  ['git push', 'deny', 'git push >out.txt', true],
  ['git push:*', 'deny', 'nohup git push', true],
  ['git push:*', 'deny', 'X=1 timeout 5 git push', true],
  ['git push:*', 'deny', 'if true\nthen git push\nfi', true],
  ['git push:*', 'deny', '$text = "git push"', false],
  ['git push:*', 'deny', 'cmd /c echo git push', false],
  ['git push:*', 'deny', 'git -C "a b" --no-pager -c a=b push', true],
  ['git push:*', 'deny', 'git -C push status', false],
  ['git push:*', 'deny', "Start-Process git '-C', 'x', 'push'", true],
  ['git push:*', 'deny', 'Start-Process git -ArgumentList @("-C", "x", "push") -Wait', true],
  ['git push:*', 'deny', 'start "C:\\Program Files\\Git\\bin\\git.exe" push', true],
  ['git push:*', 'deny', 'powershell -ExecutionPolicy Bypass git push', true],
  ['git push:*', 'deny', 'git submodule foreach --recursive "git add . && git push"', true],
  ['git push:*', 'deny', 'git rebase main --exec="git push"', true],
  ['git push:*', 'deny', 'git commit -m "rebase -x git push"', false],
  ['del:*', 'deny', 'cmd /c "if exist dist rmdir /s /q dist"', true],
  ['del:*', 'deny', 'cmd /c "for %i in (*) do @del %i"', true],
  ['git push:*', 'deny', 'git 2>x <# push #> push', true],
  ['git push:*', 'deny', '>x git push', true],
  ['git push:*', 'deny', "iex @'\na\ngit push\n'@", true],
  ['git push:*', 'deny', "$x = @'\ngit push\n'@; iex $x", true],
  ['git push:*', 'deny', "git commit -m @'\ngit push\n'@", false],
  ['git push', 'deny', 'git push # a', true],
  ['git push', 'deny', 'npm test; if ($?) { git commit -m "fix(login): x"; git push }', true],
  ['del:*', 'deny', 'exit rm a', true],
  ['del:*', 'deny', "throw .'rm' a", true],
  ['del:*', 'deny', 'foreach ($f in rm a) { }', true],
  ['del:*', 'deny', "@{ 'a b' = rm a }", true],
  ['del:*', 'deny', 'rm\u0085a', true],
  ['del:*', 'deny', 'rm\0a', true],
  ['del:*', 'deny', 'Get-Item x | Remove-Item', true],
  ['Remove-Item:*', 'ask', 'rm -r x', true],
  ['rm:*', 'allow', 'del x', false],
  ['del:*', 'deny', 'model x', false],
])('PowerShell(%s) as %s rule on %j: %s', (spec, list, command, expected) => {
  expect(matches(`PowerShell(${spec})`, list, 'PowerShell', { command })).toBe(expected);
});

test('A deny rule reaches what an assignment runs', () => {
  const targets = [
    '$x =',
    '[string]$x =',
    '$a, $b =',
    '$\u007bx} =',
    "$x['a=b'] =",
    '$x.y -=',
    '$x = $y[0] ??=',
    'exit $x =',
  ];
  const runs = (target: string, value: string) =>
    matches('PowerShell(rm:*)', 'deny', 'PowerShell', { command: `${target} ${value}` });
  expect(targets.filter(target => !runs(target, 'rm a --b=c') || runs(target, '"rm a"'))).toEqual([]);
});

test('A long command costs no more than its length', () => {
  const parts = [
    '$a = ',
    'git -C x ',
    'git rebase ',
    'exist a ',
    '"C:\\a/',
    "'a''b' ",
    '<# ',
    "@'\n",
    '[',
    '-b.',
    '>x ',
    '@a/',
  ];
  const started = performance.now();
  for (const part of parts)
    matches('PowerShell(rm:*)', 'deny', 'PowerShell', { command: part.repeat(20_000) });
  expect(performance.now() - started).toBeLessThan(20_000);
});

test.each<[string, RuleList, string, string, boolean]>([
  ['Edit(src/**)', 'allow', 'Edit', 'src\\a\\b.ts', true],
  ['Edit(/src/**)', 'allow', 'Edit', 'C:\\PROJ\\SRC\\b.ts', true],
  ['Edit(//C:/other/*.ts)', 'allow', 'Edit', 'c:/other/a.ts', true],
  ['Edit(src)', 'allow', 'Edit', 'srcs\\a', false],
  ['Edit(src/*)', 'allow', 'Edit', 'src\\a\\b.ts', true],
  ['Edit', 'allow', 'Write', 'a', false],
  ['Edit', 'ask', 'Write', 'a', true],
  ['Read', 'deny', 'Grep', 'a', true],
  ['Read(~/.ssh)', 'deny', 'Read', 'C:\\Users\\kim\\.ssh\\id', true],
  ['Read("C:\\proj\\내 비밀")', 'deny', 'Read', '내 비밀\\a', true],
  ['Edit("C:\\proj\\src")', 'allow', 'Edit', 'src\\a', true],
  ['Read(D:)', 'deny', 'Read', 'd:\\a', true],
  ['Read(/C:/Users/lee/**)', 'deny', 'Read', 'C:\\Users\\lee\\a', true],
  ['Read(///C:)', 'deny', 'Read', 'C:\\a', true],
  ['Read(D:)', 'deny', 'Read', 'C:\\a', false],
  ['Read(./비밀/**)', 'deny', 'Read', '비밀\\a'.normalize('NFD'), true],
  ['Read(./비밀)'.normalize('NFD'), 'deny', 'Read', '비밀\\a', true],
  ['Read(.env)', 'deny', 'Read', '.env::$DATA', true],
  ['Read(.env)', 'deny', 'Read', '.ENV. ', true],
  ['Read(.env)', 'deny', 'Read', '\\\\?\\C:\\proj\\.env', true],
  ['Read(.env)', 'deny', 'Read', '\\\\localhost\\C$\\proj\\.env', true],
  ['Read(.env)', 'deny', 'Read', '\\\\?\\Volume{1}\\proj\\.env', true],
  ['Read(//host/C$/**)', 'allow', 'Read', '\\\\host\\C$\\a', true],
  ['Read(.env)', 'deny', 'Read', '.env2', false],
  ['Read(//server/share/**)', 'allow', 'Read', '\\\\server\\share\\a\\b', true],
  ['Read(//server/share/**)', 'deny', 'Read', '\\\\?\\UNC\\server\\share\\a', true],
  ['Read(//server/share/**)', 'allow', 'Read', '\\\\other\\share\\a', false],
])('%s as %s rule on %s of %s: %s', (rule, list, tool, path, expected) => {
  expect(matches(rule, list, tool, { file_path: path, path })).toBe(expected);
});

test.each<[string, RuleList, string, boolean]>([
  ['domain:A.example', 'allow', 'https://a.example/x', true],
  ['domain:a.example', 'allow', 'https://b.a.example/x', false],
  ['domain:a.example', 'deny', 'https://a.example./x', true],
  ['domain:a.example', 'deny', 'https://www.a.example/x', true],
  ['domain:*.a.example', 'ask', 'https://b.a.example/x', true],
  ['domain:a.example', 'deny', 'https://ba.example/x', false],
  ['domain:한글.example', 'deny', 'https://www.한글.example/x', true],
  ['domain:https://a.example/', 'deny', 'https://a.example/x', true],
  ['a.example', 'deny', 'https://www.a.example/x', true],
  ['a.example', 'allow', 'https://a.example/x', false],
  ['https://a.example/*', 'allow', 'HTTPS://A.example/x/y?z', true],
  ['https://a.example/*', 'deny', ' https:\\\\u@a.example:443\\x', true],
  ['https://a.example/*', 'deny', ' https:\\\\a.example:443\\x', true],
  ['https://*.example/*', 'allow', 'https://a.example/x', true],
  ['https://*.example/*', 'allow', 'https://evil.test/?.example/x', false],
  ['https://*', 'allow', 'https://a.example/x/y', true],
  ['https://*', 'allow', 'http://a.example/', false],
])('WebFetch(%s) as %s rule on %j: %s', (spec, list, url, expected) => {
  expect(matches(`WebFetch(${spec})`, list, 'WebFetch', { url })).toBe(expected);
});

test.each([
  ['mcp__a', 'mcp__a__b', true],
  ['mcp__a', 'mcp__ab__c', false],
  ['mcp__*__get_?', 'mcp__a__get_1', true],
  ['mcp__a(*)', 'mcp__a__b', false],
  ['Read', 'mcp__a__b', false],
  ['mcp__a', 'Read', false],
])('%s on %s: %s', (rule, tool, expected) => {
  expect(matches(rule, 'deny', tool, {})).toBe(expected);
});

const root = realpathSync(mkdtempSync(join(tmpdir(), 'oru-rules-')));
afterAll(() => rmSync(root, { recursive: true }));
mkdirSync(join(root, 'real', 'src'), { recursive: true });
mkdirSync(join(root, 'secret'));
symlinkSync(join(root, 'secret'), join(root, 'real', 'src', 'out'));
symlinkSync(join(root, 'real'), join(root, 'cwd'));

test.each<[string, RuleList, string, boolean]>([
  ['Read(src/**)', 'allow', 'src/a', true],
  ['Read(src/**)', 'allow', 'src/out/a', false],
  ['Read(src/**)', 'deny', 'src/out/a', true],
  ['Read(src/**)', 'deny', `${root}/real/src/a`, true],
  ['Read(src/out)', 'deny', `${root}/secret/a`, true],
  [`Read(/${root}/secret)`, 'deny', 'src/out/a', true],
])('Through links, %s as %s rule on %s: %s', (rule, list, path, expected) => {
  const place: RulePlace = {
    cwd: join(root, 'cwd'),
    home: root,
    platform: 'posix',
    realPath: realPathThroughAncestor,
  };
  expect(matches(rule, list, 'Read', { file_path: path }, place)).toBe(expected);
});
