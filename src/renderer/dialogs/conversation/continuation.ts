import type { PageOutput } from '../../../shared/messages/engine-outputs.ts';
import { isValidRequest, type PageRequest } from '../../../shared/messages/page-requests.ts';
import { workRows } from '../../chat/composer/work-rows.ts';
import type { ChatBase } from '../../chat/sessions.ts';
import { signal } from '../../dom/signal.ts';
import { openSessionOf } from '../../facts.ts';

const continuedSessionTexts = {
  compact: '대화를 새 세션으로 압축했습니다. 이전 세션은 목록에 그대로 있습니다.',
  clear: '대화를 지웠습니다. 지금 세션에서 빈 대화로 이어집니다.',
};
const keptTexts = {
  trash: '이전 대화는 휴지통에 있고, 거기서 되살릴 수 있습니다.',
  list: '이전 대화는 휴지통으로 옮기지 못해 세션 목록에 두었습니다.',
};
const failureTexts = { compact: '새 세션을 만들지 못했습니다', clear: '대화를 지우지 못했습니다' };
export const mostDirective = 4_000;
const tooLong = '압축 지시가 너무 깁니다. 4,000자까지 쓸 수 있습니다.';
const busyText = '대화를 압축하거나 지우는 중입니다. 끝난 뒤 하세요.';

/** The session from which another takes over, and what is said there. */
export type Continued = { from: string; text: string };

export type ContinuationPage = ChatBase & {
  /** One session takes over from another, whether the user sees it or not. */
  tookOver(from: string, to: string): void;
  /** Puts a text back into the prompt box of a session. */
  giveBack(sessionId: string, text: string): void;
  /** What waits for its service there comes back into the box. */
  takeBack(sessionId: string): void;
  /** Says something in a session, at the latest when the user comes back to it. */
  tell(sessionId: string, text: string, className: string): void;
};

const compactRequest = (sessionId: string, directive: string): PageRequest<'session.compact'> => ({
  type: 'session.compact',
  sessionId,
  directive: directive.trim() || null,
});

/** Lets a conversation go on with less behind it: compacted in a new session, or cleared in its own. */
export class Continuation {
  /** The session that is being compacted or cleared. */
  readonly busy = signal<string | null>(null);
  private readonly page: ContinuationPage;
  private readonly showWork = workRows('대화 압축');
  private compacting = false;
  /** What the user has written for the compaction. */
  private written = '';
  private stopped = false;
  /** What to say once the session that takes over is shown. */
  private readonly continued = new Map<string, Continued>();
  /** Sessions that take over from one that the user has left meanwhile. */
  private readonly late = new Set<string>();

  constructor(page: ContinuationPage) {
    this.page = page;
    const { facts } = page;
    facts.engine.follow(state => {
      if (state === 'stopped') this.busy.set(null);
    });
    this.busy.follow(() => this.draw());
    facts.shown.follow(() => this.draw());
  }

  /** The shown session, when its conversation can be compacted or cleared now. */
  get possible(): string | null {
    const isFree =
      this.page.facts.engine.value === 'ready' && !this.busy.value && !this.page.sessions.shown.runId;
    return isFree ? openSessionOf(this.page.facts) : null;
  }

  /** Why the conversation cannot be compacted as somebody has typed; null when it can. */
  refusal(directive: string): string | null {
    if (this.busy.value) return busyText;
    return isValidRequest(compactRequest('any', directive)) ? null : tooLong;
  }

  /** `typed`: by the user, who gets it back if it comes to nothing. */
  compact(directive: string, typed = true): void {
    const sessionId = this.possible;
    if (!sessionId) return;
    this.written = typed ? directive.trim() : '';
    this.begin(compactRequest(sessionId, directive));
  }

  clear(): void {
    const sessionId = this.possible;
    if (sessionId) this.begin({ type: 'session.clear', sessionId });
  }

  /** Of a session that has just taken over, once. */
  takeContinued(sessionId: string): Continued | null {
    const continued = this.continued.get(sessionId) ?? null;
    this.continued.delete(sessionId);
    return continued;
  }

  /** True once for a session that has taken over while the user was looking at another one: he stays there. */
  cameLate(sessionId: string): boolean {
    return this.late.delete(sessionId);
  }

  onContinued({ from, to, cause, error, warning, kept }: PageOutput<'session.continued'>): void {
    const { stopped } = this;
    if (from === this.busy.value) this.busy.set(null);
    if (error || !to) {
      this.page.tell(from, error || failureTexts[cause], stopped ? 'notice' : 'error');
      if (cause === 'compact' && this.written && !stopped)
        this.page.giveBack(from, `/compact ${this.written}`);
      return;
    }
    this.page.tookOver(from, to);
    const texts = [continuedSessionTexts[cause], kept && keptTexts[kept], warning];
    this.continued.set(to, { from, text: texts.filter(Boolean).join(' ') });
    if (this.page.facts.shown.value.id !== from) this.late.add(to);
  }

  private begin(request: PageRequest<'session.compact' | 'session.clear'>): void {
    this.compacting = request.type === 'session.compact';
    this.stopped = false;
    // Before the engine sums it up, or puts it aside.
    this.page.takeBack(request.sessionId);
    this.busy.set(request.sessionId);
    this.page.request(request);
  }

  private stop(sessionId: string): void {
    this.stopped = true;
    this.draw();
    // It is no run, and goes by the id of its session.
    this.page.request({ type: 'run.cancel', runId: sessionId });
  }

  private draw(): void {
    const sessionId = this.busy.value;
    const isSeen = sessionId !== null && sessionId === this.page.facts.shown.value.id;
    const text = this.stopped ? '멈추는 중…' : '멈추기';
    const row = (id: string) => ({
      id,
      text: '대화를 압축하는 중입니다…',
      button: { text, action: () => this.stop(id) },
    });
    this.showWork(isSeen && this.compacting ? [row(sessionId)] : []);
  }
}
