import type { DesktopApi } from '../../../shared/messages/desktop-api.ts';
import { makeElement } from '../../dom/elements.ts';
import { ShellTabNumbers } from './shell-tab-numbers.ts';
import { createTerminal, type TerminalView } from './terminal-view.ts';

const maxShells = 32;
const fullText = `[셸은 모든 세션을 합쳐 ${maxShells}개까지 열 수 있습니다. 다른 셸을 닫고 다시 시작하세요.]\r\n`;

export type ShellTab = {
  view: TerminalView;
  host: HTMLElement;
  /** The shell ended, or never began. */
  ended: boolean;
  /** The host's name for it: counted over the page's life, kept when the shell is restarted. */
  pty: number;
};

export type SessionShells = { tabs: ShellTabNumbers; shells: Map<number, ShellTab> };

/** The user's shells of every session. They run on while another session is shown. */
export class Shells {
  private readonly api: DesktopApi['terminal'];
  private readonly area: HTMLElement;
  private readonly windowsBuild: () => number | null;
  private readonly sessions = new Map<string, SessionShells>();
  private openSessions = new Set<string>();
  private nextPty = 1;

  constructor(
    api: DesktopApi['terminal'],
    area: HTMLElement,
    windowsBuild: () => number | null,
    changed: () => void,
  ) {
    this.api = api;
    this.area = area;
    this.windowsBuild = windowsBuild;
    api.onData(({ id, data }) => this.byPty(id)?.view.write(data));
    api.onExit(({ id, exitCode }) => {
      const shell = this.byPty(id);
      if (!shell) return;
      shell.view.write(`\r\n[셸이 끝났습니다: 종료 코드 ${exitCode}]\r\n`);
      shell.ended = true;
      changed();
    });
  }

  /** No further shell can be opened in this session. */
  full(session: string): boolean {
    return this.all().length >= maxShells && this.spared(session) === undefined;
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
    const full = this.full(session);
    if (!full && this.all().length >= maxShells) this.drop(this.spared(session)!);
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
    if (full) view.write(fullText);
    else this.start(shell, folder);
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

  /** Shells opened before there was a session go on in the first one. */
  adopt(session: string): void {
    const loose = this.sessions.get('');
    if (!loose || this.of(session).shells.size > 0) return;
    this.sessions.delete('');
    this.sessions.set(session, loose);
  }

  /** Ends the shells of sessions that are gone; those of closed ones go when there is no room for another. */
  keep(sessions: Set<string>, open: Set<string>): void {
    this.openSessions = open;
    for (const id of this.sessions.keys()) if (id !== '' && !sessions.has(id)) this.drop(id);
  }

  /** Its shells run on, but only as long as there is room. */
  sessionClosed(id: string): void {
    this.openSessions.delete(id);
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
    shell.ended = this.all().filter(({ ended }) => !ended).length >= maxShells;
    if (shell.ended) view.write(fullText);
    else this.api.start(pty, view.terminal.cols, view.terminal.rows, folder);
  }

  private end(shell: ShellTab | undefined) {
    if (!shell) return;
    this.api.stop(shell.pty);
    shell.view.terminal.dispose();
    shell.host.remove();
  }

  /** The closed session that has had its shells for the longest time. */
  private spared(session: string): string | undefined {
    const isSpared = (id: string) => id !== '' && id !== session && !this.openSessions.has(id);
    return [...this.sessions].find(([id, { shells }]) => isSpared(id) && shells.size > 0)?.[0];
  }

  private drop(session: string) {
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
