/*
 * Gets the checkout ready, chooses Electron or Chromium for the window, makes sure no other
 * instance is running from this folder, then bundles and starts the application. The order
 * matters: the bundler is loaded only after the packages are installed, and the running instance
 * is asked before anything of the application is built.
 */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import {
  cacheFolder,
  checkFolders,
  checkNode,
  ensureChromium,
  ensureElectron,
  installPackages,
  root,
  say,
  stop,
} from './prepare.mjs';

checkNode();
checkFolders();
installPackages();
const electron = process.argv.includes('--electron') ? ensureElectron() : null;
if (!electron) process.env.ORU_CHROMIUM = ensureChromium();
const withoutDisplay = process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY;
if (electron && withoutDisplay) stop('Electron needs a display, and there is none here.');
const headless = withoutDisplay || process.argv.includes('--headless');

/**
 * Imported here and not at the top, because a static import would be loaded before
 * installPackages() has run.
 */
const { bundleApplication, bundleTool } = await import('./bundle.mjs');
const load = async source => {
  const tool = await bundleTool(source, cacheFolder('practice'));
  return (await import(pathToFileURL(tool).href)).default;
};

// A second start must not build over the first, nor take its practice model away.
const { lockInstance, tellFirstInstance } = await load('src/main/desktop/chromium/instance-lock.ts');
const runs = shell => tellFirstInstance(join(root, '.data', shell));
// A running Electron instance stops any start; a Chromium one stops only a start with Electron or
// without a window.
if ((await runs('electron')) || ((electron || headless) && (await runs('chromium')))) {
  stop('oru runs from this folder already. End it first.');
}
if (await runs('chromium')) {
  say('oru runs already: its window comes to the front.');
  process.exit(0);
}
// Electron has a lock of its own, which tells nothing to other programs.
if (electron) (await lockInstance(join(root, '.data/electron'), () => {}))?.unref();
const [{ start }] = await Promise.all([load('practice/start.ts'), bundleApplication()]);
process.exitCode = await start(root, headless, electron);
