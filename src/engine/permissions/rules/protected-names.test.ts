import { expect, test } from 'vitest';
import { isGitInternalsPath, isPlantName, isSettingsPath } from './protected-names.ts';

test.each([
  ['C:\\proj\\.oru\\config.json', true],
  ['C:\\proj\\.ORU\\CONFIG.JSON.', true],
  ['C:\\proj\\.oru\\config.json::$DATA', true],
  ['C:\\proj\\.oru\\agents\\x\\y.md', true],
  ['C:\\proj\\PROGRA~1\\x', true],
  ['C:\\proj\\한글문~12.TXT', true],
  ['C:\\2023~2024 프로젝트\\1~3장.md', false],
  ['C:\\2023~2024\\a~1.html', false],
  ['C:\\proj\\.oru\\agents', false],
  ['C:\\proj\\.oru\\notes.md', false],
])('%s holds settings: %s', (path, expected) => {
  expect(isSettingsPath(path, 'win32')).toBe(expected);
});

test.each([
  ['C:\\proj\\.git\\hooks\\pre-commit', true],
  ['C:\\proj\\.GIT.\\config', true],
  ['C:\\proj\\GIT~1\\config', true],
  ['C:\\proj\\.github\\workflows\\ci.yml', false],
])('%s is read by git: %s', (path, expected) => {
  expect(isGitInternalsPath(path, 'win32')).toBe(expected);
});

test('Other tools run code from these names', () => {
  const plants =
    `package.json sub\\pom.xml .vscode\\tasks.json .venv\\lib\\site.py app\\build.gradle.kts .lefthook.yml
    lefthook-local.json HEAD SETUP~1.PY Package.json. node_modules/x/index.js web\\.npmrc .pnpmfile.cjs
    .pnpmfile.mjs pnpm-workspace.yaml bunfig.toml NuGet.Config`.split(/\s+/);
  const others = 'src\\main.rs packages.json gradle.txt lefthook.md head.ts .github/ci.yml 1~3장.md'.split(
    ' ',
  );
  expect(plants.filter(name => !isPlantName(name))).toEqual([]);
  expect(others.filter(isPlantName)).toEqual([]);
});
