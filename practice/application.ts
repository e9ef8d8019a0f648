import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Browser, Page } from 'playwright-core';
import { restartMessage } from '../src/main/desktop/starter.ts';

export type ApplicationOptions = {
  /** Folder that holds the application's data folder. */
  dataRoot: string;
  /** Folder with main.js. */
  program: string;
  headless: boolean;
  /** Electron's program, to run it there instead of in a Chromium. */
  electron?: string | null;
  /** Opens a port on loopback through which `connect` reaches the window. */
  debugPort?: boolean;
  env?: NodeJS.ProcessEnv;
};

export function startApplication(options: ApplicationOptions): ChildProcess {
  const { dataRoot, program, headless, electron, debugPort, env } = options;
  rmSync(portFile(dataRoot), { force: true });
  // Electron wants the folder of the package, which names the application and its version.
  const command = electron ? [electron, dirname(program)] : [process.execPath, join(program, 'main.js')];
  return spawn(command[0]!, command.slice(1), {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    env: {
      ...process.env,
      ORU_DATA_ROOT: dataRoot,
      // Else its sessions would hear from those that the developer works with.
      ORU_HOME: join(dataRoot, 'home'),
      ORU_HEADLESS: headless ? '1' : '',
      ORU_DEBUG_PORT: debugPort ? '1' : '',
      ...env,
    },
  });
}

/** Chromium writes the port it chose into its profile. */
const portFile = (dataRoot: string) => join(dataRoot, 'chromium', 'DevToolsActivePort');

/** Takes hold of the application's own window, as a second pair of hands. */
export async function connect(
  dataRoot: string,
  child: ChildProcess,
): Promise<{ browser: Browser; page: Page }> {
  const { chromium } = await import('playwright-core');
  const moment = async () => {
    if (child.exitCode !== null) throw new Error(`The application ended with code ${child.exitCode}.`);
    if (child.signalCode !== null) throw new Error(`The application was ended by ${child.signalCode}.`);
    await sleep(20);
  };
  const file = portFile(dataRoot);
  while (!existsSync(file) || !readFileSync(file, 'utf8').includes('\n')) await moment();
  const [port, path] = readFileSync(file, 'utf8').split('\n');
  const browser = await chromium.connectOverCDP(`ws://127.0.0.1:${port}${path}`);
  const context = browser.contexts()[0]!;
  const isMain = (page: Page) => page.url().endsWith('/page.html');
  let page = context.pages().find(isMain);
  while (!page) {
    await moment();
    page = context.pages().find(isMain);
  }
  // Before its script has run, a click would be lost.
  await page.waitForLoadState();
  return { browser, page };
}

/** True once the application has said that it ends only to be started again. */
export function followRestart(child: ChildProcess): () => boolean {
  let asked = false;
  child.on('message', message => {
    asked ||= message === restartMessage;
  });
  return () => asked;
}

export function ended(child: ChildProcess): Promise<number | null> {
  if (child.exitCode !== null || child.signalCode !== null) return Promise.resolve(child.exitCode);
  return new Promise(resolve => child.once('exit', code => resolve(code)));
}
