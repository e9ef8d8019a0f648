import type { SessionSummary } from '../../shared/messages/views.ts';
import { moveWithArrows } from '../dom/arrows.ts';
import { makeButton, makeElement, requireElement } from '../dom/elements.ts';
import { iconElement } from '../dom/icons.ts';
import { openMenu } from '../dom/menu.ts';
import { watchPress } from '../dom/press.ts';
import type { PageFacts } from '../facts.ts';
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

type DrawnRow = { state: string; row: HTMLElement };

export type SessionListActions = {
  /** Shows a session without opening it. */
  select(id: string): void;
  /** The shown session was chosen once more: the user goes on in it. */
  enter(): void;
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
  private readonly stopAt = moveWithArrows(this.list, '[data-key]');
  private readonly actions: SessionListActions;
  private readonly facts: PageFacts;
  private folded = foldedGroupIds(null);
  private foldsLoaded = false;
  private rows = new Map<string, DrawnRow>();
  private readonly pressed = watchPress(this.list, () => this.draw());

  constructor(facts: PageFacts, actions: SessionListActions) {
    this.facts = facts;
    this.actions = actions;
    requireElement('session-new').addEventListener('click', actions.create);
    facts.sessions.follow(() => this.draw());
    facts.activity.follow(() => this.draw());
    facts.shown.follow(() => {
      this.unfoldSelected();
      this.draw();
    });
    setInterval(() => this.draw(), redrawEvery);
  }

  setFolds(saved: string[] | null): void {
    this.folded = foldedGroupIds(saved);
    this.foldsLoaded = true;
    this.unfoldSelected();
    this.draw();
  }

  private get sessions(): SessionSummary[] {
    return this.facts.sessions.value ?? [];
  }

  private get selected(): string | null {
    return this.facts.shown.value.id;
  }

  private isRunning(id: string): boolean {
    return this.facts.activity.value.running.includes(id);
  }

  private isWaiting(id: string): boolean {
    return this.facts.activity.value.waiting.includes(id);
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
    if (!this.facts.sessions.value || this.pressed()) return;
    const focused = this.list.contains(document.activeElement) ? document.activeElement : null;
    const place = focused ? [...this.list.children].indexOf(focused) : -1;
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
    if (focused && !this.list.contains(document.activeElement)) {
      const key = (focused as HTMLElement).dataset.key;
      const next = rows.find(row => row.dataset.key === key) ?? rows[Math.min(place, rows.length - 1)];
      next?.focus({ preventScroll: true });
    }
    if (!this.list.querySelector('[tabindex="0"]'))
      this.stopAt(this.rows.get(this.selected ?? '')?.row ?? this.list.querySelector('[data-key]'));
  }

  /** The row as it stands there, unless it would look or act otherwise now. */
  private keptRow(session: SessionSummary, drawn: Map<string, DrawnRow>): HTMLElement {
    const { id, updatedAt } = session;
    const marks = [id === this.selected, this.isRunning(id), this.isWaiting(id)];
    const state = JSON.stringify([session, marks, relativeTime(updatedAt, Date.now())]);
    const before = drawn.get(id);
    const row = before?.state === state ? before.row : this.row(session);
    this.rows.set(id, { state, row });
    return row;
  }

  private groupHeader({ id, label, items }: SessionGroup): HTMLElement {
    const folded = this.folded.has(id);
    const header = makeButton('session-group fold', groupHeaderText(label, folded, items.length), () => {
      this.fold(id, !folded);
      this.draw();
    });
    header.classList.toggle('folded', folded);
    header.dataset.key = `group-${id}`;
    header.tabIndex = -1;
    header.ariaExpanded = String(!folded);
    header.title = folded ? '눌러서 펴기' : '눌러서 접기';
    return header;
  }

  private row(session: SessionSummary): HTMLElement {
    const { id, title, cwd, open, updatedAt } = session;
    const row = makeElement('div', `session-row option ${open ? 'open' : 'closed'}`);
    row.classList.toggle('selected', id === this.selected);
    row.role = 'option';
    row.ariaSelected = String(id === this.selected);
    row.tabIndex = -1;
    row.title = cwd;
    row.dataset.key = id;

    const about = makeElement('span', 'session-about');
    const marks = sessionBadges(session).map(({ kind, text }) =>
      makeElement('span', `session-mark ${kind}`, text),
    );
    about.append(makeElement('span', 'session-folder', folderName(cwd)), ...marks);
    row.append(
      this.stateMark(session),
      makeElement('span', 'session-title', title || '새 세션'),
      about,
      makeElement('span', 'session-time', relativeTime(updatedAt, Date.now())),
    );
    if (open && !this.isRunning(id)) row.append(this.closeButton(id));
    this.listenToRow(row, session);
    return row;
  }

  private stateMark({ id, open }: SessionSummary): HTMLElement {
    const waiting = this.isWaiting(id);
    const running = this.isRunning(id);
    const mark = makeElement('span', `session-state ${open ? 'open' : 'closed'}`);
    mark.role = 'img';
    mark.ariaLabel = open ? '열림' : '닫힘';
    mark.title = sessionStateTip(open, running, waiting);
    const state = waiting ? 'waiting high' : running ? 'running working' : '';
    if (open) mark.append(makeElement('span', `session-dot dot ${state}`));
    return mark;
  }

  private closeButton(id: string): HTMLElement {
    const button = makeButton('session-close', '×', () => this.actions.close(id));
    button.tabIndex = -1;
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
      if (id === this.selected) this.actions.enter();
      else this.actions.select(id);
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
    const items = sessionMenuItems(session, this.isRunning(session.id));
    openMenu(
      items.map(({ action, text }) => ({ text, action: () => this.act(session.id, action) })),
      { x, y },
    );
  }

  private act(id: string, action: SessionAction): void {
    const session = this.sessions.find(row => row.id === id);
    if (!session || (this.isRunning(id) && action !== 'open')) return;
    if (action !== 'delete') {
      this.actions[action](id);
      return;
    }
    const refusal = deleteRefusal(session, this.facts.activity.value.running.length > 0);
    if (refusal) this.actions.refused(refusal);
    else {
      askToDelete(session.title || '새 세션', () => {
        if (this.facts.activity.value.running.length === 0) this.actions.delete(id);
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

function emptyList(): HTMLElement {
  const empty = makeElement('div', 'sessions-empty empty');
  empty.append(iconElement('tray', 28), makeElement('span', '', '세션이 없습니다'));
  return empty;
}
