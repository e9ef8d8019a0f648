import type { ChildProcess } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { type AccountService, startAccountService } from '../practice/account-service/server.ts';
import { connect, ended, startApplication } from '../practice/application.ts';
import { type ModelServer, startModelServer } from '../practice/model-server/server.ts';
import { signInAhead } from './sign-in.ts';

/** The built application. */
export const program = join(dirname(dirname(fileURLToPath(import.meta.url))), 'dist');

export type OpenApplication = {
  page: Page;
  models: ModelServer;
  accounts: AccountService;
  /** The user's projects lie here. */
  projects: string;
  dataDir: string;
  host: ChildProcess;
  /** Processes of the application by what their command line holds. */
  pids(part?: string): number[];
  /** Presses the window's close button and waits until the host has ended. */
  close(): Promise<void>;
  /** Starts the application, or another build of it, again on the same data. */
  reopen(program?: string): Promise<OpenApplication>;
  dispose(): Promise<void>;
};

/** The built application, with somebody signed in unless told otherwise, and nothing else in its data folder. */
export async function openApplication(
  settings: object = {},
  signedIn = true,
  more: (accounts: AccountService) => NodeJS.ProcessEnv = () => ({}),
): Promise<OpenApplication> {
  const root = mkdtempSync(join(tmpdir(), 'oru-window-'));
  const models = await startModelServer({ instant: true });
  const accounts = await startAccountService({
    models: models.url,
    folder: join(root, 'practice'),
    interval: 0,
  });
  const dataDir = join(root, 'oru-windows');
  const projects = join(root, 'projects');
  mkdirSync(dataDir);
  mkdirSync(projects);
  writeFileSync(join(dataDir, 'settings.json'), JSON.stringify(settings));
  if (signedIn) await signInAhead(accounts, root);

  const open = async (build = program): Promise<OpenApplication> => {
    // A developer's own shell may take its time to start, or print something of its own.
    const env = {
      SHELL: '/bin/sh',
      // New projects are told where to install the application from. Nobody answers there.
      ORU_NEXUS_URL: 'https://repo.test',
      ...accounts.environment,
      ...more(accounts),
    };
    const host = startApplication({ dataRoot: root, program: build, headless: true, debugPort: true, env });
    const { page } = await connect(root, host);
    return {
      page,
      models,
      accounts,
      projects,
      dataDir,
      host,
      pids: part => descendants(host.pid!, part ?? ''),
      close: async () => {
        await page.close();
        await ended(host);
      },
      reopen: open,
      dispose: async () => {
        const pids = descendants(host.pid!, '');
        host.kill('SIGKILL');
        await ended(host);
        // They notice that the host is gone, and write into the folder until then.
        while (stillRunning(pids).length > 0) await sleep(20);
        await Promise.all([models.close(), accounts.close()]);
        rmSync(root, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 });
      },
    };
  };
  return open();
}

/**
 * Chooses a folder of the user's projects for a new session, as a person would. One that is not `trusted` from
 * before is asked about.
 */
export async function newSession(
  { page, projects }: OpenApplication,
  name: string,
  trusted = false,
): Promise<string> {
  const folder = join(projects, name);
  mkdirSync(folder, { recursive: true });
  const nextDialog = () => page.context().waitForEvent('page');
  const pickerOpened = nextDialog();
  await page.locator('#session-new').click();
  const picker = await pickerOpened;
  await picker.locator('input[name=path]').fill(folder);
  const questionOpened = trusted ? null : nextDialog();
  await picker.getByRole('button', { name: '선택', exact: true }).click();
  await (await questionOpened)?.getByRole('button', { name: '신뢰하고 열기' }).click();
  await page.locator('#chat-folder', { hasText: name }).waitFor();
  return folder;
}

export async function send(page: Page, prompt: string): Promise<void> {
  await page.locator('#prompt').fill(prompt);
  await page.locator('#prompt').press('Enter');
}

/** One that nobody has buried yet is gone all the same. */
export const stillRunning = (pids: number[]) =>
  pids.filter(pid => {
    try {
      return !/\) Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
    } catch {
      // It may end while it is looked at.
      return false;
    }
  });

export function descendants(pid: number, part: string): number[] {
  const parents = new Map<number, number>();
  const commands = new Map<number, string>();
  for (const name of readdirSync('/proc').filter(entry => /^\d+$/.test(entry))) {
    try {
      const stat = readFileSync(`/proc/${name}/stat`, 'utf8');
      parents.set(Number(name), Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[1]));
      commands.set(Number(name), readFileSync(`/proc/${name}/cmdline`, 'utf8').replaceAll('\0', ' '));
    } catch {
      // It has just ended.
    }
  }
  const isBelow = (child: number): boolean => {
    const parent = parents.get(child);
    return parent === pid || (parent !== undefined && parent > 1 && isBelow(parent));
  };
  return [...parents.keys()].filter(child => isBelow(child) && commands.get(child)!.includes(part));
}
