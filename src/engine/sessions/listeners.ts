import type { PermissionMode } from '../../shared/messages/fields.ts';
import type { SessionState } from './state.ts';
import type { TranscriptRecord } from './transcript/records.ts';

/** What happens to sessions, for everybody who keeps something of their own about them. */
export type SessionListener = {
  /** The session is open: its lock is held here now. */
  onOpened?: (sessionId: string) => void;
  /** An open session was read from the disk: what was known of it before may be out of date. */
  onRead?: (session: SessionState, records: TranscriptRecord[]) => void;
  /** A session of that folder is about to be shown. */
  onShown?: (folder: string) => void;
  /** The session is in front, or none is. */
  onViewed?: (sessionId: string | null) => void;
  onModeChanged?: (session: SessionState, before: PermissionMode) => void;
  /** The user wants the session closed. What keeps it from that and can be ended must end at once. */
  onClosing?: (sessionId: string) => void;
  onClosed?: (sessionId: string) => void;
  /** Nothing that was known of the session holds any longer. */
  onForgotten?: (sessionId: string) => void;
};
