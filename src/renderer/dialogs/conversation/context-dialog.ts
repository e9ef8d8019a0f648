/*
 * Asks the engine for a context report of the shown session and draws it when it arrives. Opening
 * puts up a waiting window and sends the request; the answer comes back separately through the
 * `context.view` handler, which opens a window with the same id holding either the facts or an
 * error. The id of the asked session and the first window link the two halves.
 */
import { closeButton, openDialog } from '../../dom/dialog.ts';
import { makeButton, makeElement } from '../../dom/elements.ts';
import { factList } from '../../dom/fact-list.ts';
import type { OutputHandlers } from '../../outputs.ts';
import type { DialogsPage } from '../dialogs.ts';
import { waitingLine } from '../waiting.ts';
import { openCompactDialog } from './compact-dialog.ts';
import { contextRows } from './context-rows.ts';

const id = 'context-dialog';
const title = '컨텍스트와 사용량';

/** Shows what fills the context of the shown session, and what it has cost. */
export function contextDialog({ oru, facts, chat, fields }: DialogsPage): {
  open(): void;
  outputs: OutputHandlers<'context.view'>;
} {
  // The session of the latest request. Opening the window for another session replaces it, so an
  // answer for the earlier one no longer matches.
  let asked: string | null = null;
  let dialog: HTMLDialogElement | null = null;
  return {
    open() {
      const sessionId = facts.shown.value.id;
      if (!sessionId) return;
      asked = sessionId;
      dialog = openDialog({
        id,
        title,
        body: [waitingLine('불러오는 중…')],
        buttons: [closeButton('닫기', 'apart')],
      });
      oru.engine.request({ type: 'context.report', sessionId });
    },
    outputs: {
      'context.view': ({ sessionId, report, error }) => {
        // An answer is dropped when the window has been closed meanwhile, so it does not pop up
        // again by itself, or when it belongs to a session other than the one asked last.
        if (!dialog?.open || sessionId !== asked) return;
        if (!report) {
          const body = [makeElement('p', 'error-line', error ?? '읽지 못했습니다')];
          openDialog({ id, title, body, buttons: [closeButton('닫기', 'apart')] });
          return;
        }
        const { context, usage } = contextRows(report);
        const compact = makeButton('plain', '대화 압축…', () => {
          dialog?.close();
          openCompactDialog({ chat, fields });
        });
        // Decided once, while drawing. If a run begins while the window stands, the button stays
        // enabled, but openCompactDialog asks `possible` again and then opens nothing.
        compact.disabled = !chat.conversation.possible;
        const { folder } = facts.shown.value;
        const memory = makeButton('plain', '메모리 폴더 열기', () => {
          if (folder) void oru.openMemoryFolder(folder);
        });
        memory.disabled = !folder;
        openDialog({
          id,
          title,
          body: [
            makeElement('h3', '', '컨텍스트'),
            factList(context),
            makeElement('h3', '', '사용량'),
            factList(usage),
          ],
          buttons: [compact, memory, closeButton('닫기', 'apart')],
        });
      },
    },
  };
}
