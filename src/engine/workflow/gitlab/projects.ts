import type { PlainRecord } from '../../../shared/checks.ts';
import { recordIn, recordOf, textIn } from '../../../shared/loose-json.ts';
import { entriesOf, intIn } from './records.ts';

/** What somebody may do in a project or group. */
export const accessLevels = { developer: 30, maintainer: 40, owner: 50 } as const;

export type ProjectInfo = {
  path: string;
  /**
   * The signed-in user's level, the higher one of project and group. Null when GitLab names neither, as for members of
   * a group that was invited.
   */
  access: number | null;
};

export type ProjectSettings = {
  id: number;
  defaultBranch: string;
  pipelineMustSucceed: boolean;
  discussionsMustResolve: boolean;
};

export type ProjectDetails = ProjectInfo & ProjectSettings & { autocloseIssues: boolean };

export function projectDetails(answer: unknown): ProjectDetails {
  const from = recordOf(answer);
  const permissions = recordIn(from, 'permissions');
  const levels = ['project_access', 'group_access']
    .map(key => recordIn(permissions, key).access_level)
    .filter(level => typeof level === 'number');
  return {
    id: intIn(from, 'id'),
    path: textIn(from, 'path_with_namespace'),
    access: levels.length > 0 ? Math.max(...levels) : null,
    defaultBranch: textIn(from, 'default_branch'),
    pipelineMustSucceed: from.only_allow_merge_if_pipeline_succeeds === true,
    discussionsMustResolve: from.only_allow_merge_if_all_discussions_are_resolved === true,
    autocloseIssues: from.autoclose_referenced_issues === true,
  };
}

export type ProtectedBranch = {
  name: string;
  forcePush: boolean;
  pushLevels: number[];
  mergeLevels: number[];
};

export function protectedBranch(answer: unknown): ProtectedBranch {
  const from = recordOf(answer);
  const levels = (key: string) => entriesOf(from[key]).map(level => intIn(recordOf(level), 'access_level'));
  return {
    name: textIn(from, 'name'),
    forcePush: from.allow_force_push === true,
    pushLevels: levels('push_access_levels'),
    mergeLevels: levels('merge_access_levels'),
  };
}

export type GitLabAccount = {
  username: string;
  /** Of the user's own projects. */
  namespaceId: number;
  canCreateProject: boolean;
  canCreateGroup: boolean;
};

export function gitLabAccount(answer: unknown): GitLabAccount {
  const from = recordOf(answer);
  return {
    username: textIn(from, 'username'),
    namespaceId: intIn(from, 'namespace_id') || intIn(recordIn(from, 'namespace'), 'id'),
    canCreateProject: from.can_create_project === true,
    canCreateGroup: from.can_create_group === true,
  };
}

export type GitLabGroup = {
  id: number;
  fullPath: string;
  canCreateProject: boolean;
  canCreateSubgroup: boolean;
  /** Nobody below may push first into a project, protect its branches or set its variables. */
  isMaintainer: boolean;
};

/** Gitlab.com lets people make groups at the top in the browser only. */
export const makesTopGroups = (host: string): boolean => !/^(?:https?:\/\/)?gitlab\.com\/?$/i.test(host);

/** `listings` holds what GitLab lists for each least level of access, the lowest level first. */
export function mergeGroups(listings: { access: number; groups: PlainRecord[] }[]): GitLabGroup[] {
  const found = new Map<number, { from: PlainRecord; access: number }>();
  for (const { access, groups } of listings) {
    // A group keeps its place in the map.
    for (const from of groups) found.set(intIn(from, 'id'), { from, access });
  }
  return [...found].map(([id, { from, access }]) => ({
    id,
    fullPath: textIn(from, 'full_path'),
    canCreateProject: mayCreateProject(textIn(from, 'project_creation_level'), access),
    canCreateSubgroup:
      access >=
      (textIn(from, 'subgroup_creation_level') === 'owner' ? accessLevels.owner : accessLevels.maintainer),
    isMaintainer: access >= accessLevels.maintainer,
  }));
}

function mayCreateProject(rule: string, access: number): boolean {
  if (rule === 'noone') return false;
  return access >= (rule === 'developer' ? accessLevels.developer : accessLevels.maintainer);
}

export type CreatedGroup = { id: number; fullPath: string };

export type CreatedProject = { id: number; path: string; httpUrl: string; sshUrl: string };

export function createdProject(answer: unknown): CreatedProject {
  const from = recordOf(answer);
  return {
    id: intIn(from, 'id'),
    path: textIn(from, 'path_with_namespace'),
    httpUrl: textIn(from, 'http_url_to_repo'),
    sshUrl: textIn(from, 'ssh_url_to_repo'),
  };
}
