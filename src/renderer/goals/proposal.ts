import { workRows } from '../chat/composer/work-rows.ts';
import { openDialog } from '../dom/dialog.ts';
import { isWriting, makeButton, makeElement, requireElement } from '../dom/elements.ts';
import { isUserBusy } from '../dom/focus.ts';
import { refuseHaste } from '../dom/press.ts';
import { isRunning, openSessionOf } from '../facts.ts';
import type { GoalsPage } from './goals.ts';

const explanation =
  '승인하면 이 목표를 정하고 에이전트가 스스로 이어서 실행합니다. 어떤 권한 모드나 규칙으로도 이 확인을 건너뛰지 않습니다.';

/**
 * Shows the goal that the model proposes in the shown session: above the prompt box for as long as it waits for an
 * answer, and once as a dialog, unless the user is at something else.
 */
export function showGoalProposals({ request, facts }: Pick<GoalsPage, 'request' | 'facts'>): void {
  const showRow = workRows('목표 제안');
  let dialog: HTMLDialogElement | null = null;
  /** What the dialog was opened for, or would have been had the user not been busy. */
  let offered = '';

  const ask = (sessionId: string, objective: string) => {
    const answer = (approve: boolean) => {
      dialog?.close();
      request({ type: 'goal.answer', sessionId, approve });
    };
    dialog = openDialog({
      id: 'goal-proposal-dialog',
      title: '모델이 목표를 제안했습니다',
      body: [makeElement('p', 'muted', explanation), makeElement('p', 'proposed-goal', objective)],
      buttons: [
        makeButton('plain closes', '거절', () => answer(false)),
        makeButton('primary apart', '승인하고 시작', () => answer(true)),
      ],
    });
    dialog.addEventListener('cancel', event => {
      event.preventDefault();
      answer(false);
    });
    // Who has just begun to write means the prompt box: a blank must not become an answer. The offer stays above it.
    dialog.addEventListener('keydown', event => {
      if (!isWriting(event)) return;
      dialog?.close();
      requireElement('prompt').focus();
    });
  };

  const draw = () => {
    const sessionId = openSessionOf(facts);
    const pending = facts.goal.value?.view.pending;
    if (!sessionId || pending?.kind !== 'set') {
      offered = '';
      dialog?.close();
      return showRow([]);
    }
    const { objective } = pending;
    const button = { text: '답하기…', action: () => ask(sessionId, objective) };
    showRow([{ id: 'proposal', icon: 'target', text: `모델이 목표를 제안했습니다: ${objective}`, button }]);
    // While a run goes on its answer is being read.
    if (isRunning(facts) || offered === objective) return;
    offered = objective;
    if (isUserBusy()) return;
    ask(sessionId, objective);
    refuseHaste(dialog!);
  };
  facts.goal.follow(draw);
  facts.activity.follow(draw);
}
