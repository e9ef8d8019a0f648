/*
 * Turns one snapshot of state from the engine, the host and the page into text for a status
 * dialog. Three builders take the same sources: facts about the session, checks that are either
 * good or bad, and the instruction files with the memory. Small helpers turn one part of the
 * sources into one line, or into null when there is nothing to tell. The plain-text report calls
 * all three builders again and is the only step here that takes out secrets; the rows themselves
 * are not filtered.
 */
import type { DispatchState } from '../../../shared/dispatch/records.ts';
import type { AccountState } from '../../../shared/messages/account.ts';
import type { HostStatus } from '../../../shared/messages/desktop-api.ts';
import type { PermissionMode } from '../../../shared/messages/fields.ts';
import type { StatusReport, TelemetryState } from '../../../shared/messages/views.ts';
import { layerLabels } from '../../../shared/settings/layers.ts';
import { withoutSecrets } from '../../../shared/text/secret-hints.ts';
import { formatNumber } from '../../chat/status/formats.ts';
import { permissionModeName, sandboxLine } from '../../chat/status/modes.ts';
import type { Fact } from '../../dom/fact-list.ts';
import { decisionSummary } from './decisions.ts';

/** All that the dialog tells of, from the engine, the host and the page. */
export type StatusSources = {
  report: StatusReport;
  host: HostStatus;
  /**
   * Null reads the same as nobody signed in.
   */
  account: AccountState | null;
  mode: PermissionMode;
  /** Why commands run without their job object. */
  sandboxProblem: string | null;
  /** How the user's other sessions know this one; null while they do not. */
  dispatch: DispatchState['session'];
};

/**
 * A check with `ok` false still has a full text; the report marks it with ✗ instead of ✓.
 */
export type Check = { ok: boolean; text: string };

/** The state of the shown session; empty when there is none. */
export function statusRows({ report, host, account, mode, sandboxProblem, dispatch }: StatusSources): Fact[] {
  const { sessionId, model, modelSource, vision, mcp, agents, startModeLayer } = report;
  if (!sessionId) return [];
  // A null or empty value makes its row vanish at the end, so a row that must tell of an absence
  // brings its own words, such as '없음' when the MCP total is 0.
  const rows: [label: string, value: string | null][] = [
    ['세션', sessionId],
    ['로그인', accountLine(account, true) ?? '로그인하지 않음'],
    ['모델', model ? `${model}${modelSource ? ` (${modelSource})` : ''}` : '없음'],
    [
      '이미지',
      vision === null ? '모름 (보내 봄)' : vision ? '받음' : '받지 않음 (이미지가 붙은 메시지는 보내지 않음)',
    ],
    ['모드', permissionModeName(mode)],
    ['시작 모드', startModeLayer ? `${layerLabels[startModeLayer]} 설정` : '기본'],
    ['샌드박스', sandboxLine(mode, sandboxProblem).text],
    ['컨텍스트', contextText(report)],
    ['MCP', mcp.total === 0 ? '없음' : `서버 ${mcp.total}개, 연결 ${mcp.connected}개`],
    ['dispatch', dispatch && dispatchLine(dispatch)],
    ['하위 에이전트', agents.count === 0 ? '없음' : `${agents.count}개 정의`],
    ['권한 판정', decisionSummary(report.permissions)],
    ['LSP 진단', report.lsp],
    ['워크플로우 팩', packText(report)],
    ['버전', host.version],
    ['폴더', report.cwd],
  ];
  // Each pair gives one fact or none: ['LSP 진단', null] adds nothing, while ['세션', 'x'] becomes {
  // label: '세션', value: 'x' }.
  return rows.flatMap(([label, value]) => (value ? [{ label, value }] : []));
}

/**
 * An empty name makes its `&&` give the empty string, which the filter drops. Agent 'a' with
 * workspace 'w' gives 'agent a · workspace w'; with both empty the joined text is empty too, and
 * '연결됨' stands in.
 */
function dispatchLine({ agent, workspace }: NonNullable<StatusSources['dispatch']>): string {
  const names = [agent && `agent ${agent}`, workspace && `workspace ${workspace}`];
  return names.filter(name => name !== '').join(' · ') || '연결됨';
}

/** Everything a run needs, whether it is there, and what to do when it is not. */
export function diagnosticsRows({ report, host, account, sandboxProblem }: StatusSources): Check[] {
  // Unlike the other two builders this one does not look at the session id, so the checks are
  // there even without a session.
  const { model, modelProblem } = report;
  const good = (text: string) => ({ ok: true, text });
  const bad = (text: string) => ({ ok: false, text });
  // One failing check for each text that is there, and none for null or empty: ('hooks: ', null)
  // adds no line. Problems of this kind therefore show up only when they exist, with no good line
  // in their place.
  const troubles = (name: string, ...texts: (string | null)[]) =>
    texts.flatMap(text => (text ? [bad(name + text)] : []));
  // Asks for the kind of account only, so no name or email gets into the checks. The answer is
  // null just when nobody is signed in, which decides between good and bad below.
  const person = accountLine(account, false);
  return [
    person ? good(`로그인 (${person})`) : bad('로그인: 계정 메뉴에서 로그인하세요'),
    model === null
      ? bad('모델: 쓸 수 있는 모델이 없습니다')
      : modelProblem
        ? bad(`모델 ${model}: ${modelProblem}`)
        : good(`모델 ${model} 호출 준비`),
    { ok: report.dataDirWritable, text: `데이터 폴더 쓰기 (${report.dataDir})` },
    host.git ? good(`git (${host.git})`) : bad('git: 없음 (Git for Windows를 설치하고 PATH에 두세요)'),
    sandboxProblem
      ? bad(`샌드박스: ${sandboxProblem}. 명령이 격리 없이 실행됩니다`)
      : good('샌드박스 (Job Object, process-only: 파일 격리 없음)'),
    ...troubles('MCP ', ...report.mcp.failures),
    ...troubles('설정: ', ...report.settingsProblems),
    ...troubles('hooks: ', report.hooksProblem),
    ...troubles('', report.lspProblem, report.agents.problem),
    ...troubles('워크플로우 팩: ', packProblem(report)),
    ...troubles('조직 키 파일: ', host.orgKeyProblem),
    good(`시스템 ${host.system}`),
    telemetryStatusText(report.telemetry),
  ];
}

/**
 * The pack is told apart by which property it has. One without a version gives null here, and its
 * row is left out of the facts.
 */
const packText = ({ workflowPack: pack }: StatusReport): string | null =>
  pack && 'version' in pack ? `${pack.version} (파일 ${pack.files}개)` : null;

/**
 * The counterpart for a pack that has a problem: its text goes to the checks, not to the facts.
 */
const packProblem = ({ workflowPack: pack }: StatusReport): string | null =>
  pack && 'problem' in pack ? pack.problem : null;

/** What the model is told by itself in the session's folder. */
export function instructionsRows({ report: { sessionId, instructions, memory } }: StatusSources): Fact[] {
  if (!sessionId) return [];
  // All file rows share this label, and so does the row that stands in when there are no files.
  const label = '지침 파일';
  const files = instructions.map(({ path, bytes }) => ({ label, value: `${path} (${bytes}바이트)` }));
  const none = { label, value: '없음 (사용자 지침, 저장소 맨 위에서 폴더까지의 AGENTS.md·ORU.md)' };
  const rows = files.length > 0 ? files : [none];
  // Without memory data the three memory rows are left out; memory that is switched off still
  // shows them, with '꺼짐'.
  if (!memory) return rows;
  return [
    ...rows,
    { label: '자동 메모리', value: `${memory.enabled ? '켜짐' : '꺼짐'}, 요약 ${memory.digests}개` },
    { label: '메모리 폴더', value: memory.dir },
    { label: '메모리 목록', value: memory.index },
  ];
}

/** All of it as plain text, to be passed on: without the secrets that settings and error texts may hold. */
export function statusReportText(sources: StatusSources): string {
  const facts = (rows: Fact[]) => rows.map(({ label, value }) => `  ${label}: ${value}`);
  const lines = [
    '상태',
    ...facts(statusRows(sources)),
    '진단',
    ...diagnosticsRows(sources).map(({ ok, text }) => `  ${ok ? '✓' : '✗'} ${text}`),
    '지침과 메모리',
    ...facts(instructionsRows(sources)),
    '',
  ];
  // The filter runs once over the joined text, so it covers facts, checks and instructions alike.
  // A line added after this call would go out unfiltered.
  return withoutSecrets(lines.join('\n'));
}

/** Whose account is signed in, or only which kind it is; null when nobody is. */
function accountLine(account: AccountState | null, named: boolean): string | null {
  // The optional chaining sends a null account out here as well as every phase other than
  // 'signedIn'.
  if (account?.phase !== 'signedIn') return null;
  const kind = account.serverName ? `${account.serverName} 계정` : '로그인 계정';
  // Missing, empty and blank texts all become '', so the `||` and `&&` below can treat them alike.
  const [name, email, username, user] = [
    account.displayName,
    account.email,
    account.username,
    account.user,
  ].map(text => text?.trim() ?? '');
  // The first that is not empty wins, in this order: email, username, user.
  const other = email || username || user;
  // Name 'A' with other 'a1' gives 'A (a1)'. When both are 'a1' the comparison prevents 'a1 (a1)',
  // and when only one is there it stands alone.
  const person = name && other && other !== name ? `${name} (${other})` : name || other;
  // When a name is wanted but none is known, the kind alone is the answer, so a signed-in account
  // never gives null.
  return named && person ? `${kind} · ${person}` : kind;
}

function contextText({ contextTokens, window }: StatusReport): string {
  const tokens = formatNumber(contextTokens);
  // This takes a window of zero too, which keeps the division below from giving Infinity or NaN.
  if (!window) return `${tokens} 토큰 (모델 컨텍스트 크기 모름)`;
  // 45000 tokens in a window of 200000 are 22.5, rounded to 23%. The share has no upper limit:
  // more tokens than the window holds give over 100%.
  return `${tokens} / ${formatNumber(window)} 토큰 (${Math.round((100 * contextTokens) / window)}%)`;
}

function telemetryStatusText(state: TelemetryState | null): Check {
  // Covers a null state and a state without a route. Sending nothing is no failure by itself; only
  // a stated problem makes the check bad.
  if (!state?.route) {
    const why = state?.problem;
    return { ok: !why, text: `사용 기록: 보내지 않음${why ? ` — ${why}` : ''}` };
  }
  const { route, sent, dropped, lastFailure } = state;
  const failure = lastFailure ? `, 마지막 실패 ${lastFailure}` : '';
  // Only the dropped count decides: with 0 dropped the check stays good even when a last failure
  // is named in the text, and a single dropped record turns it bad.
  return { ok: dropped === 0, text: `사용 기록(${route}): 보냄 ${sent}, 버림 ${dropped}${failure}` };
}
