import { randomUUID } from 'node:crypto';
import type { ApprovalAnswer } from '../../../shared/messages/fields.ts';
import type { RunEvent } from '../../../shared/messages/run-events.ts';
import type { Question } from '../parts.ts';
import type { RunState } from '../run-state.ts';

export type ApprovalCard = Omit<Extract<RunEvent, { kind: 'approval' }>, 'kind' | 'requestId'>;

type Given = { answer: ApprovalAnswer; isRemote: boolean };
type Waiting = { runId: string; resolve: (given: Given) => void };

/** Cards that wait for the user. There is no time-out: an answer, a stop or the run's end closes them. */
export class Approvals {
  private readonly emit: (runId: string, event: RunEvent) => void;
  private readonly waiting = new Map<string, Waiting>();

  constructor(emit: (runId: string, event: RunEvent) => void) {
    this.emit = emit;
  }

  async ask(
    run: RunState,
    card: ApprovalCard,
    asked: Pick<Question, 'call' | 'grants'>,
  ): Promise<ApprovalAnswer> {
    const { signal } = run.abort;
    if (signal.aborted) return 'deny';
    const requestId = randomUUID().replaceAll('-', '');
    const deny = () => this.answer(requestId, 'deny');
    const { answer, isRemote } = await new Promise<Given>(resolve => {
      this.waiting.set(requestId, { runId: run.id, resolve });
      signal.addEventListener('abort', deny, { once: true });
      this.emit(run.id, { kind: 'approval', requestId, ...card });
      run.parts.tell('toolAsked', { requestId, reason: card.reason, ...asked });
    });
    signal.removeEventListener('abort', deny);
    this.emit(run.id, { kind: 'approval_closed', requestId, ...(isRemote ? { remote: answer } : {}) });
    run.parts.tell('toolAnswered', requestId, answer);
    return answer;
  }

  /** A card that nobody waits for any more is ignored. */
  answer(requestId: string, answer: ApprovalAnswer, isRemote = false): void {
    const waiting = this.waiting.get(requestId);
    this.waiting.delete(requestId);
    waiting?.resolve({ answer, isRemote });
  }

  dropAll(runId: string): void {
    for (const [requestId, waiting] of [...this.waiting]) {
      if (waiting.runId === runId) this.answer(requestId, 'deny');
    }
  }
}
