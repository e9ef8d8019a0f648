import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BrowserContext } from 'playwright-core';
import { messageOf } from '../../../shared/errors.ts';
import { findProgram } from './desktop.ts';

const programNames = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'chrome.exe',
  'msedge.exe',
];

export type LaunchOptions = {
  profile: string;
  /** The program to use instead of the first one found. */
  program?: string | undefined;
  headless: boolean;
  debugPort: boolean;
  language: string;
};

/** Starts Chromium with one empty window that has no controls of a browser. */
export async function launchChromium(options: LaunchOptions): Promise<BrowserContext> {
  const { profile, headless, debugPort, language } = options;
  const executablePath = findChromium(options.program);
  mkdirSync(profile, { recursive: true, mode: 0o700 });
  // Whoever waits for the port must not read the one of the last run.
  rmSync(join(profile, 'DevToolsActivePort'), { force: true });
  preparePreferences(profile);

  const { chromium } = await import('playwright-core');
  const root = process.getuid?.() === 0;
  const args = [
    // Not the page's own address: nothing answers for it yet but a stranger's server on this machine.
    '--app=data:text/html,<meta name=color-scheme content=dark><title>oru</title>',
    '--host-resolver-rules=MAP oru.localhost ~NOTFOUND',
    '--disable-quic',
    '--class=oru',
    `--lang=${language}`,
  ];
  if (headless) args.push('--disable-gpu');
  else args.push('--force-dark-mode');
  // Chromium refuses its sandbox to root, and warns about that across the window.
  if (root) args.push('--test-type');
  if (debugPort) args.push('--remote-debugging-port=0');
  try {
    return await chromium.launchPersistentContext(profile, {
      executablePath,
      headless,
      args,
      chromiumSandbox: !root,
      // Until the page paints, the window has the ground of the desktop's theme.
      env: { ...process.env, LANGUAGE: language, GTK_THEME: 'Adwaita:dark' },
      viewport: null,
      colorScheme: null,
      acceptDownloads: false,
      handleSIGINT: false,
      handleSIGTERM: false,
      handleSIGHUP: false,
    });
  } catch (error) {
    throw new Error(`${executablePath} could not be started: ${reasonOf(error)}`, { cause: error });
  }
}

/**
 * No offer to translate the page or to keep the keys typed into it, no spelling marks in prompts. Chromium keeps its
 * own choices there later.
 */
function preparePreferences(profile: string): void {
  const folder = join(profile, 'Default');
  if (existsSync(folder)) return;
  mkdirSync(folder, { recursive: true });
  const preferences = {
    translate: { enabled: false },
    browser: { enable_spellchecking: false },
    credentials_enable_service: false,
    profile: { password_manager_enabled: false },
  };
  writeFileSync(join(folder, 'Preferences'), JSON.stringify(preferences));
}

function findChromium(given: string | undefined): string {
  if (given) {
    if (existsSync(given)) return given;
    throw new Error(`oru shows its window in Chromium, and there is none at ${given}.`);
  }
  const found = findProgram(programNames);
  if (found) return found;
  throw new Error(
    'oru shows its window in Chromium, and none was found: install Chromium, Chrome or Edge, or name one in ORU_CHROMIUM.',
  );
}

/** The one line of Chromium's output that says why it ended. */
function reasonOf(error: unknown): string {
  const text = messageOf(error);
  const lines = text.split('\n').filter(line => !line.includes('<launching>'));
  const telling = lines.find(line => /sandbox|display|FATAL|existing browser session|cannot/i.test(line));
  // Without the marks of the log that it stood in.
  return (telling ?? lines[0] ?? '').replace(/\x1b\[\d+m/g, '').replace(/^.*\] /, '');
}
