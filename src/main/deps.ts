import type { PathsOfKind, Pushed } from '../shared/messages/desktop-api.ts';
import type { Shell } from './desktop/shell.ts';
import type { LaunchMark } from './launch-marks.ts';
import type { Log } from './log.ts';

/** What the rooms of the host share; each takes from it what it needs. */
export type HostDeps = {
  shell: Shell;
  /** Holds the engine program, the bridge and the page. */
  programFolder: string;
  dataDir: string;
  /** The administrator's settings, which may be missing. */
  managedFile: string;
  log: Log;
  mark(name: LaunchMark): void;
  /** Tells the page's listeners. False when there is no window to tell. */
  sendToWindow<P extends PathsOfKind<'listener'>>(path: P, ...values: Pushed<P>): boolean;
};
