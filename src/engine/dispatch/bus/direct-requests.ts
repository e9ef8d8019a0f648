import type { PlainRecord } from '../../../shared/checks.ts';
import { recordIn, textIn } from '../../../shared/loose-json.ts';
import type { DispatchMessage } from '../groups/messages.ts';
import type { KeptLists } from '../kept-lists.ts';
import { type BusSessionEntry, isCalled, sessionKey } from './registrations.ts';

const mostRequests = 20;
const windowMs = 600_000;

export type DirectRequestDeps = {
  /** Opened and checked, and still unread; null when it is there no more. */
  look(sessionId: string, messageId: string): Promise<DispatchMessage | null>;
  /** Has the session do it; others see it as read from then on. False when somebody was quicker. */
  take(sessionId: string, message: DispatchMessage): boolean;
  /** The session can do nothing else now. */
  running(sessionId: string): boolean;
  /** The session does nothing by itself. */
  off(sessionId: string): boolean;
  tell(sessionId: string, key: string, text: string): void;
  /** The ids of what waits for its run. */
  pending: KeptLists<string>;
  now?: () => number;
};

/** A request straight to one session, which may do it by itself. */
export function isDirectRequest(recipient: BusSessionEntry, summary: PlainRecord): boolean {
  const to = recordIn(summary, 'to');
  const from = recordIn(summary, 'from');
  const { reply } = recordIn(recordIn(summary, 'extensions'), 'execution');
  return (
    summary.kind === 'request' &&
    to.kind === 'session' &&
    isCalled(recipient, to) &&
    !isCalled(recipient, from) &&
    reply !== 'none'
  );
}

/** Requests between the sessions of one computer: a session does them one after the other, when it has nothing else to do. */
export class DirectRequestRunner {
  private readonly deps: DirectRequestDeps;
  private readonly busy = new Set<string>();
  /** Given a request whose run has not begun. */
  private readonly launched = new Set<string>();
  private readonly stamps = new Map<string, number[]>();

  constructor(deps: DirectRequestDeps) {
    this.deps = deps;
  }

  wake(recipient: BusSessionEntry, summary: PlainRecord): void {
    if (!isDirectRequest(recipient, summary)) return;
    const sessionId = recipient.session_id;
    const id = textIn(summary, 'id');
    if (textIn(recordIn(summary, 'e2e'), 'suite') === '') {
      this.deps.tell(sessionId, `direct:${id}`, '서명되지 않은 세션 요청이 와서 실행하지 않습니다');
    } else if (this.mayAsk(sessionId, sessionKey(recordIn(summary, 'from')))) {
      // Also while a run goes on there.
      if (this.deps.off(sessionId)) this.tellOff(sessionId);
      this.deps.pending.add(sessionId, id);
      void this.drain(sessionId);
    }
  }

  /** The session is here, or works by itself again: something may have waited since. */
  resume(sessionId: string): void {
    void this.drain(sessionId);
  }

  /** A run of the session has started or ended. */
  running(sessionId: string, started: boolean): void {
    if (started) this.launched.delete(sessionId);
    else void this.drain(sessionId);
  }

  forget(sessionId: string): void {
    this.deps.pending.forget(sessionId);
    this.launched.delete(sessionId);
  }

  continueAs(from: string, to: string): void {
    this.deps.pending.move(from, to);
    this.forget(from);
    void this.drain(to);
  }

  /** A sender has so many requests in ten minutes, whichever sessions they go to. */
  private mayAsk(sessionId: string, sender: string): boolean {
    const now = (this.deps.now ?? Date.now)();
    const recent = (this.stamps.get(sender) ?? []).filter(time => now - time < windowMs);
    const isAllowed = recent.length < mostRequests;
    if (isAllowed) recent.push(now);
    else {
      const key = `direct:cap:${sender}:${Math.floor(now / windowMs)}`;
      this.deps.tell(sessionId, key, '같은 세션이 10분에 20번을 넘게 요청해 실행하지 않습니다');
    }
    this.stamps.set(sender, recent);
    return isAllowed;
  }

  private tellOff(sessionId: string): void {
    const text =
      '세션 요청이 왔지만 이 세션의 자동 처리가 꺼져 있어 실행하지 않습니다 (/workgroup start로 켭니다)';
    this.deps.tell(sessionId, 'direct:off', text);
  }

  private async drain(sessionId: string): Promise<void> {
    const { deps, busy, launched } = this;
    const { pending } = deps;
    const isTaken = () => launched.has(sessionId) || deps.running(sessionId);
    if (busy.has(sessionId) || isTaken()) return;
    busy.add(sessionId);
    try {
      while (!isTaken()) {
        const next = () => pending.of(sessionId)[0];
        const id = next();
        if (id === undefined) return;
        if (deps.off(sessionId)) return this.tellOff(sessionId);
        const message = await deps.look(sessionId, id).catch(() => null);
        // Nobody has read it yet: what has come in its way meanwhile leaves it so.
        if (isTaken() || deps.off(sessionId) || next() !== id) continue;
        if (message) this.start(sessionId, message);
        pending.set(sessionId, pending.of(sessionId).slice(1));
      }
    } finally {
      busy.delete(sessionId);
    }
  }

  private start(sessionId: string, message: DispatchMessage): void {
    const { deps } = this;
    if (message.e2e !== 'verified') {
      const text = '서명을 확인하지 못한 세션 요청이라 실행하지 않습니다';
      deps.tell(sessionId, `direct:${message.id}`, text);
    } else if (message.kind === 'request' && deps.take(sessionId, message)) {
      this.launched.add(sessionId);
    }
  }
}
