import { pathToFileURL } from 'node:url';
import { cacheFolder, checkNode, ensureChromium, installPackages, root } from './prepare.mjs';

checkNode();
installPackages();
process.env.ORU_CHROMIUM = ensureChromium();
const { bundleApplication, bundleTool } = await import('./bundle.mjs');
const [tool] = await Promise.all([
  bundleTool('practice/start.ts', cacheFolder('practice')),
  bundleApplication(),
]);
const { start } = (await import(pathToFileURL(tool).href)).default;

const withoutDisplay = process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY;
process.exitCode = await start(root, withoutDisplay || process.argv.includes('--headless'));
