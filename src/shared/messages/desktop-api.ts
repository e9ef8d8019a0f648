import type { PageOutput } from './engine-outputs.ts';
import type { AttachedImage, ImageErrorCode } from './fields.ts';
import type { PageRequest } from './page-requests.ts';

export type EngineState =
  { kind: 'starting' } | { kind: 'ready'; protocol: number } | { kind: 'stopped'; code: number | null };

export type AppInfo = {
  version: string;
  arch: string;
  platform: string;
  /** The host holds its child processes in a job object that ends with it. */
  jobObject: boolean;
};

/** What happens in the agent's terminal of a session. */
export type AgentViewEvent =
  | { kind: 'start'; command: string; cwd: string; sandbox: string }
  | { kind: 'data'; data: string }
  /** Why the command runs without its job object, or null when it has one. */
  | { kind: 'sandbox'; problem: string | null }
  /** The command seems to ask the user something. */
  | { kind: 'waiting'; waiting: boolean }
  | { kind: 'end'; line: string };

/** The page's only door to the rest of the system, under the global name `oru`. */
export type DesktopApi = {
  appInfo(): Promise<AppInfo>;
  /** The user's own shells. The page chooses their ids. */
  terminal: {
    start(id: number, columns: number, rows: number, folder: string | null): void;
    input(id: number, text: string): void;
    resize(id: number, columns: number, rows: number): void;
    stop(id: number): void;
    onData(listener: (output: { id: number; data: string }) => void): void;
    onExit(listener: (end: { id: number; exitCode: number }) => void): void;
  };
  /** The folders that the user trusts; both answer the list. */
  trust: {
    list(): Promise<string[]>;
    /** Null removes all. */
    remove(folder: string | null): Promise<string[]>;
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
  /** The page prepares images for the engine. */
  images: {
    onPrep(listener: (id: string, data: string, forBugReport: boolean) => void): void;
    /** Either an image or why there is none. */
    prepped(id: string, image: AttachedImage | null, error: ImageErrorCode | null): void;
  };
};

/** How a member travels: a `call` waits for an answer, a `send` does not, a `listener` gets pushes. */
export type MemberKind = 'call' | 'send' | 'listener';

/** Every member by its path in `DesktopApi`, which is also the name of its channel. */
export const desktopMembers = {
  appInfo: 'call',
  'terminal.start': 'send',
  'terminal.input': 'send',
  'terminal.resize': 'send',
  'terminal.stop': 'send',
  'terminal.onData': 'listener',
  'terminal.onExit': 'listener',
  'trust.list': 'call',
  'trust.remove': 'call',
  'engine.onState': 'listener',
  'engine.request': 'send',
  'engine.onOutput': 'listener',
  newSessionFolder: 'call',
  'agent.onView': 'listener',
  'agent.input': 'send',
  'agent.resize': 'send',
  'images.onPrep': 'listener',
  'images.prepped': 'send',
} as const satisfies { [path: string]: MemberKind };

export type MemberPath = keyof typeof desktopMembers;
export type PathsOfKind<K extends MemberKind> = {
  [P in MemberPath]: (typeof desktopMembers)[P] extends K ? P : never;
}[MemberPath];

type Member<T, P extends string> = P extends `${infer Group}.${infer Rest}`
  ? Group extends keyof T
    ? Member<T[Group], Rest>
    : never
  : P extends keyof T
    ? T[P]
    : never;

/** The function type of the member at a path. */
export type MemberOf<P extends MemberPath> =
  Member<DesktopApi, P> extends infer F extends (...args: never[]) => unknown ? F : never;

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
};

/** Builds the API object over whatever carries the messages of this shell. */
export function buildDesktopApi(transport: Transport): DesktopApi {
  const api: { [key: string]: unknown } = {};
  for (const [path, kind] of Object.entries(desktopMembers)) {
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
  return api as DesktopApi;
}
