import type { SessionSummary } from '../../shared/messages/views.ts';
import { makeButton, makeElement, requireElement } from '../dom/elements.ts';
import { iconElement } from '../dom/icons.ts';
import { watchPress } from '../dom/press.ts';
import { askToDelete } from './delete-dialog.ts';
import {
  deleteRefusal,
  foldedGroupIds,
  folderName,
  groupHeaderText,
  groupSessionsByDate,
  relativeTime,
  type SessionAction,
  type SessionGroup,
  sessionBadges,
  sessionDateGroup,
  sessionMenuItems,
  sessionStateTip,
  splitOpenSessions,
} from './rules.ts';
import { SessionMenu } from './session-menu.ts';

type DrawnRow = { state: string; row: HTMLElement };

export type SessionListActions = {
  /** Shows a session without opening it. */
  select(id: string): void;
  create(): void;
  open(id: string): void;
  fork(id: string): void;
  close(id: string): void;
  delete(id: string): void;
  refused(text: string): void;
  /** The folded groups, after the user changed them. */
  folds(ids: string[]): void;
};

const redrawEvery = 60_000;

export class SessionList {
  private readonly list = requireElement('session-list');
  private readonly menu = new SessionMenu();
  private readonly actions: SessionListActions;
  private sessions: SessionSummary[] = [];
  private selected: string | null = null;
  private running = new Set<string>();
  private waiting = new Set<string>();
  private folded = foldedGroupIds(null);
  private foldsLoaded = false;
  private rows = new Map<string, DrawnRow>();
  private readonly pressed = watchPress(this.list, () => this.draw());

  constructor(actions: SessionListActions) {
    this.actions = actions;
    requireElement('session-new').addEventListener('click', actions.create);
    this.list.addEventListener('keydown', event => this.walk(event));
    setInterval(() => this.draw(), redrawEvery);
  }

  render(sessions: SessionSummary[]): void {
    this.sessions = sessions;
    this.draw();
  }

  select(id: string | null): void {
    if (id !== this.selected) {
      this.selected = id;
      this.unfoldSelected();
    }
    this.draw();
  }

  setActivity(running: string[], waiting: string[]): void {
    const same = sameMembers(this.running, running) && sameMembers(this.waiting, waiting);
    if (same) return;
    this.running = new Set(running);
    this.waiting = new Set(waiting);
    this.draw();
  }

  setFolds(saved: string[] | null): void {
    this.folded = foldedGroupIds(saved);
    this.foldsLoaded = true;
    this.unfoldSelected();
    this.draw();
  }

  private unfoldSelected(): void {
    const session = this.sessions.find(({ id }) => id === this.selected);
    if (session && !session.open) this.fold(sessionDateGroup(session.updatedAt, Date.now()), false);
  }

  private fold(group: string, folded: boolean): void {
    if (this.folded.has(group) === folded) return;
    if (folded) this.folded.add(group);
    else this.folded.delete(group);
    if (this.foldsLoaded) this.actions.folds([...this.folded]);
  }

  private draw(): void {
    if (this.pressed()) return;
    const focused = (document.activeElement as HTMLElement | null)?.dataset.key;
    const { open, recent } = splitOpenSessions(this.sessions);
    const drawn = this.rows;
    this.rows = new Map();
    const rowOf = (session: SessionSummary) => this.keptRow(session, drawn);
    const rows: HTMLElement[] = [];
    if (this.sessions.length === 0) rows.push(emptyList());
    if (open.length > 0) rows.push(makeElement('div', 'session-group', '열린 세션'));
    rows.push(...open.map(rowOf));
    for (const group of groupSessionsByDate(recent, Date.now())) {
      rows.push(this.groupHeader(group));
      if (!this.folded.has(group.id)) rows.push(...group.items.map(rowOf));
    }
    replaceChanged(this.list, rows);
    if (focused && !this.list.contains(document.activeElement))
      this.list.querySelector<HTMLElement>(`[data-key="${focused}"]`)?.focus({ preventScroll: true });
  }

  /** The row as it stands there, unless it would look or act otherwise now. */
  private keptRow(session: SessionSummary, drawn: Map<string, DrawnRow>): HTMLElement {
    const { id, updatedAt } = session;
    const marks = [id === this.selected, this.running.has(id), this.waiting.has(id)];
    const state = JSON.stringify([session, marks, relativeTime(updatedAt, Date.now())]);
    const before = drawn.get(id);
    const row = before?.state === state ? before.row : this.row(session);
    this.rows.set(id, { state, row });
    return row;
  }

  private walk(event: KeyboardEvent): void {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const rows = [...this.list.querySelectorAll<HTMLElement>('[data-key]')];
    rows[rows.indexOf(document.activeElement as HTMLElement) + step]?.focus();
  }

  private groupHeader({ id, label, items }: SessionGroup): HTMLElement {
    const folded = this.folded.has(id);
    const header = makeButton('session-group fold', groupHeaderText(label, folded, items.length), () => {
      this.fold(id, !folded);
      this.draw();
    });
    header.classList.toggle('folded', folded);
    header.dataset.key = `group-${id}`;
    header.ariaExpanded = String(!folded);
    header.title = folded ? '눌러서 펴기' : '눌러서 접기';
    return header;
  }

  private row(session: SessionSummary): HTMLElement {
    const { id, title, cwd, open, updatedAt } = session;
    const row = makeElement('div', `session-row ${open ? 'open' : 'closed'}`);
    row.classList.toggle('selected', id === this.selected);
    row.role = 'option';
    row.ariaSelected = String(id === this.selected);
    row.tabIndex = 0;
    row.title = cwd;
    row.dataset.key = id;

    const about = makeElement('span', 'session-about');
    const folder = makeElement('span', 'session-folder');
    folder.append(iconElement('folder', 12, 'icon session-icon'), folderName(cwd));
    const marks = sessionBadges(session).map(({ kind, text }) =>
      makeElement('span', `session-mark ${kind}`, text),
    );
    about.append(folder, ...marks);
    row.append(
      this.stateMark(session),
      makeElement('span', 'session-title', title || '새 세션'),
      makeElement('span', 'session-time', relativeTime(updatedAt, Date.now())),
      about,
    );
    if (open && !this.running.has(id)) row.append(this.closeButton(id));
    this.listenToRow(row, session);
    return row;
  }

  private stateMark({ id, open }: SessionSummary): HTMLElement {
    const waiting = this.waiting.has(id);
    const running = this.running.has(id);
    const mark = makeElement('span', `session-state ${open ? 'open' : 'closed'}`);
    mark.role = 'img';
    mark.ariaLabel = open ? '열림' : '닫힘';
    mark.title = sessionStateTip(open, running, waiting);
    const state = waiting ? ' waiting' : running ? ' running' : '';
    mark.append(open ? makeElement('span', `session-dot${state}`) : iconElement('bubble', 12));
    return mark;
  }

  private closeButton(id: string): HTMLElement {
    const button = makeButton('session-close', '×', () => this.actions.close(id));
    button.title = '세션 닫기';
    button.ariaLabel = '세션 닫기';
    for (const type of ['click', 'dblclick', 'keydown'] as const) {
      button.addEventListener(type, event => event.stopPropagation());
    }
    return button;
  }

  private listenToRow(row: HTMLElement, session: SessionSummary): void {
    const { id, open, inUse } = session;
    const select = () => {
      if (id !== this.selected) this.actions.select(id);
    };
    const openClosed = () => {
      if (!open && !inUse) this.actions.open(id);
    };
    row.addEventListener('click', select);
    row.addEventListener('dblclick', openClosed);
    row.addEventListener('contextmenu', event => {
      event.preventDefault();
      this.openMenu(session, event.clientX, event.clientY);
    });
    row.addEventListener('keydown', event => {
      if (event.key === 'Enter') (open ? select : openClosed)();
      else if (event.key === ' ') select();
      else if (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)) {
        const { left, top, height } = row.getBoundingClientRect();
        this.openMenu(session, left + 16, top + height / 2);
      } else return;
      event.preventDefault();
    });
  }

  private openMenu(session: SessionSummary, x: number, y: number): void {
    const items = sessionMenuItems(session, this.running.has(session.id));
    this.menu.open(items, x, y, action => this.act(session.id, action));
  }

  private act(id: string, action: SessionAction): void {
    const session = this.sessions.find(row => row.id === id);
    if (!session || (this.running.has(id) && action !== 'open')) return;
    if (action !== 'delete') {
      this.actions[action](id);
      return;
    }
    const refusal = deleteRefusal(session, this.running.size > 0);
    if (refusal) this.actions.refused(refusal);
    else {
      askToDelete(session.title || '새 세션', () => {
        if (this.running.size === 0) this.actions.delete(id);
      });
    }
  }
}

/** Leaves alone what stays: there may be thousands of rows, and the browser lays out each that is put in. */
function replaceChanged(list: HTMLElement, rows: HTMLElement[]): void {
  const wanted = new Set<Element>(rows);
  for (const old of [...list.children]) if (!wanted.has(old)) old.remove();
  let next = list.firstElementChild;
  for (const row of rows) {
    if (row === next) next = next.nextElementSibling;
    else list.insertBefore(row, next);
  }
}

const sameMembers = (set: Set<string>, list: string[]) =>
  set.size === list.length && list.every(id => set.has(id));

function emptyList(): HTMLElement {
  const empty = makeElement('div', 'sessions-empty');
  empty.append(iconElement('tray', 28), makeElement('span', '', '세션이 없습니다'));
  return empty;
}
