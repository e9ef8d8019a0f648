/*
 * Runs the checks that come before a new project is made, from the cheap local ones to those that
 * ask GitLab. Each passed check adds a result in order, and the first that fails throws, so the
 * results end where the run stopped. Folder, project path and preview are written into the shared
 * result along the way, while the values that the making needs are returned together. Later checks
 * use what earlier ones found: the host gives the client, the client the user, and the user the
 * namespace.
 */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { isProjectName } from '../../../../shared/workflow/names.ts';
import { unusableWindowsName } from '../../../tools/files/windows-names.ts';
import { passedResult } from '../../checks/results.ts';
import type { GitLabAccount } from '../../gitlab/projects.ts';
import { redactUnlessPlainName } from '../../gitlab/redact.ts';
import { isAgentId } from '../../gitlab/references.ts';
import { initProjectId } from '../init/mode.ts';
import { chooseNamespace } from './place.ts';
import { newProjectPreview, readmeSummary } from './preview.ts';
import { blocked, fromGitLab, Stopped } from './stop.ts';
import type { NamespacePlace, NewProjectEnv, NewProjectRequest, NewProjectResult } from './types.ts';

export const installVariable = 'ORU_INSTALL_BASE_URL';

/** What the checks have settled. */
export type CheckedProject = {
  /**
   * The current folder itself, or with subdir its child that is named like the project.
   */
  target: string;
  host: string;
  client: ReturnType<NewProjectEnv['gitlab']>;
  user: GitLabAccount;
  agent: string;
  place: NamespacePlace;
  /**
   * Trimmed, and the empty string when none was given.
   */
  goal: string;
};

/** Everything that can be known before anything is made. Notes each step in the result; throws `Stopped`. */
export async function checkNewProject(
  env: NewProjectEnv,
  request: NewProjectRequest,
  result: NewProjectResult,
): Promise<CheckedProject> {
  const { name, subdir } = request;
  if (!isProjectName(name)) {
    const rule = '영문·숫자·. _ -, 영문·숫자로 시작, 100자까지(.git·.atom으로 끝나지 않음)';
    throw blocked('folder', 'bad_name', `이름은 GitLab 경로다: ${rule}: ${name}`);
  }
  // GitLab would make the project, and then nobody could have a folder for it.
  if (unusableWindowsName(`/${name}`) !== null) {
    throw blocked('folder', 'bad_name', `Windows에서 폴더 이름으로 쓸 수 없다 — 다른 이름을 준다: ${name}`);
  }
  // A given ID is tested before glab or git is called, so a typing error shows at once. One from
  // the folder's settings is tested later, in requireIdentity.
  if (request.agent) requireAgentId(request.agent);
  const passed = (validator: string) => result.results.push(passedResult(validator));

  // The short form for messages and the result, "./app" or ".", while target below is the path
  // that is really read.
  result.folder = subdir ? `./${name}` : '.';
  const target = subdir ? join(env.cwd, name) : env.cwd;
  requireEmptyFolder(target, subdir, result.folder);
  passed('folder');

  if (!(await env.glabFound())) {
    const message = 'glab을 찾을 수 없다(PATH) — 다음: glab을 설치한 뒤 glab auth login';
    throw blocked('glab', 'glab_not_installed', message);
  }
  passed('glab');

  // A given host is taken as it is; the login list is read when there is none.
  const host = request.host || (await onlyHost(env));
  passed('gitlab-host');

  const client = env.gitlab(host);
  const user = await fromGitLab('gitlab-user', client.me());
  // The name is used in the preview, so other characters stop the run here. The plus sign also
  // turns away an empty name.
  if (!/^[A-Za-z0-9_.-]+$/.test(user.username)) {
    throw blocked('gitlab-user', 'bad_output', 'GitLab 사용자 이름의 꼴이 아니다');
  }
  passed('gitlab-user');

  const agent = await requireIdentity(env, request.agent);
  passed('git-identity');

  const place = await chooseNamespace(client, user, request.choice, host);
  // The choice returns either a place or a failed check result, and the key validator tells the
  // two apart.
  if ('validator' in place) throw new Stopped(place);
  passed('gitlab-namespace');

  // Set before GitLab is asked, so a run that stops at a taken path still names it, for example
  // kim/app.
  result.project = `${place.nsPath}/${name}`;
  if (await fromGitLab('gitlab-path', client.exists('projects', result.project))) {
    const message = `${redactUnlessPlainName(result.project)}가 이미 있다 — 다른 이름을 준다`;
    const next =
      '앞선 new가 도중에 멈춰 남은 프로젝트면 그 폴더에서(없으면 git clone한 폴더에서) /workflow doctor가 ' +
      '남은 일을 보여 준다. 아니면 다른 이름을 준다';
    throw blocked('gitlab-path', 'path_taken', message, next);
  }
  passed('gitlab-path');

  const goal = (request.goal ?? '').trim();
  // Written before the last two checks, so a run that stops at one of them still carries the
  // preview. The line about the first Issue needs both a goal that is not blank and an environment
  // that can publish it.
  result.preview = [
    ...newProjectPreview(place, name, user.username, subdir, installVariable),
    `  README.md: ${readmeSummary(goal)}`,
    ...(goal !== '' && env.goalIssue
      ? ['  첫 Issue: 목표를 첫 작업 Issue들로 나누는 일(feature, 이 에이전트 담당)']
      : []),
  ];
  // Without these two the project would be left half made.
  const { result: projectId } = initProjectId(request.projectId, result.project);
  // The result is filed under init, whichever validator name it came with.
  if (projectId.status !== 'passed') throw new Stopped({ ...projectId, validator: 'init' });
  if (env.installBase === '') {
    const how = '조직 키를 가져오거나 업데이트 주소가 있는 빌드를 쓴다';
    throw blocked('ci-variable', 'variable_failed', `이 빌드에는 oru 설치 주소가 없다 — ${how}`);
  }
  return { target, host, client, user, agent, place, goal };
}

function requireAgentId(agent: string): void {
  if (isAgentId(agent)) return;
  const message = `에이전트 ID는 대문자·숫자 네 글자다(예: CD01): ${agent}`;
  throw blocked('git-identity', 'agent_id_invalid', message);
}

/**
 * The hint about /workflow doctor is given when the folder holds a .git; otherwise the next step
 * stays empty and the message stands alone.
 */
function requireEmptyFolder(target: string, subdir: boolean, shown: string): void {
  if (isEmptyFolder(target, subdir)) return;
  const message = subdir
    ? `${shown}가 이미 있고 비어 있지 않다`
    : '현재 폴더가 비어 있지 않다 — 새 폴더에 만들려면 subdir로 한다';
  const next = existsSync(join(target, '.git'))
    ? `앞선 new가 도중에 멈춘 폴더면 폴더 ${shown}에서 /workflow doctor가 남은 일을 보여 준다. 아니면 다른 이름이나 빈 폴더를 준다`
    : '';
  throw blocked('folder', 'folder_not_empty', message, next);
}

/**
 * Hidden entries count, because readdir lists them. A missing folder counts as empty when it may
 * be absent, but a plain file of that name or a folder that cannot be read does not.
 */
function isEmptyFolder(target: string, mayBeAbsent: boolean): boolean {
  try {
    return readdirSync(target).length === 0;
  } catch (error) {
    return mayBeAbsent && (error as NodeJS.ErrnoException).code === 'ENOENT';
  }
}

async function onlyHost(env: NewProjectEnv): Promise<string> {
  // A login list that cannot be read is treated like an empty one and ends in the same advice to
  // log in.
  const hosts = await env.hosts().catch((): string[] => []);
  const [host] = hosts;
  if (host === undefined) {
    const message = 'glab이 로그인한 GitLab이 없다 — 다음: glab auth login --hostname <GitLab 호스트>';
    throw blocked('gitlab-host', 'glab_not_logged_in', message);
  }
  if (hosts.length > 1) {
    const message = `glab이 로그인한 GitLab이 ${hosts.length}개다 — 다음: host로 고른다`;
    throw blocked('gitlab-host', 'host_ambiguous', message);
  }
  return host;
}

async function requireIdentity(env: NewProjectEnv, given: string | undefined): Promise<string> {
  // The folder itself may not be there yet.
  if (!(await env.gitIdentitySet(env.cwd))) {
    const next = 'git config --global user.name …·user.email …';
    throw blocked('git-identity', 'git_identity_missing', `git user.name·user.email이 없다 — 다음: ${next}`);
  }
  // An empty given ID also falls back to the folder's settings.
  const agent = given || env.folderAgent();
  if (agent === '') {
    const message = '에이전트 ID가 없다 — 다음: 에이전트 ID(대문자·숫자 네 글자, 예: CD01)를 준다';
    throw blocked('git-identity', 'agent_id_missing', message);
  }
  // This is the first test for an ID from the settings; a given one has passed it before.
  requireAgentId(agent);
  return agent;
}
