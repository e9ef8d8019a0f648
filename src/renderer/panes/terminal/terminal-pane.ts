import type { DesktopApi } from '../../../shared/messages/desktop-api.ts';
import type { SessionSummary } from '../../../shared/messages/views.ts';
import { makeButton, requireElement } from '../../dom/elements.ts';
import { AgentTab } from './agent-tab.ts';
import { Shells } from './shells.ts';

export type TerminalPaneActions = {
  /** Of the shown session. */
  folder(): string | null;
  openSession(sessionId: string): void;
  focusChat(): void;
};

/** The pane beside the chat: the user's shells, and the terminal in which the agent works. */
export class TerminalPane {
  private readonly actions: TerminalPaneActions;
  private readonly layout = requireElement('layout');
  private readonly shells: Shells;
  private readonly agent: AgentTab;
  private readonly area = requireElement('terminal');
  private readonly restart = requireElement<HTMLButtonElement>('terminal-restart');
  private session = '';
  private preview = false;
  private kind: 'shell' | 'agent' = 'shell';
  private visible = false;
  private frame = 0;

  constructor(api: DesktopApi, actions: TerminalPaneActions) {
    this.actions = actions;
    this.shells = new Shells(api.terminal, this.area, () => this.show(this.kind));
    this.agent = new AgentTab(api.agent, {
      waits: () => this.showAgent(),
      changed: () => this.showWaiting(),
      leave: actions.focusChat,
    });
    const onClick = (id: string, action: () => void) => requireElement(id).addEventListener('click', action);
    onClick('terminal-toggle', () => this.setVisible(!this.visible));
    onClick('shell-add', () => {
      if (this.shells.full(this.session)) return;
      this.shells.open(this.session, actions.folder());
      this.show('shell');
      this.focusShell();
    });
    onClick('shell-close', () => {
      this.shells.closeCurrent(this.session, actions.folder());
      this.show('shell');
    });
    onClick('terminal-restart', () => {
      const shell = this.shells.current(this.session);
      if (shell) this.shells.restart(shell, actions.folder());
      this.show('shell');
      this.focusShell();
    });
    onClick('tab-agent', () => this.show('agent'));
    new ResizeObserver(() => this.fitSoon()).observe(requireElement('terminal-pane'));
    this.show('shell');
  }

  setVisible(visible: boolean): void {
    this.visible = visible;
    this.layout.classList.toggle('no-terminal', !visible);
    requireElement('terminal-toggle').setAttribute('aria-pressed', String(visible));
    if (!visible) return;
    this.preview = false;
    this.show(this.kind);
  }

  showAgent(): void {
    this.setVisible(true);
    this.show('agent');
    this.agent.focus();
  }

  /** A `preview` is only looked at: no shell begins there unless the user asks for one. */
  setSession(sessionId: string | null, preview: boolean): void {
    const session = sessionId ?? '';
    this.preview = preview;
    if (this.session === '' && session !== '') this.shells.adopt(session);
    this.session = session;
    this.agent.setSession(session);
    this.show(this.kind);
  }

  sessionClosed(sessionId: string): void {
    this.shells.sessionClosed(sessionId);
  }

  /** Lets go of all sessions that are no longer listed. */
  keepSessions(sessions: SessionSummary[]): void {
    const kept = new Set([...sessions.map(({ id }) => id), this.session]);
    this.shells.keep(kept, new Set(sessions.flatMap(({ id, open }) => (open ? [id] : []))));
    this.agent.keep(kept);
    this.show(this.kind);
    this.showWaiting();
  }

  private show(kind: 'shell' | 'agent') {
    this.kind = kind;
    const shown = kind === 'shell';
    const { tabs } = this.shells.of(this.session);
    if (shown && this.visible && !this.preview && tabs.list.length === 0)
      this.shells.open(this.session, this.actions.folder());
    const current = this.shells.current(this.session);
    this.shells.show(current);
    this.area.hidden = !shown;
    requireElement('agent-view').hidden = shown;
    requireElement('shell-close').hidden = !shown;
    this.restart.hidden = !(shown && current?.ended);
    requireElement<HTMLButtonElement>('shell-add').disabled = this.shells.full(this.session);
    requireElement('tab-agent').setAttribute('aria-selected', String(!shown));
    requireElement('shell-tabs').replaceChildren(
      ...tabs.list.map(number => {
        const tab = makeButton('term-tab', `셸 ${number}`, () => {
          tabs.select(number);
          this.show('shell');
          this.focusShell();
        });
        tab.role = 'tab';
        tab.setAttribute('aria-selected', String(shown && number === tabs.current));
        return tab;
      }),
    );
    this.fitSoon();
  }

  private focusShell() {
    requestAnimationFrame(() => this.shells.current(this.session)?.view.terminal.focus());
  }

  /** Once the page has its new shape, however many changes led to it. */
  private fitSoon() {
    cancelAnimationFrame(this.frame);
    this.frame = requestAnimationFrame(() => {
      if (!this.visible) return;
      const shell = this.shells.current(this.session);
      if (this.kind === 'agent') this.agent.fit();
      else if (shell) this.shells.fit(shell);
    });
  }

  /** A command that waits is told of wherever the user is. */
  private showWaiting() {
    const { waiting } = this.agent;
    const tab = requireElement('tab-agent');
    tab.textContent = waiting?.shown ? '에이전트 ● 입력 대기' : '에이전트';
    tab.classList.toggle('waiting', waiting?.shown === true);
    const banner = requireElement('agent-banner');
    banner.hidden = waiting === null;
    if (!waiting) return;
    const [text, label, action] = waiting.shown
      ? ([
          '명령이 입력을 기다립니다. 오른쪽 터미널의 에이전트 탭에서 입력하세요.',
          '터미널로 이동',
          () => this.showAgent(),
        ] as const)
      : ([
          '다른 세션의 명령이 입력을 기다립니다.',
          '그 세션으로 이동',
          () => this.actions.openSession(waiting.session),
        ] as const);
    banner.replaceChildren(text, makeButton('plain', label, action));
  }
}
