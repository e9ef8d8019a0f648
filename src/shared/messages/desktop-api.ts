import {
  anything,
  boolean,
  type Check,
  type Checked,
  listOf,
  oneOf,
  orNull,
  record,
  text,
  wholeNumber,
} from '../checks.ts';
import { type SettingsLayer, settingsLayers } from '../settings/layers.ts';
import type { Preferences } from '../settings/preferences.ts';
import type { AccountState, ConnectionPhase } from './account.ts';
import {
  type BrowserAction,
  type BrowserState,
  browserActions,
  type OfferAnswer,
  type Placement,
} from './browser.ts';
import type { PageOutput } from './engine-outputs.ts';
import type { AttachedImage, ImageErrorCode } from './fields.ts';
import type { PageRequest } from './page-requests.ts';
import type { WebOffer } from './run-events.ts';
import type { UpdateView } from './update.ts';

export type EngineState =
  { kind: 'starting' } | { kind: 'ready'; protocol: number } | { kind: 'stopped'; code: number | null };

export type AppInfo = {
  version: string;
  arch: string;
  platform: string;
  /** The build number of Windows, whose consoles differ; null elsewhere. */
  windowsBuild: number | null;
  /** The host holds its child processes in a job object that ends with it. */
  jobObject: boolean;
  /** Digits, or empty for a build that nobody has numbered. */
  build: string;
  /** The version with all that tells this build from others. */
  versionLine: string;
  privacy: PrivacyPages;
  /** Files of the user that could not be read at the start, and count as missing. */
  unread: string[];
};

/** Addresses on the web, one for each kind of account. */
export type PrivacyPages = { personal: string | null; organization: string | null };

/** What the status dialog shows of the machine. */
export type HostStatus = {
  version: string;
  /** The program that would run, or null when there is none. */
  git: string | null;
  system: string;
  /** Why the organisation's key file cannot be used. */
  orgKeyProblem: string | null;
};

/** Whether the administrator's settings can be used; nothing that depends on settings runs until they can. */
export type ManagedState = { problem: string | null; file: string };

/** What the user says to yolo mode. "skipped": they have agreed for good already. */
export type YoloAnswer = 'yes' | 'remember' | 'cancel' | 'skipped';

/** What happens in the agent's terminal of a session. */
export type AgentViewEvent =
  /** The size is that of its terminal, until it ends. */
  | { kind: 'start'; command: string; cwd: string; sandbox: string; columns: number; rows: number }
  | { kind: 'data'; data: string }
  /** Why the command runs without its job object, or null when it has one. */
  | { kind: 'sandbox'; problem: string | null }
  /** The command seems to ask the user something. */
  | { kind: 'waiting'; waiting: boolean }
  | { kind: 'end'; line: string };

/** The page's only door to the rest of the system, under the global name `oru`. */
export type DesktopApi = {
  appInfo(): Promise<AppInfo>;
  managedState(): Promise<ManagedState>;
  /** Reads the file again. Once it is sound, the page is loaded anew. */
  managedRecheck(): Promise<ManagedState>;
  statusHost(): Promise<HostStatus>;
  /** The window as it looks, as a PNG in base64. */
  captureWindow(): Promise<string | null>;
  /** Also when a page beside the chat has the focus, of which this one hears nothing. */
  windowFocused(): Promise<boolean>;
  /** The user's own shells. The page chooses their ids. */
  terminal: {
    start(id: number, columns: number, rows: number, folder: string | null): void;
    input(id: number, text: string): void;
    resize(id: number, columns: number, rows: number): void;
    stop(id: number): void;
    /** So much output of terminals, also of the agent's, has been drawn or put away since the last word. */
    drew(length: number): void;
    onData(listener: (output: { id: number; data: string }) => void): void;
    onExit(listener: (end: { id: number; exitCode: number }) => void): void;
  };
  /** The folders that the user trusts. */
  trust: {
    /** Asks about a folder with its own settings. True once there is nothing left to ask. */
    ask(folder: string): Promise<boolean>;
    /** This and `remove` answer the list. */
    list(): Promise<string[]>;
    /** Null removes all. */
    remove(folder: string | null): Promise<string[]>;
  };
  update: {
    /** Looks for a new version of this build's line. */
    check(): void;
    /** Looks for the latest version of the other line of builds. */
    move(): void;
    /** Installs the version that was found last, and starts it with the session that is shown now. */
    install(): void;
    /** Ends the application and starts it again with the session that is shown now. */
    restart(): void;
    /** Told on page load and on every change. */
    onView(listener: (view: UpdateView) => void): void;
    /** The user has clicked the system's notification of an update. */
    onOpenAbout(listener: () => void): void;
  };
  engine: {
    onState(listener: (state: EngineState) => void): void;
    request(request: PageRequest): void;
    onOutput(listener: (output: PageOutput) => void): void;
  };
  /** Asks the user for the folder of a new session. */
  newSessionFolder(): Promise<string | null>;
  /** The terminal in which the agent's commands run. */
  agent: {
    onView(listener: (event: AgentViewEvent & { sessionId: string }) => void): void;
    input(sessionId: string, text: string): void;
    resize(sessionId: string, columns: number, rows: number): void;
  };
  /** What the window remembers for its user. Both answer what holds now. */
  prefs: {
    get(): Promise<Preferences>;
    set(changes: Partial<Preferences>): Promise<Preferences>;
  };
  confirmYolo(): Promise<YoloAnswer>;
  /** These open files and folders in the programs that the user has for them. */
  openInstructions(): Promise<void>;
  openDataFolder(): Promise<void>;
  openMemoryFolder(folder: string): Promise<void>;
  /** Null stands for the agents of all folders. */
  openAgentsFolder(folder: string | null): Promise<void>;
  openSettingsFile(): Promise<void>;
  openLayerFile(layer: SettingsLayer, folder: string | null): Promise<void>;
  openWebLicenses(): Promise<void>;
  /** The licences of what the application is built from. */
  notices(): Promise<string>;
  /** Signs in to an MCP server that wants a client of its own. */
  mcpClientSignIn(clientId: string): void;
  connection: {
    onStatus(listener: (phase: ConnectionPhase | null) => void): void;
    /** The page knows first whether there is a network. */
    network(online: boolean): void;
  };
  account: {
    get(): Promise<AccountState | null>;
    onState(listener: (state: AccountState) => void): void;
    signIn(serverId: string): void;
    cancel(): void;
    signOut(): void;
    /** Opens the page on which the user confirms the code. */
    openBrowser(): void;
    recheck(): void;
    /** Null on success and when the user changes his mind, else the text for him. */
    importOrgKey(): Promise<string | null>;
    removeOrgKey(): Promise<string | null>;
  };
  /** The page prepares images for the engine, and the user attaches files. */
  images: {
    onPrep(listener: (id: string, data: string, forBugReport: boolean) => void): void;
    /** Either an image or why there is none. */
    prepped(id: string, image: AttachedImage | null, error: ImageErrorCode | null): void;
    /** Where a file lies that was dropped or pasted; empty when nobody can tell. */
    pathOf(file: object): Promise<string>;
    /** Lets the user choose files; an empty folder leaves it to the system where they begin. */
    pick(folder: string): Promise<string[]>;
    /** True for a folder, false for any other file, null for what is not there. The first 200 are answered. */
    kinds(paths: string[]): Promise<(boolean | null)[]>;
  };
  /** The pages beside the chat, one for each session. The host draws them over the window. */
  browser: {
    offer(sessionId: string, offer: WebOffer): Promise<OfferAnswer>;
    /** The conversation goes on in another session, and its page with it. */
    tookOver(from: string, to: string): void;
    /** Ends the page of a session that is gone. */
    close(sessionId: string): void;
    /** Loads an address that a program has named. */
    open(sessionId: string, folder: string, address: string): void;
    /** Loads what the user has typed. */
    go(sessionId: string, folder: string, typed: string): void;
    nav(sessionId: string, action: BrowserAction): void;
    /** Shows the session's page there and no other; null hides all. */
    place(sessionId: string | null, placement: Placement | null): void;
    /** Opens the page with the system. */
    external(sessionId: string): void;
    get(sessionId: string): Promise<BrowserState | null>;
    onState(listener: (state: BrowserState) => void): void;
    /** The pane's key was pressed in a page. */
    onToggle(listener: () => void): void;
  };
};

type Members<T> = {
  [K in keyof T & string]: T[K] extends (...args: never[]) => unknown ? K : `${K}.${keyof T[K] & string}`;
}[keyof T & string];

type Member<T, P extends string> = P extends `${infer Group}.${infer Rest}`
  ? Group extends keyof T
    ? Member<T[Group], Rest>
    : never
  : P extends keyof T
    ? T[P]
    : never;

/** The path of a member in `DesktopApi`, which is also the name of its channel. A file object has no way there. */
export type MemberPath = Exclude<Members<DesktopApi>, 'images.pathOf'>;

/** The function type of the member at a path. */
export type MemberOf<P extends MemberPath> =
  Member<DesktopApi, P> extends infer F extends (...args: never[]) => unknown ? F : never;

type Checks<A extends unknown[]> = { [I in keyof A]: Check<unknown> };

/** How a member of this type travels: a `call` waits for an answer, a `send` does not, a `listener` gets pushes. */
type Travels<F extends (...args: never[]) => unknown> =
  Parameters<F> extends [(...values: never[]) => void]
    ? { kind: 'listener' }
    : ReturnType<F> extends Promise<infer T>
      ? { kind: 'call'; empty: T | null; takes: Checks<Parameters<F>> }
      : { kind: 'send'; takes: Checks<Parameters<F>> };

const listener = { kind: 'listener' } as const;

/** Each argument has a check; one that fails it refuses the whole message. */
function send<const C extends Check<unknown>[]>(...takes: C) {
  return { kind: 'send', takes } as const;
}

/** `empty` is the answer to whoever is refused. */
function call<const C extends Check<unknown>[], E extends string | null | unknown[]>(empty: E, ...takes: C) {
  return { kind: 'call', empty, takes } as const;
}

const folder = text(0, 4_096);
const terminalId = wholeNumber(1, 1_000_000);
const atLeast =
  (min: number): Check<number> =>
  (value): value is number =>
    Number.isFinite(value) && (value as number) >= min;
const columns = atLeast(2);
const rows = atLeast(1);
const browserSession = text(1, 200);
const browserText = text(1, 4_096);

/** Every member, with what the host demands of the page's arguments. */
export const desktopMembers = {
  appInfo: call(null),
  managedState: call(null),
  managedRecheck: call(null),
  statusHost: call(null),
  captureWindow: call(null),
  windowFocused: call(null),
  'terminal.start': send(terminalId, columns, rows, anything),
  'terminal.input': send(terminalId, text()),
  'terminal.resize': send(terminalId, columns, rows),
  'terminal.stop': send(terminalId),
  'terminal.drew': send(wholeNumber(1, 100_000_000)),
  'terminal.onData': listener,
  'terminal.onExit': listener,
  'trust.ask': call(null, text(1, 4_096)),
  'trust.list': call([]),
  'trust.remove': call([], anything),
  'update.check': send(),
  'update.move': send(),
  'update.install': send(),
  'update.restart': send(),
  'update.onView': listener,
  'update.onOpenAbout': listener,
  'engine.onState': listener,
  'engine.request': send(anything),
  'engine.onOutput': listener,
  newSessionFolder: call(null),
  'agent.onView': listener,
  'agent.input': send(text(), text(0, 65_536)),
  'agent.resize': send(text(), columns, rows),
  'prefs.get': call(null),
  'prefs.set': call(null, anything),
  confirmYolo: call('cancel'),
  openInstructions: call(null),
  openDataFolder: call(null),
  openMemoryFolder: call(null, folder),
  openAgentsFolder: call(null, orNull(folder)),
  openSettingsFile: call(null),
  openLayerFile: call(null, oneOf(...settingsLayers), anything),
  openWebLicenses: call(null),
  notices: call(''),
  mcpClientSignIn: send(text()),
  'connection.onStatus': listener,
  'connection.network': send(boolean),
  'account.get': call(null),
  'account.onState': listener,
  'account.signIn': send(text()),
  'account.cancel': send(),
  'account.signOut': send(),
  'account.openBrowser': send(),
  'account.recheck': send(),
  'account.importOrgKey': call(null),
  'account.removeOrgKey': call(null),
  'images.onPrep': listener,
  'images.prepped': send(text(), anything, anything),
  'images.pick': call([], anything),
  'images.kinds': call([], listOf(anything)),
  'browser.offer': call('skip', browserSession, record({ url: browserText, label: text(), file: boolean })),
  'browser.tookOver': send(browserSession, browserSession),
  'browser.close': send(browserSession),
  'browser.open': send(browserSession, browserText, browserText),
  'browser.go': send(browserSession, browserText, browserText),
  'browser.nav': send(browserSession, oneOf(...browserActions)),
  'browser.place': send(anything, anything),
  'browser.external': send(browserSession),
  'browser.get': call(null, browserSession),
  'browser.onState': listener,
  'browser.onToggle': listener,
} satisfies { [P in MemberPath]: Travels<MemberOf<P>> };

type Definitions = typeof desktopMembers;
export type PathsOfKind<K extends Definitions[MemberPath]['kind']> = {
  [P in MemberPath]: Definitions[P]['kind'] extends K ? P : never;
}[MemberPath];

type CheckedAll<C extends Check<unknown>[]> = { [I in keyof C]: Checked<C[I]> };
/** The arguments of a member once they have passed their checks. */
export type Accepted<P extends PathsOfKind<'call' | 'send'>> = CheckedAll<Definitions[P]['takes']>;

/** What a listener's callback gets. */
export type Pushed<P extends PathsOfKind<'listener'>> = Parameters<MemberOf<P>>[0] extends (
  ...values: infer V
) => void
  ? V
  : never;

export type Transport = {
  call(path: string, args: unknown[]): Promise<unknown>;
  send(path: string, args: unknown[]): void;
  /** Registrations add up and are never removed. */
  listen(path: string, listener: (...args: unknown[]) => void): void;
  pathOf(file: object): Promise<string>;
};

/** Builds the API object over whatever carries the messages of this shell. */
export function buildDesktopApi(transport: Transport): DesktopApi {
  const api: { [key: string]: unknown } = {};
  for (const [path, { kind }] of Object.entries(desktopMembers)) {
    const parts = path.split('.');
    const name = parts.pop()!;
    let group = api;
    for (const part of parts) {
      group[part] ??= {};
      group = group[part] as typeof api;
    }
    group[name] =
      kind === 'listener'
        ? (listener: (...args: unknown[]) => void) => transport.listen(path, listener)
        : (...args: unknown[]) => transport[kind](path, args);
  }
  Object.assign(api.images as object, { pathOf: transport.pathOf });
  return api as DesktopApi;
}
