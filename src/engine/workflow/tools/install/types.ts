import type { RecordedInitialization, WorkflowProjectRecord } from '../../checks/gate/record.ts';

/** One file that the pack puts into projects. */
export type PackProjectFile = {
  path: string;
  content: Uint8Array;
  /** The content lives in a managed region of the file, which is the user's for the rest. */
  region: boolean;
};

/** Which build of the pack it is, as the project record names it. */
export type PackSource = WorkflowProjectRecord['pack'];

export type InstallAction = 'create' | 'same' | 'skip' | 'append' | 'update';

/** What writing the plan does to one file, and why. */
export type InstallPlanItem = {
  path: string;
  action: InstallAction;
  region?: true;
  /** What a skip leaves alone and an update replaces: the whole file, or the inside of its region. */
  before: Uint8Array | null;
  /** The whole new file, when one is written. */
  after?: Uint8Array;
  /** What the pack would have put where a skip leaves the file alone. */
  want?: Uint8Array;
  /** Permission bits of the written file. */
  mode: number;
  /** The whole file as the plan read it; the writer compares it again. */
  whole: Uint8Array | null;
  /** For the preview; may be empty. */
  note: string;
};

export type InstallPlan = {
  dir: string;
  /** In the order of writing; the project record is last, so that it never names what is not there. */
  items: InstallPlanItem[];
  agentId: string;
  /** The agent is new in the record. */
  agentAdded: boolean;
  record: WorkflowProjectRecord;
};

/** What the plans ask git about a folder. Each fails with a message when git gives no answer. */
export type WorkflowGit = {
  topLevel(folder: string): Promise<string>;
  remotes(folder: string): Promise<string[]>;
  tracked(folder: string, path: string): Promise<boolean>;
  ignored(folder: string, path: string): Promise<boolean>;
};

export type InstallContext = {
  dir: string;
  files: PackProjectFile[];
  pack: PackSource;
  conn: { project: string; user: string };
  agentId: string;
  now: Date;
  git: Pick<WorkflowGit, 'tracked' | 'ignored'>;
  /** The files came with the template: what is missing or differs is not written again. */
  noCopy: boolean;
  /** Not sealed yet: the record may be left of an ended run of an earlier build, which no upgrade could move on. */
  unsealed?: boolean;
  /** Takes the place of the entry that the project record has. */
  initialization?: RecordedInitialization;
};

export type InstallFinding = {
  code: string;
  /** Empty when it is about no file. */
  path: string;
  message: string;
};
