/*
 * Creates the project in GitLab and its local repository in one fixed sequence, recording progress
 * in the `result` it shares with the caller. The GitLab project comes first, then local git, init,
 * README, CI files and a second commit, then the pushes, branch protection, labels, the CI
 * variable and the merge checks, and last an optional first Issue. A step that fails throws
 * `Stopped`, so each step can rely on those before it, while `result` still shows how far the run
 * got.
 */
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../../shared/errors.ts';
import { failedResult, passedResult } from '../../checks/results.ts';
import { GlabError } from '../../gitlab/errors.ts';
import type { CreatedProject } from '../../gitlab/projects.ts';
import { redact, redactUnlessPlainName } from '../../gitlab/redact.ts';
import { exclusiveCreate } from '../install/write.ts';
import { type CheckedProject, installVariable } from './checks.ts';
import { readmeText } from './preview.ts';
import { fromGitLab, Stopped } from './stop.ts';
import type { NewProjectEnv, NewProjectRequest, NewProjectResult, SetupStep, StepOutcome } from './types.ts';

const startCommit = 'chore: 저장소 시작 (oru workflow new)';
const variableFailure =
  `CI 변수는 Maintainer 이상만 넣을 수 있다 — Maintainer가 GitLab 설정 > CI/CD > Variables에 ` +
  `${installVariable}(protected 끔)를 넣는다`;

/** Makes the project, step by step. Whatever fails, nothing is taken back; throws `Stopped`. */
export async function makeProject(
  env: NewProjectEnv,
  request: NewProjectRequest,
  checked: CheckedProject,
  result: NewProjectResult,
): Promise<void> {
  const { target, client, goal } = checked;
  const { folder } = result;
  const passed = (validator: string) => result.results.push(passedResult(validator));

  // Must come before the helpers below are used: their advice names `result.project`, which this
  // call fills in.
  const project = await createProject(request.name, checked, result);
  passed('gitlab-create');

  const left = (advice: string) =>
    `만든 GitLab 프로젝트 ${redactUnlessPlainName(result.project)}는 지우지 않았다 — ${advice}`;
  const fail = (validator: string, code: string, message: string, advice: string): never => {
    throw new Stopped(failedResult(validator, { code, message }), left(advice));
  };
  // Turns whatever `work` throws into a `Stopped` with the given code, redacting the message
  // because it ends up in the result. It records no pass itself, so the caller does that, and
  // git-push can make two attempts yet leave one passed entry.
  const attempt = async (validator: string, code: string, advice: string, work: () => unknown) => {
    try {
      await work();
    } catch (error) {
      fail(validator, code, redact(messageOf(error)), advice);
    }
  };
  // The status becomes the tail of the code: `setup_ci` with a status of `blocked` would read
  // `setup_ci_blocked`.
  const require = ({ status, why }: StepOutcome, validator: string, code: string, advice: string) => {
    if (status !== 'passed') fail(validator, `${code}_${status}`, why, advice);
    passed(validator);
  };
  const git = (...args: string[]) => env.git(target, args);

  const remoteAdvice = `폴더 ${folder}에서 git 원격을 맞춘 뒤 init을 실행한다`;
  await attempt('git-setup', 'git_failed', remoteAdvice, async () => {
    const { sshUrl, httpUrl } = project;
    // The address of the preferred protocol is taken, or the other one when GitLab gave none for
    // it.
    const address = (await env.sshProtocol(checked.host)) ? sshUrl || httpUrl : httpUrl || sshUrl;
    mkdirSync(target, { recursive: true });
    // The branch is named outright because the pushes and the protection below say `main`,
    // whatever default the user's git has.
    await git('init', '-q', '-b', 'main');
    await git('remote', 'add', 'origin', address);
    await useGlabPassword(address, git);
    // Nothing is staged yet, so git would refuse this commit without `--allow-empty`.
    await git('commit', '-q', '--allow-empty', '-m', startCommit);
  });
  passed('git-setup');

  const initAdvice = `폴더 ${folder}에서 원인을 고친 뒤 init을 다시 실행한다(아직 push하지 않았다)`;
  await attempt('init', 'init_blocked', initAdvice, async () => {
    result.initReport = await env.initRun(target, checked.agent, request.projectId);
  });
  // Set for sure here, as `attempt` has thrown if `initRun` did. An init that ran but did not pass
  // throws nothing, hence the separate check of its status.
  const init = result.initReport!;
  if (init.status !== 'passed') {
    const message = `init이 ${init.status}로 끝났다(init 결과 참고)`;
    fail('init', `init_${init.status}`, message, initAdvice);
  }
  passed('init');
  // The agent that init reports goes before the one that was asked for.
  const agent = init.agentId || checked.agent;
  const setup = async (validator: string, step: SetupStep, advice: string) =>
    require(await env.setupStep(target, step, agent), validator, `setup_${step}`, advice);

  const readmeAdvice = `폴더 ${folder}에서 README.md를 쓴 뒤 커밋하고 main·develop을 push·보호한다(아직 push하지 않았다)`;
  await attempt('readme', 'readme_failed', readmeAdvice, () => {
    const file = join(target, 'README.md');
    // One that is there already is the user's, or came with the project's files.
    if (!existsSync(file)) exclusiveCreate(file, Buffer.from(readmeText(request.name, goal)), 0o644);
  });
  passed('readme');

  const ciAdvice = `폴더 ${folder}에서 setup ci 뒤 커밋하고 main·develop을 push·보호한다(아직 push하지 않았다)`;
  await setup('ci-files', 'ci', ciAdvice);

  const commitAdvice = `폴더 ${folder}에서 커밋한 뒤 main과 develop을 push하고 보호한다`;
  await attempt('git-commit', 'git_failed', commitAdvice, async () => {
    await git('add', '-A');
    // Issue 1 makes the subject end in `(초기화 Issue #1)`; without an issue the ending is left out.
    const issue = init.issue ? ` (초기화 Issue #${init.issue})` : '';
    await git('commit', '-q', '-m', `chore: 워크플로우 초기화${issue}`);
  });
  passed('git-commit');

  const pushAdvice = `폴더 ${folder}에서 git push -u origin main, git push origin main:develop 뒤 두 브랜치를 보호한다`;
  await attempt('git-push', 'push_failed', pushAdvice, () => git('push', '-q', '-u', 'origin', 'main'));
  // Set between the two pushes, so a failure with develop still reports that main has arrived. The
  // advice changes here for the same reason: it no longer asks for a push of main.
  result.pushed = true;
  const developAdvice = 'git push origin main:develop 뒤 main·develop을 보호한다';
  // Pushes local main under a second name. No local develop is made, and both remote branches
  // start at the same commit.
  await attempt('git-push', 'push_failed', developAdvice, () =>
    git('push', '-q', 'origin', 'main:refs/heads/develop'),
  );
  passed('git-push');

  for (const branch of ['main', 'develop']) {
    const advice = `GitLab에서 ${branch} 브랜치를 보호한다(push·merge Maintainers, force push 끔)`;
    await fromGitLab('branch-protection', client.protect(project.id, branch), left(advice));
    // Added one by one after each success: if develop fails, the result still lists main as
    // protected.
    result.protected.push(branch);
  }
  passed('branch-protection');

  const labelsAdvice = `폴더 ${folder}에서 setup labels, CI 변수 ${installVariable}, setup protect를 차례로 한다`;
  await setup('labels', 'labels', labelsAdvice);

  const variableAdvice = `CI 변수 ${installVariable}를 넣은 뒤 폴더 ${folder}에서 setup protect를 한다`;
  // Not done through `attempt`, because a refusal for lack of rights gets a message of its own
  // that says who can add the variable.
  try {
    const isThere = await client.hasVariableOn(project.id, installVariable);
    // A variable that is there already keeps its value.
    if (!isThere) await client.addVariable(project.id, installVariable, env.installBase);
    result.variable = isThere ? 'present' : 'added';
  } catch (error) {
    const forbidden = error instanceof GlabError && error.code === 'glab_forbidden';
    const message = forbidden ? variableFailure : redact(messageOf(error));
    fail('ci-variable', 'variable_failed', message, variableAdvice);
  }
  passed('ci-variable');

  await setup('merge-checks', 'protect', `폴더 ${folder}에서 setup protect를 한다`);

  // The first Issue is optional: without a goal, without `goalIssue` in the environment or without
  // an agent id from init, the run ends here as a success. The requested agent is no substitute at
  // this point.
  if (goal === '' || !env.goalIssue || !init.agentId) return;
  // Counts on the number that follows init's issue: after issue 1 it expects 2, and without one it
  // expects 1.
  const number = (init.issue ?? 0) + 1;
  const issueAdvice =
    `첫 Issue(#${number})가 GitLab에 생겼으면 새로 만들지 말고 그 다음 revision의 계약을 게시한다(issue: ${number}). 없으면 ` +
    '목표를 나누는 첫 Issue를 직접 연다(WorkflowIssue plan·publish)';
  require(await env.goalIssue(target, goal, init.agentId, number), 'first-issue', 'first_issue', issueAdvice);
  result.firstIssue = number;
}

/**
 * Whoever is signed in to glab may never have given git a password. For this host alone: glab would give a token from
 * its environment to any. Other helpers of the user are left out, as they would keep what glab gives beyond its time.
 */
async function useGlabPassword(address: string, git: (...args: string[]) => Promise<void>): Promise<void> {
  // Addresses for ssh do not match and need no password helper.
  if (!/^https?:/.test(address)) return;
  // The origin leaves out the path, so the setting covers the whole host and no other.
  const helper = `credential.${new URL(address).origin}.helper`;
  await git('config', helper, '');
  // `--add` puts a second value beside the first. A plain set would replace the line above, and
  // the user's other helpers would be back in play.
  await git('config', '--add', helper, '!glab auth git-credential');
}

/** Its group first, when it is to get a new one. */
async function createProject(
  name: string,
  { client, place, user }: CheckedProject,
  result: NewProjectResult,
): Promise<CreatedProject> {
  const step = 'gitlab-create';
  const { newPath, newParent } = place;
  // The id of the existing group, else the user's own namespace; a group made below replaces
  // either.
  let namespaceId = place.group?.id ?? user.namespaceId;
  let next = '';
  if (newPath !== '') {
    // `team/web` gives `web`. Without a slash the index is -1, so the slice starts at 0 and keeps
    // the whole path.
    const leaf = newPath.slice(newPath.lastIndexOf('/') + 1);
    const group = await fromGitLab(step, client.newGroup(leaf, leaf, newParent?.id ?? 0));
    namespaceId = group.id;
    // Recorded before the project is asked for, so if that fails, both the result and the next
    // step name the group that stays behind.
    result.createdGroup = group.fullPath;
    next = `새 그룹 ${group.fullPath}는 남아 있다(지우지 않는다)`;
  }
  const project = await fromGitLab(step, client.newProject(name, name, namespaceId), next);
  result.created = true;
  result.project = project.path;
  return project;
}
