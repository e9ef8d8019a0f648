/*
 * Joins the server list, the button for the settings file, the add form and the dispatch section
 * into one panel, and sends the engine requests to get, add and remove servers. Each `mcp.view`
 * output goes to the form first and then, if the list is on the page, redraws the list alone, so
 * typed text stays in the form. `removing` and `failure` tie a message to the server it is about.
 */
import type { McpView } from '../../../shared/messages/views.ts';
import { unquotedPath } from '../../../shared/paths.ts';
import { makeButton, makeElement } from '../../dom/elements.ts';
import { lineOf } from '../../dom/fact-list.ts';
import { askFirst } from '../../dom/question.ts';
import { type PanelPage, panelDrawer, type SettingsPanel } from '../panel.ts';
import { ServerForm } from './add-form.ts';
import { dispatchSection } from './dispatch-section.ts';
import { type RemovalFailure, serverList } from './server-list.ts';

/** Closes the settings and shows the session among the user's others. */
export type McpPage = { openDispatch(window: 'inbox' | 'sessions'): void };

/** The MCP servers: which there are, how they stand, and what they offer. */
export function mcpPanel(
  element: HTMLElement,
  { oru, facts, openDispatch }: PanelPage & McpPage,
): SettingsPanel {
  const { request } = oru.engine;
  let view: McpView | null = null;
  let removing: string | null = null;
  let failure: RemovalFailure | null = null;

  const remove = (name: string) =>
    askFirst(
      {
        id: 'mcp-remove-dialog',
        title: `MCP 서버 "${name}"을(를) 설정에서 지울까요?`,
        body: [],
        button: '삭제',
      },
      () => {
        removing = name;
        failure = null;
        request({ type: 'mcp.remove', name });
      },
    );

  const list = makeElement('section');
  // Any platform but win32, and app facts that are not there yet, count as posix for
  // `unquotedPath`.
  const form = new ServerForm(added => {
    const platform = facts.app.value?.platform === 'win32' ? 'win32' : 'posix';
    request({ type: 'mcp.add', form: { ...added, address: unquotedPath(added.address, platform) } });
  });
  const openFile = makeButton('plain', '설정 파일 열기', () => void oru.openSettingsFile());
  openFile.id = 'mcp-file';
  element.append(list, lineOf([openFile]), form.element, dispatchSection(facts, openDispatch));
  const draw = panelDrawer(list, 'MCP 서버를 불러오는 중입니다…', () =>
    serverList(view!, failure, { remove, signIn: oru.mcpClientSignIn }),
  );
  return {
    refresh: () => request({ type: 'mcp.get' }),
    onOutput(output) {
      if (output.type !== 'mcp.view') return;
      view = output.state;
      // Called for each view, message or not, since the form also learns the listed names here. A
      // message that it does not claim, while a removal is pending, becomes that server's failure.
      const ofForm = form.answered(view, output.message);
      if (output.message !== null && !ofForm && removing !== null) {
        failure = { name: removing, text: output.message };
        removing = null;
      }
      // Servers come and go all the time. When the settings open, everything is asked anew.
      if (list.isConnected) draw();
    },
  };
}
