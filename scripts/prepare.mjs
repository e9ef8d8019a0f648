// What a fresh checkout needs before anything else can run. Plain Node, no packages.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { accessSync, constants, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = dirname(dirname(fileURLToPath(import.meta.url)));
const stampFile = join(root, 'node_modules', '.installed');

export function stop(sentence) {
  console.error(sentence);
  process.exit(1);
}

export function say(sentence) {
  console.error(sentence);
}

/** Runs a program to its end, its output in this terminal. */
export function run(command, args, options = {}) {
  const { status } = spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options });
  return status === 0;
}

export function checkNode() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    stop(
      `oru needs Node 20.19 or newer; this is ${process.versions.node}. Install a newer one from nodejs.org.`,
    );
  }
}

/** Nothing can be built where another user has built before, as after a start with sudo. */
export function checkFolders() {
  for (const folder of ['dist', '.cache', '.data'].map(name => join(root, name))) {
    try {
      mkdirSync(folder, { recursive: true });
      accessSync(folder, constants.W_OK);
    } catch (error) {
      stop(
        `oru needs the folder ${folder}, and you cannot write there (${error.code}). Remove it or make it yours.`,
      );
    }
  }
}

/** Installs the packages when package-lock.json is not the one they were installed from. */
export function installPackages() {
  const wanted = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  // An older install for production alone has left the stamp, too, but nothing to build with.
  const complete = existsSync(join(root, 'node_modules', 'esbuild'));
  if (complete && existsSync(stampFile) && readFileSync(stampFile, 'utf8') === wanted) return;
  say('Installing packages …');
  // Every binary we need lies inside its package: no install script has to run.
  const quiet = ['--no-audit', '--no-fund', '--loglevel=error'];
  // Left to itself, npm is silent for more than a minute when the network is away.
  const patience = ['--fetch-retries=4', '--fetch-retry-mintimeout=1000', '--fetch-retry-maxtimeout=5000'];
  const done = run('npm', ['ci', '--include=dev', '--ignore-scripts', ...quiet, ...patience], {
    shell: process.platform === 'win32',
  });
  if (!done) {
    stop(
      'The packages could not be installed; npm says above why. Check the network connection and run the ' +
        'command again.',
    );
  }
  writeFileSync(stampFile, wanted);
}

const chromiumNames = {
  linux: ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'],
  darwin: [],
  win32: ['chrome.exe', 'msedge.exe'],
}[process.platform] ?? ['chromium'];

const chromiumPlaces =
  {
    darwin: [
      '/Applications/Chromium.app/Contents/MacOS/Chromium',
      '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    ],
    win32: [process.env.ProgramFiles, process.env['ProgramFiles(x86)'], process.env.LOCALAPPDATA]
      .filter(Boolean)
      .flatMap(folder => [
        join(folder, 'Google', 'Chrome', 'Application', 'chrome.exe'),
        join(folder, 'Microsoft', 'Edge', 'Application', 'msedge.exe'),
      ]),
  }[process.platform] ?? [];

export function findProgram(name) {
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  return folders.map(folder => join(folder, name)).find(path => existsSync(path)) ?? null;
}

function findChromium() {
  if (process.env.ORU_CHROMIUM) return process.env.ORU_CHROMIUM;
  return (
    chromiumNames.map(findProgram).find(path => path !== null) ??
    chromiumPlaces.find(path => existsSync(path)) ??
    null
  );
}

/** Packages of the system can be installed from here. */
export function debianRoot() {
  return process.platform === 'linux' && process.getuid?.() === 0 && existsSync('/usr/bin/apt-get');
}

export function installDebian(...packages) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  const quiet = { stdio: ['ignore', 'ignore', 'inherit'], env };
  run('apt-get', ['update', '-qq'], quiet);
  run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...packages], quiet);
}

/** The program that shows the window where Electron's own is not installed. */
export function ensureChromium() {
  const found = findChromium();
  if (found) return found;
  if (debianRoot()) {
    say('Installing Chromium and Korean fonts …');
    installDebian('chromium', 'fonts-noto-cjk');
    const installed = findChromium();
    if (installed) return installed;
  }
  return stop(
    'oru shows its window in Chromium, and none is installed. Install Chromium, Chrome or Edge ' +
      '(Debian: apt install chromium) or name one in ORU_CHROMIUM.',
  );
}

/** Electron's own program, which its package fetches when it is first needed. */
export function ensureElectron() {
  const folder = join(root, 'node_modules', 'electron');
  if (!existsSync(join(folder, 'path.txt'))) say('Fetching Electron …');
  if (!run(process.execPath, [join(folder, 'install.js')], { stdio: 'ignore' })) {
    stop(
      'Electron could not be fetched. Check the network connection and run the command again, or leave out ' +
        '--electron: the same window opens in Chromium.',
    );
  }
  return createRequire(import.meta.url)('electron');
}

export function cacheFolder(name) {
  const folder = join(root, '.cache', name);
  mkdirSync(folder, { recursive: true });
  return folder;
}
