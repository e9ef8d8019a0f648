/*
 * Keeps the session list in step with the page's facts and reports what the user does there
 * through callbacks. A change of a followed fact, a fold or the timer leads to a full pass of
 * draw, which builds the wanted order of rows and reuses the elements of the pass before by key.
 * An element is redrawn only when its serialized look differs. Because elements outlive the data
 * they were drawn from, their handlers look up the session by id when an event comes. Focus, tab
 * stop and scroll position are put right after the elements are in place.
 */
import type { SessionSummary } from '../../shared/messages/views.ts';
import { moveWithArrows } from '../dom/arrows.ts';
import { makeButton, makeElement, requireElement } from '../dom/elements.ts';
import { catchFocus } from '../dom/focus.ts';
import { iconElement } from '../dom/icons.ts';
import { openMenu } from '../dom/menu.ts';
import { watchPress } from '../dom/press.ts';
import { replaceChanged } from '../dom/replace-changed.ts';
import type { PageFacts } from '../facts.ts';
import { askToDelete } from './delete-dialog.ts';
import {
  deleteRefusal,
  foldedGroupIds,
  groupHeaderText,
  groupSessionsByDate,
  relativeTime,
  type SessionAction,
  type SessionGroup,
  sessionDateGroup,
  sessionMenuItems,
  splitOpenSessions,
} from './rules.ts';
import { drawRow } from './session-row.ts';

/** What stands in the list, by its key, and how it looked when it was drawn. */
type Drawn = Map<string, { state: string; element: HTMLElement }>;

/**
 * The names open, fork, close and delete must match SessionAction, because act uses the action
 * itself to pick the callback.
 */
export type SessionListActions = {
  /** Shows a session without opening it. */
  select(id: string): void;
  /** The shown session was chosen once more: the user goes on in it. */
  enter(id: string): void;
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
  /**
   * Until the saved folds arrive, changes are not reported; otherwise unfolding the shown session
   * at startup would pass on the defaults as if the user had chosen them.
   */
  private foldsLoaded = false;
  private drawn: Drawn = new Map();
  /** The shown session, until its row was brought into sight. */
  private sought: string | null = null;
  /** The shown session, if it stands among the open ones. */
  private openShown: string | null = null;
  /**
   * While pressed() is true, draw returns at once, so a row is not exchanged under the pointer in
   * the middle of a click.
   */
  private readonly pressed = watchPress(this.list, () => this.draw());

  constructor(facts: PageFacts, actions: SessionListActions) {
    this.facts = facts;
    this.actions = actions;
    requireElement('session-new').addEventListener('click', actions.create);
    facts.sessions.follow(() => this.draw());
    facts.activity.follow(() => this.draw());
    facts.proposed.follow(() => this.draw());
    facts.dispatch.follow(() => this.draw());
    let before: string | null = null;
    facts.shown.follow(({ id }) => {
      // Only a change of id asks for scrolling. Other news about the same shown session must not
      // pull the list back after the user has scrolled away.
      if (id !== before) this.sought = id;
      before = id;
      this.unfoldSelected();
      this.draw();
      const row = this.drawn.get(this.selected ?? '')?.element;
      // With focus inside the list the tab stop stays where the user is; otherwise it follows the
      // shown session, so that Tab leads to it.
      if (row && !this.list.contains(document.activeElement)) this.stopAt(row);
    });
    // Relative times and date groups grow old without a change in the facts. Rows that would look
    // the same are left alone by kept.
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
    const { activity, proposed } = this.facts;
    return activity.value.waiting.includes(id) || proposed.value.includes(id);
  }

  private unfoldSelected(): void {
    // Open sessions stand above the date groups and are in sight anyway, so only a closed one
    // needs its group unfolded.
    const session = this.sessions.find(({ id }) => id === this.selected);
    if (session && !session.open) this.fold(sessionDateGroup(session.updatedAt, Date.now()), false);
  }

  private fold(group: string, folded: boolean): void {
    // Stops here when nothing changes, which also avoids a needless report of the folds.
    if (this.folded.has(group) === folded) return;
    if (folded) this.folded.add(group);
    else this.folded.delete(group);
    if (this.foldsLoaded) this.actions.folds([...this.folded]);
  }

  private draw(): void {
    // Null means that the sessions have not come yet; the notice for an empty list waits until
    // they have.
    if (!this.facts.sessions.value || this.pressed()) return;
    const focused = document.activeElement;
    // Taken before the rows are exchanged: the old order is needed below to find a neighbour for a
    // focused row that disappears.
    const stops = this.list.contains(focused) ? this.stops() : [];
    const place = stops.findIndex(stop => stop.contains(focused));
    const { open, recent } = splitOpenSessions(this.sessions);
    const openShown = open.find(({ id }) => id === this.selected)?.id ?? null;
    // One that the user opens moves up to these.
    if (openShown !== this.openShown) this.sought = openShown ?? this.sought;
    this.openShown = openShown;
    // The map is filled again by kept during this pass, so rows that are gone or folded away drop
    // out. When such a row returns, it gets a new element.
    const before = this.drawn;
    this.drawn = new Map();
    const rowOf = (session: SessionSummary) => this.row(session, before);
    const rows: HTMLElement[] = [];
    if (this.sessions.length === 0) rows.push(emptyList());
    if (open.length > 0) rows.push(makeElement('div', 'session-group', '열린 세션'));
    rows.push(...open.map(rowOf));
    for (const group of groupSessionsByDate(recent, Date.now())) {
      rows.push(this.groupHeader(group, before));
      if (!this.folded.has(group.id)) rows.push(...group.items.map(rowOf));
    }
    replaceChanged(this.list, rows);
    this.bringSought();
    // Candidates run from the focused stop to the end, then backwards from it. With stops a, b, c,
    // d and focus in c, the order is c, d, b, a: if c is gone, d gets the focus, and a only if
    // nothing nearer is left.
    if (stops.length > 0 && focused !== document.activeElement) {
      // What had it was moved, or it is gone and its neighbour takes its place.
      const nearest = [...stops.slice(place), ...stops.slice(0, place).reverse()];
      nearest.find(stop => stop.isConnected)?.focus({ preventScroll: true });
      catchFocus();
    }
    // Without an element of tabindex 0 the keyboard could not enter the list. The shown session is
    // preferred, then the first stop, which may be a group header.
    if (!this.list.querySelector('[tabindex="0"]'))
      this.stopAt(this.drawn.get(this.selected ?? '')?.element ?? this.list.querySelector('[data-key]'));
  }

  /** Scrolls no more than the list: in a narrow window the user stays in the conversation. */
  private bringSought(): void {
    // If the row is not there yet, sought keeps its id and a later draw tries again.
    const row = this.drawn.get(this.sought ?? '')?.element;
    if (!row?.isConnected) return;
    this.sought = null;
    const { top, bottom } = row.getBoundingClientRect();
    const view = this.list.getBoundingClientRect();
    // Moves just far enough: a row top at 70 in a view that starts at 100 changes scrollTop by
    // -30, which puts the row at the upper edge.
    if (top < view.top) this.list.scrollTop += top - view.top;
    else if (bottom > view.bottom) this.list.scrollTop += bottom - view.bottom;
  }

  private stops(): HTMLElement[] {
    return [...this.list.querySelectorAll<HTMLElement>('[data-key]')];
  }

  private row(session: SessionSummary, before: Drawn): HTMLElement {
    const { id, updatedAt } = session;
    const state = {
      selected: id === this.selected,
      running: this.isRunning(id),
      waiting: this.isWaiting(id),
      unread: this.facts.dispatch.value.unreadBy[id] ?? 0,
    };
    // The time text is part of the look because it changes with the clock while the session stays
    // the same; without it the row would keep an old time.
    const look = [session, state, relativeTime(updatedAt, Date.now())];
    return this.kept(
      before,
      id,
      look,
      () => this.newRow(id),
      row => {
        drawRow(row, session, state, this.actions.close);
      },
    );
  }

  private groupHeader({ id, label, items }: SessionGroup, before: Drawn): HTMLElement {
    const folded = this.folded.has(id);
    const text = groupHeaderText(label, folded, items.length);
    const make = () =>
      makeButton('session-group fold', '', () => {
        // Reads the fold state at the time of the click. The header element is reused, so the
        // folded value from when it was made may be out of date.
        this.fold(id, !this.folded.has(id));
        this.draw();
      });
    return this.kept(before, `group-${id}`, [text, folded], make, header => {
      header.textContent = text;
      header.classList.toggle('folded', folded);
      header.ariaExpanded = String(!folded);
      header.title = folded ? '눌러서 펴기' : '눌러서 접기';
    });
  }

  /** The element as it stands there; it is drawn anew only when it would look different now. */
  private kept(
    before: Drawn,
    key: string,
    look: unknown,
    make: () => HTMLElement,
    draw: (element: HTMLElement) => void,
  ): HTMLElement {
    const state = JSON.stringify(look);
    const known = before.get(key);
    const element = known?.element ?? make();
    // Set once, when the element is made. Repeating it on later passes would take the tab stop
    // away from the row that holds it.
    if (!known) {
      element.dataset.key = key;
      element.tabIndex = -1;
    }
    // A new element has no known state, so it is drawn here for the first time.
    if (known?.state !== state) draw(element);
    this.drawn.set(key, { state, element });
    return element;
  }

  private newRow(id: string): HTMLElement {
    const row = makeElement('div');
    // The row may live through many updates, so its handlers ask for the current summary; it is
    // undefined once the session has gone.
    const session = () => this.sessions.find(known => known.id === id);
    const select = () => {
      if (id === this.selected) this.actions.enter(id);
      else this.actions.select(id);
    };
    const openClosed = () => {
      const known = session();
      if (known && !known.open && !known.inUse) this.actions.open(id);
    };
    row.addEventListener('click', select);
    row.addEventListener('dblclick', openClosed);
    // Whoever was writing goes on after its menu: here Enter would open the session that he has just closed.
    row.addEventListener('mousedown', event => {
      if (event.button === 2 && document.activeElement?.matches('textarea')) event.preventDefault();
    });
    row.addEventListener('contextmenu', event => {
      event.preventDefault();
      this.openMenu(session(), event.clientX, event.clientY);
    });
    row.addEventListener('keydown', event => {
      // Enter goes on in an open session, or shows it first if it is not selected; a closed one is
      // opened. Space only selects, so a closed session can be looked at without opening it.
      if (event.key === 'Enter') (session()?.open ? select : openClosed)();
      else if (event.key === ' ') select();
      else if (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)) {
        const { left, top, height } = row.getBoundingClientRect();
        // The keyboard gives no pointer position, so the menu opens near the row's left edge at
        // half its height.
        this.openMenu(session(), left + 16, top + height / 2);
      } else return;
      event.preventDefault();
    });
    return row;
  }

  private openMenu(session: SessionSummary | undefined, x: number, y: number): void {
    if (!session) return;
    const items = sessionMenuItems(session, this.isRunning(session.id)).map(({ action, text }) => ({
      text,
      action: () => this.act(session.id, action),
    }));
    openMenu(items, { x, y }, 'menu session-menu');
  }

  private act(id: string, action: SessionAction): void {
    const session = this.sessions.find(row => row.id === id);
    // Checked again on choosing, since the menu may have been built before the session began to
    // run or disappeared.
    if (!session || (this.isRunning(id) && action !== 'open')) return;
    if (action !== 'delete') {
      this.actions[action](id);
      return;
    }
    // Deleting is stricter than the check above: a run in any session refuses it, not just a run
    // in this one.
    const refusal = deleteRefusal(session, this.facts.activity.value.running.length > 0);
    if (refusal) this.actions.refused(refusal);
    else {
      askToDelete(session.title || '새 세션', () => {
        // A run may have started while the question stood open; then the confirmation deletes
        // nothing.
        if (this.facts.activity.value.running.length === 0) this.actions.delete(id);
      });
    }
  }
}

function emptyList(): HTMLElement {
  const empty = makeElement('div', 'sessions-empty empty');
  empty.append(iconElement('tray', 28), makeElement('span', '', '세션이 없습니다'));
  return empty;
}
