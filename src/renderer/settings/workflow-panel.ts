import { makeButton, makeElement } from '../dom/elements.ts';
import type { PanelPage, SettingsPanel } from './panel.ts';

const texts = {
  about: 'oru workflow status와 같은 내용입니다. 설치·점검·설정은 대화창의 /workflow 메뉴로 합니다.',
  verbose: '팩 원본·digest도 보기 (--verbose)',
  refresh: '다시 읽기',
  loading: '읽는 중…',
};

/** How the workflow of the shown folder stands. */
export function workflowPanel(element: HTMLElement, { oru, facts }: PanelPage): SettingsPanel {
  let asked = 0;
  const status = makeElement('pre', 'report', texts.loading);
  const verbose = makeElement('input');
  verbose.type = 'checkbox';
  const refresh = () => {
    asked += 1;
    status.textContent = texts.loading;
    const cwd = facts.shown.value.folder;
    oru.engine.request({ type: 'workflow.status', requestId: `wfst${asked}`, cwd, verbose: verbose.checked });
  };
  verbose.addEventListener('change', refresh);
  const option = makeElement('label', 'line');
  option.append(verbose, texts.verbose);
  const line = makeElement('div', 'line');
  line.append(option, makeButton('plain', texts.refresh, refresh));
  element.append(makeElement('p', 'muted', texts.about), line, status);
  return {
    refresh,
    onOutput(output) {
      if (output.type === 'workflow.statusText' && output.requestId === `wfst${asked}`) {
        status.textContent = output.text;
      }
    },
  };
}
