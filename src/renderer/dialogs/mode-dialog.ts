/*
 * Lets a model recommend a permission mode for the open session and offers to apply it. Opening
 * sends the request and remembers the session in `awaited`; the answer arrives through the
 * `mode.recommendation` handler and replaces the waiting window with an error or the suggestion.
 * Nothing changes until the user presses the button, and the state is then checked once more.
 */
import type { PermissionMode } from '../../shared/messages/fields.ts';
import { permissionModeName } from '../chat/status/modes.ts';
import { closeButton, openDialog, whenClosed } from '../dom/dialog.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import { factList } from '../dom/fact-list.ts';
import { isRunning, openSessionOf } from '../facts.ts';
import type { OutputHandlers } from '../outputs.ts';
import type { DialogsPage } from './dialogs.ts';
import { waitingLine } from './waiting.ts';

const id = 'mode-dialog';
const title = '권한 모드 추천';
const explanation =
  '분류 모델의 판단입니다. 적용하면 이 세션의 모드만 바뀌고 설정에는 남지 않습니다. yolo mode는 추천하지 않습니다.';

/** Asks a model which permission mode fits the shown session, and lets the user take it. */
export function modeRecommendationDialog({ oru, facts, chat }: DialogsPage): {
  open(): void;
  outputs: OutputHandlers<'mode.recommendation'>;
} {
  // The session whose answer is outstanding, or null. While it is set, `open` does nothing, so one
  // request is under way at a time.
  let awaited: string | null = null;

  // The user may take his time over the suggestion. By then he may have moved to another session,
  // or a run may have begun; in both cases a notice says why the mode stays as it is.
  const apply = (sessionId: string, mode: PermissionMode) => {
    if (openSessionOf(facts) !== sessionId) chat.notice('추천받은 세션이 아니라 적용하지 않았습니다.');
    else if (isRunning(facts)) chat.notice('실행 중에는 모드를 바꾸지 않습니다.');
    else {
      chat.applyMode(mode);
      chat.notice(`권한 모드: ${permissionModeName(mode)} (분류기 추천, 이번 세션만)`);
    }
  };

  return {
    open() {
      const sessionId = openSessionOf(facts);
      if (!sessionId || isRunning(facts) || awaited) return;
      awaited = sessionId;
      const dialog = openDialog({
        id,
        title,
        body: [waitingLine('분류 모델에 이 세션을 보이고 추천을 받는 중입니다…')],
        buttons: [closeButton('닫기', 'apart')],
      });
      // Closing the window gives up the request: a late answer finds no matching session and is
      // dropped, and `open` works again. Without this, a request that is never answered would
      // block the command for good.
      whenClosed(dialog, () => {
        awaited = null;
      });
      oru.engine.request({ type: 'mode.recommend', sessionId });
    },
    outputs: {
      'mode.recommendation': ({ sessionId, current, suggestion, error }) => {
        if (sessionId !== awaited) return;
        // Reset before the result is drawn, so a new recommendation can be asked for while this
        // one is still on the screen.
        awaited = null;
        if (!suggestion) {
          const why = error || '알 수 없는 오류';
          const text = `모드 추천을 받지 못했습니다. 아무것도 바꾸지 않았습니다: ${why}`;
          const body = [makeElement('p', 'error-line', text)];
          openDialog({ id, title, body, buttons: [closeButton('닫기', 'apart')] });
          return;
        }
        const { mode, reason } = suggestion;
        // The handler uses `dialog`, which is declared further down. That works because a click
        // can come only after this function has finished.
        const take = makeButton('primary', '이 세션에 적용', () => {
          dialog.close();
          apply(sessionId, mode);
        });
        // There is nothing to apply when the suggestion equals the mode reported with the answer
        // or the one the chat has now. During a run it is disabled too, and stays so until the
        // window is opened anew.
        take.disabled = mode === current || mode === chat.mode || isRunning(facts);
        const rows = [
          { label: '추천', value: permissionModeName(mode), look: 'chosen' },
          { label: '이유', value: reason || '—' },
          { label: '지금', value: permissionModeName(current as PermissionMode) },
        ];
        const dialog = openDialog({
          id,
          title,
          body: [factList(rows), makeElement('p', 'muted', explanation)],
          buttons: [closeButton('닫기', 'apart'), take],
        });
      },
    },
  };
}
