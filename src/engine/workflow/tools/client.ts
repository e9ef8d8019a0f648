import { GitLabClient } from '../gitlab/client.ts';
import { folderRemoteHost } from '../gitlab/git.ts';
import { glabRunner } from '../gitlab/glab.ts';

/** Gives the client for a workflow folder; the signal ends its calls. Tests put a factory of their own in its place. */
export type GitLabClientFactory<Client = GitLabClient> = (folder: string, signal?: AbortSignal) => Client;

/** GitLab as the folder's remote and the user's own sign-in reach it. */
export const defaultGitLabClientFactory: GitLabClientFactory = (folder, signal) =>
  new GitLabClient(glabRunner(folder, signal), { remoteHost: () => folderRemoteHost(folder) });
