/*
 * Builds the goal dialog's controls once and shows the same ones at each opening. `draw` derives
 * every text and disabled state from the facts and the field; it runs when the goal, the activity
 * or the busy conversation changes, when the user types, and before the dialog opens. The buttons
 * only call the given actions.
 */
import { closeButton, openDialog } from '../dom/dialog.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import { factList, lineOf } from '../dom/fact-list.ts';
import { isRunning, openSessionOf } from '../facts.ts';
import { goalStatusRows } from './goal-texts.ts';
import type { GoalsPage } from './goals.ts';

const texts = {
  about:
    '목표를 정하면 에이전트가 스스로 이어서 실행합니다. 답을 마칠 때마다 도구 없는 별도 검증 호출이 대화 기록의 도구 결과만으로 달성 여부를 판단합니다. 예산을 다 쓰면 인계 요약을 한 번 받고 멈춥니다.',
  none: '이 세션에는 목표가 없습니다.',
  advice:
    '검증기는 에이전트의 말이 아니라 도구 결과를 봅니다. 확인할 방법(실행할 테스트 등)을 목표에 적어 두세요. 예산은 설정의 "목표 토큰 예산"과 설정 파일의 goal.turnBudget·goal.activeTimeMinutes입니다.',
  running:
    '실행 중에는 목표를 정하거나 다시 시작할 수 없습니다. 멈춤은 지금 실행을 멈춥니다. 지우기는 실행이 끝난 뒤 할 수 있습니다.',
};
export const compactingText = '대화를 압축하거나 지우는 동안에는 목표를 바꿀 수 없습니다. 끝난 뒤 하세요.';

export type GoalActions = { pause(): void; resume(): void; clear(): void; set(objective: string): void };

/** The dialog in which the user sees and changes the goal. What he types waits there for its session. */
export function goalDialog(
  { request, facts, chat, fields }: GoalsPage,
  actions: GoalActions,
): { open(): void } {
  // `dialog` is declared further down and is null until the first opening, so this may only run on
  // a press.
  const close = () => dialog?.close();
  const pause = makeButton('plain', '멈춤', actions.pause);
  const resume = makeButton('plain', '다시 시작', () => {
    actions.resume();
    close();
  });
  const clear = makeButton('danger', '지우기', actions.clear);
  const objective = makeElement('textarea');
  objective.rows = 3;
  objective.maxLength = 8_000;
  objective.placeholder = '예: 모든 테스트가 통과하게 고친다. npm test로 확인';
  // The text as it is kept for one session. Each opening puts a new record here, and the handlers
  // write to the one that is current.
  let written = { value: '' };
  const start = makeButton('primary apart', '', () => {
    actions.set(objective.value.trim());
    // Emptied in the kept record too, or the goal just started would be offered again as a draft.
    written.value = '';
    close();
  });
  const state = makeElement('div');
  const buttons = lineOf([pause, resume, clear]);
  const running = makeElement('p', 'muted');

  const draw = () => {
    const view = facts.goal.value?.view;
    const status = view?.record?.status ?? '';
    const sessionId = openSessionOf(facts);
    // The null check matters: with no session open and nothing busy, null would equal null and
    // count as compacting.
    const compacts = sessionId !== null && chat.conversation.busy.value === sessionId;
    const runs = isRunning(facts);
    const held = runs || compacts;
    // Three cases: a goal gives its rows, a told answer without a goal gives the sentence for
    // none, and before anything was told the paragraph stays empty.
    state.replaceChildren(
      status
        ? factList(goalStatusRows(view!))
        : makeElement('p', 'muted', facts.goal.value ? texts.none : ''),
    );
    buttons.hidden = !status;
    pause.disabled = status !== 'active';
    clear.disabled = held;
    // A blocked goal is not among those that can be resumed; a new objective can still replace it.
    resume.disabled = held || !['paused', 'complete', 'impossible'].includes(status);
    objective.ariaLabel = status ? '새 목표 (지금 목표를 바꿉니다)' : '목표';
    start.textContent = status ? '목표 바꾸고 시작' : '목표 정하고 시작';
    start.disabled = held || !sessionId || !objective.value.trim();
    running.hidden = !held;
    // When a run and a compaction coincide, the text about the run is shown.
    running.textContent = runs ? texts.running : compactingText;
    // What was pressed has done its work: the keyboard goes on at the field.
    if (buttons.contains(document.activeElement) && document.activeElement!.matches(':disabled, [hidden] *'))
      objective.focus();
  };
  objective.addEventListener('input', () => {
    written.value = objective.value;
    draw();
  });
  // `follow` calls `draw` at once, while `dialog` below is not initialised yet: `draw` must not
  // touch it.
  facts.goal.follow(draw);
  facts.activity.follow(draw);
  chat.conversation.busy.follow(draw);

  let dialog: HTMLDialogElement | null = null;
  return {
    open() {
      const sessionId = openSessionOf(facts);
      if (!sessionId) return;
      written = { value: '' };
      // The record is handed over before its value is read, so that a text kept for this session
      // can come back into the field.
      fields.keep(sessionId, 'goal', [written]);
      objective.value = written.value;
      // Setting the value by script fires no `input` event, so the buttons have to be brought up
      // to date here.
      draw();
      dialog = openDialog({
        id: 'goal-dialog',
        title: '목표(Goal)',
        body: [
          makeElement('p', 'muted', texts.about),
          state,
          buttons,
          makeElement('hr'),
          objective,
          makeElement('p', 'muted', texts.advice),
          running,
        ],
        buttons: [closeButton(), start],
      });
      request({ type: 'goal.get', sessionId });
    },
  };
}
