/*
 * Holds the texts shown or written for a new project: the preview lines, a one-line summary of the
 * README, and the README itself. These functions only build text from their arguments, so the
 * preview must be kept in line by hand with the steps that `makeProject` takes.
 */
import { firstCodePoints } from '../../../../shared/text/code-points.ts';
import { redactUnlessPlainName } from '../../gitlab/redact.ts';
import { tokenAdvice } from '../ci/job.ts';
import type { NamespacePlace } from './types.ts';

const longestGoal = 60;

function placeText({ personal, group, newPath }: NamespacePlace): string {
  if (personal) return '개인 프로젝트';
  return group ? `기존 그룹 ${group.fullPath}` : `새 그룹 ${newPath} (private)을 만든다`;
}

/** What is going to be made, a line for each part of it. */
export const newProjectPreview = (
  place: NamespacePlace,
  name: string,
  username: string,
  subdir: boolean,
  variable: string,
): string[] => [
  `  GitLab 프로젝트: ${redactUnlessPlainName(`${place.nsPath}/${name}`)} (private, 만든 사람 ${username})`,
  `  위치: ${placeText(place)}`,
  `  폴더: ${subdir ? `./${name}` : '.'}`,
  '  git: main에 빈 시작 커밋 → init(초기화 Issue·파일·봉인) → 커밋 → main 직접 push(빈 저장소라 한 번만) → ' +
    'develop → main·develop 보호(Maintainers만 push·merge, force push 금지)',
  `  GitLab 설정: 첫 커밋에 CI 검사 잡(.gitlab/ci/workflow.yml) → 라벨 → CI 변수 ${variable}` +
    '(oru 업데이트 주소, protected 끔) → 병합 조건(파이프라인 성공·토론 해결)',
  `  만든 뒤 사람이 할 일: ${tokenAdvice}`,
];

export function readmeSummary(goal: string): string {
  if (goal === '') return '이름과 목표·방향·범위 자리를 만든다(목표는 나중에 채운다)';
  // Cut by code points, so a character made of two units is not split. A goal of 61 letters shows
  // 60 and an ellipsis; one of 60 is shown whole.
  const short = firstCodePoints(goal, longestGoal);
  return `목표 "${short}${short.length < goal.length ? '…' : ''}"와 방향·범위 자리를 만든다`;
}

/**
 * The text starts at the left margin because any indentation here would end up in the file.
 */
export const readmeText = (name: string, goal: string): string => `# ${name}

## 목표

${goal || '(아직 정하지 않았다 — 이 프로젝트가 이루려는 것을 한 문단으로 적는다)'}

## 방향

- 모든 작업은 Issue에서 시작하고, develop에서 브랜치를 만들어 MR로 넣는다.
- 작업 규칙은 AGENTS.md(oru 워크플로우)를 따른다. 병합은 CI 검사가 통과해야 된다.
- 목표가 바뀌면 이 문서를 먼저 고친다.

## 범위

- (정해지는 대로 적는다)

## 하지 않을 것

- (정해지는 대로 적는다)
`;
