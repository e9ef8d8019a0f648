import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import {
  cacheFolder,
  checkFolders,
  checkNode,
  ensureChromium,
  installPackages,
  root,
  say,
  stop,
} from './prepare.mjs';

checkNode();
checkFolders();
installPackages();
process.env.ORU_CHROMIUM = ensureChromium();
const withoutDisplay = process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY;
const headless = withoutDisplay || process.argv.includes('--headless');

const { bundleApplication, bundleTool } = await import('./bundle.mjs');
const load = async source => {
  const tool = await bundleTool(source, cacheFolder('practice'));
  return (await import(pathToFileURL(tool).href)).default;
};

// A second start must not build over the first, nor take its practice model away.
const { tellFirstInstance } = await load('src/main/desktop/chromium/instance-lock.ts');
if (await tellFirstInstance(join(root, '.data/chromium'))) {
  if (headless) stop('oru runs from this folder already. End it first.');
  say('oru runs already: its window comes to the front.');
  process.exit(0);
}
const [{ start }] = await Promise.all([load('practice/start.ts'), bundleApplication()]);
process.exitCode = await start(root, headless);
