import type { AttachedImage, CommandOutcome } from '../../shared/messages/fields.ts';
import type { PlatformKind } from '../../shared/paths.ts';
import type { BuiltInToolName } from '../../shared/tool-acts.ts';
import type { SeenFiles, ShownLines } from './files/seen-files.ts';

export type { PlatformKind };
export type ToolInput = { [key: string]: unknown };

/** Prepares an image for a model; fails with `ImageFailure`. */
export type PrepareImage = (bytes: Uint8Array, forBugReport: boolean) => Promise<AttachedImage>;

/** Where a call may write: taken before and after the permission decision. */
export type WriteTarget = {
  /** Real path of the target through its deepest existing ancestor. */
  path: string;
  /** Link count of an existing regular file, else 0. */
  links: number;
  /** Identity of that file, as big integers; absent while there is none. */
  device?: bigint;
  inode?: bigint;
  /** The digest of the text that the user has agreed to lose. */
  agreed?: string;
};

/** What every run of a tool receives. */
export type ToolContext = {
  cwd: string;
  signal: AbortSignal;
  platform?: PlatformKind;
  /** A Read deny rule closes the path. */
  readDenied: (path: string) => boolean;
  /** The same rules as patterns, for searches: those run in workers, which take no functions. */
  readDenyRules: string[];
  prepareImage: PrepareImage | null;
  home: string;
  /** The n-th image, from 1, of the latest prompt that has so many. */
  attachedImage: (n: number) => AttachedImage | null;
  userAgent: string;
  sessionId: string;
  /** Asked at the moment of the call: the mode may change during a run. */
  sandbox: () => boolean;
  /** WebFetch only: why a private address may be read. */
  webfetchPrivate?: 'approved' | 'bypass';
  writeTarget?: WriteTarget;
  /** What the conversation knows of files. */
  seen?: SeenFiles;
  /** The result shows these lines of a file. */
  showLines?: (lines: ShownLines) => void;
  showImage?: (image: AttachedImage) => void;
  /** The whole output so far of a call that is still running. */
  output?: (text: string) => void;
  /** The user's own "!" line. */
  userShell?: boolean;
};

/** What a call can be judged by before it does anything. */
export type CallPlace = Pick<ToolContext, 'cwd' | 'platform' | 'writeTarget' | 'userShell'>;

export type ToolDefinition = {
  name: string;
  description: string;
  /** JSON Schema of the input. */
  parameters: { [key: string]: unknown };
  /** May run beside neighbouring calls of the same answer. */
  parallelSafe: boolean;
  /** Takes its time: the calls after it are gated and run meanwhile, and its result comes with the others. */
  goesOn?: boolean;
  /** One line for the tool's row. */
  summary: (input: ToolInput) => string;
  /** Changes nothing, and fails where `run` would fail in any case: the user is not asked about such a call. */
  precheck?: (input: ToolInput, place: CallPlace) => Promise<unknown>;
  run: (input: ToolInput, context: ToolContext) => Promise<string>;
};

/** One of which `shared/tool-acts.ts` says what it does. */
export type BuiltInTool = ToolDefinition & { name: BuiltInToolName };

export type ShellRunRequest = {
  command: string;
  cwd: string;
  timeoutMs: number;
  signal: AbortSignal;
  sessionId: string;
  sandbox: boolean;
  /** The user's own "!" line. */
  userShell?: boolean;
  onOutput?: (text: string) => void;
};

export type TerminalCommandResult = {
  output: string;
  outcome: CommandOutcome;
  sandboxWarning?: string | null;
  sandboxed?: boolean;
};

/** Runs one shell command. It never fails: every failure is an outcome. */
export type ShellRunner = {
  /** The user sees the terminal and can answer what the command asks. */
  readonly interactive: boolean;
  run(request: ShellRunRequest): Promise<TerminalCommandResult>;
};
