/*
 * Answers the page's requests to choose a session folder, ask about trust in one, list the folders
 * and take one back. The list is read anew for each answer and joins the trusted folders with
 * those where only settings were agreed to.
 */
import { agreedElsewhere, takeBack } from '../../node/settings/agreements.ts';
import { trustedFoldersFile } from '../../node/settings/paths.ts';
import { forgetFolder, readTrusted } from '../../node/settings/trusted-folders.ts';
import type { PageAnswers } from '../bridge/page-answers.ts';
import type { HostDeps } from '../deps.ts';
import { askTrust, chooseSessionFolder } from './new-session-folder.ts';

const maxPathLength = 4_096;

export function trustAnswers(deps: HostDeps): PageAnswers<'newSessionFolder' | `trust.${string}`> {
  const { dataDir, log } = deps;
  const file = trustedFoldersFile(dataDir);
  const listed = () => {
    const trusted = readTrusted(file);
    return [...trusted, ...agreedElsewhere(dataDir, trusted)];
  };
  return {
    newSessionFolder: () => chooseSessionFolder(deps),
    'trust.ask': folder => askTrust(deps, folder, '신뢰'),
    'trust.list': async () => listed(),
    'trust.remove': async folder => {
      const known = folder === null || (typeof folder === 'string' && folder.length <= maxPathLength);
      try {
        if (known) {
          // Has to come first: it is given the trusted folders as they are before this one is
          // forgotten.
          takeBack(dataDir, folder, readTrusted(file));
          forgetFolder(file, folder);
        }
      } catch (error) {
        log('trusted folders not saved', error);
      }
      return listed();
    },
  };
}
