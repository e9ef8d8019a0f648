/*
 * Builds the view that renames the shown session and sends a message to another one. Loading fills
 * the sessions together with their labels, picking a row sets the target, and render works out
 * from these which controls can be used. Sending looks the target up again in the present list and
 * goes through the shared status, which also holds the busy flag that render reads. A target on a
 * new device locks the message box until the user trusts that device.
 */
import type { DispatchSession, SendReceipt } from '../../shared/dispatch/records.ts';
import { closeButton } from '../dom/dialog.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import { NewDeviceQuestion } from './new-device.ts';
import { PickList } from './pick-list.ts';
import {
  dispatchAddressText,
  dispatchSentText,
  sessionsHintText,
  splitTitleBody,
  uniqueSessionLabels,
} from './texts.ts';
import {
  type DispatchView,
  headingWith,
  keyOf,
  messageBox,
  reloadButton,
  type ViewPage,
  ViewStatus,
} from './view.ts';

/** The user's sessions wherever they are: what this one is called among them, and a message to another. */
export function sessionsView(page: ViewPage): DispatchView {
  let sessions: DispatchSession[] | null = null;
  // Runs parallel to `sessions`: the label at an index belongs to the session at the same index,
  // so both have to be replaced together.
  let labels: string[] = [];
  // The key of the chosen session and not its index, so the choice holds when a reload brings the
  // list in another order.
  let target: string | null = null;
  const status = new ViewStatus(page, () => view.render());

  const name = makeElement('input');
  Object.assign(name, { type: 'text', maxLength: 64, spellcheck: false });
  name.placeholder = '이 세션의 이름 (비우면 없음)';
  name.ariaLabel = '이 세션의 이름';
  name.value = page.state().session?.agent ?? '';
  const rename = makeElement('form', 'line');
  const submit = makeElement('button', 'plain', '이름 바꾸기');
  rename.append(name, submit);
  rename.addEventListener('submit', event => {
    event.preventDefault();
    void page.ask({ call: 'rename', name: name.value }).then(
      () => {
        const { session } = page.state();
        // The field takes the name that the state reports once the answer is in, which need not be
        // exactly what was typed.
        name.value = session?.agent ?? '';
        status.say(`이름을 바꿨습니다 · ${session ? dispatchAddressText(session) : ''}`);
        // Quiet, because a plain load would clear the success text set just above.
        load(true);
      },
      (error: Error) => status.fail(error.message),
    );
  });

  const list = new PickList('내 활성 세션', key => {
    target = key;
    // Comes before the focus: the box is disabled until a target is drawn, and a disabled field
    // cannot take the focus.
    view.render();
    box.focus();
  });
  const fetchSessions = async () => {
    sessions = await page.ask<DispatchSession[]>({ call: 'sessions' });
    labels = uniqueSessionLabels(sessions, page.listed);
  };
  const load = (quietly = false) =>
    void status.work(async () => {
      try {
        await fetchSessions();
        if (!quietly) status.clear();
      } finally {
        // Also runs when the fetch fails. A target that is gone, or that is this session itself,
        // is dropped, and with no list at all there is no target either.
        if (!sessions?.some(session => !session.isSelf && keyOf(session) === target)) target = null;
      }
    });
  const send = () => {
    const at = sessions?.findIndex(session => keyOf(session) === target) ?? -1;
    // The conditions of the send button are tested again because the message box calls this
    // function too, without going through the button.
    const message = at === -1 || status.busy || box.disabled ? null : splitTitleBody(box.value);
    if (message === null) return;
    const failed = '보내지 못했습니다: ';
    // A string is the reason why the text cannot be sent; otherwise the result holds the message
    // fields that are spread into the call below.
    if (typeof message === 'string') {
      status.fail(failed + message);
      return;
    }
    const { clientKind, sessionId } = sessions![at]!;
    void status.work(async () => {
      const receipt = await page.ask<SendReceipt>({
        call: 'send',
        to: { clientKind, sessionId },
        ...message,
      });
      status.say(dispatchSentText(labels[at]!, receipt));
      // Reached only when the call succeeded, so a message that could not be sent stays in the
      // box.
      box.value = '';
    }, failed);
  };

  const picked = () => sessions?.find(session => keyOf(session) === target);
  // Once the device is trusted the list is fetched again, and the box opens if the target then
  // comes without a new device.
  const question = new NewDeviceQuestion(page, status, fetchSessions);
  const ownCode = makeElement('p', 'muted');
  const hint = makeElement('p', 'muted');
  const box = messageBox('보낼 메시지', () => view.render(), send);
  const reload = reloadButton(() => load());
  const sendButton = makeButton('primary apart', '보내기', send);
  sendButton.title = '고른 세션 하나에 보냅니다 (Ctrl+Enter)';
  const about = makeElement(
    'p',
    'muted',
    '다른 세션이 이 이름으로 요청을 보냅니다. 이 세션에만 쓰고, 세션 기록에 남아 다시 열어도 이 이름을 씁니다. 설정 파일은 바꾸지 않습니다. 이미 받은 요청은 그대로입니다.',
  );

  const inbox = makeButton('plain', '받은 요청…', () => page.open('inbox'));

  const view: DispatchView = {
    title: 'oru-dispatch 세션',
    body: [
      status.address,
      ownCode,
      rename,
      about,
      headingWith('내 활성 세션', reload),
      list.element,
      question.element,
      hint,
      box,
      status.line,
    ],
    buttons: [closeButton(), inbox, sendButton],
    written: [box],
    load,
    render() {
      status.render();
      const rows = (sessions ?? []).map((session, at) => {
        const key = keyOf(session);
        // The own session is shown but fixed, so it can never become the target. Its empty first
        // text fills the place where the others have their ● or ○.
        return session.isSelf
          ? { key, text: ['', `${labels[at]} (이 세션)`], picked: false, fixed: true }
          : { key, text: [key === target ? '●' : '○', labels[at]!], picked: key === target };
      });
      list.show(rows, sessions ? '활성 세션이 없습니다.' : status.missing);
      // Blank only when there is no list and no work going on, as after a failed first load; the
      // list itself then tells what is missing.
      hint.textContent = sessions || status.busy ? sessionsHintText(sessions, target !== null) : '';
      const newDevice = picked()?.newDevice;
      question.show(newDevice);
      const { deviceCode } = page.state();
      ownCode.textContent = deviceCode ? `이 PC의 장치 코드: ${deviceCode}` : '';
      // Has to be set before the send button below, which reads it. With a target, a known device
      // and no work going on, a text of '  ' still leaves the button disabled, because it is empty
      // once trimmed.
      box.disabled = target === null || newDevice !== undefined;
      reload.disabled = status.busy;
      sendButton.disabled = box.disabled || status.busy || box.value.trim() === '';
    },
  };
  return view;
}
