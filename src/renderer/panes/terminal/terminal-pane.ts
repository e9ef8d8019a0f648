import type { DesktopApi } from '../../../shared/messages/desktop-api.ts';
import type { SessionSummary } from '../../../shared/messages/views.ts';
import { showAlert } from '../../dom/alert.ts';
import { moveWithArrows } from '../../dom/arrows.ts';
import { makeButton, makeElement, requireElement } from '../../dom/elements.ts';
import { isUserBusy } from '../../dom/focus.ts';
import { iconElement } from '../../dom/icons.ts';
import type { PageFacts, ShownSession } from '../../facts.ts';
import { keyName } from '../../keys.ts';
import { AgentTab } from './agent-tab.ts';
import { Shells } from './shells.ts';
import { drawnCounter } from './terminal-view.ts';

export type TerminalPaneActions = {
  isOpen(): boolean;
  /** Brings the pane into sight. */
  open(): void;
  openSession(sessionId: string): void;
  focusChat(): void;
};

/** The pane beside the chat: the user's shells, and the terminal in which the agent works. */
export class TerminalPane {
  private readonly actions: TerminalPaneActions;
  private readonly shells: Shells;
  private readonly agent: AgentTab;
  private readonly area = requireElement('terminal');
  private readonly tabs = requireElement('shell-tabs');
  private readonly agentTab = requireElement('tab-agent');
  private readonly restart = requireElement<HTMLButtonElement>('terminal-restart');
  private readonly stopAt = moveWithArrows(requireElement('terminal-bar'), '.tab', { sideways: true });
  private shown: ShownSession = { id: null, preview: false, folder: null };
  /** The user wants a shell although he only looks at the session. */
  private asked = false;
  private kind: 'shell' | 'agent' = 'shell';
  private drawnTabs = '';
  /** The session to whose waiting command the user is on his way. */
  private called: string | null = null;

  constructor(api: DesktopApi, facts: PageFacts, actions: TerminalPaneActions) {
    this.actions = actions;
    const windowsBuild = () => facts.app.value?.windowsBuild ?? null;
    const listed = () => facts.sessions.value ?? [];
    const drew = drawnCounter(length => api.terminal.drew(length));
    const changed = () => this.show(this.kind);
    this.shells = new Shells(api.terminal, this.area, windowsBuild, listed, { changed, drew });
    this.agent = new AgentTab(api.agent, windowsBuild, {
      waits: () => this.commandWaits(),
      // What is typed next is no longer for it. A terminal that fills the window is being read.
      ended: () => requireElement('prompt').checkVisibility() && this.actions.focusChat(),
      changed: () => this.showWaiting(),
      drew,
    });
    const onClick = (id: string, action: () => void) => requireElement(id).addEventListener('click', action);
    onClick('shell-add', () => {
      if (this.shells.full) {
        showAlert(this.shells.fullLines.join('\n\n'));
        return;
      }
      this.shells.open(this.session, this.shown.folder);
      this.enter('shell');
    });
    onClick('terminal-restart', () => {
      const shell = this.shells.current(this.session);
      if (shell) this.shells.restart(shell, this.shown.folder);
      this.enter('shell');
    });
    onClick('tab-agent', () => this.enter('agent'));
    this.tabs.addEventListener('keydown', event => {
      if (event.key === 'Delete') this.closeShell();
    });
    // There is no bar to scroll by, and few know of Shift with the wheel.
    this.tabs.addEventListener('wheel', ({ deltaY }) => this.tabs.scrollBy({ left: deltaY }), {
      passive: true,
    });
    requireElement('terminal-bar').title = '터미널에서 탭으로: Ctrl+Tab';
    requireElement('terminal-pane').addEventListener('keydown', event => this.leaveTerminal(event), true);
    facts.shown.follow(shown => this.setSession(shown));
    facts.sessions.follow(sessions => sessions && this.keepSessions(sessions));
  }

  /** Whoever opens the pane wants to type there, and a command that has ended takes nothing. */
  opened(): void {
    this.enter(this.agent.idle ? 'shell' : this.kind);
  }

  /** Shows one of the two kinds of tabs, by default the one shown last, and puts the user into its terminal. */
  enter(kind = this.kind): void {
    this.asked = true;
    this.show(kind);
    if (kind === 'shell') this.shells.current(this.session)?.view.terminal.focus();
    else if (!this.agent.focus()) this.agentTab.focus();
  }

  /** Types a line for the user, where he sees what comes of it. */
  typeInShell(line: string): void {
    this.actions.open();
    this.enter('shell');
    const shell = this.shells.current(this.session);
    if (shell) this.shells.type(shell, line, this.shown.folder);
    this.show('shell');
  }

  /** The conversation goes on in another session, and so do the user's shells. */
  tookOver(from: string, to: string): void {
    this.shells.adopt(to, from);
    // It is shown a moment later. Until then the old one would get a new shell.
    if (this.shown.id === from) this.shown = { ...this.shown, id: to };
  }

  /** Shells opened while no session is shown go by the empty key. */
  private get session(): string {
    return this.shown.id ?? '';
  }

  private setSession(shown: ShownSession) {
    const before = this.session;
    this.shown = shown;
    this.asked = false;
    if (before === '' && shown.id) this.shells.adopt(shown.id);
    this.agent.setSession(this.session);
    this.show(this.kind);
    if (!shown.id || this.called !== shown.id) return;
    this.called = null;
    // The chat takes the focus when it has drawn the session.
    if (this.agent.waiting?.shown) queueMicrotask(() => this.showAgent());
  }

  /** Lets go of all sessions that are no longer listed. */
  private keepSessions(sessions: SessionSummary[]) {
    const kept = new Set([...sessions.map(({ id }) => id), this.session]);
    this.shells.keep(kept);
    this.agent.keep(kept);
    this.show(this.kind);
    this.showWaiting();
  }

  private showAgent() {
    this.actions.open();
    this.enter('agent');
  }

  /** The shown session's command has begun to ask. Whoever is writing goes on, and a banner tells him. */
  private commandWaits() {
    if (!isUserBusy()) this.showAgent();
    else if (!this.area.contains(document.activeElement)) {
      this.actions.open();
      this.show('agent');
    }
  }

  /** A terminal takes every key but these two: one leads to its tabs, the other back to the chat once all is over. */
  private leaveTerminal(event: KeyboardEvent) {
    if (!(event.target as Element).closest('.xterm')) return;
    const pressed = keyName(event);
    const ended = this.kind === 'agent' ? this.agent.idle : this.shells.current(this.session)?.ended;
    if (pressed === 'Ctrl+Tab') {
      requireElement('terminal-bar').querySelector<HTMLElement>('.tab[tabindex="0"]')?.focus();
    } else if (pressed === 'Escape' && ended) this.actions.focusChat();
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  private closeShell() {
    // A closed session gets no other in place of its last one, which would hold its room again.
    if (this.shown.preview && this.shells.of(this.session).tabs.list.length === 1) {
      this.shells.drop(this.session);
      this.asked = false;
      this.show('shell');
      this.actions.focusChat();
      return;
    }
    this.shells.closeCurrent(this.session, this.shown.folder);
    this.enter('shell');
  }

  private show(kind: 'shell' | 'agent') {
    this.kind = kind;
    const shown = kind === 'shell';
    const { id, preview } = this.shown;
    // Without a session only for who asks: the next session would get a shell that stands in another folder.
    const wanted = this.actions.isOpen() && (this.asked || (id !== null && !preview));
    if (shown && wanted && this.shells.of(this.session).tabs.list.length === 0)
      this.shells.open(this.session, this.shown.folder);
    const current = this.shells.current(this.session);
    this.shells.show(current);
    this.area.hidden = !shown;
    requireElement('agent-view').hidden = shown;
    this.restart.hidden = !(shown && current?.ended);
    // Whoever can do nothing about it here is told where.
    const { full, heldByClosed } = this.shells;
    requireElement<HTMLButtonElement>('shell-add').disabled = full && heldByClosed.length === 0;
    this.drawTabs();
  }

  private drawTabs() {
    const { tabs } = this.shells.of(this.session);
    const shellShown = this.kind === 'shell';
    const state = JSON.stringify([this.session, tabs.list, tabs.current, shellShown]);
    if (state === this.drawnTabs) return;
    this.drawnTabs = state;
    this.agentTab.ariaSelected = String(!shellShown);
    let selected = this.agentTab;
    const drawn = tabs.list.flatMap(number => {
      const tab = makeButton('tab', `셸 ${number}`, () => {
        tabs.select(number);
        this.enter('shell');
      });
      tab.role = 'tab';
      tab.tabIndex = -1;
      const isSelected = shellShown && number === tabs.current;
      tab.ariaSelected = String(isSelected);
      if (!isSelected) return [tab];
      selected = tab;
      return [tab, this.closeButton()];
    });
    this.tabs.replaceChildren(...drawn);
    this.stopAt(selected);
    // Its cross too.
    (selected.nextElementSibling ?? selected).scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }

  private closeButton(): HTMLButtonElement {
    const close = makeButton('tab-close', '', () => this.closeShell());
    close.id = 'shell-close';
    close.title = close.ariaLabel = '셸 닫기';
    close.tabIndex = -1;
    close.append(iconElement('xmark', 12));
    return close;
  }

  /** A command that waits is told of wherever the user is. */
  private showWaiting() {
    const { waiting } = this.agent;
    this.agentTab.textContent = waiting?.shown ? '에이전트 ● 입력 대기' : '에이전트';
    this.agentTab.classList.toggle('waiting', waiting?.shown === true);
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
          () => {
            this.called = waiting.session;
            this.actions.openSession(waiting.session);
          },
        ] as const);
    banner.replaceChildren(makeElement('p', '', text), makeButton('plain', label, action));
  }
}
