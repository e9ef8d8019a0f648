/**
 * Loaded before anything else, this makes a process of Electron out of one of Node: the host's, the engine's, and
 * their workers. Who has started the host uses the page and the window through `Order`.
 */
import fs from 'node:fs';
import Module from 'node:module';
import { basename } from 'node:path';
import { isMainThread } from 'node:worker_threads';
import type { DesktopApi } from '../src/shared/messages/desktop-api.ts';
import * as electron from './fake-electron.ts';

export type Order =
  /** The page uses one member of its API object. */
  | { path: string; args: unknown[] }
  /** The user ends the session, or closes the window. */
  | { act: 'endSession' | 'close' };

/** What comes back: what the page is told of the engine and by it, and that the window is shown. */
export type Report = { told: unknown } | { shown: true } | 'restart';

type Modules = { _load(name: string, ...more: unknown[]): unknown };

Object.defineProperty(process, 'versions', { value: { ...process.versions, electron: '45.8.2' } });
takeArchivesForFolders();
const program = basename(process.argv[1] ?? '');
if (isMainThread && program === 'main.js') beHost();
if (isMainThread && program === 'engine.js') beUtility();

/** Whatever opens an archive keeps it open, and finds no file there. */
function takeArchivesForFolders(): void {
  const { openSync } = fs;
  fs.openSync = (path, ...more) => {
    const file = openSync(path, ...more);
    if (!String(path).endsWith('.asar') || (process as { noAsar?: boolean }).noAsar) return file;
    throw new Error(`ENOENT, not found in ${path}`);
  };
}

function beUtility(): void {
  const send = process.send!.bind(process);
  const parentPort = {
    postMessage: (record: unknown) => void send(record),
    on: (_event: 'message', listener: (event: { data: unknown }) => void) =>
      void process.on('message', data => listener({ data })),
  };
  process.on('disconnect', () => process.exit(0));
  Object.assign(process, { parentPort, send: undefined });
}

function beHost(): void {
  const modules = Module as unknown as Modules;
  const load = modules._load;
  modules._load = (name, ...more) => (name === 'electron' ? electron : load.call(modules, name, ...more));
  const { app, BrowserWindow, utilityProcess } = electron;
  Object.assign(app.paths, { appData: '/dev/null/nobody', home: process.env.HOME });
  // Nothing that waits for a later moment has one, and the engine ends with its host.
  app.end = code => {
    utilityProcess.last?.kill('SIGKILL');
    (process as unknown as { reallyExit(code: number): void }).reallyExit(code);
  };

  const report = (what: Report) => void process.send!(what);
  app.on('browser-window-created', (_event, window) => window.on('show', () => report({ shown: true })));
  BrowserWindow.pageScript = world => {
    const { engine } = world.oru as DesktopApi;
    for (const listen of [engine.onState, engine.onOutput]) listen((told: unknown) => report({ told }));
  };
  process.on('message', (order: Order) => {
    const window = BrowserWindow.last!;
    if ('act' in order) return window[order.act]();
    let member: unknown = window.world.oru;
    for (const name of order.path.split('.')) member = (member as { [name: string]: unknown })[name];
    (member as (...args: unknown[]) => unknown)(...order.args);
  });
}
