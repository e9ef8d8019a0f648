/*
 * Shows the hooks that hold in the folder of the shown session, grouped by event, with a summary
 * and any problems above them. A refresh notes the folder and asks the engine; the matching answer
 * is stored and drawn. Drawing relies on a stored view, so it is started only from `onOutput`.
 */
import type { HooksView } from '../../shared/messages/views.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import { lineOf } from '../dom/fact-list.ts';
import { cardOf, itemOf } from './controls/card.ts';
import { type PanelPage, panelDrawer, type SettingsPanel } from './panel.ts';

type Hook = HooksView['events'][number]['hooks'][number];

/** The user's commands that run around prompts and tools. */
export function hooksPanel(element: HTMLElement, { oru, facts }: PanelPage): SettingsPanel {
  let folder: string | null = null;
  let view: HooksView | null = null;
  const refresh = () => {
    folder = facts.shown.value.folder;
    oru.engine.request({ type: 'hooks.get', cwd: folder });
  };
  const draw = panelDrawer(element, 'hooks를 불러오는 중입니다…', () => {
    const { events, error, problems } = view!;
    const scope = folder
      ? `세션 폴더 ${folder} 기준으로 모든 설정 층(관리자 → 사용자 → 프로젝트 → 프로젝트 로컬)을 이어 붙였습니다.`
      : '사용자 설정과 관리자 설정만 봅니다. 세션을 고르면 그 폴더의 설정도 봅니다.';
    // Stays empty without an error, and the `flatMap` below then makes no line of it.
    const wrong = error && `hooks 설정이 잘못되어 이 폴더에서는 실행과 대화 압축을 하지 않습니다: ${error}`;
    return [
      makeElement('h3', '', 'Hooks'),
      makeElement('p', 'muted', scope),
      ...[wrong, ...problems].flatMap(text => (text ? [makeElement('p', 'error-line', text)] : [])),
      ...hooksSummary(view!).map(text => makeElement('p', 'muted', text)),
      ...events.flatMap(({ event, hooks }) => [
        makeElement('h4', '', `${event} (${hooks.length})`),
        cardOf(hooks.map(hook => itemOf(makeElement('code', '', hookLine(event, hook))))),
      ]),
      lineOf([
        makeButton('plain', '사용자 설정 파일 열기', () => void oru.openSettingsFile()),
        makeButton('plain', '다시 읽기', refresh),
      ]),
    ];
  });
  return {
    refresh,
    onOutput(output) {
      // Drops outputs of other kinds and answers for a folder that was asked about earlier.
      if (output.type !== 'hooks.view' || output.view.folder !== folder) return;
      view = output.view;
      draw();
    },
  };
}

/**
 * Gives the lines above the list. Two events with two hooks and one are counted as 3 hooks in 2
 * events. How they run, or that bash is absent, is told only if there is a hook to run.
 */
export function hooksSummary({ events, managedOnly, shell }: HooksView): string[] {
  const count = events.reduce((sum, { hooks }) => sum + hooks.length, 0);
  const lines = [count > 0 ? `hook ${count}개 (${events.length}개 이벤트)` : '설정된 hook이 없습니다.'];
  if (managedOnly) lines.push('관리자 설정이 조직 hook만 실행합니다 (allowManagedHooksOnly).');
  if (count > 0) {
    lines.push(
      shell
        ? `실행: ${shell} -c, 세션 폴더에서, 샌드박스 밖, 명령마다 30초까지`
        : 'bash를 찾지 못해 hook이 실행되지 않습니다. Git for Windows를 설치하거나 bash.exe를 PATH에 두세요.',
    );
  }
  return lines;
}

/**
 * The matcher is shown just for the two tool events. An empty one stands for all tools, so
 * `PreToolUse` with the command `check.sh` reads "모든 도구 → check.sh"; for another event the command
 * stands alone.
 */
export function hookLine(event: string, { matcher, command }: Hook): string {
  const ofTools = event === 'PreToolUse' || event === 'PostToolUse';
  return ofTools ? `${matcher || '모든 도구'} → ${command}` : command;
}
