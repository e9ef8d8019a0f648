/*
 * Shows the permission rules, the trusted folders and the record of decisions, all drawn from the
 * last answers kept here. `refresh` fixes the session and sends the requests; `onOutput` takes
 * only answers for that session, while the folders arrive through promises. Each draw rebuilds the
 * section below the form, and the form itself stays outside it. Nothing may be drawn before the
 * first view is there, so answers that come earlier are only stored.
 */
import type { PageOutput } from '../../../shared/messages/engine-outputs.ts';
import type { PageRequest } from '../../../shared/messages/page-requests.ts';
import type { PermissionStatRow, PermissionsView } from '../../../shared/messages/views.ts';
import { decisionSummary } from '../../dialogs/status/decisions.ts';
import { makeButton, makeElement } from '../../dom/elements.ts';
import { type Fact, factList, lineOf } from '../../dom/fact-list.ts';
import { showPath } from '../../dom/paths.ts';
import { cardOf, itemOf, removeButton } from '../controls/card.ts';
import { headingWithPath } from '../controls/heading.ts';
import { type PanelPage, panelDrawer, type SettingsPanel } from '../panel.ts';
import { ruleCard, ruleCount } from './rule-card.ts';
import { RuleForm } from './rule-form.ts';
import { toolDecisions, toolDecisionText } from './tool-decisions.ts';

type Edit = Omit<PageRequest<'permissions.edit'>, 'type' | 'sessionId'>;

const shownTools = 12;

/** What the agent may do without asking: the rules by where they stand, the trusted folders, and what came of it all. */
export function permissionsPanel(element: HTMLElement, { oru, facts }: PanelPage): SettingsPanel {
  const { request } = oru.engine;
  // The session last asked for. It can differ from `view.sessionId` until the answer arrives,
  // which is why edits go by the view.
  let sessionId: string | null = null;
  let view: PermissionsView | null = null;
  let error: string | null = null;
  let trusted: string[] | null = null;
  let ofSession: PermissionStatRow[] | null = null;
  // Kept across a refresh, since these counts cover more than the chosen session.
  let ofAll: PageOutput<'permissions.counts'>['all'] = null;
  let counting = false;

  /** Changes what is seen, which may still be the session shown before. */
  const edit = (change: Edit) =>
    request({ type: 'permissions.edit', sessionId: view?.sessionId ?? null, ...change });
  const form = new RuleForm(rule => edit({ op: 'add', ...rule }));
  const heading = makeElement('h3', '', '규칙 더하기');
  const rest = makeElement('section');
  const above = [heading, form.element];
  // The form stays hidden until the first view.
  for (const part of above) part.hidden = true;
  element.append(...above, rest);

  // The scope is fixed first, which leaves the function of list and rule that `ruleCard` takes.
  const removeFrom = (scope: Edit['scope']) => (list: Edit['list'], rule: string) =>
    edit({ op: 'remove', list, rule, scope });
  // Listing and removing both answer with the folders that remain, so each answer replaces the
  // whole list.
  const trust = (answer: Promise<string[]>) =>
    void answer.then(folders => {
      trusted = folders;
      if (view) draw();
    });

  // Used only for a view with a session. Grants get a section only if there are some, and the
  // project only if the view has its rules.
  const ofSessionOnly = ({ session, grants, running, local, unagreed, localPath }: PermissionsView) => {
    const parts: HTMLElement[] = [
      makeElement('h3', '', '이 세션 (앱을 끄면 사라짐)'),
      ruleCard(session, removeFrom('session')),
    ];
    if (grants.length > 0) {
      // A non-empty text disables the remove buttons and serves as their label.
      const locked = running ? '세션이 실행 중이라 지울 수 없습니다' : '';
      parts.push(
        makeElement('h3', '', '이 세션 동안 허용 (승인 창에서)'),
        ruleCard({ allow: grants, ask: [], deny: [] }, removeFrom('grant'), locked),
      );
    }
    if (local) {
      const place = localPath ?? '.oru\\config.local.json';
      parts.push(
        headingWithPath('이 프로젝트', `(${place})`),
        ruleCard(local, removeFrom('project'), '', unagreed),
      );
    }
    return parts;
  };

  // `trusted` has three states: null is still being read, an empty list means no folders, and else
  // each folder gets a row.
  const folders = () => {
    const note =
      '이 폴더와 그 하위 폴더에서는 새 세션을 열 때 아직 동의하지 않은 폴더 설정이 있을 때만 묻습니다. 지우면 다음에 다시 묻습니다.';
    const parts: HTMLElement[] = [makeElement('h3', '', '신뢰한 폴더')];
    if (!trusted?.length) parts.push(makeElement('p', 'muted', trusted ? '신뢰한 폴더 없음' : '읽는 중…'));
    else {
      // Null removes every folder, a path just the one.
      const removeAll = makeButton('plain', '모두 지우기', () => trust(oru.trust.remove(null)));
      parts.push(cardOf(trusted.map(folderRow)), lineOf([removeAll]));
    }
    return [...parts, makeElement('p', 'muted', note)];
  };

  const folderRow = (folder: string) => {
    const place = makeElement('span', 'path');
    showPath(place, folder);
    place.title = folder;
    return itemOf(
      place,
      removeButton('이 폴더의 신뢰 거두기', () => trust(oru.trust.remove(folder))),
    );
  };

  const decisions = () => {
    const rows: Fact[] = [];
    if (view?.sessionId) {
      rows.push({ label: '이 세션', value: ofSession ? decisionSummary(ofSession) : '읽는 중…' });
    }
    // While a new count runs, the old total and its tools give way to the waiting text.
    if (counting) rows.push({ label: '모든 세션', value: '읽는 중…' });
    else if (ofAll) {
      rows.push({ label: `모든 세션 (${ofAll.sessions}개)`, value: decisionSummary(ofAll.counts) });
      // The list comes sorted, so the tools with the most decisions are kept. With 20 tools, 12
      // rows follow the total, which still covers all 20.
      for (const counts of toolDecisions(ofAll.counts).slice(0, shownTools)) {
        rows.push({ label: counts.tool, value: toolDecisionText(counts), look: 'muted' });
      }
    }
    // The flag keeps a second press from starting another count before the first is answered.
    const countAll = makeButton('plain', ofAll ? '다시 세기' : '모든 세션 세기', () => {
      if (counting) return;
      counting = true;
      request({ type: 'permissions.count', sessionId, all: true });
      draw();
    });
    const list = factList(rows);
    list.classList.add('decisions');
    const note =
      '도구 호출마다 세션 파일에 도구 이름과 판정만 남깁니다(명령·경로·내용은 남기지 않음). 승인율은 사람이 답한 물음 가운데 허용한 비율입니다.';
    return [
      makeElement('h3', '', '판정 기록'),
      ...(rows.length > 0 ? [list] : []),
      lineOf([countAll]),
      makeElement('p', 'muted', note),
    ];
  };

  // Reads `view` without a check, so whoever calls this must have one. `trust` and `onOutput` test
  // for it first.
  const draw = panelDrawer(rest, '권한 규칙을 불러오는 중입니다…', () => {
    const { sessionId: known, user, userPath, managed, allowIsManaged, bad, idle } = view!;
    const parts: HTMLElement[] = [];
    if (error) {
      const problem = makeElement('p', 'error-line', error);
      problem.role = 'alert';
      parts.push(problem);
    }
    const order = '거부 → 묻기 → 권한 모드 → 허용 순으로 봅니다. 바꾼 규칙은 다음 실행부터 씁니다.';
    const byManaged = allowIsManaged ? ' 허용 규칙은 관리자 설정과 이 세션의 것만 씁니다.' : '';
    parts.push(makeElement('p', 'muted', order + byManaged));
    if (bad.length > 0) {
      const text = `⚠ 읽을 수 없는 규칙이 있어 실행이 멈춥니다: ${bad.join(', ')}`;
      parts.push(makeElement('p', 'problem-line', text));
    }
    if (idle.length > 0) {
      const text = `⚠ 여러 대상을 한 이름으로 읽어 아무것도 막지 않는 규칙이 있습니다. 대상마다 하나씩 더하세요: ${idle.join(', ')}`;
      parts.push(makeElement('p', 'problem-line', text));
    }
    // Goes by the session of the view being drawn, not by the one last asked for.
    if (known) parts.push(...ofSessionOnly(view!));
    else parts.push(makeElement('p', 'muted', '세션을 고르면 그 세션과 프로젝트의 규칙도 봅니다.'));
    parts.push(headingWithPath('모든 프로젝트', `(${userPath})`), ruleCard(user, removeFrom('user')));
    // Null in place of a remover gives rows without buttons.
    if (ruleCount(managed) > 0) {
      parts.push(makeElement('h3', '', '관리자 설정 (바꿀 수 없음)'), ruleCard(managed, null));
    }
    return [...parts, ...folders(), ...decisions()];
  });

  return {
    refresh() {
      // Read once and kept, so the requests below and the checks in `onOutput` speak of the same
      // session.
      sessionId = facts.shown.value.id;
      // Counts of the session shown before must not appear under the new one.
      ofSession = null;
      // An answer for the former session would be ignored, and the flag would then stay set and
      // block counting.
      counting = false;
      trust(oru.trust.list());
      request({ type: 'permissions.get', sessionId });
      if (sessionId) request({ type: 'permissions.count', sessionId, all: false });
    },
    onOutput(output) {
      // With no session chosen both ids are null, which also matches.
      if (output.type === 'permissions.view' && output.view.sessionId === sessionId) {
        ({ view, error } = output);
        for (const part of above) part.hidden = false;
        // Lets the form learn whether there is a session and which of its rules were refused.
        form.answered(view, error);
      } else if (output.type === 'permissions.counts' && output.sessionId === sessionId) {
        // An answer without session rows becomes an empty list, so the waiting text ends.
        ofSession = output.session ?? [];
        // An answer for the session alone leaves a running count of all sessions as it is.
        if (output.all) {
          ofAll = output.all;
          counting = false;
        }
      } else return;
      // Counts may come before the view; they are then shown with its first drawing.
      if (view) draw();
    },
  };
}
