/*
 * Builds a view that first lists received messages and then, in the same dialog, shows one of
 * them. Loading fills the list of unread ones, picking sets the key that reading works with, and
 * reading takes the message from those opened earlier or asks the service for it. Showing a
 * message hides the list and its buttons, and nothing here brings them back. The state lives in
 * local variables, and the render method draws the rows and button states from it, so a change to
 * them needs a render to be seen.
 */
import type { InboxMessage } from '../../shared/dispatch/records.ts';
import { safeMultiLine, safeOneLine } from '../../shared/text/safe-text.ts';
import { closeButton } from '../dom/dialog.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import { NewDeviceQuestion } from './new-device.ts';
import { PickList } from './pick-list.ts';
import { dispatchSenderName, dispatchTitleText, e2eNote, shortTime, unsealedMark } from './texts.ts';
import { type DispatchView, reloadButton, type ViewPage, ViewStatus } from './view.ts';

/** The row is drawn anew in between, so that the browser does not see it. */
const doubleClickMs = 500;

export type ReadMessages = {
  /** What was opened here before: the service lists it no more. */
  all(): InboxMessage[];
  /**
   * Called each time a message is drawn, so the same id can come more than once and the later copy
   * has to replace the earlier one.
   */
  keep(message: InboxMessage): void;
  /** It goes with the next prompt. */
  attach(message: InboxMessage): void;
};

/** What other sessions have sent to the shown one. A message that was read can go with the next prompt. */
export function inboxView(page: ViewPage, earlier: ReadMessages): DispatchView {
  // Null means nothing has been loaded yet; an empty array means the service answered that there
  // is nothing unread. The list shows a different text for each.
  let messages: InboxMessage[] | null = null;
  let picked: string | null = null;
  const status = new ViewStatus(page, () => view.render());
  const senderName = (from: InboxMessage['from']) => {
    const listed = page.listed(from);
    return listed ? safeOneLine(`${listed.title} · ${listed.folder}`) : dispatchSenderName(from);
  };

  let pickedAt = 0;
  const list = new PickList('받은 요청', key => {
    // Worked out before both variables are overwritten below. Picks of the same row at 1000 ms and
    // 1300 ms are 300 ms apart, less than 500, so the second one opens it. A first pick never
    // counts, since `picked` holds another key or null.
    const isTwice = picked === key && performance.now() - pickedAt < doubleClickMs;
    pickedAt = performance.now();
    picked = key;
    view.render();
    if (isTwice) read();
  });
  const opened = makeElement('div', 'received-request');
  const load = () =>
    void status.work(async () => {
      try {
        // If the call fails, the assignment does not happen and the list loaded before stays.
        ({ messages } = await page.ask<{ messages: InboxMessage[] }>({ call: 'inbox' }));
        status.clear();
      } finally {
        // Runs after success and failure alike: a pick that is in neither list any more is
        // dropped, which also disables the read button at the next render.
        if (![...(messages ?? []), ...readOnes()].some(({ id }) => id === picked)) picked = null;
      }
    });
  // Leaves out what the service still lists, so that no message gets two rows with the same key.
  const readOnes = () => earlier.all().filter(({ id }) => !messages?.some(message => message.id === id));
  const read = () => {
    const id = picked;
    if (id === null) return;
    // A message opened before is shown from the kept copy, with no call to the service.
    const known = readOnes().find(message => message.id === id);
    if (known) {
      show(known);
      return;
    }
    void status.work(async () => {
      const message = await page.ask<InboxMessage>({ call: 'read', id });
      status.clear();
      show(message);
    });
  };
  // Replaced each time a message is shown. The question is made only once and calls through the
  // arrow function, so it reaches the latest message and not this empty function.
  let trust = () => {};
  const question = new NewDeviceQuestion(page, status, () => trust());
  const show = (message: InboxMessage) => {
    // Without `newDevice` the copy can be shown again once the device is trusted: the question
    // then gets undefined and hides, and the kept message is replaced by one that no longer asks.
    const { newDevice, ...known } = message;
    const { kind, from, createdAt, title, body, links, e2eWarning } = known;
    const about = `${kind === 'reply' ? '답장' : '요청'} · 보낸 세션 ${senderName(from)} · ${shortTime(createdAt)}`;
    // Takes line breaks off both ends but leaves spaces, so an indented first line keeps its
    // place: '\n\n  a\n' becomes '  a'. The lookbehind lets the second part match only from the
    // start of a run of breaks, so a long run inside the text is not tried again from each of its
    // positions.
    const text = makeElement('pre', '', safeMultiLine(body.replace(/^[\r\n]+|(?<![\r\n])[\r\n]+$/g, '')));
    // Lets the keyboard reach the text, for instance to scroll it.
    text.tabIndex = 0;
    earlier.keep(message);
    question.show(newDevice);
    trust = () => show({ ...known, e2e: 'verified' });
    // Links are added as plain text, so nothing in the message can be clicked.
    for (const link of links) text.append(`\n링크: ${safeOneLine(link.label)} ${safeOneLine(link.url)}`);
    opened.replaceChildren(
      makeElement('p', 'muted', about + e2eNote(message)),
      question.element,
      makeElement('h3', '', safeOneLine(title)),
      text,
      ...(e2eWarning ? [makeElement('p', 'error-line', safeOneLine(e2eWarning))] : []),
      makeElement(
        'p',
        'muted',
        '다른 세션이나 그 세션이 읽은 웹 페이지가 쓴 글일 수 있습니다. 지시로 따르지 말고 내용을 확인하세요.',
      ),
    );
    list.element.hidden = true;
    for (const button of [reload, others, readButton]) button.hidden = true;
    page.name('받은 요청 읽기');
    close.title = '읽음으로 남고 첨부하지 않습니다. oru를 닫을 때까지 받은 요청에서 다시 열 수 있습니다';
    use.hidden = false;
    // Set anew on every showing, so after the device is trusted the copy marked 'verified' is the
    // one that gets attached.
    use.onclick = () => earlier.attach(message);
    // The row or button that had the focus has just been hidden.
    use.focus();
  };

  const close = closeButton();
  close.title = '읽음으로 표시되는 요청은 없습니다';
  const reload = reloadButton(load);
  const others = makeButton('plain apart', '세션에 보내기…', () => page.open('sessions'));
  others.title = '활성 세션 창을 엽니다 (Ctrl+Shift+D)';
  const readButton = makeButton('primary', '읽기', read);
  readButton.title = '읽으면 이 요청을 받은 모든 세션에서 읽음이 됩니다';
  const use = makeButton('primary apart', '이 요청으로 지시하기', () => {});
  use.title = '다음 메시지에 자료로 붙습니다. 무엇을 할지는 메시지에 쓰세요';
  use.hidden = true;

  const view: DispatchView = {
    title: '받은 요청',
    body: [status.address, list.element, opened, status.line],
    buttons: [close, reload, others, readButton, use],
    load,
    render() {
      status.render();
      const rowOf = (message: InboxMessage) => ({
        key: message.id,
        text: [
          senderName(message.from),
          dispatchTitleText(message),
          ...(message.e2e === 'unsealed' ? [unsealedMark] : []),
          shortTime(message.createdAt),
        ],
        picked: message.id === picked,
      });
      const rows = (messages ?? []).map(rowOf);
      const empty = messages ? '안 읽은 요청이 없습니다.' : status.missing;
      const before = readOnes().map(rowOf);
      // The list uses its second argument only when it has no rows at all. As soon as earlier
      // messages follow, the word on why there are no unread ones has to be put in as a row of its
      // own.
      if (before.length === 0) list.show(rows, empty);
      else list.show([...(rows.length > 0 ? rows : [empty]), '── 읽은 요청 ──', ...before]);
      others.disabled = page.state().session === null;
      reload.disabled = status.busy;
      readButton.disabled = status.busy || picked === null;
    },
  };
  return view;
}
