/*
 * Tests where the keyboard goes after a click, a copy or a return to the window: to the prompt box
 * or to the conversation. The page runs alone, with the tests playing its host: oru.say hands it
 * messages and oru.requests tells what it asked for. Most tests follow one pattern: click
 * somewhere, wait for the box to have the focus, press a key, and then see whether the text, the
 * scroll position or the marking has changed. Every test starts with a long conversation and a
 * draft in the box.
 */
import { beforeEach, expect, test } from 'vitest';
import { answer as allow } from '../../testing/answer.ts';
import { waiting } from '../../testing/waiting.ts';
import { pageForEachTest } from './each-test.ts';
import { question, sessionView, shown, showSessions } from './fixtures.ts';

const oru = pageForEachTest();
/**
 * Sixty of them, numbered from 0 to 59, make the conversation long enough to scroll.
 */
const paragraphs = Array.from({ length: 60 }, (_, at) => `문단 ${at}`);
const answer = [...paragraphs, '[링크](https://example.com)'].join('\n\n');
beforeEach(async () => {
  await showSessions(oru, 'a');
  await oru.say(
    shown(sessionView('a', [{ kind: 'answer', text: `${answer}\n\n\`\`\`\n코드\n\`\`\`\n\n끝 문단` }])),
  );
  // The draft is what the tests watch: a key that goes astray would change or replace it.
  await oru.page.fill('#prompt', '쓰던 글');
});

/** The input method is on only where something can be written. */
const isOn = () => oru.page.evaluate(() => document.activeElement?.id === 'prompt');

// The columns are the title, the place to click and a key pressed beforehand. Shift alone changes
// nothing, so it serves where no key is given.
test.each([
  ['an answer', 'text=끝 문단'],
  ['what was marked', 'text=끝 문단', 'Control+A'],
  ['the session that is shown', '[data-key=a]'],
  ['a button that copies', '.md-code-copy'],
  ['a link', '.md-link'],
])('after a click on %s the input method has the first letter', async (_, place, key = 'Shift') => {
  const { page } = oru;
  await page.click('text=문단 59');
  await page.keyboard.press(key);
  await page.click(place);
  await expect.poll(isOn).toBe(true);
  // The letter has to land behind the draft, even in the row where Control+A came first: nothing
  // marked may be overwritten.
  await page.keyboard.type('!');
  expect(await page.inputValue('#prompt')).toBe('쓰던 글!');
});

test('a click on a button beside the box closes the menu above it, and leaves the focus', async () => {
  const { page } = oru;
  await page.fill('#prompt', '/co');
  const menu = page.locator('#prompt-menu');
  await menu.waitFor();
  await page.click('.session-close');
  expect([await menu.isVisible(), await isOn()]).toEqual([false, true]);
});

const view = () => oru.page.locator('#messages');
/**
 * The newest end of the conversation is at 0, and further up the value is negative. A sign of -1
 * thus means that the view went up, towards older text.
 */
const top = () => view().evaluate(element => element.scrollTop);
const marked = () => oru.page.evaluate(() => document.getSelection()!.toString());
/**
 * A plain click must give the focus back to the box, and one with Shift must not, since it marks
 * text. Waiting for either keeps the next key from arriving too early.
 */
const click = async (place: string, modifiers: 'Shift'[] = []) => {
  await oru.page.click(place, { modifiers });
  await expect.poll(isOn).toBe(modifiers.length === 0);
};

test('beside a draft every key is for the box, wherever the user has clicked', async () => {
  const { page } = oru;
  for (const [key, text] of [
    ['Home', '-'],
    ['Space', '+'],
    ['End', '!'],
  ] as const) {
    await click('text=끝 문단');
    await page.keyboard.press(key);
    await page.keyboard.type(text);
  }
  // Whoever had marked it goes on behind it.
  await page.keyboard.press('Control+A');
  await click('text=끝 문단');
  await page.keyboard.type('?');
  // Home and '-' give '-쓰던 글', Space and '+' give '- +쓰던 글', End adds '!' and the last click '?'.
  // The 0 shows that none of these keys has turned the conversation.
  expect([await page.inputValue('#prompt'), await top()]).toEqual(['- +쓰던 글!?', 0]);
});

test('where an arrow would fetch an earlier prompt it reads on after a click, and the box keeps its others', async () => {
  const { page } = oru;
  await oru.say({ type: 'history.entries', entries: ['첫 질문', '!deploy'] });
  // Two lines, so that an arrow has somewhere to go within the box before it reaches an edge.
  const draft = '하나\n둘';
  await page.fill('#prompt', draft);
  await click('text=끝 문단');
  // The caret starts on the second line. The first ArrowUp moves it to the first line and turns
  // nothing; the next two find no line above and turn the conversation. ArrowDown likewise goes
  // back to the second line first and then turns. PageUp turns at once.
  for (const [key, turned] of [
    ['ArrowUp', 0],
    ['ArrowUp', -1],
    ['ArrowUp', -1],
    ['ArrowDown', 0],
    ['ArrowDown', 1],
    ['PageUp', -1],
    ['ArrowDown', 1],
  ] as const) {
    const before = await top();
    await page.keyboard.press(key);
    // The key is part of the comparison so that a failure names the step.
    expect([key, Math.sign((await top()) - before)]).toEqual([key, turned]);
  }
  expect(await page.inputValue('#prompt')).toBe(draft);

  // What has begun goes on.
  for (const key of ['Home', 'ArrowUp', 'ArrowUp']) await page.keyboard.press(key);
  // Home was for the box, and so are the arrows after it: one goes to the first line, the next
  // fetches the newest entry, which is the last in the list.
  expect(await page.inputValue('#prompt')).toBe('!deploy');
  await click('text=문단 59');
  await page.keyboard.press('ArrowUp');
  // A click in the middle of going through earlier prompts does not end it, so the arrow fetches
  // the one before.
  expect(await page.inputValue('#prompt')).toBe('첫 질문');

  // What waits comes back, as the line above the box says.
  await page.keyboard.press('Enter');
  const { runId } = (await oru.requests()).find(({ type }) => type === 'run.start') as { runId: string };
  // Puts a waiting prompt into the queue of the run that Enter has just started.
  await oru.run(runId, { kind: 'queue', items: [waiting('다음 일')] });
  await page.fill('#prompt', '');
  await click('text=문단 59');
  await page.keyboard.press('ArrowUp');
  // The list must have exactly this length, so ArrowUp asked for the waiting prompt and for
  // nothing else.
  expect(await oru.requests()).toMatchObject([{ type: 'run.queue', op: 'take' }]);
});

// Each row brings the user back to the box in another way, with the draft still in it. The body
// then expects what a click would give: the arrow turns the conversation and leaves the draft
// alone.
test.each<[string, () => Promise<unknown>]>([
  ['a button that copies', () => click('.md-code-copy')],
  [
    'the key for Korean',
    async () => {
      await click('text=끝 문단');
      // Sent as an event of its own, with the code and the name that the key for Korean has in a
      // browser.
      await oru.page.dispatchEvent('#prompt', 'keydown', { code: 'Lang1', key: 'HangulMode' });
    },
  ],
  [
    'an answer to a question',
    async () => {
      // Sends the draft, which starts the run that the questions belong to and leaves the box
      // empty.
      await oru.page.press('#prompt', 'Enter');
      const { runId } = (await oru.requests()).find(({ type }) => type === 'run.start') as { runId: string };
      await oru.run(runId, question('first'));
      await allow(oru.page);
      // Without a draft there is nothing to lose.
      await oru.page.keyboard.press('ArrowUp');
      expect(await oru.page.inputValue('#prompt')).toBe('쓰던 글');
      // Leaves the earlier prompt again, so that the new draft is not part of going through the
      // history.
      await oru.page.keyboard.press('ArrowDown');
      await oru.page.fill('#prompt', '쓰던 글');
      await oru.run(runId, question('next'));
      await allow(oru.page);
    },
  ],
  [
    'a copied word',
    async () => {
      // The position is near the left edge, so the double click marks the first word.
      await oru.page.dblclick('text=끝 문단', { position: { x: 4, y: 8 } });
      await oru.page.keyboard.press('Control+C');
    },
  ],
])('an arrow reads on after %s, too', async (_, act) => {
  const { page } = oru;
  await act();
  await expect.poll(isOn).toBe(true);
  // With an entry to fetch, a wrong turn would show as '!deploy' in the box.
  await oru.say({ type: 'history.entries', entries: ['!deploy'] });
  await page.keyboard.press('ArrowUp');
  expect([await page.inputValue('#prompt'), Math.sign(await top())]).toEqual(['쓰던 글', -1]);
});

test('nor does an earlier prompt take the place of a draft where there is nothing to turn', async () => {
  const { page } = oru;
  // One short line fits into the window, so there is nothing to scroll.
  await oru.say(shown(sessionView('a', [{ kind: 'answer', text: '짧은 답' }])));
  await oru.say({ type: 'history.entries', entries: ['!deploy'] });
  await page.fill('#prompt', '쓰던 글');
  await click('text=짧은 답');
  await page.keyboard.press('ArrowUp');
  expect(await page.inputValue('#prompt')).toBe('쓰던 글');
  // A click into the box itself gives the arrow back its usual task, and the draft does give way.
  await click('#prompt');
  await page.keyboard.press('ArrowUp');
  expect(await page.inputValue('#prompt')).toBe('!deploy');
});

test('while the box is empty the keys that read turn what was clicked, and what is around it', async () => {
  const { page } = oru;
  // More lines than the card's output shows at once, so it scrolls by itself inside the
  // conversation, which scrolls too.
  const preview = Array.from({ length: 99 }, (_, at) => `출력 ${at}`).join('\n');
  const text = { kind: 'answer', text: answer } as const;
  const call = { id: 'c', name: 'PowerShell', summary: 'npm test', isError: true, preview, lines: 99 };
  await oru.say(shown(sessionView('a', [text, { kind: 'tool', ...call }])));
  await page.fill('#prompt', '');
  await page.click('.tool > summary');
  const output = page.locator('.output');
  await output.click();
  await expect.poll(isOn).toBe(true);
  // Gives the direction in which the output and the conversation moved, in this order: [1, 0]
  // means that the output went down and the conversation stayed.
  const turned = async (key: string) => {
    const places = () =>
      Promise.all([output, view()].map(each => each.evaluate(({ scrollTop }) => scrollTop)));
    const before = await places();
    await page.keyboard.press(key);
    return (await places()).map((place, at) => Math.sign(place - before[at]!));
  };
  // The output moves as long as it can. Home takes it to its top, so PageUp and the second Home
  // find nothing left there and turn the conversation around it. Control+End goes to the output
  // again, which now has room below.
  for (const [key, ...which] of [
    ['Space', 1, 0],
    ['End', 1, 0],
    ['ArrowUp', -1, 0],
    ['Home', -1, 0],
    ['PageUp', 0, -1],
    ['Home', 0, -1],
    ['Control+End', 1, 0],
  ] as const)
    expect([key, ...(await turned(key))]).toEqual([key, ...which]);
  // Once a letter stands in the box it is no longer empty, so the space is written and turns
  // nothing.
  await page.keyboard.type('a b');
  expect(await page.inputValue('#prompt')).toBe('a b');

  // Where there is nothing to turn, they are for the box.
  await oru.say({ type: 'history.entries', entries: ['전의 말'] });
  await oru.say(shown(sessionView('a', [{ kind: 'answer', text: '짧은 답' }])));
  await page.fill('#prompt', '');
  await click('text=짧은 답');
  await page.keyboard.press('ArrowUp');
  expect(await page.inputValue('#prompt')).toBe('전의 말');
});

test('what is marked reaches from one click to the next with Shift, and with Ctrl+A all of the conversation', async () => {
  const { page } = oru;
  await click('text=문단 58');
  // The marking begins at the click before and runs down to this one, so the paragraph between
  // them is in it.
  await click('text=끝 문단', ['Shift']);
  expect(await marked()).toContain('문단 59');
  // Beside the conversation there is nothing to mark.
  await click('text=문단 58');
  await page.click('header', { modifiers: ['Shift'] });
  // The box keeps the focus, and what is marked is the draft, not a part of the conversation.
  expect([await isOn(), await marked()]).toEqual([true, '쓰던 글']);
  await page.fill('#prompt', '');
  await click('text=끝 문단');
  await page.keyboard.press('Control+A');
  // No other paragraph contains this text, since '문단 10' differs after the space. Finding it means
  // that the marking goes back to the very first one.
  expect(await marked()).toContain('문단 0');
  await oru.say(shown(sessionView('old', [{ kind: 'answer', text: answer }], { preview: true })));
  // The focus is set without a click, so the keys must read here with no click before them.
  await page.focus('#prompt');
  await page.keyboard.press('ArrowUp');
  expect(await top()).toBeLessThan(0);
  await page.keyboard.press('Control+A');
  expect(await marked()).toContain('문단 0');
});

test('whoever has copied writes next, or reads and marks on from there', async () => {
  const { page } = oru;
  await page.fill('#prompt', '');
  await page.dblclick('text=끝 문단', { position: { x: 4, y: 8 } });
  // Many press it twice.
  for (let times = 0; times < 2; times += 1) {
    await page.keyboard.press('Control+C');
    // The first copy moves the focus to the box; the second is pressed there and has to leave it
    // there.
    await expect.poll(isOn).toBe(true);
  }
  for (const [key, turned] of [
    ['ArrowUp', -1],
    ['Space', 1],
  ] as const) {
    const before = await top();
    await page.keyboard.press(key);
    expect([key, Math.sign((await top()) - before)]).toEqual([key, turned]);
  }
  // The box has the focus by now, yet the marking still reaches from the copied word to this
  // click, with paragraph 59 in between.
  await click('text=문단 58', ['Shift']);
  expect(await marked()).toContain('문단 59');
  await page.dblclick('text=끝 문단', { position: { x: 4, y: 8 } });
  await page.keyboard.press('Control+C');
  await expect.poll(isOn).toBe(true);
  // Extends the copied '끝' to the end of its line. For that the focus has to leave the box again.
  await page.keyboard.press('Shift+End');
  expect([await isOn(), await marked()]).toEqual([false, '끝 문단']);
});

test.each([
  ['Control+C', 'the conversation', 'text=끝 문단'],
  ['Control+Insert', 'the conversation', 'text=끝 문단'],
  ['Control+C', 'the head of the window', '#chat-folder'],
])('%s twice in %s copies nothing that was marked in the box before', async (copy, _, place) => {
  const { page } = oru;
  // Without these permissions the page could not read the clipboard back.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  const copied = () => page.evaluate(() => navigator.clipboard.readText());
  // The text is read before the key is pressed, because copying moves the focus and what is marked
  // then may be different.
  const copyMarked = async () => {
    await page.dblclick(place, { position: { x: 4, y: 8 } });
    const text = await marked();
    await page.keyboard.press(copy);
    await expect.poll(isOn).toBe(true);
    return text;
  };
  // Marks the draft from its end to its start. This is the text that the second copy could take by
  // mistake.
  await page.press('#prompt', 'Shift+Home');
  const text = await copyMarked();
  await page.keyboard.press(copy);
  expect(await copied()).toBe(text);
  // It can still take the place of that.
  await page.keyboard.press('Control+V');
  // The draft was still marked when the focus came back, so pasting replaces it as a whole.
  expect(await page.inputValue('#prompt')).toBe(text);

  await page.fill('#prompt', '쓰던 글');
  await copyMarked();
  // A marking made after the copy is a new one: the last letter of the draft is marked, and
  // copying takes it.
  await page.keyboard.press('Shift+ArrowLeft');
  await page.keyboard.press(copy);
  expect(await copied()).toBe('글');
});

test('whoever has copied from the head of a card writes next, too', async () => {
  const { page } = oru;
  const call = { id: 'c', name: 'Edit', summary: 'a.ts', isError: false, preview: 'Edited', lines: 1 };
  await oru.say(shown(sessionView('a', [{ kind: 'tool', ...call }])));
  const head = page.locator('#messages summary');
  // Here the card's head has the focus itself, unlike a paragraph, and copying must move it to the
  // box all the same.
  await head.focus();
  await head.selectText();
  await page.keyboard.press('Control+C');
  await expect.poll(isOn).toBe(true);
});

test('whoever comes back from another window writes next, unless he has marked something', async () => {
  const { page } = oru;
  // Stands in for the window's return: the event is sent to the page's window by hand.
  const comesBack = () => page.evaluate(() => void dispatchEvent(new Event('focus')));
  await page.click('text=끝 문단');
  // Takes the focus out of the box first, so that only the event can bring it back.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  await comesBack();
  expect(await isOn()).toBe(true);
  await page.dblclick('text=끝 문단', { position: { x: 4, y: 8 } });
  await comesBack();
  // The word stays marked and the box is left without focus, so it can still be copied.
  expect([await isOn(), await marked()]).toEqual([false, '끝']);
});

test('whoever clicks into the box after that has the keys there', async () => {
  const { page } = oru;
  await page.click('text=끝 문단');
  await expect.poll(isOn).toBe(true);
  await page.click('#prompt');
  // After the click into the box these keys edit and turn nothing: Home and Space put a blank in
  // front, End and Space one behind. That is checked just before Control+A marks the draft and 'x'
  // replaces it.
  for (const key of ['Home', 'Space', 'End', 'Space', 'Control+A', 'x']) {
    if (key === 'Control+A') expect(await page.inputValue('#prompt')).toBe(' 쓰던 글 ');
    await page.keyboard.press(key);
  }
  expect(await page.inputValue('#prompt')).toBe('x');
});
