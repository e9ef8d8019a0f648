/*
 * Presses keys in the prompt box of a real page and compares its text, its caret and the requests
 * that leave the page. Before each test two sessions are shown and two earlier prompts are given,
 * of which '둘째 질문' is the first that ArrowUp finds. Ordinary keys go through Playwright, while
 * syllables in composition and keys as Windows reports them go through the DevTools protocol.
 * Texts that are pasted come as events made by hand, and the engine's answers are given by the
 * tests themselves.
 */
import { beforeEach, expect, test } from 'vitest';
import type { PageRequest } from '../../src/shared/messages/page-requests.ts';
import { waiting } from '../../testing/waiting.ts';
import { pageForEachTest } from './each-test.ts';
import { sessionView, shown, showSessions, usage } from './fixtures.ts';

const oru = pageForEachTest();
beforeEach(async () => {
  await showSessions(oru, 'a', 'b');
  await oru.say({ type: 'history.entries', entries: ['첫 질문', '둘째 질문'] });
  // Reads what the page asked for during the setup, before the test begins with its own keys.
  await oru.requests();
});

const asked = async <T extends PageRequest['type']>(type: T) =>
  (await oru.requests()).filter(request => request.type === type) as Extract<PageRequest, { type: T }>[];
const written = () => oru.page.inputValue('#prompt');
const caret = () => oru.page.locator('#prompt').evaluate(box => (box as HTMLTextAreaElement).selectionStart);
const press = async (...keys: string[]) => {
  for (const key of keys) await oru.page.keyboard.press(key);
};
const paste = (text: string) =>
  oru.page.evaluate(value => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', value);
    // An event made by a script inserts nothing by itself, so whatever arrives in the box was put
    // there by the page's own handler. It does not bubble either, so it is dispatched on the box.
    const event = new ClipboardEvent('paste', { clipboardData, cancelable: true });
    document.getElementById('prompt')!.dispatchEvent(event);
  }, text);

/**
 * The bits by which the DevTools protocol names held modifiers; 0 is a plain Enter.
 */
const [alt, ctrl, shift] = [1, 2, 8];
// The columns are the name, the text before the syllable, the modifiers, the prompts that must be
// sent and what the box holds at the end. Three presses follow the syllable: with Shift each adds
// a line, hence three line breaks, but in the other cases only the first may have an effect.
test.each<[string, string, number, string[], string]>([
  ['Enter sends', '고쳐 ', 0, ['고쳐 줘'], '쓰던 글'],
  ['Ctrl+Enter sends', '고쳐 ', ctrl, ['고쳐 줘'], '쓰던 글'],
  ['Alt+Enter gives a command to the model', '/cost 고쳐 ', alt, ['/cost 고쳐 줘'], '/쓰던 글'],
  ['Shift+Enter begins a line', '고쳐 ', shift, [], '고쳐 줘\n\n\n'],
  ['Enter takes a file', '@', 0, [], '@줘.md '],
])('%s after a Korean syllable, and held down does no more', async (...given) => {
  const [, text, modifiers, sent, left] = given;
  const { page } = oru;
  // The draft that comes back when it is sent.
  await page.fill('#prompt', left.startsWith('/') ? left : '쓰던 글');
  // ArrowUp leaves the draft behind for an earlier prompt, which is then selected and replaced by
  // the text of the case. That is why the draft can come back after sending.
  await press('ArrowUp', 'Control+a');
  await page.keyboard.insertText(text);
  // Only the case with '@' needs this: the list of files must be there before Enter can take one
  // from it.
  for (const { requestId, cwd } of await asked('mentions.list'))
    await oru.say({ type: 'mentions.paths', requestId, cwd, paths: ['줘.md'], partial: false });
  const keyboard = await page.context().newCDPSession(page);
  await keyboard.send('Input.imeSetComposition', { text: '줘', selectionStart: 1, selectionEnd: 1 });
  // On Windows the press comes for the input method first, and then as if it was held down.
  const pressed = { code: 'Enter', modifiers };
  await keyboard.send('Input.dispatchKeyEvent', {
    ...{ ...pressed, type: 'rawKeyDown', key: 'Process', windowsVirtualKeyCode: 229 },
  });
  // Ends the composition with the finished syllable, between the key that the input method took
  // and the Enter that reaches the page.
  await keyboard.send('Input.insertText', { text: '줘' });
  const enter = { ...pressed, type: 'keyDown', key: 'Enter', windowsVirtualKeyCode: 13 } as const;
  // There is no release in between, and even the first is marked as a repeat, so the page cannot
  // tell a new press by `autoRepeat` alone.
  for (let times = 0; times < 3; times += 1)
    await keyboard.send('Input.dispatchKeyEvent', { ...enter, text: '\r', autoRepeat: true });
  expect((await asked('run.start')).map(({ prompt }) => prompt)).toEqual(sent);
  expect(await written()).toBe(left);
});

test('an Enter that was held down elsewhere before sends nothing, whatever was composed last', async () => {
  const { page } = oru;
  await page.fill('#prompt', '쓰던 글');
  const keyboard = await page.context().newCDPSession(page);
  await keyboard.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', windowsVirtualKeyCode: 229 });
  // Leaving the box and coming back is what differs from the test above: the key that the input
  // method took no longer vouches for the repeated Enter.
  for (const id of ['#attach-image', '#prompt']) await page.focus(id);
  await keyboard.send('Input.dispatchKeyEvent', {
    ...{ type: 'keyDown', key: 'Enter', windowsVirtualKeyCode: 13, text: '\r', autoRepeat: true },
  });
  // The draft must be unchanged as well, so the Enter may not add a line instead of sending.
  expect([await asked('run.start'), await written()]).toEqual([[], '쓰던 글']);
});

test('arrows go from row to row where the box has broken the lines, and lead on from the first and the last', async () => {
  // Contains no line break of its own, so its rows come only from the width of the box.
  const text = '서버가 로그인 요청에 오류 500으로 답합니다. '.repeat(12).trim();
  await oru.page.fill('#prompt', text);
  const carets = [await caret()];
  // Climbs until an earlier prompt replaces the text, noting the caret after each press; the limit
  // of nine ends the loop if that never happens.
  for (; (await written()) === text && carets.length < 9; carets.push(await caret())) await press('ArrowUp');
  expect(await written()).toBe('둘째 질문');
  // More than four entries, the last of which belongs to the earlier prompt, means at least four
  // places within the wrapped text.
  expect(carets.length).toBeGreaterThan(4);
  // Without that last entry the places must already be in falling order, so no press moved the
  // caret forward.
  expect(carets.slice(0, -1)).toEqual(carets.slice(0, -1).toSorted((a, b) => b - a));
  await press('ArrowDown');
  expect(await written()).toBe(text);
  // The caret keeps its column, also over the short last row.
  await press('ArrowUp', 'End', 'ArrowLeft');
  const before = await caret();
  await press('ArrowDown', 'ArrowUp');
  expect([await caret(), await written()]).toEqual([before, text]);
  // At the break the same place of the text is the end of one row and the beginning of the next.
  await press('Control+Home', 'End', 'ArrowUp');
  expect(await written()).toBe('둘째 질문');
  // Now the caret comes to the break from below, at the beginning of the second row, and the same
  // key must only go up to place 0.
  await press('ArrowDown', 'Control+Home', 'ArrowDown', 'Home', 'ArrowUp');
  expect([await caret(), await written()]).toEqual([0, text]);
  // One that was only found is passed with one press.
  await oru.say({ type: 'history.entries', entries: ['첫 질문', text] });
  await oru.page.fill('#prompt', '');
  // The newest entry is now the text of many rows, yet three presses from an empty box are enough
  // to get past it.
  await press('ArrowUp', 'ArrowUp', 'ArrowUp');
  expect(await written()).toBe('첫 질문');
});

test('ArrowUp that is held down stops at the first row of a draft, and runs on through earlier prompts', async () => {
  const { page } = oru;
  const hold = async () => {
    // Playwright marks a further `down` without an `up` as a repeat, so this is one press and four
    // repeats.
    for (let times = 0; times < 5; times += 1) await page.keyboard.down('ArrowUp');
    await page.keyboard.up('ArrowUp');
    return written();
  };
  const draft = '하나\n둘\n셋';
  await page.fill('#prompt', draft);
  // The caret begins at 6, behind the last syllable, and goes over 4 to 1, keeping its column. The
  // presses that are left over must neither move it nor fetch an earlier prompt.
  expect([await hold(), await caret()]).toEqual([draft, 1]);
  // On Windows also the first press comes as if it was held down, when it has ended a Korean syllable.
  const keyboard = await page.context().newCDPSession(page);
  const up = { type: 'rawKeyDown', code: 'ArrowUp' } as const;
  // The caret is still in the first row, where a repeat alone did nothing; after this key the
  // repeated ArrowUp counts as a new press.
  await keyboard.send('Input.dispatchKeyEvent', { ...up, key: 'Process', windowsVirtualKeyCode: 229 });
  await keyboard.send('Input.dispatchKeyEvent', {
    ...{ ...up, key: 'ArrowUp', windowsVirtualKeyCode: 38, autoRepeat: true },
  });
  expect(await written()).toBe('둘째 질문');
  expect(await hold()).toBe('첫 질문');
});

test('an earlier prompt that was rewritten is a draft like any other, together with the one before it', async () => {
  const { page } = oru;
  // Leaves a draft for the prompt before it and changes that one, so that there are two unsent
  // texts: the draft and the rewritten prompt.
  const rewrite = async (draft: string) => {
    await page.fill('#prompt', draft);
    await press('ArrowUp');
    await page.keyboard.type('!');
  };
  await rewrite('');
  // Goes past the rewritten prompt to the oldest; the way back must find it with its '!'.
  await press('ArrowUp', 'ArrowUp');
  expect(await written()).toBe('첫 질문');
  await press('ArrowDown', 'ArrowDown');
  expect(await written()).toBe('둘째 질문!');
  // The unchanged prompt is reached once with the arrow and once by searching, and both must keep
  // the two unsent texts.
  for (const isSearched of [false, true]) {
    await rewrite('쓰던 글');
    await press(isSearched ? 'Control+r' : 'ArrowUp');
    if (isSearched) await page.keyboard.type('둘째');
    // Enter takes what the search has found, while ArrowLeft only moves the caret in what the
    // arrow has found.
    await press(isSearched ? 'Enter' : 'ArrowLeft');
    expect(await written()).toBe('둘째 질문');
    // Also over another session.
    await oru.say(shown(sessionView('b')), shown(sessionView('a')));
    // The draft and the rewritten prompt come back as one text, joined by a line break, in place
    // of the prompt that was only looked at.
    expect(await written()).toBe('쓰던 글\n둘째 질문!');
  }
  // What is sent leaves the rest behind, once.
  await rewrite('쓰던 글');
  await press('ArrowUp', 'Enter');
  expect(await asked('run.start')).toMatchObject([{ prompt: '둘째 질문' }]);
  expect(await written()).toBe('쓰던 글\n둘째 질문!');
  // The same two texts are made again, and this time ArrowDown alone brings them together.
  await rewrite('쓰던 글');
  await press('ArrowDown');
  expect(await written()).toBe('쓰던 글\n둘째 질문!');
});

test('waiting prompts are said to come back with a key only where they do, and their button keeps its press', async () => {
  const { page } = oru;
  await page.fill('#prompt', '질문');
  await press('Enter');
  const [run] = await asked('run.start');
  await oru.run(run!.runId, usage, { kind: 'queue', items: [waiting('다음 일')] });
  const head = () => page.locator('.queue-head > span').innerText();
  expect(await head()).toBe('대기 중 1개 (↑ 고치기 · Ctrl+Enter 바로 보내기)');
  await page.getByRole('button', { name: '바로 보내기' }).hover();
  // The press and the release are separate, with typing in between that changes the head around
  // the button. If the button were replaced by then, the release would not complete a click.
  await page.mouse.down();
  await page.locator('#prompt').focus();
  await page.keyboard.type('글');
  // With text in the box the hint for the arrow is gone, since ArrowUp would not fetch the waiting
  // prompt.
  expect(await head()).toBe('대기 중 1개 (Ctrl+Enter 바로 보내기)');
  await page.mouse.up();
  expect(await asked('run.queue')).toMatchObject([{ op: 'now', text: '글' }]);
  // A loop's prompt is not the user's to change.
  await oru.run(run!.runId, { kind: 'queue', items: [waiting('또 해', 'loop')] });
  // The box is empty again, so the missing hint for the arrow comes from the loop's prompt and not
  // from a draft.
  expect([await written(), await head()]).toEqual(['', '대기 중 1개 (Ctrl+Enter 바로 보내기)']);
});

test('what comes back into the box leaves the caret, and the syllable that is being composed', async () => {
  const { page } = oru;
  await page.fill('#prompt', '일');
  await press('Enter');
  const [run] = await asked('run.start');
  const comesBack = (text: string) => oru.run(run!.runId, { kind: 'queue_taken', items: [waiting(text)] });
  await page.keyboard.type('가나다라');
  // The caret now stands between '나' and '다', and must stay there whatever is put in above.
  await press('ArrowLeft', 'ArrowLeft');
  await comesBack('둘');
  const keyboard = await page.context().newCDPSession(page);
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 });
  await compose('시');
  // Arrives in the middle of a composition, when a change of the box's text could break off the
  // syllable.
  await comesBack('하나');
  await compose('식');
  await page.locator('#prompt').evaluate((box: HTMLTextAreaElement) => {
    // Notes the text 100 ms after the composition has ended, to show that '하나' is held back a
    // little longer even then.
    const look = () => Object.assign(window, { soon: box.value });
    box.addEventListener('compositionend', () => setTimeout(look, 100));
  });
  await keyboard.send('Input.insertText', { text: '식' });
  // Whoever sends what he has written sends nothing else with it.
  await expect.poll(() => page.evaluate('window.soon')).toBe('둘\n가나식다라');
  await expect.poll(written).toBe('하나\n둘\n가나식다라');
  // The '!' lands right behind '식', so the caret was carried along when two lines were put before
  // it.
  await page.keyboard.type('!');
  expect(await written()).toBe('하나\n둘\n가나식!다라');
});

/**
 * Five lines are pasted, which is four more than the first.
 */
const folded = '[Pasted text #1 +4 lines]';
// The columns are the name, what is in the box at first, the key or button that takes it away, and
// the text afterwards. Where that text begins with '봐', the thing stands in the middle of a
// sentence.
test.each<[string, string, string, string]>([
  ['a folded paste', folded, 'Backspace', '봐:  줘'],
  ['a folded paste that went with Ctrl', folded, 'Control+Backspace', '봐:  줘'],
  ['a picture', '[Image #1]', 'Backspace', '봐:  줘'],
  ['a picture that × has taken away', '[Image #1]', '×', '봐:  줘'],
  ['what was written for a file', '@ma', 'Tab', '봐: @src/main.ts 줘'],
  ['what was written for a command', '/co', 'Tab', '/compact '],
  ['the empty box before a suggestion', '', 'Tab', '커밋해 줘'],
])('Ctrl+Z brings back %s', async (_, taken, key, after) => {
  const { page } = oru;
  const image = { mediaType: 'image/png', data: 'AAAA', width: 1, height: 1 } as const;
  const isWithin = after.startsWith('봐');
  const before = isWithin ? `봐: ${taken} 줘` : taken;
  await page.focus('#prompt');
  if (isWithin) await page.keyboard.type('봐:  줘');
  // Two steps back from the end put the caret between the two spaces.
  if (isWithin) await press('ArrowLeft', 'ArrowLeft');
  if (taken === folded) await paste('1\n2\n3\n4\n5');
  else if (taken === '[Image #1]') await paste('/pictures/z.png');
  else await page.keyboard.type(taken);
  const requests = await oru.requests();
  // The page waits for the engine to attach a picture or to list files; each answer carries the
  // `requestId` of its request.
  for (const request of requests) {
    const answer = { requestId: (request as { requestId: string }).requestId };
    if (request.type === 'image.attach')
      await oru.say({ ...answer, type: 'image.attached', name: 'z.png', image, error: null, denied: false });
    if (request.type === 'mentions.list')
      await oru.say({
        ...answer,
        type: 'mentions.paths',
        cwd: request.cwd,
        paths: ['src/main.ts'],
        partial: false,
      });
  }
  if (!taken) await oru.say({ type: 'suggestion.text', sessionId: 'a', text: after, input: 1, output: 1 });
  const state = async () => [await written(), await caret(), await page.locator('.image-chip').count()];
  const [start, chips] = [await state(), taken === '[Image #1]' ? 1 : 0];
  // Text, caret and number of chips together are the state to which Ctrl+Z must return. Within a
  // sentence the caret is two places before the end, in front of ' 줘'.
  expect(start).toEqual([before, before.length - (isWithin ? 2 : 0), chips]);
  if (key === '×') await page.locator('.image-chip button').click();
  else await press(key);
  expect([await written(), await page.locator('.image-chip').count()]).toEqual([after, 0]);
  await page.keyboard.type('!');
  // What was typed since is a step of its own.
  await press('Control+z');
  expect(await written()).toBe(after);
  await press('Control+z');
  expect(await state()).toEqual(start);
  await press('Control+y');
  expect(await written()).toBe(after);
  await press('Control+z', 'Escape', 'Enter');
  const runs = await asked('run.start');
  // A run is expected only for the folded paste and the pictures: without images for the paste,
  // and with the one that came back for a picture.
  expect(runs.map(({ images = [] }) => images.length)).toEqual(isWithin && taken !== '@ma' ? [chips] : []);
});

test('Ctrl+Z ends where the text in the box began, and Ctrl+Y brings back what it took', async () => {
  const { page } = oru;
  const hold = async (key: string) => {
    // Nine presses are more than there are steps, so the result is where undoing or redoing comes
    // to its end.
    for (let times = 0; times < 9; times += 1) await press(key);
    return written();
  };
  await page.focus('#prompt');
  await page.keyboard.type('one two');
  // 'one' is sent and the box is empty again; neither it nor 'two' may come back with Ctrl+Z
  // afterwards.
  await press('Control+Backspace', 'Enter');
  const [run] = await asked('run.start');
  await oru.run(run!.runId, { kind: 'done', reason: 'success', error: null });
  await page.keyboard.type('three ');
  await paste('1\n2\n3\n4\n5');
  const text = await written();
  expect([await hold('Control+z'), await hold('Control+y')]).toEqual(['', text]);
  // What was written after it is not given up for it.
  await hold('Control+z');
  // Writing after undoing gives up the steps that were undone, so Ctrl+Y has nothing to bring back
  // and 'four' stays.
  await paste('four');
  expect(await hold('Control+y')).toBe('four');
  await press('ArrowUp');
  // A prompt that was only fetched has no steps of its own, so neither key changes it or touches
  // the draft behind it.
  expect([await hold('Control+z'), await hold('Control+y')]).toEqual(['one', 'one']);
  await press('ArrowDown');
  expect(await written()).toBe('four');
});
