/*
 * Presses the real mouse and keys on the page and checks that quick repeats do one thing, while
 * steady clicking goes on to the next. Two helpers make the clicks: one holds the pointer at a
 * fixed spot while engine messages change what lies under it, the other aims anew before each
 * press. The tests play the engine themselves: they read the requests the page made, answer with
 * new state and let the page redraw. Reading the requests also empties them, so each look shows
 * just what happened since the last one, and the tests rely on that.
 */
import type { Locator } from 'playwright-core';
import { beforeEach, expect, test } from 'vitest';
import type { BrowserState } from '../../src/shared/messages/browser.ts';
import type { DesktopApi } from '../../src/shared/messages/desktop-api.ts';
import type { PageOutput } from '../../src/shared/messages/engine-outputs.ts';
import { openSettingsTab } from '../../testing/settings-tab.ts';
import { contextReport } from './dialog-fixtures.ts';
import { dispatchScenes } from './dispatch-scenes.ts';
import { pageForEachTest } from './each-test.ts';
import { model, models, question, session, sessionView, shown, showSessions } from './fixtures.ts';
import { permissions } from './settings-fixtures.ts';

const oru = pageForEachTest();
// Three sessions stand in the list before each test, and the helpers below count on the ids a, b
// and c.
beforeEach(() => showSessions(oru, 'a', 'b', 'c'));

/** The mouse stays where it is, whatever the engine says between the two clicks. */
async function clickTwice(target: Locator, ...between: PageOutput[]): Promise<void> {
  const { mouse } = oru.page;
  // Measured once, before the first press: a message may remove the target in between, and the
  // second press must still land on the same spot. A target that is not visible has no box, and
  // the helper then throws.
  const { x, y, width, height } = (await target.boundingBox())!;
  await mouse.move(x + width / 2, y + height / 2);
  // The count reaches the page as the click's detail, which is how a second press is told from a
  // fresh first one.
  for (const clickCount of [1, 2]) {
    await mouse.down({ clickCount });
    await mouse.up({ clickCount });
    // Delivered after the first release only, so the second press meets the redrawn page.
    if (clickCount === 1) await oru.say(...between);
  }
}

/**
 * All three sessions are listed whatever is passed; the arguments only say which are open. So
 * rows('b', 'c') closes a, and rows() closes all three without emptying the list.
 */
const rows = (...open: string[]): PageOutput => ({
  type: 'sessions.rows',
  sessions: ['a', 'b', 'c'].map(id => session(id, id, { open: open.includes(id) })),
});

async function beforeAnySession(): Promise<void> {
  // Reloading drops the sessions that beforeEach showed. The page then has to hear again that the
  // engine is ready, before the models and the empty list.
  await oru.page.reload();
  await oru.engineState({ kind: 'ready', protocol: 67 });
  await oru.say(models(model('practice-1')), { type: 'sessions.rows', sessions: [] });
}
const openMenu = () => oru.page.click('[data-key=a]', { button: 'right' });
const write = () => oru.page.fill('#prompt', '정리해 줘');

// Each row holds the title, the target, an optional preparation, the messages that arrive between
// the clicks, and the one request that may come of it. In the third row a is closed between the
// clicks, so the second press could hit what moved up into its place.
test.each<[string, string, (() => Promise<void>) | null, PageOutput[], string]>([
  ['the button that sends', '#send', write, [], 'run.start'],
  ['the cross of a session', '.session-close', null, [], 'session.close'],
  ['a cross that makes room for the next', '.session-close', null, [rows('b', 'c')], 'session.close'],
  [
    'a cross that makes room for a closed session',
    '[data-key=b] .session-close',
    null,
    [rows()],
    'session.close',
  ],
  ['a menu above the list', '[role=menuitem]:nth-child(2)', openMenu, [], 'session.close'],
  ['the button for a new session', '#session-new', null, [], 'session.create'],
  ['the button for the first session', '.welcome .primary', beforeAnySession, [], 'session.create'],
])('a double click on %s does one thing', async (_, selector, prepare, between, asked) => {
  await prepare?.();
  // Throws away what the preparation caused, so that only the double click is judged.
  await oru.requests();
  await clickTwice(oru.page.locator(selector).first(), ...between);
  const kinds = (await oru.requests()).map(({ type }) => type);
  // Entries for the prompt history are left out; of the rest there must be exactly one, so a
  // doubled request fails as well as a wrong one.
  expect(kinds.filter(kind => kind !== 'history.add')).toEqual([asked]);
});

test('a double click closes one shell, opens one, and asks once for files', async () => {
  const { page } = oru;
  const tabs = () => page.locator('#shell-tabs .tab').allInnerTexts();
  await page.click('#terminal-toggle');
  await clickTwice(page.locator('#shell-add'));
  expect(await tabs()).toEqual(['셸 1', '셸 2']);
  // A third shell makes a wrong second close visible: with 셸 1 chosen, one close leaves 셸 2 and 셸
  // 3, two would leave a single tab.
  await page.click('#shell-add');
  await page.getByRole('tab', { name: '셸 1' }).click();
  await clickTwice(page.locator('#shell-close'));
  expect(await tabs()).toEqual(['셸 2', '셸 3']);
  // Closing must hand the keyboard to a terminal, not leave it on the button.
  expect(await page.evaluate(() => document.activeElement!.className)).toContain('xterm');

  await page.evaluate(() => Object.assign(window, { picked: ['/home/kim/work/web-shop/a.ts'] }));
  await clickTwice(page.locator('#attach-image'));
  await expect.poll(() => page.inputValue('#prompt')).toBe('@a.ts ');
});

async function clickOn(button: Locator, then?: () => Promise<void>): Promise<void> {
  // Counts 1 to 4 are one unbroken series of clicks. Hovering each time finds the button anew,
  // wherever the last redraw put it, and the callback can play the engine's answer before the next
  // press.
  for (const clickCount of [1, 2, 3, 4]) {
    await button.hover();
    await oru.page.mouse.down({ clickCount });
    await oru.page.mouse.up({ clickCount });
    await then?.();
  }
}

test('whoever clicks on takes away one after the other', async () => {
  const { page } = oru;
  // Stands for the engine's own state. Four clicks take away three things, because the second
  // click is the tail of a double click: here a goes on click 1, b on click 3 and c on click 4.
  const open = new Set(['a', 'b', 'c']);
  await oru.say(rows(...open));
  await clickOn(page.locator('.session-close').first(), async () => {
    for (const request of await oru.requests())
      if (request.type === 'session.close') open.delete(request.sessionId);
    await oru.say(rows(...open));
    // The next press must wait until the page has drawn the new list, or it would aim at a cross
    // that is about to go.
    await expect.poll(() => page.locator('.session-close').count()).toBe(open.size);
  });
  expect([...open]).toEqual([]);

  await page.click('#terminal-toggle');
  // Four more beside the first make five shells; four clicks close three of them, and 셸 4 and 셸 5
  // stay.
  for (let shells = 1; shells < 5; shells += 1) await page.click('#shell-add');
  await page.getByRole('tab', { name: '셸 1' }).click();
  await clickOn(page.locator('#shell-close'));
  expect(await page.locator('#shell-tabs .tab').allInnerTexts()).toEqual(['셸 4', '셸 5']);

  const rules = new Set(['Read(a)', 'Read(b)', 'Read(c)', 'Read(d)']);
  // Built afresh on each call, so it carries the rules that are left at that moment.
  const view = () => permissions({ user: { allow: [...rules], ask: [], deny: [] } });
  await openSettingsTab(page, '권한');
  await oru.say(view());
  const remove = page.getByTitle('이 규칙 지우기');
  await clickOn(remove.first(), async () => {
    for (const request of await oru.requests())
      if (request.type === 'permissions.edit') rules.delete(request.rule);
    await oru.say(view());
    await expect.poll(() => remove.count()).toBe(rules.size);
  });
  expect([...rules]).toEqual(['Read(d)']);
});

test('whoever clicks on stops what he has sent, and answers a question that he has had time to see', async () => {
  const { page } = oru;
  const asked = async () =>
    (await oru.requests()).filter(({ type }) => /^(run|approval)\./.test(type)) as {
      type: string;
      runId: string;
    }[];
  await write();
  await clickOn(page.locator('#send'));
  // Four clicks on the same button give three requests: the first starts the run, the second is
  // swallowed, the third and fourth each ask to cancel.
  const [start, ...stops] = await asked();
  expect(stops.map(({ type }) => type)).toEqual(['run.cancel', 'run.cancel']);
  await page.clock.install();
  await oru.run(start!.runId, question('first'));
  // Lets the first question stand for half a second, so that the first click on it counts.
  await page.clock.runFor(500);
  const allow = page.getByRole('button', { name: '한 번 허용' });
  // A new question comes up under the mouse after each click. Only the first click may answer; the
  // other three fall on a question nobody has had time to read.
  await clickOn(allow.last(), () => oru.run(start!.runId, question('next')));
  expect(await asked()).toMatchObject([{ requestId: 'first' }]);
  await expect
    .poll(async () => {
      // Repeated until enough time has passed for a click to count. Each round sees only its own
      // requests, so the poll ends in the round that brings the answer.
      await allow.last().click({ clickCount: 3 });
      return asked();
    })
    .toMatchObject([{ requestId: 'next' }]);
});

// The number is the time at which a click first counts, followed by the clicks as time and click
// count. A first click counts from 300 ms on, a later one of a series from 500. In the last row
// the click at 360 has count 1 again but follows a count of three, so it still belongs to the
// series and is ignored.
test.each<[string, number, ...[ms: number, clickCount: number][]]>([
  ['a click', 300, [299, 1], [300, 1]],
  ['a double click, and one more,', 500, [299, 1], [499, 2], [500, 3], [501, 4]],
  ['a click that is made again', 500, [299, 1], [500, 2]],
  // The browser counts to three, and begins anew.
  ['one click after the other', 500, [1, 1], [120, 2], [240, 3], [360, 1], [500, 2]],
])('%s counts only %i ms after something else has come under the mouse', async (_, counted, ...clicks) => {
  const { page } = oru;
  const asked = async () =>
    (await oru.requests()).filter(({ type }) => /^run.(?:start|cancel)|^approval/.test(type)) as {
      runId: string;
    }[];
  await page.clock.install();
  // From here the page's time stands still and moves only by runFor, which makes a difference of 1
  // ms testable.
  await page.clock.pauseAt(Date.now() + 60_000);
  await write();
  await page.keyboard.press('Enter');
  const [run] = await asked();
  // Sending emptied the prompt; new text gives the send button something to send once the run is
  // done.
  await write();
  for (const [place, event] of [
    ['.approval .primary', question('q')],
    ['#send', { kind: 'done', reason: 'success', error: null }],
  ] as const) {
    await oru.run(run!.runId, event);
    await page.hover(place);
    let now = 0;
    for (const [at, clickCount] of clicks) {
      // The times in the table are measured from the event, so only the difference is run: 299 and
      // then 201 to arrive at 500.
      await page.clock.runFor(at - now);
      now = at;
      await page.mouse.down({ clickCount });
      await page.mouse.up({ clickCount });
      // Nor does it take the focus to an answer.
      const focused = await page.evaluate(() => document.activeElement!.id);
      // The time is compared with itself only so that a failure names the click. Once the counted
      // click is through, the later ones must again bring nothing.
      expect([at, (await asked()).length, focused]).toEqual([at, at === counted ? 1 : 0, 'prompt']);
    }
  }
});

test.each<[string, () => Promise<unknown>]>([
  ['a dialog', () => oru.page.keyboard.press('Control+,')],
  ['the menu of a session', () => oru.page.click('[data-key=b]', { button: 'right' })],
  ['the commands', () => oru.page.keyboard.type('/')],
  ['the search for earlier prompts', () => oru.page.keyboard.press('Control+R')],
])('Escape pressed twice closes %s, and refuses nothing behind it', async (_, open) => {
  const { page } = oru;
  await write();
  await page.keyboard.press('Enter');
  const { runId } = (await oru.requests()).find(({ type }) => type === 'run.start') as { runId: string };
  const answers = async () => (await oru.requests()).filter(({ type }) => type === 'approval.answer');
  await open();
  // The question arrives while the other thing is still open above it. The first Escape closes
  // that thing, and the second must not reach the question.
  await oru.run(runId, question('q'));
  for (const _time of [1, 2]) await page.keyboard.press('Escape');
  expect(await answers()).toEqual([]);
  // A later Escape does refuse, so the question was held back for a while and not made deaf to the
  // key.
  await expect
    .poll(async () => {
      await page.keyboard.press('Escape');
      return answers();
    })
    .toMatchObject([{ requestId: 'q', answer: 'deny' }]);
});

test('Escape pressed twice refuses one question, not the next one behind it', async () => {
  const { page } = oru;
  await write();
  await page.keyboard.press('Enter');
  const { runId } = (await oru.requests()).find(({ type }) => type === 'run.start') as { runId: string };
  for (const id of ['first', 'next']) {
    await oru.run(runId, question(id));
    // Pressed right after each question appears. The first is refused; the press for the next
    // follows too closely and must leave it unanswered, hence a single entry.
    await page.keyboard.press('Escape');
  }
  const answers = (await oru.requests()).filter(({ type }) => type === 'approval.answer');
  expect(answers).toMatchObject([{ requestId: 'first', answer: 'deny' }]);
});

test('a double click opens a link, a page and a folder once, and a list without choosing from it', async () => {
  const { page } = oru;
  await page.evaluate(() => {
    // This is the page's own desktop interface, not the test's handle of the same name. Its calls
    // are replaced with ones that note what was asked, in order.
    const { oru } = window as unknown as { oru: DesktopApi };
    const { browser } = oru;
    const state = { url: 'http://localhost:3000/', address: '', title: '', loading: false, failure: null };
    browser.get = async sessionId => ({ sessionId, ...state }) as BrowserState;
    const asked: string[] = [];
    Object.assign(window, { asked });
    browser.nav = (_, way) => void asked.push(way);
    window.open = url => void asked.push(String(url)) as never;
    oru.openMemoryFolder = async () => void asked.push('memory');
  });
  await oru.say(shown(sessionView('b', [{ kind: 'answer', text: '[문서](https://example.com/)' }])));
  await clickTwice(page.getByRole('link', { name: '문서' }));
  await page.click('#browser-toggle');
  // Waits for the button to be enabled, which needs the page's address from the replaced get.
  await clickTwice(page.locator('#browser-reload:enabled'));
  await page.locator('#chat-status button').first().click();
  await oru.say({ type: 'context.view', sessionId: 'b', report: contextReport, error: null });
  await clickTwice(page.getByRole('button', { name: '메모리 폴더 열기' }));
  await page.keyboard.press('Escape');
  expect(await page.evaluate('asked')).toEqual(['https://example.com/', 'reload', 'memory']);

  await dispatchScenes.personas!(oru);
  await clickTwice(page.locator('#persona-menu .option', { hasText: '품질' }));
  // The first click leads on to a further list under the mouse; the second must not choose from
  // it.
  expect(await oru.requests()).toEqual([]);
  await page.locator('#persona-menu', { hasText: 'verifier' }).waitFor();
});

test('after a double click the keyboard goes on where one click leads', async () => {
  const { page } = oru;
  await write();
  await clickTwice(page.locator('#send'));
  // Typed without focusing anything, so the text reaches the prompt only if the double click left
  // the focus there.
  await page.keyboard.type('그리고 ');
  await page.click('#conv-menu-open');
  await clickTwice(page.getByRole('menuitem', { name: '목표(Goal)…' }));
  await page.keyboard.type('모든 시험');
  expect(await page.locator('#goal-dialog textarea').inputValue()).toBe('모든 시험');
  await page.keyboard.press('Escape');
  // Gives the dialog a place to return the focus to when it is closed.
  await page.focus('#prompt');
  await page.keyboard.press('Control+Shift+G');
  await clickTwice(page.locator('#goal-dialog .closes'));
  await page.keyboard.type('이것도');
  expect(await page.inputValue('#prompt')).toBe('그리고 이것도');
});

test('what a double click opens, folds or switches on stays so, and beside all that it marks a word', async () => {
  const { page } = oru;
  await clickTwice(page.locator('#terminal-max'));
  expect(await page.locator('#send').isVisible()).toBe(false);
  // Brings the rest of the page back, for the steps below need the controls that the large
  // terminal hides.
  await clickTwice(page.locator('#terminal-max'));
  await clickTwice(page.locator('#browser-toggle'));
  expect(await page.locator('#browser-pane').isVisible()).toBe(true);
  await clickTwice(page.locator('#conv-menu-open'));
  await page.getByRole('menuitem', { name: '목표(Goal)…' }).waitFor();
  await page.keyboard.press('Escape');
  await oru.say(rows('a'));
  const fold = page.locator('.session-group.fold');
  await clickTwice(fold);
  // One click folds the group; a second that counted would unfold it again and leave true.
  await expect.poll(() => fold.getAttribute('aria-expanded')).toBe('false');
  await clickTwice(page.locator('#chat-mode'));
  await page.locator('#chat-mode:open').waitFor();
  await page.keyboard.press('Escape');
  const tab = await openSettingsTab(page, 'MCP');
  await clickTwice(tab.locator('summary').first());
  const box = tab.getByRole('checkbox').first();
  await clickTwice(box);
  // Two counted clicks would cancel each other out and leave the box unchecked.
  expect(await box.isChecked()).toBe(true);
  await page.keyboard.press('Escape');
  await clickTwice(page.getByText('무엇을 할까요?'));
  // Outside the controls a double click must keep its usual meaning and select a word.
  expect(await page.evaluate(() => String(getSelection()))).not.toBe('');

  const call = { id: 'c', name: 'PowerShell', summary: 'lint', isError: true, preview: '', lines: 0 };
  await oru.say(shown(sessionView('a', [{ kind: 'tool', ...call }])));
  const row = page.getByText('lint');
  const isOpen = () => page.locator('.tool').evaluate(tool => (tool as HTMLDetailsElement).open);
  // Near the left edge, so that the pointer is on the word itself. The row must open once and the
  // word be marked as well.
  await row.dblclick({ position: { x: 4, y: 8 } });
  expect([await isOpen(), await page.evaluate(() => String(getSelection()).trim())]).toEqual([true, 'lint']);
  // The next click folds it, whatever is marked there.
  await row.click();
  expect(await isOpen()).toBe(false);
});
