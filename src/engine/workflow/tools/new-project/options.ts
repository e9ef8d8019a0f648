/*
 * Collects what the form can offer, each step depending on the one before: glab must be found, a
 * host must be settled, and only then are the account and its groups read. Whatever stops it is
 * put into `problem`, beside the values read so far.
 */
import { messageOf } from '../../../../shared/errors.ts';
import { type GitLabGroup, makesTopGroups } from '../../gitlab/projects.ts';
import { glabStepFailure } from './stop.ts';
import type { NewProjectEnv, NewProjectOptions } from './types.ts';

/** A longer list would not reach the page, and the form would wait for ever. */
const mostGroups = 5_000;

const noOptions: NewProjectOptions = {
  hosts: [],
  host: '',
  user: '',
  canPersonal: false,
  canGroup: false,
  creatable: [],
  parents: [],
  problem: '',
};

export const stoppedForm = (problem: string): NewProjectOptions => ({ ...noOptions, problem });

/** What the page's form can offer. It never fails: what is wrong stands in `problem`. */
export async function readWizardOptions(env: NewProjectEnv, given = ''): Promise<NewProjectOptions> {
  if (!(await env.glabFound())) {
    return stoppedForm('glab을 찾을 수 없다(PATH) — 다음: glab을 설치한 뒤 glab auth login');
  }
  // A failure to list the hosts counts as having none, which leads to the advice to log in.
  const hosts = await env.hosts().catch((): string[] => []);
  // A given host wins; otherwise one is chosen only when there is no choice to make.
  const host = given || (hosts.length === 1 ? hosts[0]! : '');
  const options = { ...noOptions, hosts, host };
  if (host === '') {
    // With several, the user is asked first.
    const problem = 'glab이 로그인한 GitLab이 없다 — 다음: glab auth login --hostname <GitLab 호스트>';
    return hosts.length === 0 ? { ...options, problem } : options;
  }
  try {
    const client = env.gitlab(host);
    const { username, canCreateProject, canCreateGroup, namespaceId } = await client.me();
    options.user = username;
    // A namespace id of 0 counts as having no personal place, as it does in `personalPlace`.
    options.canPersonal = canCreateProject && namespaceId !== 0;
    options.canGroup = canCreateGroup && makesTopGroups(host);
    const groups = await client.groups();
    // The limit applies to each list after filtering, so groups the user cannot use take up no
    // room.
    const pathsOf = (chosen: GitLabGroup[]) => chosen.slice(0, mostGroups).map(group => group.fullPath);
    options.creatable = pathsOf(groups.filter(group => group.canCreateProject));
    options.parents = pathsOf(groups.filter(group => group.canCreateSubgroup));
  } catch (error) {
    const [finding] = glabStepFailure('gitlab-user', error).findings;
    options.problem = finding?.message ?? messageOf(error);
  }
  return options;
}
