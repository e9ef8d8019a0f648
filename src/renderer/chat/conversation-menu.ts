import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import type { PageRequest } from '../../shared/messages/page-requests.ts';

const continuedSessionTexts = {
  compact: '대화를 새 세션으로 압축했습니다. 이전 세션은 목록에 그대로 있습니다.',
  clear: '대화를 지웠습니다. 지금 세션에서 빈 대화로 이어집니다.',
};
const failureTexts = { compact: '새 세션을 만들지 못했습니다', clear: '대화를 지우지 못했습니다' };

export type ConversationPage = {
  request(request: PageRequest): void;
  /** The shown session when nothing goes on in it. */
  idleSession(): string | null;
  notice(text: string, className?: string): void;
};

/** Lets a conversation go on with less behind it. */
export class ConversationMenu {
  private readonly page: ConversationPage;
  /** The session that is being compacted or cleared. */
  private busy: string | null = null;
  /** What to say once the session that takes over is shown. */
  private readonly continued = new Map<string, string>();

  constructor(page: ConversationPage) {
    this.page = page;
  }

  compact(directive: string): void {
    const sessionId = this.begin();
    if (!sessionId) return;
    this.page.notice('대화를 압축하는 중입니다…');
    this.page.request({ type: 'session.compact', sessionId, directive: directive.trim() || null });
  }

  clear(): void {
    const sessionId = this.begin();
    if (sessionId) this.page.request({ type: 'session.clear', sessionId });
  }

  /** The notice for a session that has just taken over, once. */
  takeContinued(sessionId: string): string | null {
    const notice = this.continued.get(sessionId) ?? null;
    this.continued.delete(sessionId);
    return notice;
  }

  onContinued({ from, to, cause, error, warning }: PageOutput<'session.continued'>): void {
    if (from === this.busy) this.busy = null;
    if (error || !to) this.page.notice(error || failureTexts[cause], 'error');
    else this.continued.set(to, [continuedSessionTexts[cause], warning].filter(Boolean).join(' '));
  }

  private begin(): string | null {
    const sessionId = this.busy ? null : this.page.idleSession();
    this.busy ??= sessionId;
    return sessionId;
  }
}
