/*
 * Shows the engine's text about the workflow, asked for anew by `refresh`, by the button and by
 * the checkbox. Building the panel sends nothing; the loading text stands until an answer comes
 * through `onOutput`.
 */
import { workflowPanelTexts as texts } from '../../shared/workflow/texts.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import type { PanelPage, SettingsPanel } from './panel.ts';

/** How the workflow of the shown folder stands. */
export function workflowPanel(element: HTMLElement, { oru, facts }: PanelPage): SettingsPanel {
  // Numbers the requests, so that an answer can be matched to the latest one.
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
      // After two quick refreshes `asked` is 2, so a late answer to `wfst1` is dropped and only
      // `wfst2` replaces the loading text.
      if (output.type === 'workflow.statusText' && output.requestId === `wfst${asked}`) {
        status.textContent = output.text;
      }
    },
  };
}
