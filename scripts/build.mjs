/*
 * Checks Node and installs packages before loading the bundler that fills dist/.
 */
import { checkNode, installPackages, say } from './prepare.mjs';

checkNode();
installPackages();
const { bundleApplication } = await import('./bundle.mjs');
await bundleApplication();
say('dist/ holds the application.');
