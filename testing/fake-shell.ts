/*
 * Keeps a whole desktop in memory, so that host code can run without a real one. What the host
 * asks for is recorded in arrays, counters and flags, and the listeners it registers are kept in
 * fields through which a test plays the system, the user or the program behind a child. The shell
 * lists windows, views and children in the order of their creation, and page messages reach the
 * handler registered for their channel. Registering a listener again replaces the one before.
 */
import type {
  MessageBoxOptions,
  PageSender,
  Shell,
  ShellChild,
  ShellView,
  ShellWindow,
  ViewHost,
  WindowEvents,
  WindowOptions,
} from '../src/main/desktop/shell.ts';

/** A child process in memory: a test speaks for the program behind it. */
export class FakeChild implements ShellChild {
  readonly pid = undefined;
  /** Every record the host has sent. */
  readonly received: { type: string; [field: string]: unknown }[] = [];
  killed = false;
  /**
   * These do nothing until the host registers its listeners, so what a test says earlier is lost
   * without an error.
   */
  spawned = () => {};
  say: (record: unknown) => void = () => {};
  exit: (code: number | null) => void = () => {};

  onSpawn(listener: () => void) {
    this.spawned = listener;
  }
  onMessage(listener: (record: unknown) => void) {
    this.say = listener;
  }
  onExit(listener: (code: number | null) => void) {
    this.exit = listener;
  }
  /**
   * Keeps the record itself, not a copy: a change the host makes to it after sending shows up in
   * `received`.
   */
  post(record: unknown) {
    this.received.push(record as FakeChild['received'][number]);
  }
  /**
   * Only notes the wish. The host learns of an end when the test calls `exit`.
   */
  kill() {
    this.killed = true;
  }
}

export class FakeWindow implements ShellWindow {
  readonly options: WindowOptions;
  readonly pushed: [channel: string, ...args: unknown[]][] = [];
  destroyed = false;
  focused = false;
  shown = false;
  broughtToFront = 0;
  reloads = 0;
  /** Null when it cannot be captured. */
  picture: Uint8Array | null = null;
  /**
   * One listener for each event: a second `on` for the same event replaces the first.
   */
  private readonly listeners: Partial<WindowEvents> = {};

  constructor(options: WindowOptions) {
    this.options = options;
  }

  /** Something happens to the window. */
  emit<E extends keyof WindowEvents>(event: E, ...args: Parameters<WindowEvents[E]>) {
    // An event that nobody listens to passes silently.
    (this.listeners[event] as ((...args: unknown[]) => void) | undefined)?.(...args);
  }
  on<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]) {
    this.listeners[event] = listener;
  }
  send(channel: string, ...args: unknown[]) {
    this.pushed.push([channel, ...args]);
  }
  async load() {}
  reload() {
    this.reloads += 1;
  }
  show() {
    this.shown = true;
  }
  bringToFront() {
    this.broughtToFront += 1;
  }
  flash() {}
  async capture() {
    // As the method is async, the caller gets a rejected promise, not a throw.
    if (!this.picture) throw new Error('no picture');
    return this.picture;
  }
  close() {
    // Set before the event, so that a listener already finds the window destroyed.
    this.destroyed = true;
    this.emit('closed');
  }
}

/** A view that shows nothing: a test says what becomes of what it was told. */
export class FakeView implements ShellView {
  readonly host: ViewHost;
  readonly told: unknown[] = [];
  state = { address: '', title: '', loading: false, canBack: false, canForward: false };
  stuck = false;
  /** What every script gives. */
  answer: unknown;

  constructor(host: ViewHost) {
    this.host = host;
  }

  /** Its program is being ended: whatever it is told now is lost. */
  private ending = false;

  /** The page at that address has come. */
  arrive(address: string) {
    // A new object with the new address, set before the host is told, so that a host reading
    // `state` in `navigated` sees where the page is now. `load` alone never changes it.
    this.state = { ...this.state, address };
    this.host.navigated();
  }
  load(address: string) {
    if (!this.ending) this.told.push(address);
  }
  back() {
    this.told.push('back');
  }
  forward() {
    this.told.push('forward');
  }
  reload() {
    if (!this.ending) this.told.push('reload');
  }
  stop() {
    this.told.push('stop');
  }
  /**
   * While `stuck`, the promise never settles, as with a page that is too busy to answer; the
   * caller needs a time limit of its own.
   */
  answers() {
    return this.stuck ? new Promise(() => {}) : Promise.resolve(this.answer);
  }
  /**
   * For 100 ms after this call `load` and `reload` leave no trace in `told`, while the other
   * commands are still recorded.
   */
  async end() {
    this.told.push('end');
    this.ending = true;
    await new Promise(resolve => setTimeout(resolve, 100));
    // Cleared before `gone`, so that a host which loads the page again from within that callback
    // is heard.
    this.ending = false;
    this.host.gone('killed');
  }
  place(placement: unknown) {
    this.told.push(placement);
  }
  close() {
    this.told.push('close');
  }
}

/** A desktop shell in memory. `ended` tells how the application ended, and `happened` in which order it came up. */
export class FakeShell implements Shell {
  readonly name = 'chromium';
  readonly packaged = false;
  readonly version = '1.2.3';
  readonly home = '/home/someone';
  readonly temp = '/tmp';
  readonly protection = null;
  readonly appData: string;
  readonly happened: string[] = [];
  readonly windows: FakeWindow[] = [];
  readonly children: FakeChild[] = [];
  readonly views: FakeView[] = [];
  readonly shownInFolder: string[] = [];
  languages = ['ko-KR'];
  firstInstance = true;
  pickedFolder: string | null = null;
  pickedFiles: string[] = [];
  readonly openedAddresses: string[] = [];
  readonly openedPaths: string[] = [];
  /** The buttons the user will press in boxes to come; the first one when there is none. */
  readonly buttons: number[] = [];
  readonly boxes: MessageBoxOptions[] = [];
  restarts = 0;
  ended: 'quit' | number | null = null;
  secondInstance = () => {};
  resume = () => {};
  /**
   * Calls and sends share this map, so a channel name can belong to only one of them.
   */
  private readonly handlers = new Map<string, (sender: PageSender, args: unknown[]) => unknown>();
  private quitRequest: (hold: () => void) => void = () => {};
  private beforeEnd = () => {};

  constructor(appData: string) {
    this.appData = appData;
  }

  /** A page uses one member of the API object. */
  message(path: string, args: unknown[], window: ShellWindow | null = this.windows[0]!): unknown {
    // Gives what the handler returns, which may be a promise. A path without a handler throws, so
    // the host must have registered it first.
    return this.handlers.get(path)!({ window }, args);
  }

  async lockSingleInstance(onSecond: () => void) {
    this.secondInstance = onSecond;
    // The host reads this once it asks for the lock, so a test that wants a second instance sets
    // `firstInstance` to false before.
    return this.firstInstance;
  }
  async whenReady() {
    this.happened.push('ready');
  }
  preferredLanguages() {
    return this.languages;
  }
  setInterfaceLanguage(language: string) {
    this.happened.push(`language ${language}`);
  }
  createWindow(options: WindowOptions) {
    this.happened.push('window');
    const window = new FakeWindow(options);
    this.windows.push(window);
    return window;
  }
  createView(host: ViewHost) {
    const view = new FakeView(host);
    this.views.push(view);
    return view;
  }
  handleCall(channel: string, handler: (sender: PageSender, args: unknown[]) => unknown) {
    this.handlers.set(channel, handler);
  }
  handleSend(channel: string, handler: (sender: PageSender, args: unknown[]) => void) {
    this.handlers.set(channel, handler);
  }
  fork(program: string, serviceName: string): ShellChild {
    this.happened.push(`${serviceName} ${program}`);
    const child = new FakeChild();
    this.children.push(child);
    return child;
  }
  async messageBox(options: MessageBoxOptions) {
    this.boxes.push(options);
    // Each box uses up one entry: with `buttons` as [1], the first box gets 1 and the next gets 0.
    return { response: this.buttons.shift() ?? 0, checkboxChecked: false };
  }
  async pickFolder() {
    return this.pickedFolder;
  }
  async pickFiles() {
    return this.pickedFiles;
  }
  notify() {
    return false;
  }
  async openPath(path: string) {
    this.openedPaths.push(path);
    return '';
  }
  async openExternal(address: string) {
    this.openedAddresses.push(address);
  }
  async moveToTrash() {}
  showInFolder(path: string) {
    this.shownInFolder.push(path);
  }
  onResume(listener: () => void) {
    this.resume = listener;
  }
  onQuitRequest(listener: (hold: () => void) => void) {
    this.quitRequest = listener;
  }
  onQuit(listener: () => void) {
    this.beforeEnd = listener;
  }
  quit() {
    let held = false;
    // Only a hold made before the listener returns counts; a later one finds the end already
    // decided.
    this.quitRequest(() => {
      held = true;
    });
    // After an end, the listener is still asked, but `beforeEnd` does not run a second time.
    if (held || this.ended !== null) return;
    this.beforeEnd();
    this.ended = 'quit';
  }
  relaunchAfterQuit() {
    this.restarts += 1;
  }
  exit(code: number) {
    // Asks nobody and skips `beforeEnd`. The first end stays: `exit(0)` and then `exit(1)` leaves
    // 0, and after a quit it remains 'quit'.
    this.ended ??= code;
  }
}
