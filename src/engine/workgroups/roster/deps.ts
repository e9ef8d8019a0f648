import type { GuardedEntry } from '../../../node/settings/guarded-settings.ts';
import type { DispatchSession } from '../../../shared/dispatch/records.ts';
import type { SessionAddress, Workgroup } from '../../../shared/dispatch/workgroups.ts';
import type { MemberStore } from '../member-store.ts';
import type { BackgroundMember } from '../plan/members.ts';
import type { NewMemberProject } from '../plan/new-projects.ts';

export type MemberStart =
  { sessionId: string; continued?: boolean } | { error: string; folderBusy?: boolean };

export type RosterDeps = {
  store: MemberStore;
  /** `stands` is said to whoever comes back to the session, until there is another; an empty one ends that. */
  say(sessionId: string, text: string, stands?: string): void;
  persona(sessionId: string): string;
  /** The folder of an open session. */
  cwd(sessionId: string): string | null;
  /** Why the session cannot act at the service now; null when it can. */
  obstacle(sessionId: string): string | null;
  /** What the user has yet to agree to in a folder's own settings. */
  unagreed(folder: string): GuardedEntry[];
  /** With these entries of its settings. */
  trust(folder: string, settings: GuardedEntry[]): boolean;
  models(folder: string): string[];
  /** Starts a member, or opens the session that it had. */
  makeMember(member: BackgroundMember, sessionId?: string): Promise<MemberStart>;
  /** What the member was given to do is not done. Resolves when whoever has asked for it was told; false for nobody. */
  giveUp(sessionId: string): Promise<boolean>;
  /** For good with `told`, which is awaited first; else it may be there again with its orchestrator. */
  endMember(sessionId: string, told?: Promise<unknown>): void;
  /** This build can make workflow projects. */
  makesProjects(): boolean;
  /** Gives null once the project is there, else why it is not. */
  makeProject(folder: string, project: NewMemberProject): Promise<string | null>;
  isOpen(sessionId: string): boolean;
  active(sessionId: string): Promise<DispatchSession[]>;
  makeGroup(sessionId: string, members: SessionAddress[]): Promise<string>;
  groups(sessionId: string): Promise<Workgroup[]>;
  addGroup(sessionId: string, groupId: string, members: SessionAddress[]): Promise<string>;
  removeMember(sessionId: string, groupId: string, alias: string): Promise<void>;
  leaveGroup(sessionId: string, groupId: string): Promise<void>;
  /** False once the engine is on its way out. */
  alive(): boolean;
  /** The session leads others from now on. */
  onOrchestrator(sessionId: string): void;
  registerWaitMs?: number;
  pollMs?: number;
};
