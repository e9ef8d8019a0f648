/*
 * Implements the `Shell` interface on an installed Chromium driven through Playwright. `whenReady`
 * launches the browser and must be done before `createWindow`; requests of that browser are then
 * answered by the dialogs or the window, or aborted. Messages from the page find their handler by
 * channel name in one map. Views run in a second, headless Chromium. Every regular end, whether by
 * a closed window, a closed browser or `quit`, goes through `Ending`, which is given `cleanUp` to
 * close both browsers, free the lock and start the program again if asked.
 */
import { spawn } from 'node:child_process';
import type { Server } from 'node:net';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { BrowserContext, Route } from 'playwright-core';
import { hostLog } from '../log.ts';
import { outsideHostJob } from '../windows/host-job.ts';
import { moveToRecycleBin } from '../windows/recycle-bin.ts';
import { Children } from './chromium/child.ts';
import { hasDisplay, openWithSystem, showNotification, systemLanguages } from './chromium/desktop.ts';
import { Dialogs, dialogPath } from './chromium/dialogs/dialogs.ts';
import { messageBox } from './chromium/dialogs/message-box.ts';
import { picker } from './chromium/dialogs/picker.ts';
import { Ending } from './chromium/ending.ts';
import { lockInstance } from './chromium/instance-lock.ts';
import { launchChromium } from './chromium/launch.ts';
import { userProtection } from './chromium/protection.ts';
import { moveToTrash, trashFolder } from './chromium/trash.ts';
import { type SurfaceInput, viewChannel } from './chromium/views/view-surface.ts';
import { Views } from './chromium/views/views.ts';
import { ChromiumWindow, origin } from './chromium/window.ts';
import type {
  FileFilter,
  MessageBoxOptions,
  PageSender,
  PickerOptions,
  Shell,
  ShellChild,
  ShellView,
  ShellWindow,
  ViewHost,
  WindowOptions,
} from './shell.ts';
import { starterRestarts } from './starter.ts';

export type ChromiumShellOptions = {
  /** Holds the data folders of this user's applications. */
  appData: string;
  /** Chromium's own folder, one for each instance that runs at the same time. */
  profile: string;
  version: string;
  /** The program to show the window with, instead of the first Chromium found. */
  chromium?: string | undefined;
  /** Without a window on a screen; always so where there is none. */
  headless?: boolean | undefined;
  /** Lets others take hold of the window: Chromium writes the port into DevToolsActivePort in the profile. */
  debugPort?: boolean | undefined;
};

/** A real window in an installed Chromium, for every machine that has no Electron. */
export function createChromiumShell(options: ChromiumShellOptions): Shell {
  return new ChromiumShell(options);
}

/**
 * For a call the returned value goes back as the answer.
 */
type Handler = (sender: PageSender, args: unknown[]) => unknown;

class ChromiumShell implements Shell {
  readonly name = 'chromium';
  readonly packaged = false;
  readonly home = homedir();
  readonly temp = tmpdir();
  readonly version: string;
  readonly appData: string;
  private readonly options: ChromiumShellOptions;
  private readonly headless: boolean;
  private readonly handlers = new Map<string, Handler>();
  private readonly children = new Children(hostLog);
  private readonly ending = new Ending(() => this.cleanUp(), hostLog);
  /**
   * The window is looked up at the moment of use, since none exists when these fields are set.
   */
  private readonly dialogs = new Dialogs(
    (path, width, height) => this.openDialog(path, width, height),
    () => this.window?.colours() ?? '',
  );
  private readonly views = new Views(
    () => this.launchForViews(),
    order => this.window?.send(viewChannel, order),
  );
  private lock: Server | null = null;
  private language = 'ko';
  /**
   * The promise is kept beside the context, so that `cleanUp` can wait for a launch that is still
   * under way.
   */
  private launched: Promise<BrowserContext> | null = null;
  private context: BrowserContext | null = null;
  private window: ChromiumWindow | null = null;
  private relaunch = false;

  constructor(options: ChromiumShellOptions) {
    this.options = options;
    this.version = options.version;
    this.appData = options.appData;
    this.headless = options.headless === true || !hasDisplay();
    // Input whose sender has no window is dropped.
    this.handlers.set(viewChannel, ({ window }, input) => {
      if (window) this.views.input(input as SurfaceInput);
    });
    // `exit` skips the orderly clean-up, but this event still fires. Only synchronous work is
    // possible in it, such as killing the children.
    process.on('exit', () => this.children.kill());
  }

  get protection(): Shell['protection'] {
    return userProtection(join(this.appData, 'secrets.key'));
  }

  async lockSingleInstance(onSecond: () => void): Promise<boolean> {
    // The server is kept in a field because it is the lock: it stays held until `cleanUp` closes
    // it. Null means that another instance has it.
    this.lock = await lockInstance(this.options.profile, onSecond);
    return this.lock !== null;
  }

  async whenReady(): Promise<void> {
    // Further calls share the first launch, and its failure too: a rejected promise is kept, not
    // tried again.
    this.launched ??= this.launch();
    this.context = await this.launched;
  }

  preferredLanguages(): string[] {
    return systemLanguages(process.env);
  }

  setInterfaceLanguage(language: 'ko' | 'en-US'): void {
    // Read when a Chromium is launched, so it has to be set before `whenReady` to reach the
    // window's browser.
    this.language = language;
  }

  createWindow(options: WindowOptions): ShellWindow {
    if (!this.context) throw new Error('A window can be made once the shell is ready.');
    const window = new ChromiumWindow(options, {
      context: this.context,
      headless: this.headless,
      log: hostLog,
      // Looked up for each message, so handlers added after the window was made count as well. A
      // channel without one gives undefined.
      handle: (channel, sender, args) => this.handlers.get(channel)?.(sender, args),
    });
    window.on('focus', () => this.dialogs.bringToFront());
    window.on('closed', () => {
      // Dialogs go first: they have no window left to ask for.
      this.dialogs.closeAll();
      this.quit();
    });
    this.window = window;
    return window;
  }

  createView(host: ViewHost): ShellView {
    return this.views.open(host);
  }

  handleCall(channel: string, handler: Handler): void {
    // Calls and sends share one map, so a name used for both keeps only the handler set last.
    this.handlers.set(channel, handler);
  }

  handleSend(channel: string, handler: Handler): void {
    this.handlers.set(channel, handler);
  }

  fork(program: string, serviceName: string): ShellChild {
    return this.children.fork(program, serviceName);
  }

  messageBox(options: MessageBoxOptions): Promise<{ response: number; checkboxChecked: boolean }> {
    return this.dialogs.ask(messageBox(options), options.signal);
  }

  async pickFolder(options: PickerOptions): Promise<string | null> {
    // A cancelled dialog answers with an empty list, which becomes null here.
    const [folder] = await this.dialogs.ask(picker('folder', options));
    return folder ?? null;
  }

  pickFiles(options: PickerOptions & { multiple: boolean; filters?: FileFilter[] }): Promise<string[]> {
    return this.dialogs.ask(picker(options.multiple ? 'files' : 'file', options));
  }

  notify(title: string, body: string, onClick: () => void): boolean {
    return showNotification(title, body, onClick);
  }

  async openPath(path: string): Promise<string> {
    // The result is an error text, and an empty one means success. Without a display the path is
    // only logged and the text is empty, so `openExternal` does not throw either.
    if (hasDisplay()) return outsideHostJob(() => openWithSystem(path));
    hostLog('not opened: no display', path);
    return '';
  }

  async openExternal(address: string): Promise<void> {
    const error = await this.openPath(address);
    if (error) throw new Error(error);
  }

  moveToTrash(path: string): Promise<void> {
    // Inside this method the bare name `moveToTrash` is the imported function, not the method
    // itself, so there is no recursion.
    return process.platform === 'win32'
      ? moveToRecycleBin(path)
      : moveToTrash(path, trashFolder(this.appData));
  }

  showInFolder(path: string): void {
    // Opens the folder that holds the path. An error may come as a returned text or as a
    // rejection; both are only logged, as the caller waits for nothing.
    this.openPath(dirname(path)).then(
      error => error && hostLog('folder not opened', error),
      error => hostLog('folder not opened', error),
    );
  }

  onResume(listener: () => void): void {
    watchForSleep(listener);
  }

  onQuitRequest(listener: (hold: () => void) => void): void {
    this.ending.requests.push(listener);
  }

  onQuit(listener: () => void): void {
    this.ending.farewells.push(listener);
  }

  quit(): void {
    this.ending.quit();
  }

  relaunchAfterQuit(): void {
    // When `starterRestarts()` is true, `cleanUp` must not start a second copy.
    this.relaunch = !starterRestarts();
  }

  exit(code: number): void {
    process.exit(code);
  }

  private async launch(): Promise<BrowserContext> {
    const { profile, chromium, debugPort = false } = this.options;
    const { headless, language } = this;
    // Before the launch, so that signals are already watched while Chromium starts.
    this.ending.watchSignals();
    const context = await launchChromium({ profile, program: chromium, headless, debugPort, language });
    // Also fires when Chromium ends by itself or is killed, so the host does not outlive it.
    context.on('close', () => this.quit());
    context.on('page', page => {
      // A page that opens later stays only if a dialog claims it; any other is closed again.
      if (!this.dialogs.adopt(page)) page.close().catch(() => {});
    });
    // Awaited before the context is handed out, so no window can load anything before its requests
    // are caught.
    await context.route('**/*', route => this.serve(route));
    return context;
  }

  private launchForViews(): Promise<BrowserContext> {
    const { profile, chromium } = this.options;
    const { language } = this;
    return launchChromium({
      profile: join(profile, 'views'),
      program: chromium,
      headless: true,
      debugPort: false,
      language,
    });
  }

  /** Nothing that the window asks for leaves this machine. */
  private async serve(route: Route): Promise<void> {
    const { origin: from, pathname } = new URL(route.request().url());
    // Dialogs have the same origin as the page and differ only by path, so they are asked before
    // the window.
    if (from === origin && pathname.startsWith(dialogPath)) return this.dialogs.serve(route);
    if (this.window?.asks(route.request())) return this.window.serve(route);
    await route.abort('blockedbyclient');
  }

  private async openDialog(path: string, width: number, height: number): Promise<void> {
    if (!this.window || this.window.destroyed) throw new Error('There is no window to ask in.');
    await this.window.openOver(path, width, height);
  }

  private async cleanUp(): Promise<void> {
    // A launch still under way is waited for, so that its browser gets closed too. One that failed
    // gives null and one that never began gives undefined; both skip the close.
    const [context] = await Promise.all([this.launched?.catch(() => null), this.views.close()]);
    // It may have been the first to end.
    await context?.close().catch(() => {});
    // Freed only after Chromium has closed, so that the next instance finds the profile unused,
    // and before the relaunch, so that the new process is not turned away as a second one.
    this.lock?.close();
    if (!this.relaunch) return;
    // `argv[0]` is the executable again and is left out: `node --flag host.js dir` restarts with
    // `--flag host.js dir`.
    const [program, ...args] = [process.execPath, ...process.execArgv, ...process.argv.slice(1)];
    // Detached and unreferenced, the new process neither holds this one open nor ends with it.
    spawn(program, args, { detached: true, stdio: 'inherit' }).unref();
  }
}

/** A timer that comes much too late has slept with the machine. */
function watchForSleep(listener: () => void): void {
  const interval = 10_000;
  let last = Date.now();
  // Unreferenced, so that the timer alone does not keep the process running.
  setInterval(() => {
    const late = Date.now() - last - interval;
    last = Date.now();
    // A tick 25 seconds after the last is 15,000 ms late and calls the listener; one after 12
    // seconds is 2,000 ms late and does not. Sleeps that delay a tick by ten seconds or less go
    // unnoticed.
    if (late > interval) listener();
  }, interval).unref();
}
