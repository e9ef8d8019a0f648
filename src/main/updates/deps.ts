import type { UpdateView } from '../../shared/messages/update.ts';
import type { PrepareDeps } from './prepare.ts';
import type { SourceFacts } from './source.ts';

export type UpdaterDeps = PrepareDeps & {
  version: string;
  /** Only an installed copy can be replaced. */
  packaged: boolean;
  dataDir: string;
  /** Downloads go there, each into a folder of its own. */
  temp: string;
  buildUrl: string | undefined;
  organization(): SourceFacts['organization'];
  /** What the settings say now. */
  settings(): UpdateSettings;
  show(view: UpdateView): void;
  /** Shows a notice of the system; false when it has none. */
  notify(text: string, onClick: () => void): boolean;
  /** Brings the window to the front, with the update screen. */
  openScreen(): void;
  /** Lets what is started from now on outlive the application. */
  releaseJob(): void;
  /** Ends all that the application does, so that nothing holds its quit. */
  endWork(): Promise<void>;
  quit(): void;
  restart(): void;
};

export type UpdateSettings = {
  /** The servers that the administrator's and the user's settings name. */
  servers: unknown[];
  notice: boolean;
  download: boolean;
  install: boolean;
};
