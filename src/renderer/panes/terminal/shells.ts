import type { DesktopApi } from '../../../shared/messages/desktop-api.ts';
import type { SessionSummary } from '../../../shared/messages/views.ts';
import { escapeUnsafe } from '../../../shared/text/safe-text.ts';
import { makeElement } from '../../dom/elements.ts';
import { ShellTabNumbers } from './shell-tab-numbers.ts';
import { createTerminal, type TerminalView } from './terminal-view.ts';

const maxShells = 32;
const fullText = `셸은 모든 세션을 합쳐 ${maxShells}개까지 열 수 있습니다. 다른 셸을 닫고 다시 시작하세요.`;

export type ShellTab = {
  view: TerminalView;
  host: HTMLElement;
  /** The shell ended, or never began. */
  ended: boolean;
  /** The host's name for it: counted over the page's life, kept when the shell is restarted. */
  pty: number;
};

export type SessionShells = { tabs: ShellTabNumbers; shells: Map<number, ShellTab> };

export type ShellActions = {
  changed(): void;
  /** So much output was drawn, or is for nobody. */
  drew(length: number): void;
};

/** The user's shells of every session. They run on while another session is shown. */
export class Shells {
  private readonly api: DesktopApi['terminal'];
  private readonly area: HTMLElement;
  private readonly windowsBuild: () => number | null;
  private readonly sessions = new Map<string, SessionShells>();
  private readonly listed: () => SessionSummary[];
  private nextPty = 1;

  constructor(
    api: DesktopApi['terminal'],
    area: HTMLElement,
    windowsBuild: () => number | null,
    listed: () => SessionSummary[],
    actions: ShellActions,
  ) {
    this.api = api;
    this.area = area;
    this.windowsBuild = windowsBuild;
    this.listed = listed;
    api.onData(({ id, data }) => {
      const shell = this.byPty(id);
      if (shell) shell.view.write(data, () => actions.drew(data.length));
      else actions.drew(data.length);
    });
    api.onExit(({ id, exitCode }) => {
      const shell = this.byPty(id);
      if (!shell) return;
      shell.view.write(`\r\n[셸이 끝났습니다: 종료 코드 ${exitCode}]\r\n`);
      shell.ended = true;
      actions.changed();
    });
  }

  /** The host starts no further shell until one has ended. */
  get full(): boolean {
    return this.all().filter(({ ended }) => !ended).length >= maxShells;
  }

  /** What the user can do for another shell. He does not see those of closed sessions. */
  get fullLines(): string[] {
    const held = this.heldByClosed;
    return held.length === 0 ? [fullText] : [fullText, `닫힌 세션의 셸: ${held.join(', ')}`];
  }

  /** The closed sessions in which shells run, with their number. */
  get heldByClosed(): string[] {
    return this.listed().flatMap(({ id, title, open }) => {
      const shells = open ? [] : [...(this.sessions.get(id)?.shells.values() ?? [])];
      const running = shells.filter(({ ended }) => !ended).length;
      return running === 0 ? [] : [`"${escapeUnsafe(title || '새 세션')}" ${running}개`];
    });
  }

  /** The shells of a session; those opened while no session is shown go by the empty key. */
  of(session: string): SessionShells {
    let found = this.sessions.get(session);
    if (!found) {
      found = { tabs: new ShellTabNumbers(), shells: new Map() };
      this.sessions.set(session, found);
    }
    return found;
  }

  current(session: string): ShellTab | null {
    const { tabs, shells } = this.of(session);
    return (tabs.current !== null && shells.get(tabs.current)) || null;
  }

  open(session: string, folder: string | null, given?: number): ShellTab {
    const { tabs, shells } = this.of(session);
    const host = makeElement('div', 'term-host');
    this.area.append(host);
    const pty = this.nextPty;
    this.nextPty += 1;
    const view = createTerminal(host, {
      typed: text => this.api.input(pty, text),
      fitted: (columns, rows) => this.api.resize(pty, columns, rows),
      windowsBuild: this.windowsBuild(),
    });
    const shell: ShellTab = { view, host, ended: true, pty };
    shells.set(given ?? tabs.add(), shell);
    view.fit();
    this.start(shell, folder);
    return shell;
  }

  /** Closes the session's current shell; a new one follows the last. */
  closeCurrent(session: string, folder: string | null): void {
    const { tabs, shells } = this.of(session);
    const number = tabs.current;
    if (number === null) return;
    this.end(shells.get(number));
    shells.delete(number);
    const next = tabs.close(number);
    if (next !== null) this.open(session, folder, next);
  }

  restart(shell: ShellTab, folder: string | null): void {
    shell.view.clear();
    this.start(shell, folder);
  }

  /** The shells of one session go on in another; those opened before there was any, in the first one. */
  adopt(session: string, from = ''): void {
    const shells = this.sessions.get(from);
    if (!shells || this.of(session).shells.size > 0) return;
    this.sessions.delete(from);
    this.sessions.set(session, shells);
  }

  /** Ends the shells of sessions that are gone. Those of closed ones run on. */
  keep(sessions: Set<string>): void {
    for (const id of this.sessions.keys()) if (id !== '' && !sessions.has(id)) this.drop(id);
  }

  /** Shows one shell, or none. */
  show(shown: ShellTab | null): void {
    for (const shell of this.all()) shell.host.hidden = shell !== shown;
  }

  /** Types a line into the shell. One that has ended begins anew for it. */
  type(shell: ShellTab, line: string, folder: string | null): void {
    if (shell.ended) this.restart(shell, folder);
    if (!shell.ended) this.api.input(shell.pty, `${line}\r`);
  }

  private start(shell: ShellTab, folder: string | null) {
    const { pty, view } = shell;
    // The host would refuse it in silence.
    shell.ended = this.full;
    if (shell.ended) view.write(this.fullLines.map(line => `[${line}]\r\n`).join(''));
    else this.api.start(pty, view.terminal.cols, view.terminal.rows, folder);
  }

  private end(shell: ShellTab | undefined) {
    if (!shell) return;
    this.api.stop(shell.pty);
    shell.view.terminal.dispose();
    shell.host.remove();
  }

  drop(session: string) {
    for (const shell of this.of(session).shells.values()) this.end(shell);
    this.sessions.delete(session);
  }

  private all(): ShellTab[] {
    return [...this.sessions.values()].flatMap(({ shells }) => [...shells.values()]);
  }

  private byPty(pty: number): ShellTab | undefined {
    return this.all().find(shell => shell.pty === pty);
  }
}
