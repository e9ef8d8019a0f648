import type { NewProjectOptions, WorkflowReport } from '../../../../shared/messages/engine-outputs.ts';
import type { CheckResult, CheckStatus } from '../../checks/results.ts';
import type { GitLabClient } from '../../gitlab/client.ts';
import type { GitLabGroup } from '../../gitlab/projects.ts';

/** Where a project goes. `path` names a group in full: one that is there, or the one to make. */
export type NamespaceChoice = { kind: 'personal' } | { kind: 'group' | 'new-group'; path: string };

export type NewProjectRequest = {
  /** Of the project, of its path and of its folder. */
  name: string;
  /** The repository gets a folder of its own within the session's; else it is made in that one. */
  subdir: boolean;
  choice?: NamespaceChoice;
  /** Absent or empty: the one that glab is signed in to. */
  host?: string;
  agent?: string;
  projectId?: string;
  goal?: string;
  /** Everything is checked and shown, nothing made. */
  plan?: boolean;
  /** The user has said yes. */
  approved?: boolean;
};

export type NamespacePlace = {
  personal: boolean;
  /** The one that receives the project, if it is there already. */
  group?: GitLabGroup;
  /** The group to make, in full; else empty. */
  newPath: string;
  newParent?: GitLabGroup;
  /** The path under which the project is made. */
  nsPath: string;
};

/** What the flow reads of the report on the init action. */
export type InitOutcome = {
  status: CheckStatus;
  results: CheckResult[];
  agentId?: string;
  /** The number of the initialization Issue. */
  issue?: number;
};

export type NewProjectResult = {
  project: string;
  /** "." or "./name", from the session's folder. */
  folder: string;
  createdGroup: string;
  variable: '' | 'added' | 'present';
  created: boolean;
  pushed: boolean;
  protected: string[];
  /** 0 when none was made. */
  firstIssue: number;
  /** One for each step that was reached. */
  results: CheckResult[];
  preview: string[];
  /** What a person has to do after a stop. */
  next: string;
  initReport?: InitOutcome;
};

/** What the page is told of one run. */
export type NewProjectReport = WorkflowReport;

export type { NewProjectOptions };

/** `why` is read only when the step did not pass. */
export type StepOutcome = { status: CheckStatus; why: string };

export type SetupStep = 'ci' | 'labels' | 'protect';

/** Everything the flow does to the world. */
export type NewProjectEnv = {
  /** The session's folder. */
  cwd: string;
  glabFound(): Promise<boolean>;
  hosts(): Promise<string[]>;
  gitlab(
    host: string,
  ): Pick<
    GitLabClient,
    'me' | 'groups' | 'exists' | 'newGroup' | 'newProject' | 'protect' | 'hasVariableOn' | 'addVariable'
  >;
  /** Fails with an error that names the git command. */
  git(folder: string, args: string[]): Promise<void>;
  gitIdentitySet(folder: string): Promise<boolean>;
  sshProtocol(host: string): Promise<boolean>;
  /** The agent that the session's folder is set to; may be empty. */
  folderAgent(): string;
  initRun(folder: string, agent: string, projectId?: string): Promise<InitOutcome>;
  /** Never fails. */
  setupStep(folder: string, step: SetupStep, agent: string): Promise<StepOutcome>;
  /** Publishes the first Issue to work on, which has to get this number. Never fails. */
  goalIssue?(folder: string, goal: string, agent: string, number: number): Promise<StepOutcome>;
  /** Where CI installs the application from; empty when nobody offers it. */
  installBase: string;
};
