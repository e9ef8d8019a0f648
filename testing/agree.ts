import { agreeTo } from '../src/node/settings/agreements.ts';
import { unagreedSettings } from '../src/node/settings/layers.ts';

/** Says yes, as the user would, to all that a folder's own settings ask for now. */
export const agreeToSettings = (dataDir: string, folder: string): void =>
  agreeTo(dataDir, folder, unagreedSettings(dataDir, folder));
