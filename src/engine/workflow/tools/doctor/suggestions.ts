import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../../shared/errors.ts';
import { GlabError } from '../../gitlab/errors.ts';
import type { ProjectDetails } from '../../gitlab/projects.ts';
import { redact } from '../../gitlab/redact.ts';
import type { FirstIssue } from './first-issue.ts';
import { installBaseVariable, type ProjectReads, type Read } from './reads.ts';

/** Something worth knowing that does not count against the project. */
export type DoctorSuggestion = { name: string; state: 'ok' | 'suggest' | 'unknown'; message: string };

export const suggestion = (
  name: string,
  state: DoctorSuggestion['state'],
  message: string,
): DoctorSuggestion => ({ name, state, message });

export const errorText = (error: unknown): string =>
  error instanceof GlabError ? error.summary || error.code : redact(messageOf(error));

/** Where the pack says why. */
const merging = '표준 change의 Merging';
const closing = '표준 core의 People decide';

export function projectSuggestions(
  dir: string,
  details: ProjectDetails,
  reads: ProjectReads,
): DoctorSuggestion[] {
  const { defaultBranch, pipelineMustSucceed, autocloseIssues, discussionsMustResolve } = details;
  const either = (name: string, good: boolean, ok: string, suggest: string) =>
    suggestion(name, good ? 'ok' : 'suggest', good ? ok : suggest);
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
        `(done != platform close, ${closing})`,
    ),
    either(
      'mr-discussions-resolved',
      discussionsMustResolve,
      '토론을 해결해야 머지할 수 있다',
      `토론 해결 필수는 선택이다(켜기를 제안만 한다, ${merging})`,
    ),
    ...(defaultBranch === '' ? [] : [ciFile(dir, defaultBranch, reads.ciFile)]),
    webhooks(reads.hooks),
    installBase(reads.variable),
    ...firstIssue(reads.firstIssue),
  ];
}

function ciFile(dir: string, branch: string, read: Read<boolean>): DoctorSuggestion {
  const name = 'ci-file';
  if ('error' in read) {
    return suggestion(name, 'unknown', `.gitlab-ci.yml이 있는지 읽지 못했다(${errorText(read.error)})`);
  }
  if (read.value) return suggestion(name, 'ok', `${branch}에 .gitlab-ci.yml이 있다`);
  const next = existsSync(join(dir, '.gitlab-ci.yml'))
    ? `이 폴더에 있는 것을 커밋해 ${branch}에 넣는다`
    : '검증기를 돌리는 CI는 `oru workflow setup ci`로 만든다';
  return suggestion(name, 'suggest', `${branch}에 .gitlab-ci.yml이 없다 — ${next}`);
}

const isForbidden = (error: unknown) => error instanceof GlabError && error.code === 'glab_forbidden';

function webhooks(read: Read<number>): DoctorSuggestion {
  const name = 'webhooks';
  if ('value' in read) return suggestion(name, 'ok', `Webhook ${read.value}개`);
  const message = isForbidden(read.error)
    ? 'Webhook은 Maintainer만 읽을 수 있어 읽지 못했다'
    : `Webhook을 읽지 못했다(${errorText(read.error)})`;
  return suggestion(name, 'unknown', message);
}

function installBase(read: Read<boolean>): DoctorSuggestion {
  const name = 'ci-variable';
  if ('error' in read) {
    const message = isForbidden(read.error)
      ? `CI 변수는 Maintainer만 읽을 수 있어 ${installBaseVariable}를 확인하지 못했다`
      : `${installBaseVariable}를 읽지 못했다(${errorText(read.error)})`;
    return suggestion(name, 'unknown', message);
  }
  if (read.value) return suggestion(name, 'ok', `CI 변수 ${installBaseVariable}가 있다`);
  const message =
    `CI 변수 ${installBaseVariable}가 없다 — CI 검사 잡이 oru를 설치하지 못한다. 다음: Maintainer가 GitLab 설정 > ` +
    'CI/CD > Variables에 넣는다(값은 oru 업데이트 주소, protected 끔)';
  return suggestion(name, 'suggest', message);
}

function firstIssue(read: Read<FirstIssue>): DoctorSuggestion[] {
  const name = 'first-issue';
  if ('error' in read) {
    return [suggestion(name, 'unknown', `첫 작업 Issue가 있는지 읽지 못했다(${errorText(read.error)})`)];
  }
  const { iid, state } = read.value;
  if (state === 'there') return [];
  const message =
    state === 'missing'
      ? '작업 Issue가 아직 없다 — 다음: 목표를 나누는 첫 Issue를 연다(WorkflowIssue plan·publish)'
      : `첫 작업 Issue #${iid}의 게시가 끝나지 않았다(validation:passed가 없다) — 다음: 그 본문의 계약과 필드로 ` +
        `issue: ${iid}을 다시 게시한다(WorkflowIssue plan·publish)`;
  return [suggestion(name, 'suggest', message)];
}
