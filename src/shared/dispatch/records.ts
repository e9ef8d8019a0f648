import type { SessionAddress, Workgroup } from './workgroups.ts';

export type MessageLink = { url: string; label: string };

/** A device that the user has not said yes to; under these keys, if it is known by others. */
export type NewDevice = {
  id: string;
  /** Made of its keys, for comparing with what the device itself shows. */
  code: string;
  hasOtherKeys: boolean;
};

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
  /** What the application has found out about who wrote it: "verified", or "unsealed" where nobody has signed it. */
  e2e?: string;
  e2eWarning?: string;
  newDevice?: NewDevice;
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
  newDevice?: NewDevice;
};

export type SendReceipt = { recipients: number; e2e: string };

export type SlotLink = 'connecting' | 'online' | 'offline';

/** How the shown session stands with the service; sent whole at every change. */
export type DispatchState = {
  configured: boolean;
  signedIn: boolean;
  /** The user wants sessions on other computers to see these. */
  sessionRemote: boolean;
  /** What the session is announced as; null while it is not. */
  session: { agent: string; workspace: string } | null;
  link: SlotLink;
  unread: number;
  problem: string | null;
  unreadBy: { [sessionId: string]: number };
  /** This computer's code, as others are shown it; empty without keys. */
  deviceCode: string;
};

export type LabelledWorkgroup = Workgroup & { label: string };

export type WorkgroupsView = {
  groups: LabelledWorkgroup[];
  /** Requests inside the groups run by themselves in this session. */
  auto: boolean;
  runs: number;
  role: string;
  needsRole: boolean;
  /** It has started members that work in the background. */
  leads: boolean;
};
