import type { Placement } from '../../shared/messages/browser.ts';
import type { PictureName } from '../../shared/stored-pictures.ts';
import type { PageFile } from './page-files.ts';

/**
 * Everything the host wants from a desktop shell. The host knows only this file; which shell stands
 * behind it is decided in the entry program.
 */
export type Shell = {
  readonly name: 'electron' | 'chromium';
  /** An installed application, not a development run. */
  readonly packaged: boolean;
  readonly version: string;
  /** The folder that holds the data folders of this user's applications. */
  readonly appData: string;
  readonly home: string;
  readonly temp: string;

  /** False when another instance runs; that one then hears `onSecond`. */
  lockSingleInstance(onSecond: () => void): Promise<boolean>;
  whenReady(): Promise<void>;
  preferredLanguages(): string[];
  /** Language of the web engine's own texts. Only before `whenReady`. */
  setInterfaceLanguage(language: 'ko' | 'en-US'): void;

  createWindow(options: WindowOptions): ShellWindow;
  /** Makes a view that can show a page of the web over the window. */
  createView(host: ViewHost): ShellView;
  /** Answers one page call. The answer of a refused sender is the handler's own business. */
  handleCall(channel: string, handler: (sender: PageSender, args: unknown[]) => unknown): void;
  handleSend(channel: string, handler: (sender: PageSender, args: unknown[]) => void): void;

  /** Starts a program of ours with a port for structured records. */
  fork(program: string, serviceName: string): ShellChild;

  messageBox(options: MessageBoxOptions): Promise<{ response: number; checkboxChecked: boolean }>;
  /** Null when cancelled. */
  pickFolder(options: PickerOptions): Promise<string | null>;
  /** Empty when cancelled. */
  pickFiles(options: PickerOptions & { multiple: boolean; filters?: FileFilter[] }): Promise<string[]>;

  /** False when the system shows no notifications. */
  notify(title: string, body: string, onClick: () => void): boolean;
  /** Per-user encryption of small secrets; null where the system has none. */
  readonly protection: { encrypt(text: string): Uint8Array; decrypt(bytes: Uint8Array): string } | null;
  /** Gives the system's error text, empty on success. What opens, here and below, outlives the application. */
  openPath(path: string): Promise<string>;
  openExternal(address: string): Promise<void>;
  moveToTrash(path: string): Promise<void>;
  /** Shows where the file lies, and does nothing with it. */
  showInFolder(path: string): void;

  onResume(listener: () => void): void;
  /** The first listener to call `hold` keeps the application running; it quits again when it is done. */
  onQuitRequest(listener: (hold: () => void) => void): void;
  /** Nothing holds the quit any more; only synchronous work still counts. */
  onQuit(listener: () => void): void;
  quit(): void;
  /** Starts the application again once this instance has ended. */
  relaunchAfterQuit(): void;
  /** Ends at once, without quit events. */
  exit(code: number): void;
};

export type WindowOptions = {
  title: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  /** Shown until the page paints. */
  background: string;
  /** Folder the page is served from, and the page in it. */
  pageFolder: string;
  page: string;
  /** Reads a picture of a stored conversation, which the page shows from its own origin. */
  readPicture(name: PictureName): Promise<PageFile | null>;
  /** Script that builds the page's API object before the page's own script runs. */
  bridge: string;
};

/** Who sent a page message. */
export type PageSender = { window: ShellWindow | null };

export type WindowEvents = {
  readyToShow: () => void;
  /** After the first load and every reload. */
  loaded: () => void;
  focus: () => void;
  closed: () => void;
  /** The user logs off or the machine shuts down: the application ends as soon as the listener has returned. */
  sessionEnd: () => void;
  consoleError: (message: string, line: number) => void;
  pageGone: (reason: string) => void;
  /** The page asked for a new window, for a link for example. None is opened. */
  openWindow: (address: string) => void;
};

export type ShellWindow = {
  readonly destroyed: boolean;
  readonly focused: boolean;
  on<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]): void;
  /** Pushes to the page's listeners of the channel, in order. */
  send(channel: string, ...args: unknown[]): void;
  load(): Promise<void>;
  reload(): void;
  show(): void;
  /** Restores a minimised window and brings it to the front. */
  bringToFront(): void;
  flash(on: boolean): void;
  /** PNG of the window, or null. */
  capture(): Promise<Uint8Array | null>;
  close(): void;
};

export type PressedKey = { key: string; code: string; ctrl: boolean; shift: boolean; alt: boolean };

/**
 * What the host says to a page of the web, and hears of it. Whatever is not asked for here is refused: permissions,
 * downloads, windows of its own.
 */
export type ViewHost = {
  /** Names the page's storage: its own, in memory, gone with the view. */
  partition: string;
  /** Whether the page may lead there, or a frame within it. Not asked for what the host itself loads. */
  mayNavigate(address: string, inFrame: boolean): boolean;
  /** Asked for everything the page consists of. `isPage`: for a page that takes the place of the one shown. */
  mayRead(address: string, isPage?: boolean): boolean;
  /** True keeps the key from the page. */
  takesKey(pressed: PressedKey): boolean;
  /** Something in the view's state is different now. */
  changed(): void;
  /** Another page has come. */
  navigated(): void;
  /** A page could not be loaded. One that was stopped has not failed. */
  failed(description: string, code?: number): void;
  /** The page's program has ended. Loading anything starts it again. */
  gone(reason: string): void;
  downloadRefused(): void;
  /** The page asked for a new window. None is opened. */
  openWindow(address: string): void;
};

export type ViewState = {
  /** Empty before the first page. */
  address: string;
  title: string;
  loading: boolean;
  canBack: boolean;
  canForward: boolean;
};

export type ShellView = {
  readonly state: ViewState;
  load(address: string): void;
  back(): void;
  forward(): void;
  reload(): void;
  stop(): void;
  /** What a script gives there, once the page has a moment. A page that is busy without end never has one. */
  answers(script: string): Promise<unknown>;
  /** Ends the page's program; `gone` tells of it. What is loaded before it has settled may be lost. */
  end(): Promise<void>;
  /** Shows the page there, over everything else in the window; null hides it. */
  place(placement: Placement | null): void;
  close(): void;
};

export type ShellChild = {
  readonly pid: number | undefined;
  onSpawn(listener: () => void): void;
  onMessage(listener: (record: unknown) => void): void;
  onExit(listener: (code: number | null) => void): void;
  post(record: unknown): void;
  kill(): void;
};

export type MessageBoxOptions = {
  type?: 'info' | 'warning' | 'question' | 'error';
  title?: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultId?: number;
  /** The answer when the user closes the box. */
  cancelId?: number;
  checkboxLabel?: string;
  /** The box belongs to no window, and closes when this is aborted, as if the user had closed it. */
  signal?: AbortSignal;
};

export type PickerOptions = { title?: string; buttonLabel?: string; defaultPath?: string };
export type FileFilter = { name: string; extensions: string[] };
