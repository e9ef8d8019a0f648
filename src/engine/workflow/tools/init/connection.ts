/*
 * Checks step by step that a folder is fit for an initialization, from the local clone up to the
 * user's name on GitLab. The checks share one connection object: the project check fills in path
 * and access, the access check reads the latter, and the last check adds the user, so their order
 * matters. A check passes by returning and fails by throwing; the loop turns what was thrown into
 * a step with code and message and stops. The connection is handed out only after all have passed,
 * so callers do not get a half-filled one.
 */
import { realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import { messageOf } from '../../../../shared/errors.ts';
import { comparablePath } from '../../../../shared/paths.ts';
import { isGitLabProjectPath, isGitLabUserName } from '../../checks/gate/record.ts';
import { GlabError, type GlabErrorCode, unexpectedOutput } from '../../gitlab/errors.ts';
import { accessLevels } from '../../gitlab/projects.ts';
import type { InitEnv } from '../setup/env.ts';

export type ConnectionStep =
  { check: string; ok: true } | { check: string; ok: false; code: string; message: string };
/**
 * A null access passes the access check, so it must not be read as having no rights.
 */
export type Connection = { project: string; access: number | null; user: string };

const newProject = 'GitLab에 새 프로젝트를 만들려면 빈 폴더에서 /workflow new <이름>';

const withNext = (text: string, next?: string) => (next ? `${text} — 다음: ${next}` : text);

const noGlab = [
  'glab_not_found',
  withNext('glab을 찾을 수 없다(PATH)', 'glab을 설치한 뒤 glab auth login'),
] as const;
const noAccess = [
  'project_not_accessible',
  withNext(
    '원격의 GitLab 프로젝트에 접근할 수 없다(없거나 권한 없음)',
    '원격이 가리키는 GitLab 프로젝트와 내 권한을 확인한다',
  ),
] as const;

/**
 * Codes that are missing here keep their own name and get the general message of refusalOf. Two
 * codes share noAccess, because the user's next step is the same for both.
 */
const knownErrors: { [code in GlabErrorCode]?: readonly [string, string] } = {
  glab_not_found: noGlab,
  glab_not_logged_in: [
    'glab_not_logged_in',
    withNext(
      'glab이 이 원격의 GitLab에 로그인되어 있지 않다(또는 원격이 glab이 아는 GitLab이 아니다)',
      'glab auth login으로 이 원격의 GitLab에 로그인한다',
    ),
  ],
  glab_forbidden: noAccess,
  gitlab_issue_not_found: noAccess,
};

/** One of the checks did not hold. */
class Refusal extends Error {
  /**
   * Already the code to show to the user, which is why refusalOf passes a Refusal through
   * unchanged.
   */
  readonly code: string;
  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

/**
 * A GlabError is looked up by its code and anything else counts as glab_failed. So glab_forbidden
 * comes out as project_not_accessible, while an unlisted code keeps its name and has the error's
 * message put into the text.
 */
const refusalOf = (error: unknown): Refusal => {
  if (error instanceof Refusal) return error;
  const code = error instanceof GlabError ? error.code : 'glab_failed';
  const [shown, message] = knownErrors[code] ?? [
    code,
    withNext(`glab 호출이 실패했다: ${messageOf(error)}`, 'glab auth status로 로그인 상태를 확인한다'),
  ];
  return new Refusal(shown, message);
};

/**
 * Links are resolved on both sides of the comparison, or a clone entered through a link would not
 * equal the top that git reports. A path that cannot be resolved is merely made absolute.
 */
const realPlace = async (path: string) => comparablePath(await realpath(path).catch(() => resolve(path)));

/** Whether the folder is the top of a clone in whose GitLab project the user may develop; ends at the first no. */
export async function connectionChecks(
  folder: string,
  { git, gl, glabFound }: Pick<InitEnv, 'git' | 'gl' | 'glabFound'>,
): Promise<{ steps: ConnectionStep[]; connection: Connection | null }> {
  const connection: Connection = { project: '', access: null, user: '' };
  const checks: [string, () => Promise<void>][] = [
    [
      'git-repository',
      async () => {
        const top = await git.topLevel(folder).catch(() => {
          const next = `GitLab 프로젝트를 clone한 저장소의 최상위에서 실행한다. ${newProject}`;
          throw new Refusal('not_a_git_repository', withNext('git 저장소가 아니다(또는 git이 없다)', next));
        });
        if ((await realPlace(top)) === (await realPlace(folder))) return;
        const next = '저장소 최상위 폴더로 옮겨 다시 실행한다';
        throw new Refusal('not_repository_root', withNext('저장소 최상위 폴더가 아니다', next));
      },
    ],
    [
      'git-remote',
      async () => {
        // A failing git call counts as having no remotes. Left to refusalOf, it would be reported
        // as a failed glab call.
        if ((await git.remotes(folder).catch(() => [])).length > 0) return;
        const next = `GitLab 프로젝트를 원격으로 연결한다(git remote add origin <GitLab 프로젝트>). ${newProject}`;
        throw new Refusal('no_remote', withNext('git 원격이 없다', next));
      },
    ],
    [
      'glab',
      async () => {
        // Asked before the first request through gl, so that a missing glab is reported under its
        // own step.
        if (!(await glabFound())) throw new Refusal(...noGlab);
      },
    ],
    [
      'gitlab-project',
      async () => {
        const { path, access } = await gl.project();
        if (!isGitLabProjectPath(path)) {
          const message = 'GitLab이 알려 준 프로젝트 경로가 그룹/이름 꼴이 아니다';
          throw new Refusal('glab_unexpected_output', message);
        }
        // Written into the shared object, since the access check closes over it; a path of the
        // wrong form has been refused by then.
        Object.assign(connection, { project: path, access });
      },
    ],
    [
      'gitlab-access',
      async () => {
        // GitLab itself refuses what somebody may not do.
        if (connection.access === null || connection.access >= accessLevels.developer) return;
        const next = '프로젝트 관리자에게 Developer 이상 권한을 받는다';
        const text = '이 GitLab 프로젝트에 Developer 이상 권한이 없다';
        throw new Refusal('insufficient_access', withNext(text, next));
      },
    ],
    [
      'gitlab-user',
      async () => {
        connection.user = await gl.currentUser();
        // The user is already stored at this point, but a throw here still makes the returned
        // connection null.
        if (!isGitLabUserName(connection.user)) throw unexpectedOutput('GitLab 사용자 이름의 꼴이 아니다');
      },
    ],
  ];
  const steps: ConnectionStep[] = [];
  for (const [check, run] of checks) {
    try {
      await run();
      steps.push({ check, ok: true });
    } catch (error) {
      const { code, message } = refusalOf(error);
      // Checks after the failed one do not appear at all: without glab the result has three steps,
      // two that hold and one that does not.
      return { steps: [...steps, { check, ok: false, code, message }], connection: null };
    }
  }
  return { steps, connection };
}
