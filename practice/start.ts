import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { upsertModelRow } from '../src/engine/models/table/model-table.ts';
import { ended, startApplication } from './application.ts';
import { runConsole } from './console.ts';
import { startModelServer } from './model-server/server.ts';

/** `npm start`, once everything is installed and built: practice services, then the window. */
export async function start(root: string, headless: boolean): Promise<number> {
  const dataRoot = join(root, '.data');
  const dataDir = join(dataRoot, 'oru-windows');
  mkdirSync(dataDir, { recursive: true });
  const models = await startModelServer({});
  // Everything else in the file is the user's: a real provider goes there too.
  upsertModelRow(join(dataDir, 'settings.json'), {
    id: 'practice-1',
    provider: 'anthropic',
    protocol: 'anthropic',
    baseUrl: models.url,
    key: 'practice',
    contextWindow: 200_000,
    vision: true,
  });
  const application = startApplication({
    dataRoot,
    program: join(root, 'dist'),
    headless,
    debugPort: headless,
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => application.kill('SIGTERM'));
  }
  // Also when this program fails, for example because nobody reads what it prints any more.
  process.on('exit', () => application.kill());
  if (headless) await runConsole(application, dataRoot);
  const code = await ended(application);
  await models.close();
  return code ?? 1;
}
