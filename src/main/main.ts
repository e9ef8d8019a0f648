import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { restoreNodeOptions } from '../node/programs/node-options.ts';
import type { Shell } from './desktop/shell.ts';
import { startHost } from './host.ts';
import { hostLog } from './log.ts';

// The engine program, the bridge and the page lie beside this one.
const programFolder = __dirname;

const inElectron = process.versions.electron !== undefined;

async function createShell(): Promise<Shell> {
  const project = dirname(programFolder);
  const dataRoot = process.env.ORU_DATA_ROOT;
  if (inElectron) {
    const { createElectronShell } = await import('./desktop/electron.ts');
    return createElectronShell(dataRoot || join(project, '.data', 'electron'));
  }
  const { createChromiumShell } = await import('./desktop/chromium.ts');
  const appData = dataRoot || join(project, '.data');
  return createChromiumShell({
    appData,
    profile: join(appData, 'chromium'),
    version: JSON.parse(readFileSync(join(project, 'package.json'), 'utf8')).version,
    chromium: process.env.ORU_CHROMIUM,
    headless: process.env.ORU_HEADLESS === '1',
    debugPort: process.env.ORU_DEBUG_PORT === '1',
  });
}

async function main() {
  restoreNodeOptions();
  const shell = await createShell();
  // An error that nobody caught is written down, and the host goes on.
  for (const event of ['uncaughtException', 'unhandledRejection']) {
    process.on(event, error => hostLog('uncaught', error?.stack ?? String(error)));
  }
  // A user must not be able to name another file than the administrator's.
  await startHost(shell, programFolder, inElectron ? undefined : process.env.ORU_MANAGED_SETTINGS);
}

main().catch(error => {
  hostLog('start failed', error);
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
});
