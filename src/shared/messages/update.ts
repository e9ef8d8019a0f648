/** What the host's updater is at. The texts are for the user. */
export type UpdatePhase =
  | { kind: 'idle' | 'checking' }
  | { kind: 'available' | 'upToDate'; latest: string }
  /** The latest version of the other line of builds, and what moving there means. */
  | { kind: 'move'; latest: string; text: string }
  | { kind: 'working' | 'failed'; text: string };

export type UpdateView = {
  /** This build's version. */
  current: string;
  /** Names the move to the other line of builds; null when this build belongs to none. */
  moveLabel: string | null;
  phase: UpdatePhase;
  /** There is something to know about updates, also for who does not ask. */
  notice: string | null;
};
