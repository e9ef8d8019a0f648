/*
 * Judges whether the default branch and develop are protected, using reads that were made before.
 * Findings make the result fail; suggestions only inform. A missing develop is therefore a
 * suggestion, while a branch that exists without protection is a finding.
 */
import { glabFinding } from '../../checks/compose/notes.ts';
import {
  blockedResult,
  type CheckFinding,
  type CheckResult,
  failedResult,
  passedResult,
} from '../../checks/results.ts';
import type { ProtectedBranch } from '../../gitlab/projects.ts';
import type { ProjectReads } from './reads.ts';
import { type DoctorSuggestion, errorText, suggestion } from './suggestions.ts';

const validator = 'protected-branches';

/** Whether the branches that people merge into are protected. */
export function checkBranches(
  defaultBranch: string,
  { protectedBranches, develop }: ProjectReads,
): { result: CheckResult; suggestions: DoctorSuggestion[] } {
  // Without the list no branch can be judged, so the check is blocked rather than failed.
  if ('error' in protectedBranches) {
    const unread = { code: 'not_readable', message: '보호 브랜치를 읽을 수 없다' };
    return {
      result: blockedResult(validator, unread, glabFinding(protectedBranches.error)),
      suggestions: [],
    };
  }
  const findings: CheckFinding[] = [];
  const suggestions: DoctorSuggestion[] = [];
  // An empty name means that nothing has been pushed to the default branch; develop is still
  // looked at below.
  const branches = defaultBranch === '' ? [] : [defaultBranch];
  if (defaultBranch === '') {
    const message = '기본 브랜치가 없다(빈 저장소) — 첫 커밋을 push한 뒤 다시 실행한다';
    findings.push({ code: 'no_default_branch', message });
  }
  if (defaultBranch !== 'develop') {
    // A develop that could not be read is not added to the branches, so it gets no finding about
    // protection.
    if ('error' in develop) {
      const message = `develop 브랜치가 있는지 읽지 못했다(${errorText(develop.error)})`;
      suggestions.push(suggestion('develop', 'unknown', message));
    } else if (develop.value) branches.push('develop');
    else {
      const message =
        'develop 브랜치가 없다 — main에서 갈라 develop을 만들어 push한다(git push origin main:develop)';
      suggestions.push(suggestion('develop', 'suggest', message));
    }
  }
  // A protected branch gets its line of levels even when force push is on; the finding carries
  // that fault.
  for (const branch of branches) {
    const found = protectedBranches.value.find(({ name }) => name === branch);
    findings.push(...protectionFindings(branch, found));
    if (!found) continue;
    const line = `${protectionLine(found)} (보고만 한다)`;
    suggestions.push(suggestion(`protection:${branch}`, 'ok', line));
  }
  const result = findings.length > 0 ? failedResult(validator, ...findings) : passedResult(validator);
  return { result, suggestions };
}

function protectionFindings(branch: string, found: ProtectedBranch | undefined): CheckFinding[] {
  if (!found) {
    const message = `${branch}가 보호 브랜치가 아니다 — 다음: /workflow setup protect(push·merge는 Maintainers, force push 끔)`;
    return [{ code: 'branch_unprotected', message }];
  }
  if (!found.forcePush) return [];
  const message = `${branch}에 force push가 허용돼 있다 — GitLab의 보호 브랜치 설정에서 끈다`;
  return [{ code: 'force_push_allowed', message }];
}

const protectionLine = ({ pushLevels, mergeLevels, forcePush }: ProtectedBranch) =>
  `push ${levelsText(pushLevels)} · merge ${levelsText(mergeLevels)} · force push ${forcePush ? '켜짐' : '꺼짐'}`;

const levelNames = new Map([
  [0, '아무도 못함'],
  [30, 'Developers'],
  [40, 'Maintainers'],
  [60, 'Admins'],
]);

/**
 * Levels without a name are shown by number: [40, 25] gives "Maintainers·수준 25".
 */
const levelsText = (levels: readonly number[]): string =>
  levels.length === 0 ? '없음' : levels.map(level => levelNames.get(level) ?? `수준 ${level}`).join('·');
