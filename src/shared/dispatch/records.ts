import type { SessionAddress, Workgroup } from './workgroups.ts';

export type MessageLink = { url: string; label: string };

/** A message that another session has sent, as the user reads it. */
export type InboxMessage = {
  id: string;
  kind: string;
  replyTo: string;
  title: string;
  body: string;
  createdAt: string;
  from: SessionAddress & { agent: string; workspace: string };
  links: MessageLink[];
  /** What the application has found out about who wrote it. */
  e2e?: string;
  e2eWarning?: string;
};

/** A session that can be written to now. */
export type DispatchSession = SessionAddress & {
  agent: string;
  workspace: string;
  mode: string;
  activeSince: string;
  persona: string;
  deviceId: string;
  isSelf: boolean;
};

export type SendReceipt = { recipients: number; e2e: string };

export type SlotLink = 'connecting' | 'online' | 'offline';

/** How the shown session stands with the service; sent whole at every change. */
export type DispatchState = {
  configured: boolean;
  signedIn: boolean;
  /** What the session is announced as; null while it is not. */
  session: { agent: string; workspace: string } | null;
  link: SlotLink;
  unread: number;
  problem: string | null;
  unreadBy: { [sessionId: string]: number };
};

export type LabelledWorkgroup = Workgroup & { label: string };

export type WorkgroupsView = {
  groups: LabelledWorkgroup[];
  /** Requests inside the groups run by themselves in this session. */
  auto: boolean;
  runs: number;
  role: string;
  needsRole: boolean;
};
