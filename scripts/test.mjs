/*
 * Runs the steps from type check to window tests one after another and exits with 1 at the first
 * that fails, so the later ones do not run.
 */
import { checkNode, ensureChromium, installPackages, run, say, stop } from './prepare.mjs';

checkNode();
installPackages();
process.env.ORU_CHROMIUM = ensureChromium();
const bin = name => `node_modules/.bin/${name}`;
/**
 * On Windows the entries of node_modules/.bin are command scripts, which need a shell to start.
 */
const shell = process.platform === 'win32';
const steps = [
  ['Types', () => run(bin('tsc'), ['--build'], { shell })],
  ['Lint and format', () => run(bin('biome'), ['check', '.'], { shell })],
  ['Build', () => run(process.execPath, ['scripts/build.mjs'])],
  ['Unit tests', () => run(bin('vitest'), ['run', '--project', 'unit'], { shell })],
  ['Windows', async () => (await import('./windows-tests.mjs')).windowsTests()],
  ['Page tests', () => run(bin('vitest'), ['run', '--project', 'page'], { shell })],
  ['Window tests', () => run(bin('vitest'), ['run', '--project', 'window'], { shell })],
];
for (const [name, step] of steps) {
  say(`${name} …`);
  if (!(await step())) stop(`${name}: failed.`);
}
