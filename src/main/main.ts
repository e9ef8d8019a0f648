import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Shell } from './desktop/shell.ts';
import { startHost } from './host.ts';
import { hostLog } from './log.ts';

// The engine program, the bridge and the page lie beside this one.
const programFolder = __dirname;

const installed = process.versions.electron !== undefined;

async function createShell(): Promise<Shell> {
  if (installed) return (await import('./desktop/electron.ts')).createElectronShell();
  const { createChromiumShell } = await import('./desktop/chromium.ts');
  const project = dirname(programFolder);
  const appData = process.env.ORU_DATA_ROOT || join(project, '.data');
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
  const shell = await createShell();
  // An error that nobody caught is written down, and the host goes on.
  for (const event of ['uncaughtException', 'unhandledRejection']) {
    process.on(event, error => hostLog('uncaught', error?.stack ?? String(error)));
  }
  // A user must not be able to name another file than the administrator's.
  await startHost(shell, programFolder, installed ? undefined : process.env.ORU_MANAGED_SETTINGS);
}

main().catch(error => {
  hostLog('start failed', error);
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
});
