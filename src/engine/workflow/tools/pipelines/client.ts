import { GitLabClient } from '../../gitlab/client.ts';
import { folderRemoteHost } from '../../gitlab/git.ts';
import { glabRunner } from '../../gitlab/glab.ts';

export type GitLabClientFactory<Client = GitLabClient> = (folder: string, signal: AbortSignal) => Client;

/** GitLab as the folder's remote and the user's own sign-in reach it; the signal ends its calls. */
export const defaultGitLabClientFactory: GitLabClientFactory = (folder, signal) =>
  new GitLabClient(glabRunner(folder, signal), { remoteHost: () => folderRemoteHost(folder) });

export const workflowDirParameter = {
  type: 'string',
  description:
    'the workflow project folder inside the session folder, when the session folder is not the project ' +
    '(e.g. ./<name>); default: the session folder',
};
