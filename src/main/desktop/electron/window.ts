/*
 * Wraps the application's BrowserWindow and serves its page from disk through a scheme of its own.
 * The constructor makes the window hidden, installs the scheme's handler and shuts off navigation,
 * new windows and permissions; only then can the caller subscribe with `on` and call `load`. Calls
 * that arrive over IPC go through `senderOf`, which compares them with this window's page. The
 * scheme's handler and the permission handlers belong to the default session, so a window made
 * later replaces those of an earlier one.
 */
import { BrowserWindow, type IpcMainEvent, type IpcMainInvokeEvent, protocol, session } from 'electron';
import { hostLog } from '../../log.ts';
import { readForPage } from '../page-files.ts';
import type { PageSender, ShellWindow, WindowEvents, WindowOptions } from '../shell.ts';
import { offerEditing } from './edit-menu.ts';

export const scheme = 'oru';
/**
 * Has no slash at the end, because `senderOf` compares it with a frame's origin as a whole.
 * Whoever tests an address by its beginning must add the slash.
 */
const origin = `${scheme}://page`;
/** A page without a word is never ready to show. */
const missing = '화면을 읽지 못했습니다. oru를 다시 설치하세요.';

export class ElectronWindow implements ShellWindow {
  readonly browserWindow: BrowserWindow;
  private readonly address: string;

  constructor(options: WindowOptions) {
    const { title, width, height, minWidth, minHeight, background, bridge } = options;
    this.address = `${origin}/${options.page}`;
    this.browserWindow = new BrowserWindow({
      title,
      width,
      height,
      minWidth,
      minHeight,
      backgroundColor: background,
      show: false,
      webPreferences: {
        preload: bridge,
        contextIsolation: true,
        sandbox: true,
        nodeIntegration: false,
        webviewTag: false,
        spellcheck: false,
        // What the page does by the clock, it does in a minimised window too.
        backgroundThrottling: false,
      },
    });
    serve(options);
    this.restrict();
    offerEditing(this.browserWindow.webContents, this.browserWindow);
  }

  get destroyed(): boolean {
    return this.browserWindow.isDestroyed();
  }

  get focused(): boolean {
    // The order matters: a destroyed window throws when asked for its focus.
    return !this.destroyed && this.browserWindow.isFocused();
  }

  on<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]): void {
    const { browserWindow: window } = this;
    const page = window.webContents;
    const tell = listener as (...args: unknown[]) => void;
    // The mapped type demands an entry for each event, so a new one in `WindowEvents` does not
    // compile until it is wired here. Nothing subscribes until the chosen entry is called.
    const subscribe: { [K in keyof WindowEvents]: () => void } = {
      readyToShow: () => window.once('ready-to-show', () => tell()),
      loaded: () => page.on('did-finish-load', () => tell()),
      focus: () => window.on('focus', () => tell()),
      closed: () => window.on('closed', () => tell()),
      sessionEnd: () => window.on('session-end', () => tell()),
      consoleError: () =>
        page.on('console-message', ({ level, message, lineNumber }) => {
          if (level === 'error') tell(message, lineNumber);
        }),
      pageGone: () => page.on('render-process-gone', (_event, { reason }) => tell(reason)),
      // A page has a single handler for this, so subscribing replaces the plain refusal from
      // `restrict`, and a second listener would replace the first. That is why it must deny as
      // well.
      openWindow: () =>
        page.setWindowOpenHandler(({ url }) => {
          tell(url);
          return { action: 'deny' };
        }),
    };
    subscribe[event]();
  }

  send(channel: string, ...args: unknown[]): void {
    if (!this.destroyed) this.browserWindow.webContents.send(channel, ...args);
  }

  load(): Promise<void> {
    return this.browserWindow.loadURL(this.address);
  }

  reload(): void {
    this.browserWindow.webContents.reload();
  }

  show(): void {
    this.browserWindow.show();
  }

  bringToFront(): void {
    if (this.browserWindow.isMinimized()) this.browserWindow.restore();
    this.browserWindow.show();
    this.browserWindow.focus();
  }

  flash(on: boolean): void {
    this.browserWindow.flashFrame(on);
  }

  async capture(): Promise<Uint8Array | null> {
    const picture = await this.browserWindow.webContents.capturePage();
    return picture.isEmpty() ? null : picture.toPNG();
  }

  close(): void {
    this.browserWindow.close();
  }

  /** Only the page itself counts, not a frame in it and not a page that took its place. */
  senderOf({ sender, senderFrame }: IpcMainEvent | IpcMainInvokeEvent): PageSender {
    const page = this.destroyed ? null : this.browserWindow.webContents;
    // After the window is destroyed `page` is null, and the first comparison fails before
    // `mainFrame` is read. A frame that has already gone is null and fails the second.
    const own = sender === page && senderFrame === page.mainFrame && senderFrame.origin === origin;
    return { window: own ? this : null };
  }

  private restrict(): void {
    const page = this.browserWindow.webContents;
    // Loads started by `loadURL` do not raise this event, so `load` still works.
    page.on('will-frame-navigate', event => event.preventDefault());
    page.on('will-redirect', event => event.preventDefault());
    page.on('will-attach-webview', event => event.preventDefault());
    page.setWindowOpenHandler(() => ({ action: 'deny' }));
    session.defaultSession.setSpellCheckerLanguages([]);
    session.defaultSession.setPermissionRequestHandler((asking, permission, answer) =>
      answer(asking === page && permission === 'local-fonts'),
    );
    session.defaultSession.setPermissionCheckHandler(
      (asking, permission) => asking === page && permission === 'local-fonts',
    );
    session.defaultSession.setDevicePermissionHandler(() => false);
  }
}

function serve(options: WindowOptions): void {
  // A scheme takes one handler at a time, and `handle` throws if there is one already.
  if (protocol.isProtocolHandled(scheme)) protocol.unhandle(scheme);
  protocol.handle(scheme, async request => {
    // The scheme has no origin in Node's eyes.
    const own = request.url.startsWith(`${origin}/`);
    const file = own ? await readForPage(options, new URL(request.url).pathname) : null;
    if (!file) {
      hostLog('page file unread', request.url);
      return new Response(missing, { status: 404, headers: { 'content-type': 'text/plain; charset=utf-8' } });
    }
    return new Response(new Uint8Array(file.body), { headers: { 'content-type': file.mediaType } });
  });
}
