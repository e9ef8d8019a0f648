/*
 * Turns the report of the bootstrap gate into what users read and into a check result. Both
 * functions take the state's explanation from one table, so the printed text and the blocking
 * message can't drift apart. The findings of the report follow that explanation in either form.
 */
import { blockedResult, type CheckResult, passedResult } from '../results.ts';
import type { BootstrapGateReport, GateState } from './gate.ts';

/** What each state means and which step comes next. */
export const gateStateTexts: Record<GateState, string> = {
  'uninitialized-target':
    '봉인 파일이 둘 다 없고 PROJECT-INITIALIZATION.md가 있다 — 일반 작업 전 PROJECT-INITIALIZATION.md 절차 — /workflow init이 따른다(초기화 Issue·모드·사전 검증 뒤 BOOTSTRAP.md). bootstrap만으로는 봉인하지 않는다',
  'bootstrap-required':
    '봉인 파일이 둘 다 없다 — 일반 작업 전 /workflow bootstrap (init한 저장소가 아니면 /workflow init)',
  partial:
    '봉인 파일이 하나만 있다 — 일반 작업을 시작하지 않는다. 사람이 다시 만들기로 정하면 /workflow bootstrap rebootstrap <사유>',
  invalid:
    '봉인 파일이 둘 다 있지만 검증·cross-check를 통과하지 못했다 — 일반 작업을 시작하지 않는다. 사람이 다시 만들기로 정하면 /workflow bootstrap rebootstrap <사유>',
  'bootstrap-complete':
    '두 파일의 schema 검증과 cross-check 통과 (operational-qualified·task-authorized는 아니다)',
};

export const bootstrapGateText = ({ state, project_id: id, findings }: BootstrapGateReport): string => {
  // In the partial state the id is not shown, even when the report carries one.
  const project = id && state !== 'partial' ? ` — project_id ${id}` : '';
  // Each finding brings its own line break, so the text ends in exactly one whether or not there
  // are findings.
  const reasons = findings.map(
    ({ path, code, message }) => `    - ${path ? `${path} ` : ''}${code} — ${message}\n`,
  );
  return `Bootstrap Gate(AGENTS.md §3.1): ${state}${project}\n  ${gateStateTexts[state]}\n${reasons.join('')}`;
};

export const bootstrapGateResult = (
  { state, findings }: BootstrapGateReport,
  validator = 'bootstrap-gate',
): CheckResult => {
  // The one state that passes; findings in the report are not handed on then.
  if (state === 'bootstrap-complete') return passedResult(validator);
  // Hyphens become underscores: `bootstrap-required` gives `state_bootstrap_required`. This entry
  // goes first, before the findings that explain it.
  const code = `state_${state.replaceAll('-', '_')}`;
  return blockedResult(validator, { code, message: gateStateTexts[state] }, ...findings);
};
