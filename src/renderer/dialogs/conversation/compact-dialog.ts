/*
 * Opens the window in which the user may write a directive before the shown conversation is
 * compacted. The session is fixed when the window opens and compared again on the click, because
 * the window can outlast the state it was opened in. The text is registered with the kept fields
 * under that session, and is dropped from there once the compaction is handed to the conversation.
 */
import { closeButton, openDialog } from '../../dom/dialog.ts';
import { makeButton, makeElement } from '../../dom/elements.ts';
import type { DialogsPage } from '../dialogs.ts';
import { mostDirective } from './continuation.ts';

const explanations = [
  '압축한 대화로 새 세션을 만들어 옮깁니다. 같은 폴더·모델·모드이고, 이전 세션은 목록에 남습니다.',
  '지시를 쓰면 바로 요약합니다. 비우면 오래된 도구 출력부터 지우고, 그래도 컨텍스트의 85%를 넘으면 요약합니다.',
];

const notNow = '지금은 이 대화를 압축할 수 없습니다. 실행이 끝난 뒤에 다시 누르세요.';

/** Asks what the summary shall keep, when the conversation can be compacted now. */
export function openCompactDialog({ chat, fields }: Pick<DialogsPage, 'chat' | 'fields'>): void {
  const { conversation } = chat;
  // Null while the engine is not ready, a compaction or clearing is under way, the shown session
  // has a run, or no session is open. Then no window appears.
  const sessionId = conversation.possible;
  if (!sessionId) return;
  const directive = makeElement('textarea');
  directive.rows = 3;
  directive.maxLength = mostDirective;
  directive.ariaLabel = '압축 지시';
  directive.placeholder = '예: 바꾼 파일과 남은 일만 남기세요 (비워도 됩니다)';
  fields.keep(sessionId, 'compact', [directive]);
  const problem = makeElement('p', 'error-line', notNow);
  Object.assign(problem, { role: 'alert', hidden: true });
  const compact = makeButton('primary', '압축', () => {
    // A run may have begun while the user was writing.
    if (conversation.possible !== sessionId) {
      problem.hidden = false;
      return;
    }
    dialog.close();
    fields.forget(sessionId, 'compact');
    conversation.compact(directive.value);
  });
  const dialog = openDialog({
    id: 'compact-dialog',
    title: '대화 압축',
    body: [...explanations.map(text => makeElement('p', 'muted', text)), directive, problem],
    buttons: [closeButton('취소', 'apart'), compact],
  });
}
