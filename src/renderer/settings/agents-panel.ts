/*
 * Shows the subagent definitions that apply to the shown folder, with buttons to open the
 * definition folders and to read them again. A refresh notes the folder and sends a request; the
 * answer comes back later through onOutput, which stores it and draws. The noted folder ties the
 * two together, so answers for another folder are dropped.
 */
import type { AgentsView } from '../../shared/messages/views.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import { lineOf } from '../dom/fact-list.ts';
import { showPath } from '../dom/paths.ts';
import { headingWithPath } from './controls/heading.ts';
import { type PanelPage, panelDrawer, type SettingsPanel } from './panel.ts';

const explanation =
  '모델은 Agent 도구로 하위 에이전트에게 일을 맡깁니다. 정의 파일은 앞에 ---로 감싼 머리(name, description, tools)와 시스템 프롬프트 본문으로 씁니다. 같은 이름이면 세션 폴더의 정의가 이깁니다.';

/** The kinds of subagents to which the sessions of the shown folder can give work. */
export function agentsPanel(element: HTMLElement, { oru, facts }: PanelPage): SettingsPanel {
  // The folder of the latest request, not necessarily the one shown now. Null asks for the user's
  // own definitions alone.
  let folder: string | null = null;
  let view: AgentsView | null = null;
  const refresh = () => {
    folder = facts.shown.value.folder;
    oru.engine.request({ type: 'agents.get', cwd: folder });
  };
  const draw = panelDrawer(element, '하위 에이전트 정의를 불러오는 중입니다…', () => {
    // The draw call in onOutput comes after view is set, which is what the assertion relies on.
    const { defs, error } = view!;
    const content = [
      folder
        ? headingWithPath('하위 에이전트 —', folder)
        : makeElement('h3', '', '하위 에이전트 (사용자 정의만)'),
      makeElement('p', 'muted', explanation),
    ];
    if (error) {
      const text = `정의 파일 문제(정의 파일을 쓰지 않고 내장 general-purpose만 씁니다): ${error}`;
      content.push(makeElement('p', 'error-line', text));
    } else if (defs.length === 0) content.push(makeElement('p', 'muted', '정의된 하위 에이전트가 없습니다.'));
    const buttons = [makeButton('plain', '사용자 정의 폴더 열기', () => void oru.openAgentsFolder(null))];
    if (folder) {
      const open = () => void oru.openAgentsFolder(folder);
      buttons.push(makeButton('plain', '세션 폴더의 .oru\\agents 열기', open));
    }
    buttons.push(makeButton('plain', '다시 읽기', refresh));
    return [...content, ...defs.map(agentCard), lineOf(buttons)];
  });
  return {
    refresh,
    onOutput(output) {
      // If the user moves from folder A to B before A's answer arrives, that answer no longer
      // matches and must not be drawn under B's heading.
      if (output.type !== 'agents.view' || output.view.folder !== folder) return;
      view = output.view;
      draw();
    },
  };
}

/** There is one; its own words are written for models. */
const builtInDescription =
  '코드 찾기, 조사, 여러 단계의 일을 혼자 맡아 합니다. 여럿이 나란히 일할 수 있습니다.';

/**
 * A definition without a file is the built-in one: it gets a note instead of a path, and its own
 * description follows in brackets after the Korean one.
 */
function agentCard({ name, description, tools, file }: AgentsView['defs'][number]) {
  const card = makeElement('div', 'card described');
  const place = makeElement('span', file ? 'path' : 'muted', file || '내장 (같은 이름의 정의 파일이 대신함)');
  if (file) {
    showPath(place, file);
    place.title = file;
  }
  // Missing tools mean the full default set, while an empty list means none; the two must not be
  // confused.
  card.append(
    makeElement('h4', '', name),
    makeElement('p', '', file ? description : `${builtInDescription} (${description})`),
    makeElement('p', 'muted', `도구: ${tools ? tools.join(', ') || '없음' : '기본 도구 전부'}`),
    place,
  );
  return card;
}
