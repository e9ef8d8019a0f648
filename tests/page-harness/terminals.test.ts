/*
 * Feeds raw terminal output to the two kinds of terminal in the page, that of the agent and the
 * shell, and checks what is drawn, what is typed back and what it costs. `oru.agent` takes the
 * events of a session's command and `oru.shell` the bytes of a shell. `oru.typed()` returns what
 * the page has sent to the programs since the last call. Drawing lags behind writing, so `drawn`
 * waits for a text before anything is measured.
 */
import { beforeEach, expect, test } from 'vitest';
import type { DesktopApi } from '../../src/shared/messages/desktop-api.ts';
import { pageForEachTest } from './each-test.ts';
import { sessionView, shown, showSessions } from './fixtures.ts';

const oru = pageForEachTest();
beforeEach(() => showSessions(oru, 'a', 'b'));

const started = {
  kind: 'start',
  command: 'x',
  cwd: '/work',
  sandbox: 'job',
  columns: 100,
  rows: 30,
} as const;
/**
 * The session is named when this is sent, not here, so one event can go to either session.
 */
const data = (text: string) => ({ kind: 'data', data: text }) as const;
/** Until all that has been written so far is drawn. */
const drawn = (text: string) => oru.page.locator('.xterm-rows:visible', { hasText: text }).waitFor();

// The sequence asks for the position of the cursor, and the answer has the form row;column. After
// 'one' the cursor is in column 4, after 'three' in column 6, and after 'again' on the next line
// in row 2. Session b asks while it is hidden and is answered when it is first shown; showing a
// again must not repeat its answer, since the program would take that for typing.
test('a program that asks the terminal is answered once, when its session is first shown', async () => {
  const where = '\x1b[6n';
  const show = async (id: string, text: string) => {
    await oru.say(shown(sessionView(id)));
    await drawn(text);
    return oru.typed();
  };
  await oru.page.click('#terminal-toggle');
  await oru.page.click('#tab-agent');
  await oru.agent('a', started, data(`one${where}`));
  await oru.agent('b', started, data(`three${where}`));
  await drawn('one');
  expect(await oru.typed()).toBe('\x1b[1;4R');
  expect(await show('b', 'three')).toBe('\x1b[1;6R');
  expect(await show('a', 'one')).toBe('');
  await oru.agent('b', data(`\r\nagain${where}`));
  expect(await show('b', 'again')).toBe('\x1b[2;6R');
  expect(await show('a', 'one')).toBe('');
});

// Two clicks on the toggle end in the agent's view while its program waits for input, and no
// longer do so once it has ended. Making the panel larger in between leaves the view as it is.
test('the terminal opens where something can be typed', async () => {
  const { page } = oru;
  const toggle = () => page.click('#terminal-toggle');
  const isAgents = () => page.locator('#agent-view').isVisible();
  await oru.agent('a', started, { kind: 'waiting', waiting: true });
  await toggle();
  await toggle();
  expect(await isAgents()).toBe(true);
  await oru.agent('a', { kind: 'end', line: '끝남' });
  // Whoever reads there makes room for it.
  await page.click('#terminal-max');
  expect(await isAgents()).toBe(true);
  await page.click('#terminal-max');
  await toggle();
  await toggle();
  expect(await isAgents()).toBe(false);
});

test('the Korean syllable that is being written is typed, once, when the user looks elsewhere', async () => {
  const { page } = oru;
  const keyboard = await page.context().newCDPSession(page);
  // Puts a syllable into the composing state of an input method, which plain key presses cannot
  // do. It is not yet committed, so the page has to send it when the focus leaves.
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 });
  // Else the page believes that it always has the focus.
  for (const enabled of [true, false]) await keyboard.send('Emulation.setFocusEmulationEnabled', { enabled });
  await oru.agent('a', started);
  await page.click('#terminal-toggle');
  await page.click('#tab-agent');
  // What was typed is gathered here because each read empties it. The poll compares the whole
  // text, so a syllable sent twice never matches.
  let typed = '';
  const reached = async (text: string) => {
    await expect.poll(async () => (typed += await oru.typed())).toBe(text);
  };
  await compose('한');
  await page.click('#prompt');
  await reached('한');
  await page.click('#agent-terminal .xterm');
  await compose('글');
  // A new page takes the focus from the whole window, not just from the terminal; the first half
  // moved it within the page. The Enter at the end shows that nothing of the syllable is still
  // waiting.
  await page.context().newPage();
  await reached('한글');
  await page.bringToFront();
  await page.keyboard.press('Enter');
  await reached('한글\r');
});

test("the agent's terminal keeps the size of its command, and is scrolled", async () => {
  const { page } = oru;
  await page.setViewportSize({ width: 1280, height: 420 });
  await page.click('#terminal-toggle');
  await page.click('#tab-agent');
  // 99 dashes and the > make 100 characters, exactly the columns of `started`; 29 such lines and
  // the prompt fill its 30 rows. In a terminal fitted to the low window the lines would wrap or
  // scroll out and the comparison would fail.
  const line = `${'-'.repeat(99)}>`;
  await oru.agent('a', started, data(`${`${line}\r\n`.repeat(29)}Name: `));
  await drawn('Name: ');
  const rows = await page.locator('#agent-terminal .xterm-rows > div').allInnerTexts();
  expect(rows.map(row => row.trimEnd())).toEqual([...Array(29).fill(line), 'Name:']);
  // Tells whether the right and bottom edges of an element lie inside the panel, thus whether the
  // panel was scrolled to it.
  const seen = (part: string) =>
    page.evaluate(selector => {
      const { right, bottom } = document
        .querySelector(`#agent-terminal ${selector}`)!
        .getBoundingClientRect();
      const room = document.querySelector('#agent-terminal')!.getBoundingClientRect();
      return right <= room.right && bottom <= room.bottom;
    }, part);
  expect(await seen('.xterm-rows > div:last-child > span')).toBe(true);
  await page.locator('#agent-terminal .xterm').click();
  // 'Name: ' and 80 letters put the cursor behind column 86 of 100: no new line begins, so the
  // panel must follow sideways.
  await oru.agent('a', data('x'.repeat(80)));
  await expect.poll(() => seen('.xterm-cursor')).toBe(true);
});

test('a shell keeps its lines when the window grows and the console of Windows writes its screen again', async () => {
  const { page } = oru;
  // The script has to be in place before the page loads, hence the reload. It changes the Windows
  // build alone and passes on the rest of the real answer.
  await page.addInitScript(() => {
    const { oru: api } = window as unknown as { oru: DesktopApi };
    const { appInfo } = api;
    api.appInfo = async () => ({ ...(await appInfo()), windowsBuild: 19_045 });
  });
  await page.setViewportSize({ width: 1280, height: 420 });
  await page.reload();
  await showSessions(oru, 'a');
  await page.click('#terminal-toggle');
  const rows = page.locator('#terminal .xterm-rows > div');
  await rows.first().waitFor();
  const before = await rows.count();
  const lines = Array.from({ length: 60 }, (_, index) => `line ${index + 1}`);
  await oru.shell(1, lines.join('\r\n'));
  await drawn('line 60');
  await page.setViewportSize({ width: 1280, height: 720 });
  await expect.poll(() => rows.count()).toBeGreaterThan(before);
  // Imitates the console after a resize: it goes to the top, writes as many last lines as the old
  // window had rows, clears the rest of each, then all below. The ! marks the point at which this
  // is drawn.
  await oru.shell(1, `\x1b[H${lines.slice(-before).join('\x1b[K\r\n')}\x1b[K\x1b[J!`);
  await drawn('line 60!');
  const found = new Set<string>();
  const look = async () => {
    for (const text of await rows.allInnerTexts()) found.add(text.trim());
    return found.has('line 1');
  };
  await page.locator('#terminal .xterm').hover();
  for (let times = 0; times < 50 && !(await look()); times += 1) {
    await page.mouse.wheel(0, -100);
    await page.waitForTimeout(50);
  }
  // The last line is left out because it now ends in an exclamation mark.
  expect(lines.slice(0, -1).filter(line => !found.has(line))).toEqual([]);
});

test('a link in a terminal opens as those in the chat do, if it leads to the web', async () => {
  const { page } = oru;
  // `window.open` is replaced by a list, so a click opens nothing and can be counted.
  await page.evaluate(() => {
    const opened: unknown[] = [];
    Object.assign(window, { opened, open: (url: string) => void opened.push(url) });
  });
  await page.click('#terminal-toggle');
  const link = (url: string, text: string) => `\x1b]8;;${url}\x07${text}\x1b]8;;\x07\r\n`;
  await oru.shell(
    1,
    link('https://example.com/a', 'here'.repeat(5)) + link('file:///etc/passwd', 'there'.repeat(4)),
  );
  await drawn('there');
  const { x, y } = (await page.locator('#terminal .xterm-screen').boundingBox())!;
  // Row 1 holds the file link and is clicked first; if it opened, it would come first in the list.
  // The pointer rests before the click, because the terminal looks for a link under it when it
  // moves. Rows are taken as 15 pixels high.
  for (const row of [1, 0]) {
    await page.mouse.move(x + 30, y + row * 15 + 5);
    await page.waitForTimeout(100);
    await page.mouse.click(x + 32, y + row * 15 + 7);
  }
  expect(await page.evaluate(() => (window as unknown as { opened: string[] }).opened)).toEqual([
    'https://example.com/a',
  ]);
});

// Each sequence asks for a thousand million repeats, and one letter carries 20,000 accents. The
// number split over two writes joins to 2000000000, so a limit that looks at single writes would
// miss it. The five seconds cover both terminals.
test('a few bytes of output cost no seconds', async () => {
  const { page } = oru;
  await page.click('#terminal-toggle');
  const began = performance.now();
  const counts = [...'LMSTZIb'].map(kind => `x\x1b[1000000000${kind}`).join('');
  await oru.shell(1, `${counts}e${'\u0301'.repeat(20_000)}\x1b[20000`);
  await oru.shell(1, `00000L\x1b[H\x1b[31mdone`);
  await drawn('done');
  await page.click('#tab-agent');
  await oru.agent('a', started, data(`${counts}e${'\u0301'.repeat(20_000)}\x1b[Hdone`));
  await drawn('done');
  expect(performance.now() - began).toBeLessThan(5_000);
});
