import { mkdirSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { deleteModelRow, listModelRows } from '../src/engine/models/table/model-table.ts';
import { ended, followRestart, startApplication } from './application.ts';
import { codingPrograms, installCodingProgram } from './coding-programs/install.ts';
import { runConsole } from './console.ts';
import { startGitLab } from './gitlab/server.ts';
import { startServices } from './services.ts';

/** `npm start`, once everything is installed and built: practice services, then the window, in `electron` if given. */
export async function start(
  root: string,
  headless: boolean,
  electron: string | null = null,
): Promise<number> {
  const dataRoot = electron ? join(root, '.data/electron') : join(root, '.data');
  const dataDir = join(dataRoot, 'oru-windows');
  mkdirSync(dataDir, { recursive: true });
  const problems = withoutFormerModel(join(dataDir, 'settings.json'));
  // A window tells them itself.
  if (headless) for (const problem of problems) console.error(problem);
  const services = await startServices(join(dataRoot, 'practice'));
  const gitlab = await startGitLab({ folder: join(dataRoot, 'practice/gitlab') });
  const programs = join(dataRoot, 'practice/programs');
  // Windows starts no script by such a name.
  const installed = process.platform === 'win32' ? [] : codingPrograms;
  await Promise.all(installed.map(name => installCodingProgram(programs, name, root)));
  // Whoever has the real ones works with those.
  const PATH = [process.env.PATH, gitlab.programs, programs].filter(Boolean).join(delimiter);
  // Whoever develops against another sign-in server names it, and all that belongs to it.
  const ownServer = Boolean(process.env.ORU_DESKTOP_OIDC_CLIENT_ID);
  const approve = ownServer ? null : (userCode: string) => services.accounts.decide(userCode, 'approve');
  const open = () =>
    startApplication({
      dataRoot,
      program: join(root, 'dist'),
      headless,
      electron,
      debugPort: headless,
      env: { PATH, ...(ownServer ? {} : services.environment) },
    });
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
      await Promise.race([runConsole(application, dataRoot, approve), ending]).catch(error => {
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
    await Promise.all([services.close(), gitlab.close()]);
    return failed ? 1 : (code ?? 1);
  }
}

/**
 * Earlier starts have written the practice model into the settings; now it comes with the account. Every other row is
 * the user's own. Gives what is wrong with the file.
 */
function withoutFormerModel(settingsFile: string): string[] {
  const { rows, problems } = listModelRows(settingsFile);
  const former = rows.some(
    ({ id, key, baseUrl }) =>
      id === 'practice-1' && key === 'practice' && baseUrl?.startsWith('http://127.0.0.1:'),
  );
  if (former) deleteModelRow(settingsFile, 'practice-1');
  return problems;
}
