import { trustedFoldersFile } from '../../node/settings/paths.ts';
import { forgetFolder, readTrusted } from '../../node/settings/trusted-folders.ts';
import type { PageAnswers } from '../bridge/page-answers.ts';
import type { HostDeps } from '../deps.ts';
import { chooseSessionFolder } from './new-session-folder.ts';

const maxPathLength = 4_096;

export function trustAnswers({
  shell,
  dataDir,
  log,
}: HostDeps): PageAnswers<'newSessionFolder' | `trust.${string}`> {
  const file = trustedFoldersFile(dataDir);
  return {
    newSessionFolder: () => chooseSessionFolder(shell, file, log),
    'trust.list': async () => readTrusted(file),
    'trust.remove': async folder => {
      const known = folder === null || (typeof folder === 'string' && folder.length <= maxPathLength);
      try {
        if (known) return forgetFolder(file, folder);
      } catch (error) {
        log('trusted folders not saved', error);
      }
      return readTrusted(file);
    },
  };
}
