import { fork } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import type { MenuItemConstructorOptions, PopupOptions, WebPreferences } from 'electron';

/**
 * Stands in for Electron's own module in tests: where Electron surprises, so does this. It refuses to make a page that
 * could reach the system, and its pages ask for everything that a page may try; `pages` and `storages` hold what was
 * made. `electron-process.ts` makes a whole process of it.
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

/** Who gets what the user types. */
let focused: FakePage | null = null;

export class FakePage extends EventEmitter {
  readonly storage: FakeStorage;
  readonly preferences: WebPreferences;
  /** Every address that it has shown, and again for each time that it was loaded anew. */
  readonly loaded: string[] = [];
  /** The editing commands that it was given. */
  readonly edits: string[] = [];
  readonly mainFrame = {
    origin: 'oru://page',
    executeJavaScript: () => (this.busy ? new Promise(() => {}) : Promise.resolve(0)),
    reload: () => {
      if (this.crashed) throw new Error('Render frame was disposed before WebFrameMain could be accessed');
      if (this.loaded.length > 0) this.show(this.getURL());
      return this.loaded.length > 0;
    },
  };
  readonly navigationHistory = { canGoBack: () => false, canGoForward: () => false };
  /** It works without end. */
  busy = false;
  /** Its form was sent, and it shows the answer. */
  answersForm = false;
  private crashed = false;
  private dying = false;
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
    this.preferences = preferences;
    this.storage = (preferences.session as unknown as FakeStorage | undefined) ?? session.defaultSession;
    pages.push(this);
  }
  setWindowOpenHandler(handler: FakePage['open']) {
    this.open = handler;
  }
  async loadURL(address: string) {
    this.show(address);
  }
  /** Asks first whether the form is to be sent again, and nobody answers. */
  reload() {
    if (!this.answersForm) this.show(this.getURL());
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
  isFocused() {
    return focused === this;
  }
  focus() {
    focused = this;
  }
  isCrashed() {
    return this.crashed;
  }
  forcefullyCrashRenderer() {
    this.dying = true;
    setTimeout(() => {
      this.crashed = true;
      this.busy = false;
      this.emit('render-process-gone', {}, { reason: 'killed' });
      setImmediate(() => {
        this.dying = false;
      });
    }, 20);
  }
  cut() {
    this.edits.push('cut');
  }
  copy() {
    this.edits.push('copy');
  }
  paste() {
    this.edits.push('paste');
  }
  selectAll() {
    this.edits.push('selectAll');
  }
  send(channel: string, ...args: unknown[]) {
    this.emit(`-ipc-${channel}`, ...structuredClone(args));
  }

  /** Whether its clock stands still in a minimised window. */
  get sleeps(): boolean {
    return this.preferences.backgroundThrottling !== false;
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
  /** The user clicks with the right button, and gets these entries. */
  rightClick(...can: string[]): MenuItemConstructorOptions[] {
    Menu.open = [];
    const editFlags = Object.fromEntries(can.map(name => [name, true]));
    this.emit('context-menu', {}, { editFlags, menuSourceType: 'mouse', x: 1, y: 1 });
    return Menu.open;
  }

  private show(address: string) {
    if (this.dying) return;
    this.crashed = false;
    this.loaded.push(address);
    if (this.preferences.focusOnNavigation !== false) this.focus();
  }
}

class FakeView {
  readonly webContents: FakePage;
  constructor({ webPreferences = {} }: { webPreferences?: WebPreferences }) {
    this.webContents = new FakePage(webPreferences);
  }
  setBackgroundColor() {}
  getBounds() {
    return { x: 0, y: 0, width: 1, height: 1 };
  }
}

export { FakeView as WebContentsView };

export class BrowserWindow extends EventEmitter {
  static last: BrowserWindow | null = null;
  /** Runs in each page with what the preload script has given to it. */
  static pageScript = (_world: BrowserWindow['world']) => {};
  readonly webContents: FakePage;
  readonly contentView = { removeChildView() {} };
  visible = false;
  readonly world: { [name: string]: unknown } = {};
  private readonly preload: string;
  private destroyed = false;

  constructor({ webPreferences = {} }: { webPreferences?: WebPreferences }) {
    super();
    this.webContents = new FakePage(webPreferences);
    this.preload = webPreferences.preload ?? '';
    BrowserWindow.last = this;
    app.emit('browser-window-created', {}, this);
  }
  /** A page that shows nothing is never ready to show. */
  async loadURL(address: string) {
    const answer = await protocol.serve({ url: address });
    await this.webContents.loadURL(address);
    if (existsSync(this.preload)) this.runPreload();
    BrowserWindow.pageScript(this.world);
    if (await answer.text()) this.emit('ready-to-show');
    this.webContents.emit('did-finish-load');
  }
  isDestroyed() {
    return this.destroyed;
  }
  isFocused() {
    return true;
  }
  show() {
    this.visible = true;
    this.emit('show');
  }
  flashFrame() {}
  close() {
    if (this.destroyed) return;
    this.destroyed = true;
    this.emit('closed');
    if (!app.emit('window-all-closed')) app.quit();
  }
  /** The user logs off. What the listeners have not done when they return is never done. */
  endSession() {
    this.emit('session-end', { reasons: ['logoff'] });
    app.end(0);
  }

  private runPreload() {
    const { webContents, world } = this;
    const event = { sender: webContents, senderFrame: webContents.mainFrame };
    const electron = {
      contextBridge: {
        exposeInMainWorld: (name: string, api: unknown) => {
          world[name] = api;
        },
      },
      ipcRenderer: {
        invoke: async (channel: string, ...args: unknown[]) =>
          structuredClone(await handlers.get(channel)!(event, ...structuredClone(args))),
        send: (channel: string, ...args: unknown[]) =>
          void handlers.get(channel)!(event, ...structuredClone(args)),
        on: (channel: string, listener: (event: object, ...args: unknown[]) => void) =>
          void webContents.on(`-ipc-${channel}`, (...args) => listener({}, ...args)),
      },
    };
    new Function('require', readFileSync(this.preload, 'utf8'))(() => electron);
  }
}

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
  on: (channel: string, handler: Handler) => void handlers.set(channel, handler),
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
  /** How often it was to be started again. */
  relaunches: 0,
  paths: { appData: '/appData' } as { [name: string]: string },
  enableSandbox() {
    app.sandboxed = true;
  },
  getVersion: () => '1.2.3',
  getPath: (name: string) => app.paths[name] ?? `/${name}`,
  setPath(name: string, path: string) {
    if (!existsSync(path)) throw new Error(`Failed to set path: ${path}`);
    app.paths[name] = path;
  },
  requestSingleInstanceLock: () => true,
  whenReady: async () => {},
  configureHostResolver() {},
  getPreferredSystemLanguages: () => ['ko-KR'],
  commandLine: { appendSwitch() {} },
  relaunch() {
    app.relaunches += 1;
  },
  quitting: false,
  quit() {
    if (app.quitting) return;
    app.quitting = true;
    const preventDefault = () => {
      app.quitting = false;
    };
    app.emit('before-quit', { preventDefault });
    if (!app.quitting) return;
    BrowserWindow.last?.close();
    app.emit('will-quit', {});
    app.end(0);
  },
  exit: (code: number) => app.end(code),
  /** The process ends. */
  end: (_code: number) => {},
});

export const Menu = {
  open: [] as MenuItemConstructorOptions[],
  setApplicationMenu() {},
  buildFromTemplate: (template: MenuItemConstructorOptions[]) => ({
    popup(_options: PopupOptions) {
      Menu.open = template;
    },
  }),
};

/** The system knows a notification, but does not keep it: one that nothing refers to loses its click. */
export class Notification extends EventEmitter {
  static last: WeakRef<Notification> | null = null;
  static isSupported = () => true;
  show() {
    Notification.last = new WeakRef(this);
  }
}

export const utilityProcess = {
  last: null as (EventEmitter & { kill(signal?: NodeJS.Signals): boolean }) | null,
  fork(program: string, args: string[], { serviceName }: { serviceName: string }) {
    const preload = process.env.ORU_STAND_IN;
    const child = fork(program, args, {
      serialization: 'advanced',
      execArgv: [...(preload ? ['--require', preload] : []), `--title=${serviceName}`],
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    });
    const self = Object.assign(new EventEmitter(), {
      pid: child.pid,
      stderr: child.stderr,
      postMessage: (record: object) => void (child.connected && child.send(record, () => {})),
      kill: (signal?: NodeJS.Signals) => child.kill(signal),
    });
    for (const event of ['spawn', 'message', 'exit']) {
      child.on(event, (...values: unknown[]) => self.emit(event, ...values));
    }
    utilityProcess.last = self;
    return self;
  },
};

export const dialog = {
  /** With a window it holds that window until it is answered. */
  showMessageBox: async (...asked: object[]) => ({ response: asked.length, checkboxChecked: false }),
};
export const powerMonitor = new EventEmitter();
export const safeStorage = {
  isEncryptionAvailable: () => true,
  encryptString: (text: string) => Buffer.from(text).reverse(),
  decryptString: (bytes: Buffer) => Buffer.from(bytes).reverse().toString(),
};
export const shell = {};
