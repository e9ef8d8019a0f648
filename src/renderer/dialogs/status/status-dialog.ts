/*
 * Shows what the shown session works with and what is missing, from two sources: the desktop host
 * and the engine. A check first waits for the host, then asks the engine, whose answer comes
 * through the `status.view` handler and triggers the drawing. Account, mode, sandbox and dispatch
 * are read from the page at that moment. The check can be repeated from the window, and starts
 * again by itself if the engine becomes ready while an answer is outstanding.
 */
import type { HostStatus } from '../../../shared/messages/desktop-api.ts';
import type { StatusReport } from '../../../shared/messages/views.ts';
import { copyText } from '../../dom/copy.ts';
import { closeButton, openDialog } from '../../dom/dialog.ts';
import { makeButton, makeElement } from '../../dom/elements.ts';
import { type Fact, factList } from '../../dom/fact-list.ts';
import { iconElement } from '../../dom/icons.ts';
import type { OutputHandlers } from '../../outputs.ts';
import type { DialogsPage } from '../dialogs.ts';
import { waitingLine } from '../waiting.ts';
import {
  type Check,
  diagnosticsRows,
  instructionsRows,
  type StatusSources,
  statusReportText,
  statusRows,
} from './status-rows.ts';

const id = 'status-dialog';
const title = '상태와 진단';
/**
 * Stands in when the host gives no status, so that the engine's part of the report can still be
 * shown.
 */
const noHost: HostStatus = { version: '—', git: null, system: '—', orgKeyProblem: null };

/** Answers what the shown session works with, and what is missing. */
export function statusDialog({ oru, facts, chat }: DialogsPage): {
  open(): void;
  outputs: OutputHandlers<'status.view'>;
} {
  let dialog: HTMLDialogElement | null = null;
  let host: HostStatus | null = null;
  // True from the start of a check until its answer is taken. It tells an awaited `status.view`
  // from one that nobody waits for, and tells the engine follower whether to ask again.
  let checking = false;
  // Whether the check was started from the button inside the window, which decides where the focus
  // goes after drawing.
  let repeated = false;

  const check = async () => {
    checking = true;
    // Has to be finished before the engine is asked, because the engine's answer draws at once and
    // uses `host`. A failure becomes null instead of ending the check here.
    host = await oru.statusHost().catch(() => null);
    // Unlike the context window, this one also opens without a shown session; the lists that need
    // one then show a hint.
    oru.engine.request({ type: 'status.report', sessionId: facts.shown.value.id });
  };
  facts.engine.follow(state => {
    // Whoever asked while it was starting has been heard by nobody.
    if (state === 'ready' && checking && dialog?.open) void check();
  });

  const draw = (report: StatusReport) => {
    const { account } = facts;
    const mode = chat.mode;
    const sandboxProblem = facts.sandboxProblem.value;
    const { session: dispatch } = facts.dispatch.value;
    // One snapshot for the rows and for the copy button, so the copied text matches what the
    // window shows even if the page has changed since.
    const sources = { report, host: host ?? noHost, account: account.value, mode, sandboxProblem, dispatch };
    // What is there stays until the new is there.
    const again = makeButton('plain', '다시 확인', () => {
      again.disabled = true;
      again.textContent = '확인하는 중…';
      repeated = true;
      void check();
    });
    const buttons = [closeButton(), again, copyButton(sources)];
    const { cwd, memory } = report;
    // Turns close, again, copy into close, memory, again, copy. The class `apart` then goes to
    // whichever button is second: the memory folder if there is one, otherwise the repeat button.
    if (cwd && memory)
      buttons.splice(
        1,
        0,
        makeButton('plain', '메모리 폴더 열기', () => void oru.openMemoryFolder(cwd)),
      );
    buttons[1]!.classList.add('apart');
    openDialog({
      id,
      title,
      body: [
        makeElement('h3', '', '상태'),
        listOr(statusRows(sources), '세션을 고르면 세션 상태가 보입니다.'),
        makeElement('h3', '', '진단'),
        checkList(diagnosticsRows(sources)),
        makeElement('h3', '', '지침과 메모리'),
        listOr(instructionsRows(sources), '세션을 고르면 그 폴더의 지침 파일이 보입니다.'),
      ],
      buttons,
    });
    // Drawing makes a new button in place of the pressed one. Focusing it lets a keyboard user go
    // on from where he was; after a plain opening the focus is left alone.
    if (repeated) again.focus();
    repeated = false;
  };

  return {
    open() {
      const body = [waitingLine('확인하는 중…')];
      dialog = openDialog({ id, title, body, buttons: [closeButton()] });
      repeated = false;
      void check();
    },
    outputs: {
      'status.view': ({ data }) => {
        // The first answer ends the check, so a second one from a repeated request is ignored.
        // After the window is closed none is drawn, and it does not reappear.
        if (!checking || !dialog?.open) return;
        checking = false;
        draw(data);
      },
    },
  };
}

const listOr = (rows: Fact[], hint: string) =>
  rows.length > 0 ? factList(rows) : makeElement('p', 'muted', hint);

function checkList(checks: Check[]): HTMLElement {
  const list = makeElement('ul', 'checks');
  for (const { ok, text } of checks) {
    const row = makeElement('li', ok ? 'good' : 'bad');
    row.append(iconElement(ok ? 'check' : 'xmark', 14), makeElement('span', '', text));
    list.append(row);
  }
  return list;
}

function copyButton(sources: StatusSources): HTMLButtonElement {
  const button = makeButton('plain', '글로 복사', () => {
    // The label reports whether copying worked, and stays that way until the window is drawn
    // again.
    button.textContent = copyText(statusReportText(sources)) ? '복사했습니다' : '복사하지 못했습니다';
  });
  return button;
}
