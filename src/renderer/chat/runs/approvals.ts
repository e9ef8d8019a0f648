import type { ApprovalAnswer } from '../../../shared/messages/fields.ts';
import type { RunEvent } from '../../../shared/messages/run-events.ts';
import { announce } from '../../dom/announce.ts';
import { isUserBusy } from '../../dom/focus.ts';
import { refuseHaste } from '../../dom/press.ts';
import type { Composer } from '../composer/composer.ts';
import type { ChatSessionState } from '../session-state.ts';
import type { ChatBase } from '../sessions.ts';
import { inSight } from '../transcript/place.ts';
import { approvalCard, closeApproval } from '../transcript/tools/approval-card.ts';

export type ApprovalsPage = ChatBase & {
  composer: Composer;
};

/** What runs ask the user before they go on, each on a card in the conversation. */
export class Approvals {
  private readonly page: ApprovalsPage;

  constructor(page: ApprovalsPage) {
    this.page = page;
  }

  open(state: ChatSessionState, event: Extract<RunEvent, { kind: 'approval' }>): void {
    const { sessions, request } = this.page;
    const { requestId } = event;
    const answer = (choice: ApprovalAnswer) => {
      if (!state.approvals.has(requestId)) return;
      request({ type: 'approval.answer', requestId, answer: choice });
      this.close(state, requestId, choice);
    };
    const card = approvalCard(event, answer);
    state.approvals.set(requestId, card);
    // Nobody refuses what he has not seen.
    state.denyByEscape.set(requestId, () => (inSight(card) ? answer('deny') : card.scrollIntoView()));
    state.transcript.asked(requestId, event.id);
    state.transcript.append(card);
    if (state === sessions.shown && !isUserBusy()) card.focus({ preventScroll: true });
    else announce(`${this.page.sessions.nameOf(state)}: ${card.ariaLabel}`);
    sessions.changed(state);
    refuseHaste(card);
  }

  /** Without an answer the question has settled itself. */
  close(state: ChatSessionState, requestId: string, answer?: ApprovalAnswer, isRemote = false): void {
    const card = state.approvals.get(requestId);
    if (!card) return;
    state.approvals.delete(requestId);
    state.denyByEscape.delete(requestId);
    state.transcript.answered(requestId);
    const focused = card.contains(document.activeElement);
    closeApproval(card, answer, isRemote);
    if (focused) this.focus();
    this.page.sessions.changed(state);
  }

  /** Puts the user where he goes on: at the oldest open question, or in the prompt box. */
  focus(): void {
    const [card] = this.page.sessions.shown.approvals.values();
    if (card) card.focus();
    else this.page.composer.focus();
  }

  /** Answers the oldest open question with a refusal; false when there is none, or another pane hides it. */
  denyOldest(): boolean {
    const { denyByEscape, transcript } = this.page.sessions.shown;
    const deny = denyByEscape.values().next().value;
    if (!deny || !transcript.list.checkVisibility()) return false;
    deny();
    return true;
  }
}
