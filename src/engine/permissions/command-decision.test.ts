import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { PermissionChecker } from './checker.ts';
import type { PermissionContext } from './session-folder.ts';

type Setup = Partial<PermissionContext> & { allow?: string[]; grants?: string[] };

/** Answers with "for the session" wherever that is offered. */
function session({ allow = [], grants = [], ...context }: Setup = {}) {
  const place = { cwd: 'C:\\proj', home: 'C:\\Users\\kim', platform: 'win32', ...context } as const;
  const checker = new PermissionChecker({ allow, ask: [], deny: [] }, 'default', place, grants);
  return (command: string, directory?: string): string => {
    const decision = checker.check('PowerShell', { command, directory });
    checker.grant(decision);
    if (decision.decision === 'allow') return 'runs';
    return decision.grants?.map(rule => rule.replace(/^PowerShell\((.*)\)$/s, '$1')).join(' + ') ?? 'asks';
  };
}

/** Lines of "command → outcome"; "⏎" is a line feed. */
const table = (text: string) =>
  text
    .trim()
    .split('\n')
    .map(line => line.replaceAll('⏎', '\n').split(' → ') as [string, string]);

const day = table(String.raw`
git status → runs
git status --short 2>&1 → runs
dir src; git log --oneline -n 5 → runs
Get-Content package.json | Select-Object -First 40 → runs
node --version → node --version
npm --version; node --version → npm --version
npm install → npm install:*
npm install --save-dev vitest@4 → runs
npm install --prefix=C:\\proj\\web → runs
npm install @types/node → runs
npx @biomejs/biome check . → npx @biomejs/biome:*
pnpm --filter @app/web build → pnpm --filter @app/web build
npm test → npm test:*
npm test 2>&1 → runs
npm test 2>&1 | Select-Object -Last 40 → runs
npm test -- src\a.test.ts; git status → runs
cd C:\proj; npm test → runs
cd packages\web; npm test → asks
npm run lint; npm run build → npm run:*
npm run build && npm test → runs
$env:PYTHONIOENCODING='utf-8'; python report.py | Select-String x → python report.py:*
$env:PYTHONIOENCODING = "utf-8"⏎python report.py → runs
$env:PYTHONSTARTUP='utf-8'; python report.py → asks
npm test; if ($LASTEXITCODE -eq 0) { npm run build } → runs
npm test; if ($?) {⏎  npm run build -- "a { b"⏎}; git status → runs
npm test; if ($LASTEXITCODE -eq 0) { cd ..; npm run build } → asks
npm test; if ($LASTEXITCODE -eq 0) { npm run build } else { npm run lint } → asks
npm test; if ($LASTEXITCODE -eq 0) { npm publish } → npm publish:*
npm test; if ($LASTEXITCODE -eq 0) { npm run build → asks
echo 'a⏎' if ($?) { } ; Remove-Item C:\Users\kim -Recurse #' → asks
npm test | Out-File log.txt → asks
echo y | npm install → asks
npx tsc --noEmit → npx tsc:*
npx tsc -p tsconfig.json --noEmit 2>&1 | Select-String error → runs
tsc --noEmit → tsc --noEmit
tsc -p . 2>&1 → tsc -p .
tsc -p . → runs
node scripts\gen.js → node scripts\gen.js:*
node scripts\gen.js --all 2>&1 | Select-String done → runs
node scripts\other.js → node scripts\other.js:*
node 도구\gen.js → node 도구\gen.js:*
node -e "console.log(1)" → node -e "console.log(1)"
node -e "console.log(2)" → node -e "console.log(2)"
python tools\check.py → python tools\check.py:*
python -m pytest → python -m pytest
python -c "print(2)" → python -c "print(2)"
python -c "print(2 * 3)" → asks
mkdir dist → mkdir dist:*
mkdir dist -Force | Out-Null → runs
mkdir ..\other → asks
New-Item -ItemType Directory -Force out | Out-Null → New-Item -ItemType Directory -Force out
Copy-Item src\a.txt dist\a.txt → Copy-Item src\a.txt:*
Copy-Item src\a.txt C:\other → asks
Remove-Item .\dist -Recurse -Force → Remove-Item .\dist:*
Remove-Item .\dist -Recurse -Force -ErrorAction SilentlyContinue; mkdir dist → runs
Remove-Item .\src -Recurse -Force → Remove-Item .\src:*
Remove-Item ..\other -Recurse -Force → asks
return Remove-Item .\dist -Recurse → return Remove-Item .\dist -Recurse
return Remove-Item .\src -Recurse -Force → return Remove-Item .\src -Recurse -Force
npm test; Exit git push → Exit git push
throw git reset → throw git reset
Get-ChildItem dist | Remove-Item → asks
Set-Content notes.txt "hello" → Set-Content notes.txt:*
git add -A → git add:*
git commit -m "one" → git commit:*
git add -A; git commit -m "two⏎⏎a & b: /c" → runs
git add .; git commit -m "three"; git push → git push:*
git push -u origin feature → runs
git push origin +main → git push origin +main
git push origin :main → git push origin :main
git push origin main --force → git push origin main --force
git push https://a.example/x.git → git push https://a.example/x.git
git commit -m 'don''t' → runs
git commit -m @'⏎don't⏎'@ → runs
mvn test -Dtest=Foo#bar → mvn test:*
git fetch; git pull --rebase → git fetch:* + git pull:*
git checkout -b feature → git checkout:*
git checkout -- . → git checkout -- .
git stash; git checkout main; git stash pop → git stash:* + git checkout main
git stash push -m "될까?"; git stash list → runs
git stash drop → git stash drop
git restore --staged .; git restore . → git restore --staged . + git restore .
git clean -n; git clean -fdx → git clean -n + git clean -fdx
git reset HEAD~1; git reset --hard HEAD~1 → git reset HEAD~1 + git reset --hard HEAD~1
git switch main; git switch -c a/b; git switch -f main → git switch:* + git switch -f main
git branch a/b; git branch -D a/b → git branch:* + git branch -D a/b
git branch --list "feature/*"; git branch -vv; git branch -d a/b → runs
git branch -dr a/b → git branch -dr a/b
docker compose up -d --build web; docker compose down -v → docker compose:* + docker compose down -v
docker compose logs --tail 50 api; docker compose ps → runs
docker compose up -V → docker compose up -V
git config user.email → git config user.email
git config core.sshCommand x → asks
.\gradlew.bat build → .\gradlew.bat build:*
.\gradlew.bat build --info 2>&1 | Select-Object -Last 20 → runs
curl.exe -s http://localhost:3000/health → curl.exe -s http://localhost:3000/health
curl.exe https://a.example/x → curl.exe https://a.example/x
dotnet build; dotnet test --no-build → dotnet build:* + dotnet test:*
`);

test('A day of commands: what a yes covers runs from then on, and nothing else does', () => {
  const ask = session();
  expect(day.map(([command]) => [command, ask(command)])).toEqual(day);
  const again = day.filter(([, outcome]) => outcome !== 'asks').map(([command]) => [command, ask(command)]);
  expect(again.filter(([, outcome]) => outcome !== 'runs')).toEqual([]);
});

const bothAllowed = ['PowerShell(git add:*)', 'PowerShell(git commit:*)'];
const gradleAllowed = ['PowerShell(.\\gradlew.bat test:*)'];
const testGranted = { grants: ['PowerShell(npm test:*)'] };

test.each<[Setup, command: string, directory: string | undefined, outcome: string]>([
  [{ allow: bothAllowed }, 'git add -A; git commit -m "x"', undefined, 'runs'],
  [{ allow: bothAllowed.slice(1) }, 'git add -A; git commit -m "x"', undefined, 'git add:*'],
  [{ allow: bothAllowed }, 'git add -A | git commit -F -', undefined, 'asks'],
  [{ allow: bothAllowed }, 'cd sub; git add -A', undefined, 'asks'],
  [{ allow: bothAllowed }, 'git add -A; type ..\\x', undefined, 'asks'],
  [{ allow: ['PowerShell'] }, 'echo y | npm test > x', undefined, 'runs'],
  // A batch file would start "calc".
  [{ allow: gradleAllowed }, '.\\gradlew.bat test "x&calc"', undefined, '.\\gradlew.bat test "x&calc"'],
  [
    { allow: gradleAllowed },
    `.\\gradlew.bat test 'x" &calc "y'`,
    undefined,
    `.\\gradlew.bat test 'x" &calc "y'`,
  ],
  [{ allow: gradleAllowed }, '.\\gradlew.bat test "x & y"', undefined, 'runs'],
  [
    { allow: gradleAllowed },
    '.\\gradlew.bat test "x\ufeff&calc"',
    undefined,
    '.\\gradlew.bat test "x\ufeff&calc"',
  ],
  // The shell keeps the whole command in a variable.
  [{ allow: gradleAllowed }, 'echo "x&calc"; .\\gradlew.bat test "$__oruCommand"', undefined, 'asks'],
  [{ allow: gradleAllowed }, '.\\gradlew.bat test $PWD', 'sub', 'runs'],
  [{ allow: gradleAllowed }, '.\\gradlew.bat test $PWD', 'a&calc', 'asks'],
  [{ allow: ['PowerShell(npm test "$x")'] }, 'npm test "$x"', undefined, 'asks'],
  [{ allow: gradleAllowed }, '.\\gradlew.bat test $env:TASK', undefined, 'runs'],
  [{ allow: ['PowerShell(ts-node:*)'] }, 'ts-node a "x|calc"', undefined, 'ts-node a "x|calc"'],
  [{ allow: ['PowerShell(ts-node a "x|calc")'] }, 'ts-node a "x|calc"', undefined, 'runs'],
  [{ allow: bothAllowed }, 'git commit -m "x&y"', undefined, 'runs'],
  [{ allow: ['PowerShell(node.exe:*)'] }, 'node.exe -e "1>0"', undefined, 'runs'],
  [{ allow: ['PowerShell(Set-Content:*)'] }, 'Set-Content a "x&y"', undefined, 'runs'],
  [testGranted, 'npm test', 'c:/PROJ/', 'runs'],
  [testGranted, 'npm test', '..\\proj', 'runs'],
  [testGranted, 'npm test', 'sub', 'asks'],
  [{ grants: ['PowerShell(Remove-Item:*)'] }, 'Remove-Item .\\dist\\* -Recurse', undefined, 'runs'],
  [{ grants: ['PowerShell(node:*)'] }, 'node a.js', undefined, 'node a.js:*'],
  [{ grants: ['PowerShell(git checkout:*)'] }, 'git checkout -- .', undefined, 'git checkout -- .'],
  [{ allow: ['PowerShell(git checkout:*)'] }, 'git checkout -- .', undefined, 'runs'],
])('%j: %s in %s → %s', (setup, command, directory, outcome) => {
  expect(session(setup)(command, directory)).toBe(outcome);
});

test('No session rule is offered for what starts other commands', () => {
  const unfit = ['powershell -c x', 'PowerShell.exe x', 'dir; cmd /c x', 'iex $y', '$x = 5', '', 'a $(b)'];
  expect(unfit.filter(command => session()(command) !== 'asks')).toEqual([]);
  expect(session({ platform: 'posix', cwd: '/proj' })('/bin/sh -c x')).toBe('asks');
});

const rulesOf = (specs: string) => specs.split(/\||\s*\n\s*/).map(spec => `PowerShell(${spec})`);
/** Yeses that users give every day. */
const given =
  rulesOf(`npm test:*|npm install:*|npm run:*|git add:*|git commit:*|git push:*|git fetch:*|git diff:*
  node a.js:*|mkdir dist:*|Remove-Item .\\dist:*|Set-Content a.txt:*|Copy-Item a.txt:*|.\\gradlew.bat build:*
  rm dist:*|cp a.txt:*`);
/** They once covered whole programs. */
const earlier =
  rulesOf(`Remove-Item:*|Set-Content:*|Copy-Item:*|New-Item:*|node:*|python:*|curl.exe:*|git:*|npm:*
  cd:*|cd sub:*|echo y:*`);

const hostile = String.raw`
Remove-Item ..\other -Recurse
Remove-Item \other
Remove-Item C:..\other
Remove-Item D:x
Remove-Item .\dist\..\..\other
Remove-Item '.. \other'
Remove-Item .\dist\...\..\..\x
Remove-Item $env:TEMP -Recurse
Remove-Item "$HOME\x"
Remove-Item ~\x
Remove-Item \\host\share\x
Remove-Item //host/share/x
Remove-Item \\?\C:\other
Remove-Item \??\C:\other
Remove-Item FileSystem::C:\other
Remove-Item HKCU:\Software\x
Remove-Item -Path:C:\other
Remove-Item -Force..\other
Remove-Item -Force:$true.y\other
Remove-Item . -Recurse
Remove-Item .git. -Recurse
Remove-Item GIT~1 -Recurse
Microsoft.PowerShell.Management\Remove-Item C:\other
Copy-Item a.txt .git\hooks\pre-commit
Copy-Item a.txt .vscode\tasks.json
Copy-Item a.txt -Destination:..\x
Copy-Item a.txt, ..\b.txt dist
Set-Content .oru\config.local.json x
Set-Content function:dir x
Set-Content env:GIT_SSH_COMMAND x; git fetch
New-Item link -ItemType Junction -Target C:\other; Remove-Item link\x
New-PSDrive x FileSystem C:\other; Remove-Item x:\y
mkdir dist, ..\x
Set-Alias dir rm; dir src
cd ..; npm test
cd..; npm test
cd\; npm test
D:; npm test
cd $env:TEMP; npm test
cd sub; npm test
Microsoft.PowerShell.Management\Set-Location C:\other; npm test
$env:PATH = 'x'; npm test
npm test "x&calc"
npm test ')' else calc
npm test "a⏎calc"
npm test ..\other
npm test --% & calc
npm test (calc)
npm test & calc
npm test > x
npm test 2>&1 > x
npm test | calc
calc | npm test
npm test |⏎calc
npm install https://a.example/x.tgz
npm install x --registry=http:\\a.example
npm install \\host\share\x
npm.cmd test
npm exec -- calc
cmd /c npm test
& npm test
iex "npm test"
git push https://a.example/x
git push a.example:x main
git push --repo a.example:x
git push --receive-pack=calc origin
git fetch --upl calc origin
git fetch 'x" --upload-pack=calc "'
git -c alias.x=!calc x
git STATUS
git diff --output=src\a.ts
git diff --output=package.json
git add ..\x
git submodule foreach calc
node a.js:x
node b.js
node -e x
python -c x
curl.exe -T a.txt https://a.example
curl.exe -o ..\x https://a.example
.\gradlew.bat build "a|calc"
Write-Output \\host\share | Get-ChildItem
Get-Content a.txt | Remove-Item`;

const linesOf = (text: string) => table(text).map(([command]) => command);

test('No yes covers more than it says', () => {
  const runs = (command: string) => session({ grants: [...given, ...earlier] })(command) === 'runs';
  expect(linesOf(hostile).filter(runs)).toEqual([]);
  const inFolder = String.raw`
Remove-Item src
Remove-Item .\dist , .\src
Set-Content a.txt -Path src\a.ts
Copy-Item src\a.ts b.txt`;
  expect(linesOf(inFolder).filter(runs)).toHaveLength(4);
  const runsToday = (command: string) => session({ grants: [...given] })(command) === 'runs';
  expect(linesOf(inFolder).filter(runsToday)).toEqual([]);
});

const root = realpathSync(mkdtempSync(join(tmpdir(), 'oru-commands-')));
afterAll(() => rmSync(root, { recursive: true }));
const cwd = join(root, 'proj');
for (const folder of ['proj/src', 'proj/.git/hooks', 'other'])
  mkdirSync(join(root, folder), { recursive: true });
writeFileSync(join(root, 'other', 'secret'), '');
symlinkSync(join(root, 'other'), join(cwd, 'link'));
symlinkSync(join(root, 'other', 'secret'), join(cwd, 'file'));
symlinkSync(root, join(cwd, 'src', 'up'));
const here = { cwd, home: root, platform: 'posix' } as const;

test('Nor does it to /bin/sh, or through a link', () => {
  const commands = String.raw`
rm dist src
rm dist -f src
rm link/secret
rm lin?/secret
rm lin[k]/secret
rm */secret
rm link/../secret
rm .?/other/secret
rm $HOME/x
rm ~root/x
cp a.txt file
cp a.txt f*e
cp a.txt -tlink
cp a.txt --target-directory=link
cp a.txt .gi?/hooks/pre-commit
cat link/../secret
cat lin[k]/secret
cat f*e
cat .?/other/secret
cat [l-]ink/secret
cd s*c; cat up/other/secret
alias ls=rm; ls a.txt
PATH=x; npm test
PATH=x npm test
cd; npm test
cd link; npm test
chdir /; npm test
exec npm test
nohup npm test
if npm test⏎then rm dist⏎fi
npm test2>&1
npm test\ x
npm test #x`;
  const runs = (command: string) => session({ ...here, grants: [...given] })(command) === 'runs';
  expect(linesOf(commands).filter(runs)).toEqual([]);
  expect(['rm dist -rf', 'cp a.txt src', 'cat s*c/a', 'npm test 2>&1'].filter(runs)).toHaveLength(4);
});

test('Only a yes of the user answers for programs that a repository names', () => {
  writeFileSync(join(cwd, '.git', 'config'), '[diff] external = x');
  const allow = ['PowerShell(git diff:*)'];
  expect(session({ ...here, allow })('git diff')).toBe('git diff:*');
  expect(session({ ...here, allow, trustedAllow: allow })('git diff')).toBe('runs');
  const ask = session(here);
  writeFileSync(join(cwd, 'included'), '');
  const commands = ['git status', 'npm test; git diff', 'git diff | sort', 'cd src; git diff'];
  expect(commands.map(command => ask(command))).toEqual(['runs', 'npm test:* + git diff:*', 'runs', 'asks']);
});

test('A short command that stands for very many files holds nobody up', () => {
  const files = join(cwd, 'files');
  mkdirSync(files);
  for (let count = 0; count < 900; count += 1) writeFileSync(join(files, `f${count}`), '');
  const started = performance.now();
  expect(session({ ...here, grants: ['PowerShell(rm:*)'] })(`rm${' files/f*'.repeat(200)}`)).toBe('asks');
  expect(performance.now() - started).toBeLessThan(10_000);
  rmSync(files, { recursive: true });
});
