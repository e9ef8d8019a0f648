import { GitLabClient } from '../../gitlab/client.ts';
import { folderRemoteHost } from '../../gitlab/git.ts';
import { glabRunner } from '../../gitlab/glab.ts';

/** What the Issue commands need of GitLab. */
export type IssueToolClient = Pick<
  GitLabClient,
  'read' | 'notes' | 'note' | 'create' | 'update' | 'latestIid' | 'currentUser'
>;

/** Gives the client for a workflow folder; the signal ends its calls. */
export type IssueClientFactory = (folder: string, signal: AbortSignal) => IssueToolClient;

export const issueClientFactory: IssueClientFactory = (folder, signal) =>
  new GitLabClient(glabRunner(folder, signal), { remoteHost: () => folderRemoteHost(folder) });
