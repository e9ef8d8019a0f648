/*
 * Drives the page as a user does, with keyboard and mouse, and checks the list of sessions, the
 * tabs of the shells, the browser pane and how the window is divided. The tests bring the page to
 * open sessions with `showSessions` and let the engine speak through `oru`. Those that watch the
 * host call `withHost` before that, because it loads the page anew. `asked` and `oru.requests`
 * empty what they return, so an expectation covers what has happened since the last call.
 */
import { expect, test } from 'vitest';
import type { BrowserState } from '../../src/shared/messages/browser.ts';
import type { DesktopApi } from '../../src/shared/messages/desktop-api.ts';
import { waiting } from '../../testing/waiting.ts';
import { pageForEachTest } from './each-test.ts';
import {
  editDiff,
  longAnswer,
  model,
  models,
  session,
  sessionView,
  shown,
  showSessions,
  usage,
} from './fixtures.ts';
import { spilledTexts } from './spilled.ts';

/**
 * The object is filled anew before each test, so `page` has to be taken out of it inside a test
 * and not here.
 */
const oru = pageForEachTest();

/**
 * What `withHost` leaves on the window as `host`, for the tests to reach from outside.
 */
type Recorded = {
  calls: unknown[][];
  exit(end: { id: number; exitCode: number }): void;
  /** The browser of the session says how it is now. */
  browse(changes: Partial<BrowserState>): void;
};

/** Loads the page anew with a host that remembers what was asked of its shells, and in which the user prefers `fonts`. */
async function withHost(fonts?: { family: string; size: number }): Promise<void> {
  await oru.page.addInitScript(font => {
    // This builds on the `oru` that the harness puts on the window, so it needs the script of the
    // harness to have run before it.
    const { terminal, browser, prefs } = (window as unknown as { oru: DesktopApi }).oru;
    const calls: unknown[][] = [];
    const exits: ((end: { id: number; exitCode: number }) => void)[] = [];
    // Lays the changes over what `get` gives and tells the page. The state is that of session `a`,
    // so tests that use this have to show `a`.
    const browse = (changes: Partial<BrowserState>) =>
      void browser.get('a').then(now => tell({ ...now!, ...changes }));
    // Does nothing until the page registers. A later listener takes the place of the one before.
    let tell: (state: BrowserState) => void = () => {};
    browser.onState = listener => {
      tell = listener;
    };
    const host: Recorded = { calls, exit: end => exits.map(listener => listener(end)), browse };
    Object.assign(window, { host });
    // Each of these now just notes its name and arguments, so starting shell 1 is kept as
    // `['start', 1, ...]`.
    for (const name of ['start', 'input', 'resize', 'stop'] as const)
      terminal[name] = (...values: unknown[]) => void calls.push([name, ...values]);
    terminal.onExit = listener => exits.push(listener);
    for (const name of ['place', 'tookOver', 'close'] as const)
      browser[name] = (...values: unknown[]) => void calls.push([name, ...values]);
    const state = { url: 'http://localhost:3000/', address: 'localhost:3000', title: 'shop' };
    // Every session has the same page open in its browser. Without this the harness would answer
    // `null`, and there would be no state for `browse` to change.
    browser.get = async sessionId => ({ sessionId, ...state, loading: false, failure: null }) as BrowserState;
    // `set` of the harness stores before it returns, so the page's own script already finds the
    // fonts when it starts.
    if (font) void prefs.set({ chatFont: font, terminalFont: font });
  }, fonts);
  // The script takes effect at the next load. The reload also forgets what the engine has said, so
  // sessions have to be shown after this and not before.
  await oru.page.reload();
}

/** What the page asked of the host since the last call. */
const asked = (...names: string[]) =>
  oru.page.evaluate(wanted => {
    const { calls } = (window as unknown as { host: Recorded }).host;
    // The list is emptied as a whole, so calls with other names are dropped as well. `asked()`
    // without names just clears it.
    return calls.splice(0).filter(([name]) => wanted.includes(name as string));
  }, names);

/** The id of what has the focus, the key of its row, or its text. */
const focused = () =>
  oru.page.evaluate(() => {
    const at = document.activeElement as HTMLElement;
    // The terminal takes its keys in an element inside `.xterm`, which has no useful name of its
    // own. `||` passes over an empty key or id as well as a missing one.
    return at.closest('.xterm') ? 'terminal' : at.dataset.key || at.id || at.textContent;
  });
/**
 * Returns what has the focus after the last key, so that a step and its result fit on one line.
 */
const press = async (...keys: string[]) => {
  for (const key of keys) await oru.page.keyboard.press(key);
  return focused();
};

test('with the keyboard alone: sessions, their menus, the panes and the tabs of the terminal', async () => {
  const { page } = oru;
  await showSessions(oru, 'a', 'b');
  await page.focus('#session-new');
  await press('Enter');
  await expect.poll(() => oru.requests()).toMatchObject([{ type: 'session.create' }]);
  expect(await press('Tab', 'ArrowDown')).toBe('b');
  await press('Enter');
  // The list is compared as a whole: moving through the rows with the arrow has asked for nothing,
  // and Enter alone led to the preview.
  expect(await oru.requests()).toEqual([{ type: 'session.preview', sessionId: 'b' }]);
  await oru.say(shown(sessionView('b')));
  expect(await focused()).toBe('prompt');

  // Back, through all that lies between.
  for (let steps = 0; steps < 20 && (await press('Shift+Tab')) !== 'b'; steps += 1);
  // The menu opens with its first entry focused, and that entry's text is what `focused` gives.
  expect(await press('ArrowUp', 'Shift+F10')).toBe('복사해 이어 가기');
  // What happens in the session meanwhile does not take its row from under the menu.
  const changed = [session('a', '새 이름', { open: true, openOrder: 3 }), session('b', 'b', { open: true })];
  // The rows are replaced while the menu of `a` is open. Escape then has to find the row of `a`
  // again to give it the focus.
  await oru.say({ type: 'sessions.rows', sessions: changed });
  expect(await press('Escape')).toBe('a');
  // The list is entered at the shown session, not where it was left.
  await page.focus('#prompt');
  // `b` is told last and so is the one shown, while the list was left at `a`. Tab therefore tells
  // the two apart.
  await oru.say(shown(sessionView('a')), shown(sessionView('b')));
  await page.focus('#session-new');
  expect(await press('Tab')).toBe('b');

  await page.focus('#terminal-toggle');
  expect(await press('Enter')).toBe('terminal');
  const tabs = () => page.locator('#shell-tabs .tab').allInnerTexts();
  // Control+Tab leads out of the terminal to the tab of the shell, and from there Tab reaches the
  // button for another one.
  expect(await press('Control+Tab')).toBe('셸 1');
  expect(await press('Tab')).toBe('shell-add');
  expect(await press('Enter')).toBe('terminal');
  expect(await tabs()).toEqual(['셸 1', '셸 2']);
  // The arrow goes from the second tab to the first, and Enter shows that shell and returns to the
  // terminal.
  expect(await press('Control+Tab', 'ArrowLeft', 'Enter')).toBe('terminal');
  expect(await page.locator('.tab[aria-selected=true]').innerText()).toBe('셸 1');
  await press('Control+Tab', 'Delete');
  // The shell that is left keeps its name; it does not become number 1.
  expect(await tabs()).toEqual(['셸 2']);
  expect(await press('Control+Shift+B')).toBe('browser-address');
  expect(await press('Control+Shift+B')).toBe('prompt');
});

test('no shell is started that the host would refuse', async () => {
  await withHost();
  await showSessions(oru, 'a', 'b');
  const { page } = oru;
  // The notice that at most 32 shells can be open, in whichever terminal is visible.
  const full = page.locator('.term-host:visible', { hasText: '32개까지 열 수 있습니다' });
  await page.click('#terminal-toggle');
  // Closing the last shell begins another at once, so the host sees start 1, stop 1, start 2.
  await page.click('#shell-close');
  // The ids go on, the numbers begin anew.
  expect((await asked('start', 'stop')).map(([name, id]) => [name, id])).toEqual([
    ['start', 1],
    ['stop', 1],
    ['start', 2],
  ]);
  expect(await page.locator('#shell-tabs .tab').innerText()).toBe('셸 1');
  // One shell is there already, so 31 clicks make it 32. They get the ids 3 to 33.
  for (let more = 1; more < 32; more += 1) await page.click('#shell-add');
  expect(await page.locator('#shell-add').isDisabled()).toBe(true);
  expect(await asked('start')).toHaveLength(31);

  // Session `b` would begin a shell of its own in the open pane, and that would be the 33rd. It
  // shows the notice instead, and trying again changes nothing.
  await oru.say(shown(sessionView('b')));
  await full.waitFor();
  await page.click('#terminal-restart');
  await full.waitFor();
  expect(await asked('start')).toEqual([]);
  // Shell 7 belongs to `a`, but the limit counts over all sessions, so its end makes room in `b`.
  await page.evaluate(() => (window as unknown as { host: Recorded }).host.exit({ id: 7, exitCode: 3 }));
  await page.click('#terminal-restart');
  await full.waitFor({ state: 'hidden' });
  // The id follows 33 directly: the refused attempts have used up none.
  expect((await asked('start')).map(([, id]) => id)).toEqual([34]);

  // A session that is closed leaves no shell behind that the next one would get.
  await oru.say({ type: 'session.closed', sessionId: 'b' });
  expect(await asked('start')).toEqual([]);
  await oru.say(shown(sessionView('b')));

  // A line for the user begins an ended shell anew.
  await page.evaluate(() => (window as unknown as { host: Recorded }).host.exit({ id: 34, exitCode: 0 }));
  const command = "& 'C:\\claude.exe' auth login";
  await oru.say({ type: 'claude.login', command });
  // The ended shell starts again under its old id, and the start has to come before the input. The
  // carriage return at the end is what makes the shell run the line.
  expect((await asked('start', 'input')).map(([name, id, text]) => [name, id, text])).toMatchObject([
    ['start', 34, expect.any(Number)],
    ['input', 34, `${command}\r`],
  ]);
});

test('what runs in a closed session goes on: the 33rd shell is refused, with the names of those that hold the others', async () => {
  await withHost();
  await showSessions(oru, 'a', 'b');
  const { page } = oru;
  const add = page.locator('#shell-add');
  await page.click('#terminal-toggle');
  await add.click();
  await oru.say(shown(sessionView('b')));
  // `a` has two shells and `b` one, so 29 more fill the 32 places. They get the ids 4 to 32.
  for (let more = 3; more < 32; more += 1) await add.click();
  // `a` is closed but still listed, under a new title. The notice has to use that title and the
  // number of shells left running there.
  const rows = [session('a', '웹 상점'), session('b', 'b', { open: true, openOrder: 0 })];
  await oru.say({ type: 'session.closed', sessionId: 'a' }, { type: 'sessions.rows', sessions: rows });
  // Forgets the starts so far, so the check below sees just what the refused click has done.
  await asked();
  await add.click();
  expect(await page.locator('#app-alert').innerText()).toContain('닫힌 세션의 셸: "웹 상점" 2개');
  await page.keyboard.press('Escape');
  expect(await asked('start', 'stop')).toEqual([]);

  // One that has ended makes room; so do those that the user closes there.
  await page.evaluate(() => (window as unknown as { host: Recorded }).host.exit({ id: 1, exitCode: 0 }));
  await add.click();
  await page.click('[data-key=a]');
  await oru.say(shown(sessionView('a', [], { preview: true })));
  for (let count = 0; count < 2; count += 1) await page.click('#shell-close');
  // The shells of `a` are closed from the last to the first. The stop is asked for shell 1 too,
  // although it has ended already.
  expect((await asked('start', 'stop')).map(([name, id]) => [name, id])).toEqual([
    ['start', 33],
    ['stop', 2],
    ['stop', 1],
  ]);
});

test('a session is not begun where that is bound to fail', async () => {
  const { page } = oru;
  // Ten sessions, `s0` to `s9`, which is as many as may be open at once.
  const ids = Array.from({ length: 10 }, (_, at) => `s${at}`);
  await page.evaluate(() => {
    // This runs in the page, so `oru` is the page's interface to the host here and not the object
    // of the test.
    const { oru } = window as unknown as { oru: DesktopApi };
    // Asking for a folder would now end in an error, so the refusal has to come before that
    // question.
    oru.newSessionFolder = async () => {
      throw new Error('asked for a folder');
    };
  });
  await showSessions(oru, ...ids);
  await page.click('#session-new');
  const said = () => page.locator('.transcript .error').allInnerTexts();
  expect(await said()).toEqual([expect.stringContaining('열린 세션은 10개까지입니다.')]);
  // With one open session the limit is out of the way, and what stops the next attempt is the
  // engine.
  await showSessions(oru, 'a');
  await oru.engineState({ kind: 'stopped', code: 1 });
  await page.click('#session-new');
  expect((await said()).filter(text => text.includes('엔진이 멈췄습니다.'))).toHaveLength(2);
});

test('whoever was writing goes on after a menu', async () => {
  const { page } = oru;
  await showSessions(oru, 'a', 'b');
  await page.fill('#prompt', '정리해 줘');
  // The first click opens the menu and the second closes it, after which the prompt has to have
  // the focus again.
  await page.click('#conv-menu-open');
  await page.click('#conv-menu-open');
  expect(await focused()).toBe('prompt');
  await page.click('[data-key=b]', { button: 'right' });
  await page.getByRole('menuitem', { name: '세션 닫기' }).click();
  // The new list comes while the focus is on its way back from the menu, and must not catch it.
  await oru.say({ type: 'sessions.rows', sessions: [session('a', 'a', { open: true }), session('b', 'b')] });
  // Enter starts a run if the prompt has the focus with its text still in it, so the request
  // proves both.
  await press('Enter');
  expect((await oru.requests()).map(({ type }) => type)).toContain('run.start');
});

test('a session that is only looked at stands there until it is deleted', async () => {
  await showSessions(oru, 'a');
  const rows = (...ids: string[]) =>
    oru.say({ type: 'sessions.rows', sessions: ids.map(id => session(id, id)) });
  // `old` is listed but not open: it is looked at through a preview.
  await rows('a', 'old');
  await oru.say(shown(sessionView('old', [{ kind: 'user', text: '전에 한 말' }], { preview: true })));
  // The list changes without losing `old`, so its conversation has to stay.
  await rows('old');
  const said = oru.page.getByText('전에 한 말');
  expect(await said.isVisible()).toBe(true);
  // Now `old` itself is gone from the list, and its conversation and the name of its folder go
  // with it.
  await rows('a');
  await said.waitFor({ state: 'detached' });
  expect(await oru.page.locator('#chat-folder').innerText()).toBe('');
});

test('folded days, a maximised pane and a dragged edge follow what the user does', async () => {
  const { page } = oru;
  const prefs = () => page.evaluate(() => JSON.parse(sessionStorage.getItem('prefs') ?? '{}'));
  await showSessions(oru, 'a');
  // 1000 hours are about 41 days, old enough for the group that is folded at first. Its header
  // then shows the number of sessions inside.
  const rows = [session('a', 'a', { open: true, openOrder: 0 }), session('old', 'old', { hoursAgo: 1000 })];
  await oru.say({ type: 'sessions.rows', sessions: rows });
  const header = page.locator('.session-group.fold');
  expect(await header.innerText()).toBe('▸ 이전 1');
  await page.click('#terminal-toggle');
  await page.click('#terminal-max');
  expect(await page.isVisible('#chat-pane')).toBe(false);
  // Showing a session does two things here: it brings back the chat that the maximised terminal
  // had covered, and it unfolds the group in which the session lies.
  await oru.say(shown(sessionView('old', [], { preview: true })));
  expect(await page.isVisible('#chat-pane')).toBe(true);
  expect(await header.innerText()).toBe('▾ 이전');
  await expect.poll(prefs).toMatchObject({ sessionFolds: ['month'] });

  await page.focus('#terminal-splitter');
  await press('ArrowLeft', 'ArrowLeft');
  await expect.poll(prefs).toMatchObject({ terminalWidth: 460 });
  const edge = (await page.locator('#terminal-splitter').boundingBox())!;
  // Two pixels in from the edge, to take hold of the splitter itself.
  await page.mouse.move(edge.x + 2, 400);
  await page.mouse.down();
  // The second step ends 80 pixels from the right edge of the 1280 wide window. So little room
  // closes the pane instead of making it narrow.
  for (const x of [edge.x + 100, 1200]) await page.mouse.move(x, 400);
  await page.mouse.up();
  expect(await page.isVisible('#terminal-pane')).toBe(false);
  await page.click('#terminal-toggle');
  // The width from the keyboard is still there, so closing the pane by dragging has not stored a
  // width of its own.
  expect((await page.locator('#terminal-pane').boundingBox())!.width).toBe(460);

  // Where there is no room for another width, none is chosen.
  await page.click('#browser-toggle');
  // Terminal and browser are both open now, and in 900 pixels the arrow keys must not change the
  // stored width.
  await page.setViewportSize({ width: 900, height: 800 });
  await page.focus('#terminal-splitter');
  await press('ArrowRight', 'ArrowLeft');
  expect(await prefs()).toMatchObject({ terminalWidth: 460 });
});

test('a shell is told its size when the font changes, and the browser hides below every dialog', async () => {
  await withHost();
  await showSessions(oru, 'a');
  const { page } = oru;
  await page.click('#terminal-toggle');
  await page.click('#browser-toggle');
  // The session of the last `place` call, or `null` when the browser was hidden. Without a new
  // call this is undefined, and the poll goes on.
  const placed = async () => (await asked('place')).at(-1)?.[1];
  await expect.poll(placed).toBe('a');
  // Larger letters leave fewer of them in a line. The pane itself does not change, so the shell
  // has to hear of it through the font alone.
  await page.evaluate(() => document.documentElement.style.setProperty('--terminal-size', '26px'));
  await expect.poll(async () => (await asked('resize')).at(-1)?.[2]).toBeLessThan(30);
  // The settings open with one click, the question about deleting through the menu of the row.
  // Both have to hide the browser while they stand, and Escape has to bring it back.
  for (const open of ['#settings-open', '[data-key=a]']) {
    await page.click(open, { button: open.startsWith('#') ? 'left' : 'right' });
    if (!open.startsWith('#')) await page.getByRole('menuitem', { name: '세션 지우기…' }).click();
    await expect.poll(placed).toBe(null);
    await page.keyboard.press('Escape');
    await expect.poll(placed).toBe('a');
  }
});

test('the page beside the chat and what was offered go on with the conversation, and end with it', async () => {
  await withHost();
  const { page } = oru;
  await showSessions(oru, 'a', 'b');
  await page.click('#browser-toggle');
  await page.fill('#prompt', 'go');
  await page.press('#prompt', 'Enter');
  // The page makes up the id of the run, so the test has to read it from the request before it can
  // answer.
  const run = (await oru.requests()).find(request => request.type === 'run.start')!;
  const offer = { url: 'file:///shop/a.html', label: 'a.html', file: true };
  const done = { kind: 'done', reason: 'success', error: null } as const;
  await oru.run(run.runId, { kind: 'web', id: '1', ...offer }, done);
  await page.locator('#web-banner', { hasText: 'a.html' }).waitFor();
  await expect.poll(() => asked('place')).toContainEqual(['place', 'a', expect.anything()]);
  const continued = { type: 'session.continued', from: 'a', to: 'c', cause: 'compact', error: null } as const;
  // The conversation goes on under the id `c`. The offer and the browser that belonged to `a` have
  // to move along.
  await oru.say(continued, shown(sessionView('c')));
  expect(await page.locator('#web-banner').isVisible()).toBe(true);
  // Waits until the page has had a full frame to put its panes in place. Without this the check
  // that nothing was hidden might come too early.
  await page.evaluate(() => new Promise(drawn => requestAnimationFrame(() => requestAnimationFrame(drawn))));
  const calls = await asked('place', 'tookOver');
  expect(calls).toContainEqual(['tookOver', 'a', 'c']);
  // The browser must not vanish for a moment while it passes from `a` to `c`.
  expect(calls).not.toContainEqual(['place', null, null]);

  const list = (...ids: string[]) =>
    oru.say({ type: 'sessions.rows', sessions: ids.map(id => session(id, `세션 ${id}`, { open: true })) });
  await list('a', 'b', 'c');
  await page.click('[data-key=c]', { button: 'right' });
  await page.getByRole('menuitem', { name: '세션 지우기…' }).click();
  await page.getByRole('button', { name: '휴지통으로 옮기기' }).click();
  // It was refused, and then another one cannot be read for a moment.
  await list('a', 'c');
  // `c` is still listed, so its browser stays although its deletion was asked for. `b` is missing
  // without having been deleted, and that closes nothing either.
  expect(await asked('close')).toEqual([]);
  await list('a', 'b');
  // `c` is gone from the list now, and its browser alone is closed, once.
  expect(await asked('close')).toEqual([['close', 'c']]);
});

test('an address that cannot be opened stays to be mended, and Escape brings back that of the page', async () => {
  await withHost();
  await showSessions(oru, 'a');
  await oru.page.click('#browser-toggle');
  const field = oru.page.locator('#browser-address');
  // Types an address, lets the host answer with the given state and returns what then stands in
  // the field.
  const typed = async (text: string, answer: Partial<BrowserState>) => {
    await field.fill(text);
    await field.press('Enter');
    await oru.page.evaluate(state => (window as unknown as { host: Recorded }).host.browse(state), answer);
    return field.inputValue();
  };
  // The answer has a failure, so the typed text stays, although the state still names
  // `localhost:3000` as the address.
  expect(await typed('price list', { failure: '열 수 없는 주소입니다' })).toBe('price list');
  await field.press('Escape');
  expect(await field.inputValue()).toBe('localhost:3000');
  // Without a failure the field shows the address of the state, even while the page is loading.
  expect(await typed('127.0.0.1:3000', { loading: true })).toBe('localhost:3000');
  expect(await typed('example.com', { address: 'https://example.com/' })).toBe('https://example.com/');
});

/** Runs in the page: the areas of the window that lie over each other or leave it. */
function misplacedAreas(): string[] {
  // Areas that are hidden have no place to be compared, so they are left out. The function is sent
  // to the page as text and can use nothing of this module.
  const areas = [...document.querySelectorAll('#layout > *')].filter(area => area.checkVisibility());
  return areas.flatMap((area, at) => {
    const { left, right, top, bottom } = area.getBoundingClientRect();
    // Half a pixel is allowed to the right and below, as places can fall between two pixels.
    const outside = left < 0 || top < 0 || right > innerWidth + 0.5 || bottom > innerHeight + 0.5;
    // Each area is compared with those after it, so a pair is looked at once and reported under
    // the earlier of the two. If one ends at 600 and the next begins at 599.6, that is within the
    // half pixel and no overlap.
    const over = areas.slice(at + 1).some(other => {
      const box = other.getBoundingClientRect();
      return (
        box.left < right - 0.5 && box.right > left + 0.5 && box.top < bottom - 0.5 && box.bottom > top + 0.5
      );
    });
    // An empty list is dropped by `flatMap`, so a window in good order gives an empty result.
    return outside || over ? [area.id || area.className] : [];
  });
}

test.each([900, 1600])('the largest fonts fit into a window of %d pixels, whatever is open', async width => {
  const { page } = oru;
  // The size is set first, so the page starts anew in this window with the large fonts.
  await page.setViewportSize({ width, height: 640 });
  await withHost({ family: '', size: 26 });
  await showSessions(oru, 'a');
  // A row with as much in it as possible: it is forked from another session and in use elsewhere.
  const used = session('c', '빌드가 느린 이유 찾기', { forkedFrom: '3f2a91c0ffee', inUse: true });
  const rows = [session('a', '로그인 오류 메시지 고치기', { open: true, openOrder: 0 }), used];
  await oru.say(models(model('practice-1')), { type: 'sessions.rows', sessions: rows });
  // Both checks go into one list, so a failure names the areas that lie wrong together with the
  // texts that do not fit.
  const troubles = async () => [
    ...(await page.evaluate(misplacedAreas)),
    ...(await page.evaluate(spilledTexts)),
  ];
  await oru.say(shown(sessionView('a')));
  expect(await troubles()).toEqual([]);
  await oru.say(shown(sessionView('a', [{ kind: 'answer', text: longAnswer }])));
  await page.fill('#prompt', '테스트도 돌려 줘');
  await page.press('#prompt', 'Enter');
  const start = (await oru.requests()).find(request => request.type === 'run.start')!;
  // A diff, a waiting prompt and the usage are in view at once. The run is left without an end, so
  // the page is checked while it is at work.
  await oru.run(
    start.runId,
    { kind: 'tool_start', id: 'e', name: 'Edit', summary: 'src/auth/login.ts', diff: editDiff },
    { kind: 'tool_end', id: 'e', isError: false, preview: 'edited', lines: 1, ms: 140 },
    { kind: 'queue', items: [waiting('끝나면 커밋도 해 줘')] },
    usage,
  );
  expect(await troubles()).toEqual([]);
  await page.click('#terminal-toggle');
  await page.click('#browser-toggle');
  expect(await troubles()).toEqual([]);
  const sandbox = 'process-only (no fs isolation)';
  // A long command and a long line about the sandbox, with the terminal waiting for the user.
  await oru.agent(
    'a',
    { kind: 'start', command: 'npm publish --access public', cwd: '/work', sandbox, columns: 100, rows: 30 },
    { kind: 'waiting', waiting: true },
  );
  // The steps build on each other: the browser is maximised while the terminal still is, so the
  // page has to settle which of the two gets the room.
  for (const next of ['#tab-agent', '#terminal-max', '#browser-max']) {
    await page.click(next);
    expect(await troubles()).toEqual([]);
  }
});
