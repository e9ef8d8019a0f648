import type { AgentViewEvent, DesktopApi } from '../../../shared/messages/desktop-api.ts';
import { requireElement } from '../../dom/elements.ts';
import { createTerminal, type TerminalView } from './terminal-view.ts';

const keptOutput = 262_144;

/** The last command of the agent in one session. */
type AgentTabState = {
  command: string;
  cwd: string;
  sandbox: string;
  columns: number;
  rows: number;
  sandboxOff: boolean;
  state: string;
  running: boolean;
  waiting: boolean;
  /** The user has begun a line for it. */
  writing: boolean;
  out: string;
  /** How much of its end has not been drawn yet. */
  undrawn: number;
};

export type AgentTabActions = {
  /** The shown session's command has begun to wait for the user. */
  waits(): void;
  /** The command that the user was typing into has ended. */
  ended(): void;
  changed(): void;
  /** So much output was drawn, or put away for later. */
  drew(length: number): void;
};

/** Shows what the agent runs in the shown session and takes the user's answers to it. */
export class AgentTab {
  private readonly actions: AgentTabActions;
  private readonly api: DesktopApi['agent'];
  private readonly windowsBuild: () => number | null;
  private readonly commands = new Map<string, AgentTabState>();
  private readonly host = requireElement('agent-terminal');
  /** Made when the first command is shown. */
  private view: TerminalView | null = null;
  private session = '';
  /** The session whose output is being drawn, which comes later than it is shown. */
  private drawn = '';
  /** What is being drawn stood there before: its questions have been answered. */
  private again = false;

  constructor(api: DesktopApi['agent'], windowsBuild: () => number | null, actions: AgentTabActions) {
    this.api = api;
    this.windowsBuild = windowsBuild;
    this.actions = actions;
    api.onView(({ sessionId, ...event }) => this.take(sessionId, event));
  }

  /** The session whose command waits for the user: the shown one before all others. */
  get waiting(): { session: string; shown: boolean } | null {
    if (this.commands.get(this.session)?.waiting) return { session: this.session, shown: true };
    const other = [...this.commands].find(([, { waiting }]) => waiting);
    return other ? { session: other[0], shown: false } : null;
  }

  /** Nothing of the shown session takes what is typed. */
  get idle(): boolean {
    return !this.commands.get(this.session)?.running;
  }

  setSession(session: string): void {
    this.session = session;
    this.redraw();
  }

  keep(sessions: Set<string>): void {
    for (const id of this.commands.keys()) if (!sessions.has(id)) this.commands.delete(id);
  }

  /** False when the session has no terminal yet. */
  focus(): boolean {
    this.view?.terminal.focus();
    return this.host.contains(document.activeElement);
  }

  private take(session: string, event: AgentViewEvent) {
    const shown = session === this.session;
    if (event.kind === 'start') {
      const { kind: _, ...command } = event;
      const begun = {
        sandboxOff: false,
        state: '실행 중',
        running: true,
        waiting: false,
        writing: false,
        out: '',
        undrawn: 0,
      };
      // A session keeps its place among those that wait.
      this.commands.set(session, { ...command, ...begun });
      if (shown) this.redraw();
      return;
    }
    const state = this.commands.get(session);
    if (!state) return;
    switch (event.kind) {
      case 'data':
        state.out = (state.out + event.data).slice(-keptOutput);
        if (shown && this.view) {
          this.view.write(event.data, () => this.actions.drew(event.data.length));
          return;
        }
        state.undrawn += event.data.length;
        this.actions.drew(event.data.length);
        return;
      case 'waiting':
        if (state.waiting === event.waiting) return;
        state.waiting = event.waiting;
        break;
      case 'end':
        state.running = false;
        state.waiting = false;
        state.state = event.line;
        break;
      case 'sandbox':
        state.sandboxOff = event.problem !== null;
        break;
    }
    if (shown) this.showStatus();
    this.actions.changed();
    if (shown && event.kind === 'waiting' && event.waiting) this.actions.waits();
    if (shown && event.kind === 'end' && this.isDoneWith(state)) this.actions.ended();
  }

  /**
   * The user is in the terminal, and in the middle of nothing: marked text is to be copied, and the rest of a line, of a
   * password perhaps, must not become a message.
   */
  private isDoneWith({ writing }: AgentTabState): boolean {
    return this.host.contains(document.activeElement) && !writing && !this.view?.terminal.hasSelection();
  }

  private type(text: string): void {
    // The terminal itself answers programs with escape sequences.
    if (text.startsWith('\x1b')) {
      if (this.drawn && !this.again) this.api.input(this.drawn, text);
      return;
    }
    const state = this.commands.get(this.session);
    if (state) state.writing = !/[\r\x03\x04]$/.test(text);
    if (this.session) this.api.input(this.session, text);
  }

  private redraw() {
    const state = this.commands.get(this.session);
    this.host.hidden = !state;
    requireElement('agent-empty').hidden = state !== undefined;
    if (state) {
      this.view ??= createTerminal(this.host, {
        typed: text => this.type(text),
        // It counts from the next command on.
        fitted: (columns, rows) => this.session && this.api.resize(this.session, columns, rows),
        keepsSize: true,
        windowsBuild: this.windowsBuild(),
      });
      this.view.fit();
      this.draw(this.view, state);
    }
    this.showStatus();
    this.actions.changed();
  }

  private draw(view: TerminalView, state: AgentTabState) {
    const { session } = this;
    const { out, columns, rows } = state;
    const known = Math.max(0, out.length - state.undrawn);
    state.undrawn = 0;
    view.clear(() => {
      view.terminal.resize(columns, rows);
      this.drawn = session;
      this.again = true;
    });
    view.write(out.slice(0, known), () => {
      this.again = false;
    });
    view.write(out.slice(known));
  }

  private showStatus() {
    const state = this.commands.get(this.session);
    requireElement('agent-status').hidden = !state;
    if (!state) return;
    const command = requireElement('agent-command');
    command.textContent = state.command.replace(/\s+/g, ' ');
    command.title = `${state.cwd}\n${state.command}`;
    const sandbox = requireElement('agent-sandbox');
    sandbox.textContent = state.sandboxOff ? 'sandbox off (unavailable)' : `sandbox ${state.sandbox}`;
    sandbox.title =
      state.sandbox === 'off'
        ? 'yolo mode: 샌드박스 없이 실행합니다'
        : '명령마다 Job Object: 명령이 끝나면 남은 프로세스도 끝내고, 프로세스마다 메모리 2GiB까지. 파일 격리는 없습니다';
    const progress = requireElement('agent-state');
    progress.textContent = state.waiting ? '입력을 기다립니다 — 여기서 입력하세요' : state.state;
    progress.classList.toggle('waiting', state.waiting);
  }
}
