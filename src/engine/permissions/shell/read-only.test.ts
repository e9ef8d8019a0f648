import { expect, test } from 'vitest';
import type { PlatformKind } from '../../../shared/paths.ts';
import { readPlainCommand } from './powershell-scanner.ts';
import { commandParts, readsFilesByShell } from './read-only.ts';

const isReadOnly = (command: string, platform: PlatformKind) =>
  commandParts(command, platform)?.every(part => part.reading) ?? false;

const reading = `
Get-ChildItem -Recurse | Select-String foo
gci -Recurse -Filter *.ts -File | Select-Object -First 20 Name, Length
Get-ChildItem -Include *.ts, *.tsx -Recurse
dir ..\\other
type ~\\x
cd sub; dir
Get-Content -Path "src\\a b.ts" -TotalCount 20
Get-Content 한글.md | Measure-Object -Line
Select-String -Path src\\*.ts -Pattern 'function (foo|bar)\\(' -Context 2,2
Get-ChildItem x -ErrorAction SilentlyContinue
Write-Output 'a; Remove-Item x'
echo "don't | del x"
Join-Path a b
where.exe git
git status
git.exe status -sb
git log --oneline -n 5 -- *.ts
git log --format="%h %s" --since="2 weeks ago"
git diff HEAD~1 --stat
git show HEAD:src/a.ts
git --no-pager diff
Get-ChildItem | Where-Object Name -Like "*foo*"
git rev-parse --abbrev-ref HEAD
findstr /s /i /c:"foo bar" *.ts
hostname && whoami
git status 2>&1 | Select-String foo 2>&1
Get-ChildItem -Recurse *.ts | Sort-Object Name | Resolve-Path -Relative
Get-ChildItem | Out-Null
Select-String -Pattern "(a|b)$" a.ts
echo --- 'don''t' ---
Write-Output @'⏎'; Remove-Item x; '⏎'@
git log --pretty=format:"%h|%s" -S"a b"
ls -la
dir | sort -desc Length | select -exp Name
type src\\app\\[id]\\page.tsx
Select-String -List foo *.ts | Get-Content`;

// One line each; "⏎" is a line feed, "␍" a carriage return, "·" a no-break space.
const notReading = `
Write-Output (Remove-Item x)
Write-Output $(Remove-Item x)
Write-Output @(Remove-Item x)
Write-Output "$(Remove-Item x)"
Write-Output "a\`"; Remove-Item x; \`""
Write-Output $env:TOKEN
Write-Output "$env:TOKEN"
Write-Output “a”; Remove-Item x; “b”
Write-Output 'a’; Remove-Item x; ‘b'
Write-Output @'⏎a⏎'@; Remove-Item x; '⏎'@
Write-Output @"⏎$(Remove-Item x)⏎"@
Write-Output @'⏎a⏎‘@; Remove-Item x; ‘⏎'@
Write-Output @x
Get-ChildItem # don't recurse⏎Remove-Item x # isn't
Get-ChildItem <# ' #>; Remove-Item x; <# ' #>
Get-ChildItem --% 'a⏎Remove-Item x #'
Get-ChildItem\`⏎x
Get-ChildItem␍Remove-Item x
Get-ChildItem⏎Remove-Item x
Get-ChildItem·-Recurse
Get-ChildItem –Recurse
Get-ChildItem | Remove-Item
Get-ChildItem | % Delete
Get-ChildItem | ForEach-Object Delete
Get-ChildItem | ? { Remove-Item x }
Get-ChildItem | Where-Object { $_.Delete() }
Get-ChildItem | Tee-Object x
Get-ChildItem | Out-File x
Get-ChildItem | Set-Content x
Get-ChildItem > x
Get-ChildItem >> x
Get-ChildItem 2>x
Get-ChildItem 2>&1 >x
Get-ChildItem 2>&1x
Get-ChildItem *>x
Write-Output \\\\host\\share | Get-ChildItem
Get-Content x |⏎Resolve-Path
Get-ChildItem x | Select-Object -ExpandProperty Target | Get-Item
Get-ChildItem & del x
& Get-ChildItem
& { dir }
. .\\profile.ps1
.'C:\\x.ps1'
.("rm") x
'Get-ChildItem' x
iex 'dir'
[IO.File]::Delete('x')
$x = 1
cmd /c dir
.\\dir
C:\\tools\\ls.exe
sort.exe a /O b
write.exe a
echo.exe a
Get-Content \\\\host\\share\\x
Get-Content //host/share/x
Get-Content '/\\host\\share'
Get-Content ' \\\\host\\share'
Get-Content a,\\\\host\\share\\x
Get-Content -Path \\\\host\\share\\x
Select-String a,-b:\\\\host\\share\\x
Select-String a,-b.\\..\\x,\\\\host\\share\\x
Select-String a ]\\\\host\\share\\x
Get-Command x | Get-Content
Get-Command x | sort | Get-Content
Import-Csv x | Get-Content
Get-Content -Path:\\\\host\\share\\x
Get-Content \\\\?\\UNC\\host\\share\\x
Get-Content FileSystem::\\\\host\\share\\x
Get-Content env:TOKEN
Get-ChildItem env:
Get-ItemProperty HKLM:\\Software
Get-Content 'a\\.. \\.. \\x'
Get-Content x -Wait
Select-String foo a -OutVariable b
Select-String foo a -ov b
Get-ChildItem -PipelineVariable x
Get-Help dir -Online
Get-Help dir -ShowWindow
Get-Command x -Module .\\evil
Get-Command .\\evil\\x
Resolve-Path x -Credential y
where.exe /R \\\\host\\share x
find /c x
find . -delete
tree /f \\\\host\\share
findstr /f:\\\\host\\x a
findstr x \\\\host\\share\\a
findstr x \\??\\UNC\\host\\share\\a
git
git push
git branch -D main
git -c core.pager=x log
git -C ..\\other status
git --no-pager push
git --no-pager --no-pager log
git --git-dir=x status
git STATUS
git status --git-dir=..\\x
git diff --output=x
git diff --outp=x
git diff --output x
git log '--output=x'
git log --output="x"
git log --ext-diff
git log --textconv
git show --show-signature
git log 'a b\\' 'c --output=x'
git log 'a" --output=x "b'
git log a,--output=x
git diff -- --output=x
git diff --no-index a b
git log //host/share
git show HEAD '' --stat
git log @{u}
hostname; curl x
hostname x
Set-Alias dir rm; dir x
function dir { rm x }; dir

;`;

const linesOf = (text: string) =>
  text
    .slice(1)
    .split('\n')
    .map(line => line.replaceAll('⏎', '\n').replaceAll('␍', '\r').replaceAll('·', '\u00a0'));

test('Plain reading is known', () => {
  expect(linesOf(reading).filter(command => !isReadOnly(command, 'win32'))).toEqual([]);
});

test('Nothing that might write, start something unknown or reach another machine passes for reading', () => {
  expect(linesOf(notReading).filter(command => isReadOnly(command, 'win32'))).toEqual([]);
});

test('/bin/sh has its own commands and its own quotes', () => {
  const passes = (command: string) => isReadOnly(command, 'posix');
  const safe = [
    'ls -la src',
    'cat *.md | sort -n',
    'git status && pwd',
    "git log --format='%h \\ %s'",
    'cat "a b"',
  ];
  expect(safe.filter(command => !passes(command))).toEqual([]);
  const unsafe = [
    'echo "a\\" "; rm x; " "b"',
    'echo “; rm x; ”',
    'echo a\\ b',
    'sort -o x y',
    'sort --output=x y',
    'sort *',
    'sort x\recho -o y',
    'git diff *.ts',
    'tree -o x',
    'hostname x',
    'gp x',
    'Get-ChildItem',
    'GIT_PAGER=x git log',
    'cat {a,b}',
    'cat <(rm x)',
    'ls\u2028rm',
  ];
  expect(unsafe.filter(passes)).toEqual([]);
});

test('Commands of more than plain words are complex', () => {
  const complex = [
    'echo $(rm x)',
    'ls > out.txt',
    'dir; & script',
    '. .\\profile.ps1',
    'a & b',
    'git log (rm x)',
    'a #b',
    // A comment, and a command on the next line.
    'npm test -- -x:# "\ngit push #"',
    'npm test -- -x:-y:]# "\ngit push #"',
    'npm test -- -x:--% "\ngit push "',
    'npm test -- $home.x# "\ngit push #"',
    '1 -eq 1# "\ngit push #"',
  ];
  expect(complex.filter(command => readPlainCommand(command, 'win32') !== null)).toEqual([]);
  const plain = ['git commit -m "a (b) & c\n\nd > e"', 'git push origin $branch', 'npm run build -- --watch'];
  expect(plain.filter(command => readPlainCommand(command, 'win32') === null)).toEqual([]);
});

test.each([
  ['type a.txt', true],
  ['git status; dir', true],
  ['git status', false],
  ['echo hi', false],
  ['type a.txt > b', false],
])('%s reads files by shell: %s', (command, expected) => {
  expect(readsFilesByShell(command, 'win32')).toBe(expected);
});
