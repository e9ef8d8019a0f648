/*
 * Sends the page the list of sessions and single sessions as views. A view is read at once, but
 * sendView holds it back until the earlier lasting ones have gone out, and drops it if it is out
 * of date by then. Failures take the same way as views, so they keep their place in the order.
 */
import { messageOf } from '../../../shared/errors.ts';
import type { EngineOutput } from '../../../shared/messages/engine-outputs.ts';
import type { SessionSummary, SessionView } from '../../../shared/messages/views.ts';
import type { SessionLockRegistry } from '../locks.ts';
import type { SessionState } from '../state.ts';
import type { SessionStore } from '../store.ts';
import type { TranscriptRecord } from '../transcript/records.ts';
import { sessionView, type ViewSources } from './session-view.ts';

export type SessionPageDeps = ViewSources & {
  emit: (output: EngineOutput) => void;
  store: Pick<SessionStore, 'list' | 'unread'>;
  locks: Pick<SessionLockRegistry, 'inUseElsewhere'>;
};

export type ShownSessions = {
  /**
   * Its order becomes openOrder in the list. sendView holds on to this very set while it waits, so
   * its owner has to change it in place: in a new set a close would go unnoticed.
   */
  openIds: ReadonlySet<string>;
  read: (id: string) => Promise<{ state: SessionState; records: TranscriptRecord[] }>;
  /** Why nothing may run in a folder. */
  folderGone: (folder: string) => string | null;
  /** An open session could not be shown. */
  notShown: (id: string) => void;
};

/** What the page hears of the sessions: their list, and one of them whole. */
export class SessionPage {
  private readonly deps: SessionPageDeps;
  private readonly sessions: ShownSessions;
  /**
   * Counts previews too, so that any later request makes a waiting preview out of date.
   */
  private viewsAsked = 0;
  private lastView: Promise<void> = Promise.resolve();

  constructor(deps: SessionPageDeps, sessions: ShownSessions) {
    this.deps = deps;
    this.sessions = sessions;
  }

  sendList(): void {
    const order = [...this.sessions.openIds];
    const sessions = this.deps.store.list().map((meta): SessionSummary => {
      const openOrder = order.indexOf(meta.id);
      return {
        id: meta.id,
        title: meta.title ?? null,
        cwd: meta.cwd,
        updatedAt: meta.updated_at,
        forkedFrom: meta.forked_from ?? null,
        ...(meta.compacted_from ? { compactedFrom: meta.compacted_from } : {}),
        inUse: this.deps.locks.inUseElsewhere(meta.id),
        open: openOrder >= 0,
        openOrder: openOrder >= 0 ? openOrder : null,
      };
    });
    const { unread } = this.deps.store;
    this.deps.emit({ type: 'sessions.rows', sessions, ...(unread.length > 0 ? { unread } : {}) });
  }

  /** The page shows what comes last, so views come in the order in which they were asked for. */
  async sendView(id: string, preview: boolean, notice?: string): Promise<void> {
    const { openIds } = this.sessions;
    this.viewsAsked += 1;
    const asked = this.viewsAsked;
    const earlier = this.lastView;
    // A session that was not open when asked for is still shown; only one that was closed since is
    // dropped.
    const wasOpen = openIds.has(id);
    const sending = this.viewOrFailure(id, preview).then(async send => {
      await earlier;
      // A look at a session is over when the user has gone on, often to open the very same one.
      const over = preview ? asked !== this.viewsAsked : wasOpen && !openIds.has(id);
      if (!over) send(notice);
    });
    // No later view waits for a preview. One that is overtaken finds a higher count and is not
    // sent.
    if (!preview) this.lastView = sending;
    await sending;
  }

  async viewOf(id: string): Promise<SessionView> {
    const { state, records } = await this.sessions.read(id);
    // A lock held elsewhere counts as a run at work, since this window cannot tell whether one is.
    const goesOn = state.running || this.deps.locks.inUseElsewhere(id);
    return sessionView(state, records, goesOn, this.deps);
  }

  fail(error: string): void {
    this.deps.emit({ type: 'session.view', view: null, error });
  }

  /**
   * Reads the view now and returns the step that sends it. An error in reading becomes such a step
   * as well, so it neither jumps the queue nor breaks the chain of promises for the views behind
   * it.
   */
  private async viewOrFailure(id: string, preview: boolean): Promise<(notice?: string) => void> {
    try {
      const view = { ...(await this.viewOf(id)), ...(preview ? { preview } : {}) };
      const gone = this.sessions.folderGone(view.cwd);
      return said => {
        const notice = [said, gone].filter(Boolean).join('\n');
        this.deps.emit({ type: 'session.view', view, error: null, ...(notice ? { notice } : {}) });
      };
    } catch (error) {
      return () => {
        this.fail(`세션을 열지 못했습니다: ${messageOf(error)}`);
        this.sessions.notShown(id);
      };
    }
  }
}
