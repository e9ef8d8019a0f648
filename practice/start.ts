import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { upsertModelRow } from '../src/engine/models/table/model-table.ts';
import { ended, followRestart, startApplication } from './application.ts';
import { runConsole } from './console.ts';
import { startModelServer } from './model-server/server.ts';

/** `npm start`, once everything is installed and built: practice services, then the window. */
export async function start(root: string, headless: boolean): Promise<number> {
  const dataRoot = join(root, '.data');
  const dataDir = join(dataRoot, 'oru-windows');
  mkdirSync(dataDir, { recursive: true });
  const models = await startModelServer({});
  const offered = offerPracticeModel(join(dataDir, 'settings.json'), models.url);
  // The window tells what is wrong with the file; without one there is nobody to answer a line.
  if (!offered && headless) {
    await models.close();
    return 1;
  }
  const open = () =>
    startApplication({ dataRoot, program: join(root, 'dist'), headless, debugPort: headless });
  let application = open();
  let asked = false;
  const stop = () => {
    asked = true;
    application.kill('SIGTERM');
  };
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, stop);
  // Also when this program fails, for example because nobody reads what it prints any more.
  process.on('exit', () => application.kill());
  for (;;) {
    const ending = ended(application);
    const restarts = followRestart(application);
    let failed = false;
    if (headless) {
      // Whoever reads lines from a window that closes is told so by an error.
      await Promise.race([runConsole(application, dataRoot), ending]).catch(error => {
        if (asked || restarts()) return;
        failed = true;
        console.error(error instanceof Error ? error.message : error);
        stop();
      });
    }
    const code = await ending;
    if (restarts() && !asked) {
      application = open();
      continue;
    }
    await models.close();
    return failed ? 1 : (code ?? 1);
  }
}

/** Everything else in the file is the user's: a real provider goes there too, written by hand. */
function offerPracticeModel(settingsFile: string, baseUrl: string): boolean {
  try {
    upsertModelRow(settingsFile, {
      id: 'practice-1',
      provider: 'anthropic',
      protocol: 'anthropic',
      baseUrl,
      key: 'practice',
      contextWindow: 200_000,
      vision: true,
    });
    return true;
  } catch (error) {
    const problem = error instanceof Error ? error.message : error;
    console.error(`There is no practice model until ${settingsFile} is mended. ${problem}`);
    return false;
  }
}
