/*
 * Decides in which namespace the project will go and checks the user's rights there, making
 * nothing itself. The choice leads to the personal namespace, an existing group or a new group.
 * The helpers for these throw `Stopped`, which `chooseNamespace` turns into a returned result, so
 * its caller tells a place from a refusal by the value; other errors pass through. For a new
 * group, the place holds only the path and parent from which it is made later.
 */
import { isProjectName } from '../../../../shared/workflow/names.ts';
import { blockedResult, type CheckResult } from '../../checks/results.ts';
import { type GitLabAccount, makesTopGroups } from '../../gitlab/projects.ts';
import { blocked, fromGitLab, Stopped } from './stop.ts';
import type { NamespaceChoice, NamespacePlace, NewProjectEnv } from './types.ts';

const step = 'gitlab-namespace';

/**
 * `/Team/` becomes `Team`; slashes inside the path stay. The slash arithmetic below relies on
 * this.
 */
const withoutOuterSlashes = (path: string): string => path.replace(/^\/+|\/+$/g, '');

type Client = Pick<ReturnType<NewProjectEnv['gitlab']>, 'groups' | 'exists'>;

/** Where the project goes, when this user may make it there. */
export async function chooseNamespace(
  client: Client,
  user: GitLabAccount,
  choice: NamespaceChoice | undefined,
  host: string,
): Promise<NamespacePlace | CheckResult> {
  try {
    if (!choice) {
      const places = '개인(personal), 기존 그룹(group), 새 그룹(new-group)';
      const message = `어디에 만들지 정하지 않았다 — ${places} 중 하나를 사용자에게 묻는다`;
      return blockedResult(step, { code: 'place_missing', message });
    }
    if (choice.kind === 'personal') return personalPlace(user);
    const path = withoutOuterSlashes(choice.path);
    // The `await` is needed: without it, a rejection would leave this function before the `catch`
    // could turn it into a result.
    return await (choice.kind === 'group' ? existingGroup(client, path) : newGroup(client, user, path, host));
  } catch (error) {
    if (error instanceof Stopped) return error.result;
    throw error;
  }
}

function personalPlace(user: GitLabAccount): NamespacePlace {
  if (!user.canCreateProject || user.namespaceId === 0) {
    const message = '개인 프로젝트를 만들 수 없는 계정이다 — 그룹 프로젝트로 만든다';
    throw blocked(step, 'cannot_create', message);
  }
  return { personal: true, newPath: '', nsPath: user.username };
}

async function groupsOf(client: Client) {
  const groups = await fromGitLab(step, client.groups());
  // Compares without regard to case, so `Team` finds `team`. What is found keeps GitLab's
  // spelling, which `nsPath` then uses.
  const named = (path: string) => groups.filter(group => group.fullPath.toLowerCase() === path.toLowerCase());
  return {
    creatable: (path: string) => named(path).find(({ canCreateProject }) => canCreateProject),
    parent: (path: string) => named(path).find(({ canCreateSubgroup }) => canCreateSubgroup),
  };
}

async function existingGroup(client: Client, path: string): Promise<NamespacePlace> {
  const { creatable, parent } = await groupsOf(client);
  const group = creatable(path);
  // Caught here, before anything exists, because making the project would succeed and the run
  // would break off later, at the push or the protection.
  if (group && !group.isMaintainer) {
    const why = 'Developer도 프로젝트를 만들 수 있지만, 첫 push와 브랜치 보호는 Maintainer만 한다';
    const next = '이 그룹의 Maintainer 권한을 받거나 Maintainer가 만든다';
    throw blocked(step, 'maintainer_required', `그룹 ${path}에서는 ${why} — ${next}`);
  }
  if (group) return { personal: false, group, newPath: '', nsPath: group.fullPath };
  const slash = path.lastIndexOf('/');
  // For `team/web` the hint appears only if the user may make subgroups in `team`. A path without
  // a slash never gets it.
  const couldBeMade = slash > 0 && parent(path.slice(0, slash));
  const hint = ` — 없는 그룹이면 기존 그룹(group) 대신 새 그룹(new-group) ${path}로 첫 프로젝트와 함께 만든다`;
  const message = `그룹 ${path}에 프로젝트를 만들 권한이 없다(또는 그룹이 없다)${couldBeMade ? hint : ''}`;
  throw blocked(step, 'group_not_allowed', message);
}

async function newGroup(
  client: Client,
  user: GitLabAccount,
  path: string,
  host: string,
): Promise<NamespacePlace> {
  const { parent } = await groupsOf(client);
  const slash = path.lastIndexOf('/');
  // Without a slash the index is -1, and `slice(0, -1)` would cut off the last letter, turning
  // `web` into `we`; the `max` gives an empty parent instead.
  const above = path.slice(0, Math.max(0, slash));
  const newParent = slash < 0 ? undefined : parent(above);
  if (slash >= 0 && !newParent) {
    const message = `그룹 ${above} 아래에 새 그룹을 만들 권한이 없다(또는 그룹이 없다)`;
    throw blocked(step, 'group_not_allowed', message);
  }
  // From here the checks split by level: a group under a parent needs rights in that parent,
  // checked above, while a top group needs a host that allows it and an account that may make one.
  if (slash < 0 && !makesTopGroups(host)) {
    const how = '브라우저에서 만든 뒤 기존 그룹(group)으로 주거나, 상위그룹/이름으로 하위 그룹을 만든다';
    throw blocked(step, 'group_not_allowed', `gitlab.com의 최상위 그룹은 브라우저에서만 만든다 — ${how}`);
  }
  if (slash < 0 && !user.canCreateGroup) {
    const message = '최상위 그룹을 만들 수 없는 계정이다 — 상위그룹/이름으로 하위 그룹을 만든다';
    throw blocked(step, 'group_not_allowed', message);
  }
  const leaf = path.slice(slash + 1);
  if (!isProjectName(leaf)) {
    throw blocked(step, 'bad_name', `새 그룹 이름은 영문·숫자·. _ -로, 영문·숫자로 시작한다: ${leaf}`);
  }
  // Asked after the checks that need no further call to GitLab.
  if (await fromGitLab(step, client.exists('groups', path))) {
    throw blocked(step, 'path_taken', `그룹 ${path}가 이미 있다 — 기존 그룹이면 group으로 준다`);
  }
  // `newParent` is left out for a top group, and `createProject` then sends 0 as the parent.
  return { personal: false, newPath: path, ...(newParent ? { newParent } : {}), nsPath: path };
}
