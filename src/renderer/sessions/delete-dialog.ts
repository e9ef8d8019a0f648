import { makeButton, makeElement, requireElement } from '../dom/elements.ts';

const explanation =
  '대화 기록과 하위 에이전트 기록이 휴지통으로 옮겨집니다. 휴지통에서 되살릴 수 있습니다. 작업 폴더의 파일은 그대로입니다.';

/** Asks whether a session may go to the recycle bin. */
export function askToDelete(title: string, confirmed: () => void): void {
  const dialog = requireElement<HTMLDialogElement>('session-delete-dialog');
  const heading = makeElement('h2', '', '이 세션을 지울까요?');
  heading.id = 'session-delete-heading';
  dialog.setAttribute('aria-labelledby', heading.id);
  const cancel = makeButton('plain', '취소', () => dialog.close());
  const remove = makeButton('danger', '휴지통으로 옮기기', () => {
    dialog.close();
    confirmed();
  });
  const buttons = makeElement('div', 'dialog-buttons');
  buttons.append(cancel, remove);
  const name = makeElement('div', 'session-delete-title', title);
  dialog.replaceChildren(heading, name, makeElement('p', '', explanation), buttons);
  dialog.showModal();
  cancel.focus();
}
