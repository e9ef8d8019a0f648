/*
 * Looks at sessions that are closed and checks what opens them: writing, pasting, Space, Enter or
 * the button, but not moving about. `look` shows a session as a preview, the test then writes into
 * the prompt box, and `asked` tells whether the page wanted to open the session or start a run.
 * The tests play the engine as well: they answer with an opened view or with `refuse`. Until that
 * answer comes the box has to keep what is written without sending it.
 */
import { beforeEach, expect, test } from 'vitest';
import { pageForEachTest } from './each-test.ts';
import { account, session, sessionView, shown, showSessions } from './fixtures.ts';

const oru = pageForEachTest();
const written = () => oru.page.inputValue('#prompt');
const look = (id: string) => oru.say(shown(sessionView(id, [], { preview: true })));
/**
 * Takes the requests made since the last call, so each expectation sees what is new. Requests of
 * other types that came in between are dropped with them.
 */
const asked = async () =>
  (await oru.requests()).filter(({ type }) => /^(session\.open|run\.start)$/.test(type));
const open = (sessionId: string) => ({ type: 'session.open', sessionId });
const refuse = () => oru.say({ type: 'session.view', view: null, error: '다른 창이 쓰고 있습니다' });

/** Types a syllable on a Korean keyboard. What happens before its last key comes in between. */
async function compose(meanwhile = async () => {}): Promise<void> {
  const input = await oru.page.context().newCDPSession(oru.page);
  const press = async (text: string, isEnd = false) => {
    // Browsers report this key and code for a key that an input method has taken, so the page
    // learns the letter only from the composition.
    const key = { key: 'Process', windowsVirtualKeyCode: 229 };
    await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
    // The last key commits the syllable; the ones before only replace the text that is still being
    // composed. `meanwhile` runs after the first of them, when breaking off would leave 'ㅇ'
    // behind.
    if (isEnd) await input.send('Input.insertText', { text });
    else await input.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 });
    await input.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
  };
  await press('ㅇ');
  await meanwhile();
  await press('어');
  await press('어', true);
}

const type = (text: string) => oru.page.keyboard.type(text);
const paste = async (text: string) => {
  await oru.page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await oru.page.evaluate(value => navigator.clipboard.writeText(value), text);
  await oru.page.keyboard.press('Control+v');
};

beforeEach(async () => {
  await showSessions(oru, 'a');
  // Only 'a' is open; 'old' and 'more' are rows of closed sessions.
  const rows = [
    session('a', 'a', { open: true, openOrder: 0 }),
    session('old', '어제'),
    session('more', '더'),
  ];
  await oru.say({ type: 'sessions.rows', sessions: rows });
});

// Each row gives a place to click first, if one is needed, the way the first letters are written
// and the whole text. That first 'g' asks for the session, and 'o on' follows before any answer:
// both parts have to be in the box.
test.each<[string, string, () => Promise<unknown>, string]>([
  ['typed', '', () => type('g'), 'go on'],
  ['composed', '', compose, '어o on'],
  ['pasted', '', () => paste('[v]'), '[v]o on'],
  ['typed at its row', '[data-key=old]', () => type('g'), 'go on'],
  ['typed right after it was opened', '.preview-bar button', () => type('g'), 'go on'],
])('a closed session opens for what is %s, and gets all of it', async (_, place, write, text) => {
  const { page } = oru;
  await look('old');
  if (place) await page.click(place);
  await write();
  await type('o on');
  // There is nobody yet who could take it.
  await page.keyboard.press('Enter');
  // One request to open, although several keys were pressed, and no run for the Enter that came
  // too early. That Enter is not made up for later either: the run starts with the next one.
  expect([await written(), await asked()]).toEqual([text, [open('old')]]);
  await oru.say(shown(sessionView('old')));
  await page.keyboard.press('Enter');
  expect(await asked()).toMatchObject([{ sessionId: 'old', prompt: text }]);
});

test('what is written while a closed session is still on its way opens it, too', async () => {
  const { page } = oru;
  for (const id of ['old', 'more']) {
    await page.click(`[data-key=${id}]`);
    // The row was clicked, but its preview arrives only between the two texts. It must not empty
    // the box or take the text for that of another session.
    await type(`${id} 1`);
    await look(id);
    await type('2');
    expect(await written()).toBe(`${id} 12`);
    expect(await asked()).toContainEqual(open(id));
  }
});

test('a closed session that is only looked at stays closed', async () => {
  const { page } = oru;
  await look('old');
  // Only there the input method is on, and has the first letter.
  const isInBox = () => page.locator('#prompt').evaluate(box => box === document.activeElement);
  expect(await isInBox()).toBe(true);
  await oru.say({ type: 'history.entries', entries: ['전의 말'] });
  const keys = [
    'PageUp',
    'PageDown',
    'ArrowUp',
    'ArrowDown',
    'Home',
    'Control+c',
    'Control+r',
    'Escape',
    'F2',
  ];
  for (const key of [...keys, 'Shift', 'Shift+Tab', 'Tab']) await page.keyboard.press(key);
  expect([await written(), await asked(), await isInBox()]).toEqual(['', [], true]);
  // These two open the session without leaving a space or a line break in the box. The refusal
  // closes the round, so that the second key can ask anew.
  for (const key of ['Space', 'Enter']) {
    await page.keyboard.press(key);
    expect([await written(), await asked()]).toEqual(['', [open('old')]]);
    await refuse();
  }
  // Nobody can see what he opens there.
  await oru.account(account('signedOut'));
  await type('x');
  expect(await asked()).toEqual([]);
});

test('a session that cannot be opened keeps what is written, and can be tried again', async () => {
  const { page } = oru;
  const button = page.getByRole('button', { name: '열기', exact: true });
  await look('old');
  await button.click();
  await refuse();
  // Nothing was written, so the box goes away again, and the focus has to return to the button to
  // keep the keyboard usable.
  expect(await page.isVisible('#composer')).toBe(false);
  expect(await button.evaluate(element => element === document.activeElement)).toBe(true);
  await type('go');
  await refuse();
  await type(' on');
  // The first request is that of the button, the second that of 'go'. After a refusal ' on' is
  // just added to the text; asking again takes the button or Enter.
  expect([await written(), await asked()]).toEqual(['go on', [open('old'), open('old')]]);
  for (const again of [() => button.click(), () => page.press('#prompt', 'Enter')]) {
    await again();
    expect(await asked()).toEqual([open('old')]);
    await refuse();
  }
  await page.click('[data-key=a]');
  await oru.say(shown(sessionView('a')));
  expect(await written()).toBe('');
  await oru.say(shown(sessionView('old')));
  expect(await written()).toBe('go on');
});

test.each([
  ['an older draft', 'old'],
  ['a message that was not sent', 'a'],
])('%s comes into the box without breaking off a syllable', async (_, id) => {
  await oru.say(shown(sessionView(id)));
  await oru.page.fill('#prompt', '전의 글');
  // What puts the earlier text back while a syllable is being composed: for 'old' the opened view,
  // for 'a' a run that was refused. In both cases the text goes above the syllable, which is
  // finished as if nothing had happened.
  let comes = () => oru.say(shown(sessionView(id)));
  if (id === 'a') {
    await oru.page.press('#prompt', 'Enter');
    const { runId } = (await oru.requests()).find(request => request.type === 'run.start')!;
    comes = () => oru.run(runId, { kind: 'done', reason: 'error', error: 'busy', refused: true });
  } else {
    await oru.say(shown(sessionView('a')));
    await look(id);
  }
  await compose(comes);
  await expect.poll(written).toBe('전의 글\n어');
});
