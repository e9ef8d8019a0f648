import { session, WebContentsView } from 'electron';
import type { Placement } from '../../../shared/messages/browser.ts';
import type { ShellView, ViewHost, ViewState } from '../shell.ts';
import type { ElectronWindow } from './window.ts';

/** What the web engine calls a load that was stopped. */
const aborted = -3;

export class ElectronView implements ShellView {
  private readonly window: ElectronWindow;
  private readonly view: WebContentsView;

  constructor(window: ElectronWindow, host: ViewHost) {
    this.window = window;
    this.view = new WebContentsView({
      webPreferences: {
        session: storage(host),
        contextIsolation: true,
        sandbox: true,
        nodeIntegration: false,
        webSecurity: true,
        webviewTag: false,
        spellcheck: false,
        safeDialogs: true,
      },
    });
    this.view.setBackgroundColor('#ffffff');
    this.restrict(host);
    this.watch(host);
  }

  get state(): ViewState {
    const { page } = this;
    return {
      address: page.getURL(),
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
    this.page.reload();
  }

  stop(): void {
    this.page.stop();
  }

  async answers(): Promise<void> {
    // There would be nobody to answer.
    if (this.page.getURL() === '' || this.page.isCrashed()) return;
    await this.page.mainFrame.executeJavaScript('0');
  }

  end(): void {
    this.page.forcefullyCrashRenderer();
  }

  place(placement: Placement | null): void {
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
    if (!this.page.isDestroyed()) this.page.close();
  }

  private get page() {
    return this.view.webContents;
  }

  private restrict(host: ViewHost): void {
    const { page } = this;
    page.on('will-frame-navigate', event => {
      if (!host.mayNavigate(event.url, !event.isMainFrame)) event.preventDefault();
    });
    page.on('will-redirect', event => {
      if (!host.mayNavigate(event.url, !event.isMainFrame)) event.preventDefault();
    });
    page.on('will-attach-webview', event => event.preventDefault());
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

  private watch(host: ViewHost): void {
    const { page } = this;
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
  own.webRequest.onBeforeRequest(({ url }, answer) => answer({ cancel: !mayRead(url) }));
  return own;
}
