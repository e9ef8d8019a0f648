import { EventEmitter } from 'node:events';
import type { WebPreferences } from 'electron';

/**
 * Stands in for Electron's own module in tests. It refuses to make a page that could reach the system, and its pages
 * ask for everything that a page may try; `pages` and `storages` hold what was made.
 */
export const pages: FakePage[] = [];
export const storages = new Map<string, FakeStorage>();

/** What Electron's security checklist wants of every page. */
const demanded: WebPreferences = {
  contextIsolation: true,
  sandbox: true,
  nodeIntegration: false,
  webviewTag: false,
};
const forbidden: WebPreferences = {
  nodeIntegrationInSubFrames: true,
  nodeIntegrationInWorker: true,
  webSecurity: false,
  allowRunningInsecureContent: true,
  experimentalFeatures: true,
};

class FakeStorage extends EventEmitter {
  private asked = (_page: unknown, _permission: string, answer: (given: boolean) => void) => answer(true);
  private checked = (_page: unknown, _permission: string) => true;
  private device = () => true;
  private request = (_details: { url: string }, answer: (response: { cancel?: boolean }) => void) =>
    answer({});
  readonly webRequest = {
    onBeforeRequest: (handler: FakeStorage['request']) => {
      this.request = handler;
    },
  };

  setPermissionRequestHandler(handler: FakeStorage['asked']) {
    this.asked = handler;
  }
  setPermissionCheckHandler(handler: FakeStorage['checked']) {
    this.checked = handler;
  }
  setDevicePermissionHandler(handler: FakeStorage['device']) {
    this.device = handler;
  }
  setSpellCheckerEnabled() {}
  setSpellCheckerLanguages() {}

  /** Whether the page gets the permission on any of the ways there are. */
  gives(page: FakePage, permission: string): boolean {
    let given = this.checked(page, permission) || this.device();
    this.asked(page, permission, answer => {
      given ||= answer;
    });
    return given;
  }
  reads(url: string): boolean {
    let read = false;
    this.request({ url }, ({ cancel }) => {
      read = !cancel;
    });
    return read;
  }
}

export class FakePage extends EventEmitter {
  readonly storage: FakeStorage;
  readonly loaded: string[] = [];
  readonly mainFrame = { origin: 'oru://page', executeJavaScript: async () => 0 };
  readonly navigationHistory = { canGoBack: () => false, canGoForward: () => false };
  private open: (details: { url: string }) => { action: string } = () => ({ action: 'allow' });

  constructor(preferences: WebPreferences) {
    super();
    for (const [name, value] of Object.entries(preferences)) {
      const wanted = demanded[name as keyof WebPreferences] ?? value;
      if (value !== wanted || value === forbidden[name as keyof WebPreferences])
        throw new Error(`unsafe page: ${name}`);
    }
    for (const name of Object.keys(demanded))
      if (!(name in preferences)) throw new Error(`unsafe page: no ${name}`);
    if (preferences.enableBlinkFeatures) throw new Error('unsafe page: enableBlinkFeatures');
    this.storage = (preferences.session as unknown as FakeStorage | undefined) ?? session.defaultSession;
    pages.push(this);
  }
  setWindowOpenHandler(handler: FakePage['open']) {
    this.open = handler;
  }
  async loadURL(address: string) {
    this.loaded.push(address);
  }
  getURL() {
    return this.loaded.at(-1) ?? '';
  }
  getTitle() {
    return '';
  }
  isLoading() {
    return false;
  }

  /** Something happens that a listener may prevent. False when one has. */
  tries(event: string, details: object = {}, ...more: unknown[]): boolean {
    let allowed = true;
    const preventDefault = () => {
      allowed = false;
    };
    this.emit(event, { ...details, preventDefault }, ...more);
    return allowed;
  }
  opensWindow(url: string): boolean {
    return this.open({ url }).action !== 'deny';
  }
}

class FakeView {
  readonly webContents: FakePage;
  constructor({ webPreferences = {} }: { webPreferences?: WebPreferences }) {
    this.webContents = new FakePage(webPreferences);
  }
  setBackgroundColor() {}
}

export class BrowserWindow extends FakeView {
  readonly contentView = { removeChildView() {} };
  isDestroyed() {
    return false;
  }
}
export { FakeView as WebContentsView };

export const session = {
  defaultSession: new FakeStorage(),
  fromPartition(name: string) {
    if (name.startsWith('persist:')) throw new Error('a page of the web leaves something behind');
    const storage = new FakeStorage();
    storages.set(name, storage);
    return storage;
  },
};

type Handler = (event: { sender: unknown; senderFrame: unknown }, ...args: unknown[]) => unknown;
const handlers = new Map<string, Handler>();
export const ipcMain = {
  handle: (channel: string, handler: Handler) => void handlers.set(channel, handler),
  /** A page sends a message to the host. */
  receive: (channel: string, sender: unknown, senderFrame: unknown) =>
    handlers.get(channel)!({ sender, senderFrame }),
};

type Serve = (request: { url: string }) => Promise<Response>;
export const protocol = {
  serve: (async () => new Response()) as Serve,
  registerSchemesAsPrivileged() {},
  isProtocolHandled: () => false,
  handle(_scheme: string, serve: Serve) {
    protocol.serve = serve;
  },
};

export const app = Object.assign(new EventEmitter(), {
  sandboxed: false,
  isPackaged: false,
  enableSandbox() {
    app.sandboxed = true;
  },
  getVersion: () => '1.2.3',
  getPath: (name: string) => `/${name}`,
  setPath() {},
});
export const dialog = {};
export const Menu = {};
export const Notification = class {};
export const powerMonitor = {};
export const safeStorage = {};
export const shell = {};
export const utilityProcess = {};
