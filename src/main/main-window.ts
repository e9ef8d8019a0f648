import { join } from 'node:path';
import type { PageAnswers } from './bridge/page-answers.ts';
import type { HostDeps } from './deps.ts';
import { groundOf, pageColours } from './desktop/page-colours.ts';
import type { PageSender, ShellWindow } from './desktop/shell.ts';
import { StoredPictures } from './files/stored-pictures.ts';
import type { Log } from './log.ts';

/** The host's one window: none before it opens, and none after it has closed. */
export class MainWindow {
  readonly answers: PageAnswers<'captureWindow' | 'windowFocused'> = {
    windowFocused: async () => this.window?.focused === true,
    captureWindow: async () => {
      try {
        const png = await this.window?.capture();
        return png ? Buffer.from(png).toString('base64') : null;
      } catch (error) {
        this.log('window capture failed', error);
        return null;
      }
    },
  };
  /** It was open and is gone: the application is about to end. */
  closed = false;
  private readonly log: Log;
  private window: ShellWindow | null = null;

  constructor(log: Log) {
    this.log = log;
  }

  readonly sendToWindow: HostDeps['sendToWindow'] = (path, ...values) => {
    if (!this.window || this.window.destroyed) return false;
    this.window.send(path, ...values);
    return true;
  };

  /** False for a page in the browser pane and every other one but the window's own. */
  readonly isMainWindowSender = (sender: PageSender): boolean =>
    this.window !== null && !this.window.destroyed && sender.window === this.window;

  bringToFront(): void {
    this.window?.bringToFront();
  }

  /** Only somebody who looks elsewhere needs to be called. */
  callForUser(): void {
    if (this.window?.focused === false) this.window.flash(true);
  }

  reload(): void {
    this.window?.reload();
  }

  open(deps: WindowDeps, events: MainWindowEvents): void {
    this.window = createMainWindow(deps, {
      ...events,
      onClosed: () => {
        this.window = null;
        this.closed = true;
        events.onClosed();
      },
    });
  }
}

type WindowDeps = Pick<HostDeps, 'shell' | 'programFolder' | 'dataDir' | 'log' | 'mark'>;

export type MainWindowEvents = {
  /** The page has loaded; `again` when another one was there before it. */
  onLoaded(again: boolean): void;
  onFocus(): void;
  onClosed(): void;
  onSessionEnd(): void;
};

const pageRest = 60_000;

/** Makes the one window and begins to load its page. */
function createMainWindow(deps: WindowDeps, events: MainWindowEvents): ShellWindow {
  const { shell, programFolder, dataDir, log, mark } = deps;
  const pictures = new StoredPictures(dataDir);
  const pageFolder = join(programFolder, 'page');
  const window = shell.createWindow({
    title: 'oru',
    width: 1280,
    height: 800,
    minWidth: 900,
    minHeight: 560,
    // The page's own, so that the window does not flash before the page paints.
    background: groundOf(pageColours(pageFolder)),
    pageFolder,
    page: 'page.html',
    readPicture: name => pictures.read(name),
    bridge: join(programFolder, 'bridge.js'),
  });
  window.on('readyToShow', () => {
    window.show();
    mark('readyToShow');
  });
  let loadedBefore = false;
  window.on('loaded', () => {
    events.onLoaded(loadedBefore);
    loadedBefore = true;
  });
  window.on('focus', () => {
    window.flash(false);
    events.onFocus();
  });
  window.on('closed', events.onClosed);
  window.on('sessionEnd', events.onSessionEnd);
  window.on('consoleError', (message, line) => log('renderer error', message.slice(0, 300), line));
  let goneBefore = Number.NEGATIVE_INFINITY;
  window.on('pageGone', reason => {
    log('renderer gone', reason);
    // The window would stay empty for good. A page that ends again soon is left alone.
    const now = performance.now();
    if (now - goneBefore > pageRest) setImmediate(() => window.destroyed || window.reload());
    goneBefore = now;
  });
  window.on('openWindow', address => {
    if (!/^https?:\/\//i.test(address)) return;
    shell.openExternal(address).catch(error => log('link not opened', error));
  });
  window.load().catch(error => {
    log('page load failed', error);
    // Nothing will be ready to show, and nobody could close a window that he does not see.
    window.show();
  });
  return window;
}
