import type { GitLabClient } from '../../gitlab/client.ts';

/** What the Issue commands need of GitLab. */
export type IssueToolClient = Pick<
  GitLabClient,
  'read' | 'notes' | 'note' | 'create' | 'update' | 'latestIid' | 'currentUser'
>;
