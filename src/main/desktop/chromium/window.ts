/*
 * Drives the main window through Playwright and raw DevTools commands, with the browser context's
 * first page as the window. The constructor hooks the page's events and starts the preparation;
 * loading waits for that, so the page's first script already finds the binding and the init
 * script. Messages to the page wait in an outbox which the page empties by asking through the
 * binding, and the page's calls, focus changes and file questions come in through that same
 * binding. Its files are answered from a made-up origin, and requests for another origin are
 * aborted.
 */
import { readFile } from 'node:fs/promises';
import type { BrowserContext, CDPSession, Frame, Page, Request, Route } from 'playwright-core';
import type { Log } from '../../log.ts';
import { pageColours } from '../page-colours.ts';
import { readForPage } from '../page-files.ts';
import type { PageSender, ShellWindow, WindowEvents, WindowOptions } from '../shell.ts';
import { dialogPath } from './dialogs/dialogs.ts';
import { Outbox } from './outbox.ts';
import { installTransport, type PageSetup } from './page-transport.ts';
import { installViewSurface, viewChannel } from './views/view-surface.ts';

export const origin = 'http://oru.localhost';
/**
 * Goes into the init script as JSON, so it can hold plain data only. The binding name is also the
 * one that prepare() exposes; the two have to agree.
 */
const setup: PageSetup = { binding: '__oruHost', dialogPath, pieceLength: 250_000 };

/**
 * With headless, the window counts as focused from the start and loads do not look the focus up.
 * What handle returns may be a promise; it is awaited and sent back as JSON.
 */
export type WindowDeps = {
  context: BrowserContext;
  headless: boolean;
  log: Log;
  handle(channel: string, sender: PageSender, args: unknown[]): unknown;
};

/** The main window: the one that Chromium opened at its start. */
export class ChromiumWindow implements ShellWindow {
  destroyed = false;
  focused: boolean;
  private readonly options: WindowOptions;
  private readonly deps: WindowDeps;
  private readonly page: Page;
  private readonly outbox: Outbox;
  /**
   * The arrays are replaced, not changed: a listener that is added while an event is being told is
   * first called at the next one.
   */
  private readonly listeners: { [E in keyof WindowEvents]?: WindowEvents[E][] } = {};
  /**
   * Resolves to the session once binding, init script, window size and background are in place.
   * Whatever needs the session awaits this, so nothing runs on a half-prepared page.
   */
  private readonly prepared: Promise<CDPSession>;
  /** Of a long text that the page is sending. */
  private pieces: string[] = [];

  constructor(options: WindowOptions, deps: WindowDeps) {
    this.options = options;
    this.deps = deps;
    // The context must already have its first page when the window is made.
    this.page = deps.context.pages()[0]!;
    this.focused = deps.headless;
    this.outbox = new Outbox(() => {
      deps.log('page takes no messages: loading it anew');
      this.reload();
    });
    this.watch();
    this.prepared = this.prepare();
    // Whoever loads the page hears of it.
    this.prepared.catch(() => {});
  }

  on<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]): void {
    const listeners: WindowEvents[E][] = this.listeners[event] ?? [];
    this.listeners[event] = [...listeners, listener] as (typeof this.listeners)[E];
  }

  /**
   * After the page has closed, messages are dropped instead of piling up in the outbox.
   */
  send(channel: string, ...args: unknown[]): void {
    if (!this.destroyed) this.outbox.push(channel, args);
  }

  async load(): Promise<void> {
    const session = await this.prepared;
    // A timeout of 0 means no limit in Playwright, so a slow start does not fail the load.
    await this.page.goto(`${origin}/${this.options.page}`, { timeout: 0 });
    // Otherwise "back" leads to the empty page that the window began with.
    await session.send('Page.resetNavigationHistory');
  }

  reload(): void {
    this.page.reload({ timeout: 0 }).catch(error => this.deps.log('page reload failed', error));
  }

  /** Chromium has shown it already. */
  show(): void {}

  bringToFront(): void {
    void this.restore().catch(error => this.deps.log('window not restored', error));
  }

  /** Chromium cannot flash a taskbar button; the button shows the title. */
  flash(on: boolean): void {
    // With the title "oru" this gives "● oru", and "oru" again once it is turned off.
    const title = on ? `● ${this.options.title}` : this.options.title;
    this.page.evaluate(`document.title = ${JSON.stringify(title)}`).catch(() => {});
  }

  capture(): Promise<Uint8Array> {
    return this.page.screenshot();
  }

  /** For the dialogs over this window. */
  colours(): string {
    return pageColours(this.options.pageFolder);
  }

  close(): void {
    void this.page.close().catch(() => {});
  }

  /** Opens a small window over this one. */
  async openOver(address: string, width: number, height: number): Promise<void> {
    // Centred across the window, with a third of the spare height above it. For a window of 1280
    // by 800 at 0,0 and a popup of 400 by 300, left is 880 / 2 = 440 and top is 500 / 3, rounded
    // to 167. The address goes in as a JSON string, so quotes in it cannot end the script early.
    await this.page.evaluate(`{
      const left = Math.round(screenX + (outerWidth - ${width}) / 2);
      const top = Math.round(screenY + (outerHeight - ${height}) / 3);
      open(${JSON.stringify(address)}, '_blank', 'popup,noopener,width=${width},height=${height},left=' + left + ',top=' + top);
    }`);
  }

  /** Whether the request comes from this window's page. */
  asks(request: Request): boolean {
    try {
      return request.frame().page() === this.page;
    } catch {
      // The first request of a page that is only being made.
      return false;
    }
  }

  async serve(route: Route): Promise<void> {
    const { pathname, origin: from } = new URL(route.request().url());
    // "aborted" leaves the page where it is; every other failure would show an error page.
    if (from !== origin) return route.abort('aborted');
    const file = await readForPage(this.options, pathname);
    if (!file) return route.fulfill({ status: 404 });
    // Nothing is cached, so a reload reads the file again, and the browser keeps to the media type
    // given here instead of guessing one.
    await route.fulfill({
      body: file.body,
      contentType: file.mediaType,
      headers: { 'cache-control': 'no-store', 'x-content-type-options': 'nosniff' },
    });
  }

  private emit<E extends keyof WindowEvents>(event: E, ...args: Parameters<WindowEvents[E]>): void {
    for (const listener of this.listeners[event] ?? []) (listener as (...args: unknown[]) => void)(...args);
  }

  private watch(): void {
    const { page } = this;
    // Only the first document makes the window ready; "loaded" is told again after each reload.
    page.once('domcontentloaded', () => this.emit('readyToShow'));
    page.on('load', () => {
      this.emit('loaded');
      if (!this.deps.headless) this.followFocus().catch(error => this.deps.log('focus not followed', error));
    });
    page.on('console', message => {
      if (message.type() === 'error') this.emit('consoleError', message.text(), message.location().line + 1);
    });
    page.on('pageerror', error => this.emit('consoleError', error.stack ?? error.message, 0));
    page.on('crash', () => this.emit('pageGone', 'crashed'));
    page.on('close', () => {
      // Set before the event is told, so a listener that sends something in reply is already
      // ignored.
      this.destroyed = true;
      this.emit('closed');
    });
  }

  private async prepare(): Promise<CDPSession> {
    const { page, options } = this;
    const { context } = this.deps;
    const [session, bridge] = await Promise.all([
      context.newCDPSession(page),
      readFile(options.bridge, 'utf8'),
    ]);
    // The binding reaches every frame and outlives navigations, which is why receive() has to
    // check who is calling.
    await page.exposeBinding(setup.binding, ({ frame }, kind, ...args) => this.receive(frame, kind, args));
    // Init scripts run in every frame before its own scripts; the test for top keeps this one to
    // the main frame. The two functions are pasted in as source text, so they must not use
    // anything from outside their own bodies.
    await page.addInitScript({
      content: `if (globalThis === top) {\n(${installTransport})(${JSON.stringify(setup)});\n(${installViewSurface})(${JSON.stringify(viewChannel)});\n${bridge}\n}`,
    });
    const { windowId } = await session.send('Browser.getWindowForTarget');
    const { width, height } = options;
    await Promise.all([
      session.send('Browser.setWindowBounds', { windowId, bounds: { width, height } }),
      session.send('Emulation.setDefaultBackgroundColorOverride', { color: colorOf(options.background) }),
      // All others are refused with this.
      context.grantPermissions(['local-fonts'], { origin }),
    ]);
    return session;
  }

  /**
   * Calls from other frames are handled too, but with no window as their sender; every other kind
   * of message from them is ignored.
   */
  private async receive(frame: Frame, kind: string, args: unknown[]): Promise<unknown> {
    const own = frame === this.page.mainFrame();
    if (kind === 'call' || kind === 'send') {
      const [channel, end] = args as [string, string];
      // A long text comes as pieces and then an end: the piece ["a and the end b"] join to ["ab"],
      // which is then parsed. The pieces are emptied before the handler is awaited, so a text that
      // starts meanwhile does not get the old ones in front.
      const text = own ? this.pieces.join('') + end : end;
      if (own) this.pieces = [];
      const sender = { window: own ? this : null };
      return JSON.stringify(await this.deps.handle(channel, sender, JSON.parse(text)));
    }
    if (!own) return undefined;
    if (kind === 'piece') this.pieces.push(String(args[0]));
    if (kind === 'next') {
      // The rest of what an older page was sending never comes.
      if (args[0] === true) this.pieces = [];
      return this.outbox.next(args[0] === true);
    }
    if (kind === 'file') return this.pathOf(String(args[0]));
    if (kind === 'open') this.emit('openWindow', String(args[0]));
    if (kind === 'focus' || kind === 'blur') this.focused = kind === 'focus';
    if (kind === 'focus') this.emit('focus');
    return undefined;
  }

  /** Where the file lies that the page holds under this name; empty when it is none, or came from nowhere. */
  private async pathOf(name: string): Promise<string> {
    try {
      const session = await this.prepared;
      // Without asking for the value, this yields a handle to the object, which DOM.getFileInfo
      // needs. The handle is released afterwards, or it would keep the file object alive in the
      // page.
      const { result } = await session.send('Runtime.evaluate', {
        expression: `globalThis[${JSON.stringify(name)}]`,
      });
      const { path } = await session.send('DOM.getFileInfo', { objectId: result.objectId ?? '' });
      await session.send('Runtime.releaseObject', { objectId: result.objectId ?? '' });
      return path;
    } catch {
      return '';
    }
  }

  /** Playwright lets every new page believe that it has the focus. */
  private async followFocus(): Promise<void> {
    const session = await this.prepared;
    // Chromium takes the second order only from whoever gave the first.
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: false });
    this.focused = (await this.page.evaluate('document.hasFocus()')) === true;
  }

  private async restore(): Promise<void> {
    const session = await this.prepared;
    const { windowId, bounds } = await session.send('Browser.getWindowForTarget');
    // Only a minimized window is changed, so a maximized one keeps its size.
    if (bounds.windowState === 'minimized') {
      await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
    }
    await this.page.bringToFront();
  }
}

/**
 * Needs exactly "#rrggbb": "#1a2b3c" gives 26, 43, 60. The short form is not understood: "#fff"
 * would become 0, 15, 255.
 */
function colorOf(hex: string): { r: number; g: number; b: number } {
  const value = Number.parseInt(hex.slice(1), 16);
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 };
}
