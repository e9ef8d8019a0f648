import { once } from 'node:events';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type Session, session, type WebContents, WebContentsView } from 'electron';
import type { Placement } from '../../../shared/messages/browser.ts';
import type { ShellView, ViewHost, ViewState } from '../shell.ts';
import { offerEditing } from './edit-menu.ts';
import type { ElectronWindow } from './window.ts';

/** What the web engine calls a load that was stopped. */
const aborted = -3;

export class ElectronView implements ShellView {
  private readonly window: ElectronWindow;
  private readonly host: ViewHost;
  private readonly session: Session;
  private view: WebContentsView;
  private placement: Placement | null = null;
  /** Where the page was that has closed itself. */
  private left = '';
  private closed = false;

  constructor(window: ElectronWindow, host: ViewHost) {
    this.window = window;
    this.host = host;
    this.session = storage(host);
    this.view = this.newView();
  }

  get state(): ViewState {
    const { page } = this;
    return {
      address: page.getURL() || this.left,
      title: page.getTitle(),
      loading: page.isLoading(),
      canBack: page.navigationHistory.canGoBack(),
      canForward: page.navigationHistory.canGoForward(),
    };
  }

  load(address: string): void {
    // What fails is told by an event.
    this.page.loadURL(address).catch(() => {});
  }

  back(): void {
    this.page.navigationHistory.goBack();
  }

  forward(): void {
    this.page.navigationHistory.goForward();
  }

  reload(): void {
    if (this.left && this.page.getURL() === '') this.load(this.left);
    // A frame works on the answer to a form, where its page gives up without a word, but not after a crash, and not
    // before there is something to load anew.
    else if (this.page.isCrashed() || !this.page.mainFrame.reload()) this.page.reload();
  }

  stop(): void {
    this.page.stop();
  }

  async answers(script: string): Promise<unknown> {
    // There would be nobody to answer.
    if (this.page.getURL() === '' || this.page.isCrashed()) return;
    return this.page.mainFrame.executeJavaScript(script);
  }

  async end(): Promise<void> {
    if (this.page.isCrashed()) return;
    const gone = once(this.page, 'render-process-gone');
    this.page.forcefullyCrashRenderer();
    await gone;
    // Not while it is still being taken apart.
    await nextTurn();
  }

  place(placement: Placement | null): void {
    this.placement = placement;
    if (this.window.destroyed) return;
    const { contentView, webContents } = this.window.browserWindow;
    if (placement) {
      this.view.setBounds(placement);
      if (!contentView.children.includes(this.view)) contentView.addChildView(this.view);
      return;
    }
    const focused = this.page.isFocused();
    contentView.removeChildView(this.view);
    // Otherwise what the user types next goes nowhere.
    if (focused) webContents.focus();
  }

  close(): void {
    this.closed = true;
    // There is none while it is being replaced.
    this.page?.close();
  }

  private get page() {
    return this.view.webContents;
  }

  private newView(): WebContentsView {
    const view = new WebContentsView({
      webPreferences: {
        session: this.session,
        contextIsolation: true,
        sandbox: true,
        nodeIntegration: false,
        webSecurity: true,
        webviewTag: false,
        spellcheck: false,
        safeDialogs: true,
        // Otherwise a page that loads anew takes what the user types somewhere else.
        focusOnNavigation: false,
      },
    });
    view.setBackgroundColor('#ffffff');
    restrict(view.webContents, this.host);
    watch(view.webContents, this.host);
    offerEditing(view.webContents, this.window.browserWindow, () => view.getBounds());
    view.webContents.on('did-navigate', (_event, address) => {
      this.left = address;
    });
    // Not while the old one is still being taken apart.
    view.webContents.on('destroyed', () => setImmediate(() => this.replace()));
    return view;
  }

  /** A page may close itself, and nothing can be shown in its view any more. */
  private replace(): void {
    if (this.closed || this.window.destroyed) return;
    this.window.browserWindow.contentView.removeChildView(this.view);
    this.view = this.newView();
    if (this.placement) this.place(this.placement);
    this.host.gone('closed');
  }
}

function restrict(page: WebContents, host: ViewHost): void {
  page.on('will-frame-navigate', event => {
    if (!host.mayNavigate(event.url, !event.isMainFrame)) event.preventDefault();
  });
  page.on('will-redirect', event => {
    if (!host.mayNavigate(event.url, !event.isMainFrame)) event.preventDefault();
  });
  page.on('will-attach-webview', event => event.preventDefault());
  // A page that wants to be asked first would stay for good: nobody is asked here.
  page.on('will-prevent-unload', event => event.preventDefault());
  page.setWindowOpenHandler(({ url }) => {
    host.openWindow(url);
    return { action: 'deny' };
  });
  // Unless told otherwise it takes the first device there is.
  page.on('select-bluetooth-device', (event, _devices, choose) => {
    event.preventDefault();
    choose('');
  });
  page.on('before-input-event', (event, { type, key, code, control: ctrl, shift, alt }) => {
    if (type === 'keyDown' && host.takesKey({ key, code, ctrl, shift, alt })) event.preventDefault();
  });
}

function watch(page: WebContents, host: ViewHost): void {
  page.on('did-start-loading', host.changed);
  page.on('did-stop-loading', host.changed);
  page.on('did-navigate-in-page', host.changed);
  page.on('page-title-updated', host.changed);
  page.on('did-navigate', host.navigated);
  page.on('did-fail-load', (_event, code, description, _address, isMainFrame) => {
    if (isMainFrame && code !== aborted) host.failed(description, code);
  });
  page.on('render-process-gone', (_event, { reason }) => host.gone(reason));
}

function storage({ partition, mayRead, downloadRefused }: ViewHost) {
  const own = session.fromPartition(partition, { cache: false });
  own.setSpellCheckerEnabled(false);
  own.setPermissionRequestHandler((_page, _permission, answer) => answer(false));
  own.setPermissionCheckHandler(() => false);
  own.setDevicePermissionHandler(() => false);
  own.on('will-download', event => {
    event.preventDefault();
    downloadRefused();
  });
  own.webRequest.onBeforeRequest(({ url, resourceType }, answer) =>
    answer({ cancel: !mayRead(url, resourceType === 'mainFrame') }),
  );
  return own;
}
