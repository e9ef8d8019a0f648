/*
 * Turns the reports of the setup actions into the text that the caller gets. Each exported
 * `...ReportText` function picks its title and lines and hands them to `reportText`, which puts
 * them after the preview. A status other than `passed` leaves as a thrown `ToolError` with the
 * failing checks; otherwise the text is returned, ending in the next step for a plan or in the
 * applied lines for an apply. Callers therefore must not expect a return value for a failed
 * report.
 */
import { ToolError } from '../../../../shared/errors.ts';
import { recordPath } from '../../checks/gate/record.ts';
import type { CheckResult, CheckStatus } from '../../checks/results.ts';
import type { BootstrapReport } from '../bootstrap/report.ts';
import { installBaseText } from '../ci/job.ts';
import type { CiSetupReport } from '../ci/setup.ts';
import type { InitReport } from '../init/report.ts';
import type { LabelsSetupReport } from '../labels/setup.ts';
import type { ProtectReport } from '../protect/setup.ts';
import type { UpgradeReport } from '../upgrade/report.ts';

export type SetupMode = 'plan' | 'apply';

/**
 * The part that the reports of all actions have in common; `reportText` needs no more of them.
 */
type Report = { status: CheckStatus; results: CheckResult[]; preview: string };

/** What a report says besides its preview: after a failure, and after a successful apply. */
type Lines = { title: string; failed: string[]; failedEnd?: string; applied: string[] };

const planNext = '미리보기를 사용자에게 보여 주고 분명한 확인을 받은 뒤 mode:apply, confirm:true로 실행한다.';
const listOr = (items: string[], none: string) => (items.length > 0 ? items.join(', ') : none);

/** The results that did not pass, with a line for each finding; every line has its end. */
export const failingChecksText = (results: readonly CheckResult[]): string =>
  results
    .filter(({ status }) => status !== 'passed')
    .flatMap(({ validator, status, findings }) => [
      `  ${validator} ${status}\n`,
      ...findings.map(({ code, path, message }) => `    - ${code}${path ? ` (${path})` : ''}: ${message}\n`),
    ])
    .join('');

/** Unless all has passed, this is a `ToolError`, which tells the model as much. */
function reportText(
  mode: SetupMode,
  { status, results, preview }: Report,
  { title, failed, failedEnd = '', applied }: Lines,
): string {
  // The preview may end in any number of line ends; exactly one is left, so that what follows
  // starts on its own line.
  const text = `${title}: ${status}\n${preview.trimEnd()}\n`;
  if (status !== 'passed') {
    // Each line of `failed` brings a line end in front, and the checks already end in one, so a
    // blank line stands between the two.
    const reasons = `${text}${failingChecksText(results)}${failed.map(line => `\n${line}`).join('')}`;
    // Strips all line ends at the end of the text. The lookbehind lets a match start only at the
    // first of a run, so long runs in the middle are not tried again from each position.
    // `failedEnd` is added afterwards and keeps its own leading line end.
    throw new ToolError(reasons.replace(/(?<!\n)\n+$/, '') + failedEnd);
  }
  // The applied lines are handed over in both modes but used in one: a passed plan has only the
  // request for confirmation.
  return text + (mode === 'plan' ? `  다음: ${planNext}` : applied.join('\n'));
}

export function initReportText(mode: SetupMode, report: InitReport): string {
  // `issue` can be set although the action failed. The failure text then names it, since an Issue
  // that was made does not go away with the error.
  const { issue, written } = report;
  return reportText(mode, report, {
    title: `init ${mode}`,
    failed: [],
    failedEnd:
      mode === 'apply' && issue !== undefined
        ? `\n  초기화 Issue #${issue}는 이미 만들어졌다. 사람이 결과를 확인한다.`
        : '',
    applied: [
      `  쓴 것: ${listOr(written, '(없음)')}`,
      ...(issue === undefined ? [] : [`  초기화 Issue: #${issue}`]),
      // Whoever joins later writes little else.
      ...(issue === undefined && written.includes(recordPath)
        ? [`  커밋할 것: ${recordPath} — 이 파일이 없는 가지에서는 oru가 이 에이전트 ID를 모른다`]
        : []),
      '  다음: 결과를 사용자에게 알린다. 운영 자격·릴리스·배포는 별도 작업이고 초기화 Issue는 사람이 닫는다.',
    ],
  });
}

export function ciReportText(mode: SetupMode, report: CiSetupReport, installBase: string): string {
  return reportText(mode, report, {
    title: `ci ${mode}`,
    failed: [],
    applied: [
      `  쓴 것: ${listOr(report.written, '(없음)')}`,
      ...undoLine(report),
      '  다음: 결과를 사용자에게 알린다. 커밋과 푸시는 사람이 한다. 이 CI 잡은 프로젝트 ' +
        `CI 변수 ORU_INSTALL_BASE_URL이 있어야 돈다(${installBaseText(installBase)}).`,
    ],
  });
}

/**
 * An empty list rather than an empty text, so that spreading it adds no blank line when there is
 * no record.
 */
const undoLine = ({ undo }: { undo: string }) => (undo === '' ? [] : [`  되돌리기 기록: ${undo}`]);

export function labelsReportText(mode: SetupMode, report: LabelsSetupReport): string {
  const { created } = report;
  // Two labels `a` and `b` give `만든 라벨 2개: a, b`; none gives `만든 라벨 0개` without a colon.
  const made = `  만든 라벨 ${created.length}개${created.length > 0 ? `: ${created.join(', ')}` : ''}`;
  // A failure can come after some labels were made, and then they are named; with none made the
  // line would say nothing and is left out.
  return reportText(mode, report, {
    title: `labels ${mode}`,
    failed: created.length > 0 ? [made] : [],
    applied: [made, '  다음: 결과를 사용자에게 알린다. 이미 있던 라벨은 바꾸거나 지우지 않았다.'],
  });
}

export function protectReportText(mode: SetupMode, report: ProtectReport, installBase: string): string {
  // What was changed before a failure is told together with the undo record, each only if there is
  // one. After a success the count is given even when it is 0.
  const { applied } = report;
  return reportText(mode, report, {
    title: `protect ${mode}`,
    failed: [...(applied.length > 0 ? [`  바꾼 것: ${applied.join(', ')}`] : []), ...undoLine(report)],
    applied: [
      `  바꾼 것 ${applied.length}개: ${listOr(applied, '(없음)')}`,
      ...undoLine(report),
      '  다음: 결과를 사용자에게 알린다. 삭제한 것은 없고 승인 규칙은 건드리지 않았다. 이제 CI 검사 잡이 성공해야 ' +
        `병합된다: 프로젝트 CI 변수 ORU_INSTALL_BASE_URL이 있어야 한다(${installBaseText(installBase)}).`,
    ],
  });
}

export function bootstrapReportText(mode: SetupMode, report: BootstrapReport): string {
  // The mark tells a repeated bootstrap from a first one in failures and successes alike, as the
  // title opens both texts.
  const title = `bootstrap ${mode}${report.rebootstrap ? ' (rebootstrap)' : ''}`;
  return writtenReportText(title, mode, report, '');
}

export const upgradeReportText = (mode: SetupMode, report: UpgradeReport): string =>
  writtenReportText(`upgrade ${mode}`, mode, report, '. 커밋할 브랜치는 사용자가 정한다');

function writtenReportText(
  title: string,
  mode: SetupMode,
  report: Report & { written: string[] },
  more: string,
): string {
  const { written } = report;
  // Null means that nothing was written: a failure then has no line about it, while a success says
  // so in words. `more` is joined only to a success that wrote something, so the upgrade's remark
  // on the branch never follows an empty result.
  const wrote = written.length > 0 ? `  쓴 것: ${written.join(', ')} — 커밋하지 않았다` : null;
  return reportText(mode, report, {
    title,
    failed: wrote === null ? [] : [wrote],
    applied: [wrote === null ? '  아무것도 쓰지 않았다' : wrote + more, '  다음: 결과를 사용자에게 알린다.'],
  });
}
