import type { PlatformKind } from '../../../shared/paths.ts';

// Writes that other programs take for instructions, told by the names on the path. Names are in lower case.

const settingsFileNames = new Set([
  'config.json',
  'config.local.json',
  'settings.json',
  'trusted_folders.json',
  'agreed_settings.json',
]);

const plantFolders = new Set(
  `.claude .codex .qwen .gemini .cursor .vscode .idea .husky .githooks .devcontainer .zed .windsurf .kiro .continue
  .amazonq .cargo .mvn gradle node_modules .venv venv buildsrc build-logic .yarn .pnp`.split(/\s+/),
);

const plantFiles = new Set(
  `head commondir gitdir packed-refs agents.md oru.md claude.md gemini.md qwen.md build.rs cargo.toml build.gradle
  build.gradle.kts settings.gradle settings.gradle.kts gradle.properties gradlew gradlew.bat pom.xml package.json
  tsconfig.json jsconfig.json setup.py pyproject.toml go.work .envrc .pre-commit-config.yaml .gitmodules .gitconfig
  .mcp.json .mise.toml mise.toml .tool-versions rust-toolchain rust-toolchain.toml config.worktree .pnp.cjs .pnp.js
  .pnp.loader.mjs .yarnrc .yarnrc.yml mypy.ini .mypy.ini .pylintrc pylintrc setup.cfg tox.ini rust-analyzer.toml
  .rust-analyzer.toml .npmrc .pnpmfile.cjs .pnpmfile.mjs pnpm-workspace.yaml bunfig.toml nuget.config`.split(
    /\s+/,
  ),
);

/** A name as Windows reads it: without a stream ("a.txt:stream") and without dots and blanks at its end. */
export function stripSegmentSuffix(segment: string): string {
  const stream = segment.indexOf(':', 1);
  const name = stream < 0 ? segment : segment.slice(0, stream);
  let end = name.length;
  while (end > 0 && (name[end - 1] === '.' || name[end - 1] === ' ')) end -= 1;
  return name.slice(0, end);
}

/** The path, and the plain path that Windows reads for "a.txt::$DATA", "a.txt. " or "\\\\?\\C:\\a.txt". */
export function spellings(path: string, platform: PlatformKind): string[] {
  if (platform !== 'win32') return [path];
  const plain = path
    .replace(/^[\\/]{2}[.?][\\/]unc[\\/]/i, '\\\\')
    .replace(/^[\\/]{2}[.?][\\/](?=[a-z]:)/i, '');
  const names = plain.split(/[\\/]/).map((name, index) => (index === 0 ? name : stripSegmentSuffix(name)));
  return [path, names.join('\\')];
}

/** With the drive behind `\\host\C$`: the host may be this machine. For what must not be reached by any way. */
export function closedSpellings(path: string, platform: PlatformKind): string[] {
  const forms = spellings(path, platform);
  if (platform !== 'win32') return forms;
  const onDrive = (form: string) => form.replace(/^[\\/]{2}[^\\/]+[\\/]+([a-z])\$(?=[\\/]|$)/i, '$1:');
  return [...new Set([...forms, ...forms.map(onDrive)])];
}

/** `\\?\Volume{…}` and the like: by its text it may be any file. */
export function isDevicePath(path: string, platform: PlatformKind): boolean {
  return platform === 'win32' && /^[\\/]{2}[.?][\\/](?!unc[\\/]|[a-z]:)/i.test(path);
}

/** The short form that Windows keeps for long names, like `GIT~1` or `SETUP~12.PY`. */
function isShortNameSegment(segment: string): boolean {
  return /^(?=[^.]{1,8}(?:\.|$))[^\s.]*~\d+(?:\.[^\s.]{1,3})?$/.test(segment);
}

function namesOf(path: string, platform: PlatformKind): string[] {
  const names = path.split(/[\\/]+/).filter(name => name !== '');
  if (platform === 'win32' && /^[a-z]:$/i.test(names[0] ?? '')) names.shift();
  return names.map(name => stripSegmentSuffix(name).toLowerCase());
}

/** Holds permissions, settings or subagents of this application. A short name may stand for any of them. */
export function isSettingsPath(path: string, platform: PlatformKind): boolean {
  const names = namesOf(path, platform);
  return (platform === 'win32' && names.some(isShortNameSegment)) || namesSettings(names);
}

function namesSettings(names: string[]): boolean {
  if (names.at(-2) === '.oru' && settingsFileNames.has(names.at(-1)!)) return true;
  return names.some((name, at) => name === '.oru' && names[at + 1] === 'agents' && at + 2 < names.length);
}

/** Lies in a ".git", where git finds hooks and commands to run. */
export function isGitInternalsPath(path: string, platform: PlatformKind): boolean {
  return namesOf(path, platform).some(
    name => name === '.git' || (name.startsWith('git') && isShortNameSegment(name)),
  );
}

/** Whatever begins with a dot or is named like "_vimrc", and folders that programs have made for themselves. */
const programPlace =
  /^(?:\.|_[a-z]+rc$|ntuser\.|pip\/|(?:appdata|go\/bin|scoop|vimfiles|(?:ana|mini)conda\d?|miniforge\d?)(?:$|\/))/;
/** Documents may lie anywhere, in a folder of any language. */
const powerShellPlace =
  /(?:^|\/)(?:windows)?powershell(?:$|\/(?:modules|scripts)(?:$|\/)|\/[^/]*(?:profile\.ps1|\.config\.json)$)/;

/** Whether programs keep keys or settings at this path below the user's home folder, or start what they find there. */
export function isProgramPlace(pathInHome: string): boolean {
  const place = namesOf(pathInHome, 'posix').join('/');
  return programPlace.test(place) || powerShellPlace.test(place);
}

/** Whether other tools run code from what lies at this path below the working folder. */
export function isPlantName(pathInFolder: string): boolean {
  const names = namesOf(pathInFolder, 'posix');
  if (names.some(name => isShortNameSegment(name) || plantFolders.has(name))) return true;
  const last = names.at(-1) ?? '';
  return (
    plantFiles.has(last) ||
    /^\.?lefthook.*\.(?:ya?ml|jsonc?|toml)$/s.test(last) ||
    /\.gradle(?:\.kts|\.dcl)?$/.test(last)
  );
}
