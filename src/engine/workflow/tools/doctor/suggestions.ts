/*
 * Turns what is known of a GitLab project into a list of suggestions with the messages a user
 * sees. Project settings arrive in details and earlier requests arrive as reads that hold either a
 * value or an error, while the local CI file is looked up in the folder during the call. A failed
 * read becomes unknown and not suggest, so that missing permission does not pass for a missing
 * setting. Some checks add no entry when they have nothing to say, so the length of the list
 * varies.
 */
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../../shared/errors.ts';
import { GlabError } from '../../gitlab/errors.ts';
import type { ProjectDetails } from '../../gitlab/projects.ts';
import { redact } from '../../gitlab/redact.ts';
import { planCiInclude } from '../ci/include.ts';
import { installBaseText, tokenValue, tokenVariable } from '../ci/job.ts';
import { lacksRulesText, lacksWorkflowRules } from '../ci/rules.ts';
import type { FirstIssue } from './first-issue.ts';
import { installBaseVariable, type ProjectReads, type Read } from './reads.ts';

/** Something worth knowing that does not count against the project. */
export type DoctorSuggestion = { name: string; state: 'ok' | 'suggest' | 'unknown'; message: string };

export const suggestion = (
  name: string,
  state: DoctorSuggestion['state'],
  message: string,
): DoctorSuggestion => ({ name, state, message });

/**
 * A GlabError shows its summary, or its code when the summary is empty. The message of another
 * error goes through redact first, since this text ends up in front of the user.
 */
export const errorText = (error: unknown): string =>
  error instanceof GlabError ? error.summary || error.code : redact(messageOf(error));

/** Where the pack says why. */
const merging = '표준 change의 Merging';
const closing = '표준 core의 People decide';

export function projectSuggestions(
  dir: string,
  details: ProjectDetails,
  reads: ProjectReads,
  installBase: string,
): DoctorSuggestion[] {
  const { defaultBranch, pipelineMustSucceed, autocloseIssues, discussionsMustResolve } = details;
  // Here good means the wanted state, not that the setting is on: autocloseIssues is passed
  // negated, so a project that closes Issues by itself gets suggest.
  const either = (name: string, good: boolean, ok: string, suggest: string) =>
    suggestion(name, good ? 'ok' : 'suggest', good ? ok : suggest);
  // With an empty default branch the ci-file entry is left out, as its messages would have no
  // branch to name.
  return [
    either(
      'mr-pipeline-must-succeed',
      pipelineMustSucceed,
      '파이프라인이 성공해야 머지할 수 있다',
      `파이프라인이 성공해야 머지하도록 켜는 것을 권장한다(${merging})`,
    ),
    either(
      'issue-autoclose',
      !autocloseIssues,
      'Issue 자동 닫기가 꺼져 있다',
      'MR 본문의 Closes #N이 Issue를 자동으로 닫는다 — 끄는 것을 권장한다' +
        `(done != platform close, ${closing}) — GitLab 설정 > Repository > Branch defaults`,
    ),
    either(
      'mr-discussions-resolved',
      discussionsMustResolve,
      '토론을 해결해야 머지할 수 있다',
      `토론 해결 필수는 선택이다(켜기를 제안만 한다, ${merging})`,
    ),
    ...(defaultBranch === '' ? [] : [ciFile(dir, defaultBranch, reads.ciFile)]),
    ...ciRules(dir),
    webhooks(reads.hooks),
    installVariable(reads.variable, installBase),
    jobToken(reads.token),
    ...firstIssue(reads.firstIssue),
  ];
}

function ciFile(dir: string, branch: string, read: Read<boolean>): DoctorSuggestion {
  const name = 'ci-file';
  if ('error' in read) {
    return suggestion(name, 'unknown', `.gitlab-ci.yml이 있는지 읽지 못했다(${errorText(read.error)})`);
  }
  // The value speaks of the branch on GitLab, the existsSync below of the working folder. A file
  // that is only local leads to the advice to commit it; with neither, the advice is to have one
  // made.
  if (read.value) return suggestion(name, 'ok', `${branch}에 .gitlab-ci.yml이 있다`);
  const next = existsSync(join(dir, '.gitlab-ci.yml'))
    ? `이 폴더에 있는 것을 커밋해 ${branch}에 넣는다`
    : '검증기를 돌리는 CI는 /workflow setup ci로 만든다';
  return suggestion(name, 'suggest', `${branch}에 .gitlab-ci.yml이 없다 — ${next}`);
}

/**
 * Separates a refused permission from other failures, so that the messages can name the Maintainer
 * role instead of an error text.
 */
const isForbidden = (error: unknown) => error instanceof GlabError && error.code === 'glab_forbidden';

function webhooks(read: Read<number>): DoctorSuggestion {
  const name = 'webhooks';
  // Tests for the presence of the key and not for a truthy value, so a count of 0 is still a
  // successful read and gives ok.
  if ('value' in read) return suggestion(name, 'ok', `Webhook ${read.value}개`);
  const message = isForbidden(read.error)
    ? 'Webhook은 Maintainer만 읽을 수 있어 읽지 못했다'
    : `Webhook을 읽지 못했다(${errorText(read.error)})`;
  return suggestion(name, 'unknown', message);
}

/** Of this folder's file: what is not committed yet counts, too. */
function ciRules(dir: string): DoctorSuggestion[] {
  const file = join(dir, '.gitlab-ci.yml');
  // A pipe or a device may never end.
  if (!statSync(file, { throwIfNoEntry: false })?.isFile()) return [];
  const text = readFileSync(file, 'utf8');
  // The hint is given only where the include is already present and the workflow rules are
  // lacking. For a file that still needs the include, nothing is said about rules here.
  if (planCiInclude(text).action !== 'present' || !lacksWorkflowRules(text)) return [];
  const message = `${lacksRulesText}. 다음: /workflow setup ci의 계획이 보여 주는 rules를 사람이 더한다`;
  return [suggestion('ci-rules', 'suggest', message)];
}

/**
 * Serves both CI variables. A value of false means that the variable is absent and gives suggest
 * with the missing text; a failed read gives unknown. The key is named in each message, the value
 * of the variable in none.
 */
function variable(name: string, key: string, read: Read<boolean>, missing: string): DoctorSuggestion {
  if ('error' in read) {
    const message = isForbidden(read.error)
      ? `CI 변수는 Maintainer만 읽을 수 있어 확인하지 못했다: ${key}`
      : `CI 변수를 읽지 못했다: ${key}(${errorText(read.error)})`;
    return suggestion(name, 'unknown', message);
  }
  return read.value
    ? suggestion(name, 'ok', `CI 변수가 있다: ${key}`)
    : suggestion(name, 'suggest', `CI 변수가 없다: ${key} — ${missing}`);
}

const installVariable = (read: Read<boolean>, installBase: string) =>
  variable(
    'ci-variable',
    installBaseVariable,
    read,
    'CI 검사 잡이 oru를 설치하지 못한다. 다음: Maintainer가 GitLab 설정 > CI/CD > Variables에 넣는다' +
      `(${installBaseText(installBase)}, protected 끔)`,
  );

const jobToken = (read: Read<boolean>) => variable('ci-token', tokenVariable, read, `다음: ${tokenValue}`);

function firstIssue(read: Read<FirstIssue>): DoctorSuggestion[] {
  const name = 'first-issue';
  if ('error' in read) {
    return [suggestion(name, 'unknown', `첫 작업 Issue가 있는지 읽지 못했다(${errorText(read.error)})`)];
  }
  // An Issue that is there needs no entry. A state other than there or missing is taken as
  // publishing that did not finish, and the iid is put into the advice so that the same Issue is
  // continued: iid 7 gives "#7" and "issue: 7", not a second first Issue.
  const { iid, state } = read.value;
  if (state === 'there') return [];
  const message =
    state === 'missing'
      ? '작업 Issue가 아직 없다 — 다음: 목표를 나누는 첫 Issue를 연다(WorkflowIssue plan·publish)'
      : `첫 작업 Issue #${iid}의 게시가 끝나지 않았다(validation:passed가 없다) — 다음: 새로 만들지 말고 그 다음 ` +
        `revision의 계약을 게시한다(WorkflowIssue plan·publish, issue: ${iid})`;
  return [suggestion(name, 'suggest', message)];
}
