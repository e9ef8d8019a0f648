/*
 * Shows the title of the session and what becomes of its records, files and terminals; the
 * deletion itself is left to `confirmed`, which is handed on to `askFirst`.
 */
import { makeElement } from '../dom/elements.ts';
import { askFirst } from '../dom/question.ts';

const explanation =
  '대화 기록과 하위 에이전트 기록이 휴지통으로 옮겨집니다. 휴지통에서 되살릴 수 있습니다. 작업 폴더의 파일은 그대로이고, 이 세션의 터미널에서 도는 것은 끝납니다.';

/** Asks whether a session may go to the recycle bin. */
export function askToDelete(title: string, confirmed: () => void): void {
  const question = {
    id: 'session-delete-dialog',
    title: '이 세션을 지울까요?',
    body: [makeElement('p', 'session-delete-title', title), makeElement('p', 'muted', explanation)],
    button: '휴지통으로 옮기기',
  };
  askFirst(question, confirmed);
}
