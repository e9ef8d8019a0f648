import type { PermissionMode } from '../../shared/messages/fields.ts';
import type { SessionState } from './state.ts';
import type { TranscriptRecord } from './transcript/records.ts';

/** What happens to sessions, for everybody who keeps something of their own about them. */
export type SessionListener = {
  /** The session is open: its lock is held here now. */
  onOpened?: (sessionId: string) => void;
  /** An open session was read from the disk: what was known of it before may be out of date. */
  onRead?: (session: SessionState, records: TranscriptRecord[]) => void;
  /** A session of that folder is about to be shown. In the folders in use, sessions are open or run. */
  onShown?: (folder: string, inUse: Set<string>) => void;
  /** The session is in front, or none is. */
  onViewed?: (sessionId: string | null) => void;
  onModeChanged?: (session: SessionState, before: PermissionMode) => void;
  /** The user wants the session closed. What keeps it from that and can be ended must end at once. */
  onClosing?: (sessionId: string) => void;
  onClosed?: (sessionId: string, inUse: Set<string>) => void;
  /** Its conversation stands in another session, too. */
  onCopied?: (sessionId: string, copyId: string) => void;
  /** Nothing that was known of the session holds any longer. */
  onForgotten?: (sessionId: string) => void;
  /** The session has gone to the recycle bin: what was kept elsewhere of its words, for others in its folder, goes, too. */
  onDeleted?: (sessionId: string, folder: string) => void | Promise<void>;
};
