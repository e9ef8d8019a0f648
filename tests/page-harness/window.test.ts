/*
 * Checks how the window handles focus, typing, dragging and layout, with the test acting as both
 * user and host. User input goes through Playwright's mouse and keyboard, while session rows, run
 * events, command states and account states are pushed in through `oru`. The results are read from
 * the page or from the requests and typed text that `oru` collected. Many tests depend on the
 * order of the two sides, since an event that arrives in the middle of typing or dragging must not
 * disturb it.
 */
import { beforeEach, expect, test } from 'vitest';
import type { RunEvent } from '../../src/shared/messages/run-events.ts';
import { waiting } from '../../testing/waiting.ts';
import { weakTexts } from './contrast.ts';
import { pageForEachTest } from './each-test.ts';
import { account, model, models, question, session, sessionView, shown, showSessions } from './fixtures.ts';
import { spilledTexts } from './spilled.ts';

const oru = pageForEachTest();
beforeEach(() => showSessions(oru, 'a', 'b', 'c'));

/** The id of what has the focus, or of what it stands in. */
const focused = () =>
  oru.page.evaluate(() => {
    const at = document.activeElement!;
    // A row's key comes first, so focus on a button inside the row of session b also gives 'b'. In
    // a menu the item's text is given, and elsewhere the nearest id, or undefined if there is
    // none.
    const row = at.closest<HTMLElement>('[data-key]')?.dataset.key;
    return row ?? (at.closest('[role=menu]') ? at.textContent : at.closest('[id]')?.id);
  });
const copy = async (text: string) => {
  // Reading is granted along with writing, because the test of copied text reads the clipboard
  // back.
  await oru.page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await oru.page.evaluate(value => navigator.clipboard.writeText(value), text);
};
/** Sends a message, and gives its run. */
const start = async (text: string) => {
  await oru.page.fill('#prompt', text);
  await oru.page.press('#prompt', 'Enter');
  // There must be a 'run.start' among the requests; without one this line throws and the test ends
  // here.
  return (await oru.requests()).find(request => request.type === 'run.start')!.runId;
};
/**
 * An element that is not visible has no box, so this throws for a closed pane instead of giving 0.
 */
const width = async (id: string) => (await oru.page.locator(id).boundingBox())!.width;

const job = { cwd: '/work', sandbox: 'job', columns: 100, rows: 30 } as const;
/**
 * Sent together with `waits`, this brings a session's command to the point where it waits for
 * input.
 */
const started = { kind: 'start', command: 'npm publish', ...job } as const;
const waits = { kind: 'waiting', waiting: true } as const;

test('the window as a whole does not scroll', async () => {
  // Runs inside the page. It tries to scroll by 100 and reads where the window ended up, so 0
  // means that there was nothing to scroll.
  const scrolled = () => {
    scrollTo(0, 100);
    return scrollY;
  };
  expect(await oru.page.evaluate(scrolled)).toBe(0);
});

test('the terminal opens and closes under the same press, and the shell lives on', async () => {
  const { page } = oru;
  // Measured once and used for all three clicks: if opening the pane moved the button, the second
  // click would miss it.
  const toggle = (await page.locator('#terminal-toggle').boundingBox())!;
  for (const [where, tabs] of [
    ['terminal', 1],
    ['prompt', 1],
    ['terminal', 1],
  ] as const) {
    await page.mouse.click(toggle.x + 5, toggle.y + 5);
    expect(await focused()).toBe(where);
    // One host also while the pane is closed shows that the shell is hidden and not ended, and one
    // after opening again shows that no second shell was started.
    expect(await page.locator('.term-host').count()).toBe(tabs);
  }
  // Twelve more shells after the first make the newest '셸 13'. Its tab must end to the left of the
  // add button, so it is brought into view and not covered.
  for (let more = 0; more < 12; more += 1) await page.click('#shell-add');
  const tab = (await page.locator('.tab', { hasText: '셸 13' }).boundingBox())!;
  expect(tab.x + tab.width).toBeLessThan((await page.locator('#shell-add').boundingBox())!.x);
  await page.click('#shell-close');
  expect(await page.locator('.tab[aria-selected=true]').innerText()).toBe('셸 12');
  expect(await focused()).toBe('terminal');
});

test.each([
  ['그리고 README', 'prompt', '그리고 README도', ''],
  ['', 'agent-terminal', '', '도'],
])('a command that begins to wait while "%s" is written leaves the focus in %s', async (...row) => {
  // A draft in the prompt box keeps the focus, so the next character completes '그리고 README도'. With
  // an empty box the focus goes to the command, which gets the '도'.
  const [written, place, prompt, typed] = row;
  const { page } = oru;
  await page.fill('#prompt', written);
  await oru.agent('a', started, waits);
  await page.locator('#agent-state', { hasText: '입력을 기다립니다' }).waitFor();
  expect(await focused()).toBe(place);
  await page.keyboard.insertText('도');
  // Both places are compared, so a character that is lost or arrives twice fails the test as well.
  expect([await page.inputValue('#prompt'), await oru.typed()]).toEqual([prompt, typed]);
});

test('who types into a shell keeps it when a command begins to wait', async () => {
  await oru.page.click('#terminal-toggle');
  await oru.agent('a', started, waits);
  // The banner shows that the page has taken in the waiting command; before that, the focus would
  // prove nothing.
  await oru.page.locator('#agent-banner').waitFor();
  expect(await focused()).toBe('terminal');
});

test('who has answered a command writes on in the chat', async () => {
  const { page } = oru;
  await oru.agent('b', started, waits);
  await page.getByRole('button', { name: '그 세션으로 이동' }).click();
  // The button only asks for the session. The test answers as the host with the view of b, and the
  // focus moves after that, which is why it is polled.
  await oru.say(shown(sessionView('b')));
  await expect.poll(focused).toBe('agent-terminal');
  // The rest of a password must not become a message.
  await page.keyboard.type('hunt');
  // The command ends between 'hunt' and 'er2'. No Enter has been pressed, so the focus stays in
  // the command's terminal and the prompt box stays empty.
  await oru.agent('b', { kind: 'end', line: '끝남' });
  await page.keyboard.type('er2');
  expect([await focused(), await page.inputValue('#prompt')]).toEqual(['agent-terminal', '']);
  await oru.agent('b', started, waits);
  await page.keyboard.type('y');
  // This time the answer is finished with Enter before the command ends, and the focus may go on
  // to the prompt box.
  await page.keyboard.press('Enter');
  await oru.agent('b', { kind: 'end', line: '끝남' });
  await expect.poll(focused).toBe('prompt');
});

test.each([
  ['a mode was chosen', ['#chat-mode', '#chat-mode [value=plan]'], []],
  ['a mode was left as it is', ['#chat-mode', '#chat-mode :checked'], []],
  ['a mode was found by its letter', ['#chat-mode'], ['p', 'Enter']],
  ['the modes were only looked at', ['#chat-mode'], ['Escape']],
  ['the settings were read', ['#settings-open', '#settings-name'], ['Escape']],
  ['a menu was looked at', ['#conv-menu-open'], ['Escape']],
  ['a day was folded', ['.session-group.fold'], []],
  ['the space beside its buttons was clicked', ['#messages', '.composer-bar'], []],
  ['an earlier one was looked for in vain', [], ['Control+r', 'x', 'Escape']],
  ['another session was closed', ['[data-key=b] .session-close'], []],
])('when %s the message goes on at its caret, and Enter sends it', async (_, places, keys) => {
  const { page } = oru;
  const rows = [session('b', 'b', { open: true, openOrder: 0 }), session('old', '지난 일')];
  await oru.say({ type: 'sessions.rows', sessions: rows });
  await page.fill('#prompt', '쓰던글');
  // The caret now stands before '글'. The Space pressed later must give '쓰던 글'; a caret put at the
  // end would give '쓰던글 ' and the request would not match.
  await page.press('#prompt', 'ArrowLeft');
  for (const place of places) await page.click(place);
  for (const key of keys) await page.keyboard.press(key);
  // Waits for the focus to come back by itself. Without this wait, Space and Enter could still
  // reach the control that was used last.
  await page.locator('#prompt:focus').waitFor();
  for (const key of ['Space', 'Enter']) await page.keyboard.press(key);
  expect(await oru.requests()).toContainEqual(
    expect.objectContaining({ type: 'run.start', prompt: '쓰던 글' }),
  );
});

test('a message that comes back while a dialog is open is written on at its end', async () => {
  const { page } = oru;
  const run = await start('질문');
  await page.keyboard.press('Control+,');
  // A refused run gives its message back to the prompt box while the settings are open. The '!'
  // must then follow the text: '질문!' and not '!질문'.
  await oru.run(run, { kind: 'done', reason: 'error', error: 'busy', refused: true });
  await page.keyboard.press('Escape');
  await page.keyboard.type('!');
  expect(await page.inputValue('#prompt')).toBe('질문!');
});

test.each([
  ['#settings-open', 'a도[v]'],
  ['[data-key=b]', 'a도[v]'],
  ['#terminal-splitter', 'a도[v]'],
  ['#chat-mode', 'a도[v]'],
  ['#shell-add', ''],
])('what is typed, composed and pasted at %s stands in the prompt box as "%s"', async (place, written) => {
  const { page } = oru;
  await copy('[v]');
  // The splitter and the button for a new shell belong to the terminal, so it is opened for all
  // rows.
  await page.click('#terminal-toggle');
  // Playwright's keyboard has no composing of its own, so an input method is imitated over the
  // DevTools protocol: a key press named 'Process', then the finished text.
  const input = await page.context().newCDPSession(page);
  const compose = async () => {
    const key = { key: 'Process', windowsVirtualKeyCode: 229 };
    await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
    await input.send('Input.insertText', { text: '도' });
  };
  for (const write of [() => page.keyboard.type('a'), compose, () => page.keyboard.press('Control+v')]) {
    // The place gets the focus again before each kind of input, since the one before may have
    // moved it to the prompt box. Each of the three is thus tested from the place itself.
    await page.focus(place);
    await write();
  }
  expect(await page.inputValue('#prompt')).toBe(written);
  // A focused select takes letters as a search among its options, so the typed text must not have
  // changed the mode on its way.
  expect(await page.inputValue('#chat-mode')).toBe('default');
});

const end: RunEvent = { kind: 'done', reason: 'interrupted', error: null };

test.each<[string, RunEvent[], RunEvent[]]>([
  ['is marked when the run ends', [], [end]],
  ['is marked when what waited comes back', [], [{ kind: 'queue', items: [waiting('다음 일')] }, end]],
  ['is being marked when the run ends', [end], []],
  ['is being marked when a question comes', [question('q')], []],
])('a text that %s can be copied', async (_, meanwhile, afterwards) => {
  const { page } = oru;
  const run = await start('질문');
  // Empties the clipboard, so that text left there earlier cannot pass for the copied line.
  await copy('');
  await oru.run(run, { kind: 'text', delta: '이 줄을 복사' }, { kind: 'assistant_end' });
  const line = (await page.locator('.msg.assistant .md-para').boundingBox())!;
  await page.mouse.move(line.x + 1, line.y + 5);
  await page.mouse.down();
  // These events arrive with the mouse button held down, the others after it is released. If
  // either redraws the line or takes the focus, the marked text is lost and the copy at the end
  // differs.
  await oru.run(run, ...meanwhile);
  await page.mouse.move(line.x + line.width - 1, line.y + 5);
  await page.mouse.up();
  await oru.run(run, ...afterwards);
  await page.keyboard.press('Control+c');
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('이 줄을 복사');
});

test('the list is one stop, its menu and its dialog keep the focus and give it back', async () => {
  const { page } = oru;
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
    return focused();
  };
  await page.focus('#session-new');
  expect(await press('Tab')).toBe('a');
  // Three presses from a go to b, to c, and then stay on c: the list does not start again from the
  // top.
  expect(await press('ArrowDown', 'ArrowDown', 'ArrowDown')).toBe('c');
  expect(await press('ArrowUp', 'Shift+F10')).toBe('복사해 이어 가기');
  // Unlike the list, the menu goes round: up from its first item leads to its last.
  expect(await press('ArrowUp')).toBe('세션 지우기…');
  expect(await press('Escape')).toBe('b');
  expect(await press('Shift+F10', 'End', 'Enter')).toBe('session-delete-dialog');
  const button = () => page.evaluate(() => document.activeElement?.textContent);
  // The focus starts on '취소', and four steps over two buttons show that Tab goes round inside the
  // dialog.
  for (const name of ['취소', '휴지통으로 옮기기', '취소', '휴지통으로 옮기기']) {
    expect(await button()).toBe(name);
    await page.keyboard.press('Tab');
  }
  expect(await press('Escape')).toBe('b');
  // One Tab from row b leaves the whole list, without stopping at c.
  expect(await press('Tab')).toBe('settings-open');

  // Once the session is gone its neighbour has the focus.
  await press('Shift+Tab');
  // Row b, which had the focus, is missing from the new rows.
  const left = [session('a', 'a'), session('c', 'c', { hoursAgo: 0.1 })];
  await oru.say({ type: 'sessions.rows', sessions: left });
  expect(await focused()).toBe('c');
});

test('a menu closes when the list beside it is scrolled, which stays where it was scrolled to', async () => {
  const { page } = oru;
  // Forty rows are meant to be more than the list can show, so that there is something to scroll.
  const rows = Array.from({ length: 40 }, (_, at) =>
    session(`s${at}`, `${at}`, { open: true, openOrder: at }),
  );
  await oru.say({ type: 'sessions.rows', sessions: rows });
  const list = page.locator('#session-list');
  const { x, y, height } = (await list.boundingBox())!;
  // Opens the menu on a row at the lower edge of the list. If closing the menu scrolled that row
  // into view, the position would no longer be 100 at the end.
  await page.mouse.click(x + 40, y + height - 4, { button: 'right' });
  await page.getByRole('menu').waitFor();
  await page.mouse.move(x + 40, y + 40);
  await page.mouse.wheel(0, 100);
  await page.getByRole('menu').waitFor({ state: 'detached' });
  await expect.poll(() => list.evaluate(element => element.scrollTop)).toBe(100);
});

test('a dragged edge stays under the pointer, and far enough to the right its pane closes', async () => {
  const { page } = oru;
  await page.evaluate(() => {
    // Shows the parent of the button by hand, since Playwright does not click what is hidden.
    document.getElementById('browser-toggle')!.parentElement!.hidden = false;
  });
  await page.setViewportSize({ width: 1500, height: 800 });
  await page.click('#terminal-toggle');
  await page.click('#browser-toggle');
  const edge = async () => (await page.locator('#terminal-splitter').boundingBox())!.x + 2;
  const browser = await width('#browser-pane');
  await page.mouse.move(await edge(), 400);
  await page.mouse.down();
  // The edge is pulled left, further left and back again within one drag. It is measured after
  // each move and may be less than 5 pixels off, so an error that adds up would show.
  for (const x of [700, 620, 730]) {
    await page.mouse.move(x, 400);
    expect(Math.abs((await edge()) - x)).toBeLessThan(5);
  }
  expect(await width('#browser-pane')).toBe(browser);
  const before = await width('#terminal-pane');
  // The pane closes while the drag goes on to 1000, and the focus falls to the prompt box.
  await page.mouse.move(1000, 400);
  await page.mouse.up();
  expect(await page.isVisible('#terminal-pane')).toBe(false);
  expect(await focused()).toBe('prompt');
  await page.click('#terminal-toggle');
  // `before` was measured with the edge at 730. The pane must open wider than that, and not with
  // what the closing drag left of it.
  expect(await width('#terminal-pane')).toBeGreaterThan(before);
  await page.focus('#terminal-splitter');
  // Home on the focused splitter closes the pane without the mouse.
  await page.keyboard.press('Home');
  expect(await page.isVisible('#terminal-pane')).toBe(false);

  await page.click('#browser-max');
  expect(await page.isVisible('#chat-pane')).toBe(false);
  // With the browser at full size the chat is hidden; opening the terminal has to bring it back.
  await page.click('#terminal-toggle');
  expect(await page.isVisible('#chat-pane')).toBe(true);
});

const path = '/home/kim/고객/한빛물류/2026-상반기/warehouse-management-services/inventory-forecast-adapters';
/**
 * Ends in 200 letters without a space, so a box that breaks lines between words alone would
 * overflow.
 */
const command = `node scripts/build.mjs --production --out=${path}/dist --exclude="**/*.test.ts" ${'x'.repeat(200)}`;

test.each([900, 1280, 1600])(
  'long names, paths and commands keep within their boxes at %d pixels',
  async wide => {
    const { page } = oru;
    await page.setViewportSize({ width: wide, height: 800 });
    const title = '주문 목록을 날짜와 금액으로 정렬하고 검색까지 되게 만든 다음 문서에도 한 줄 적어 두기';
    const rows = [
      session('a', title, { open: true, openOrder: 0, cwd: path }),
      session('b', 'x'.repeat(80), { inUse: true, forkedFrom: '0123456789', cwd: path }),
    ];
    const long = 'company/a-model-with-a-very-long-name-that-nobody-would-type-2026-03-01-preview';
    await oru.say(models(model(long), model('own', { group: 'own' })), {
      type: 'sessions.rows',
      sessions: rows,
    });
    // Joins the findings of both checks in one list, so a failed comparison prints the texts in
    // question.
    const troubles = async () => [
      ...(await page.evaluate(spilledTexts)),
      ...(await page.evaluate(weakTexts)),
    ];
    await oru.say(shown(sessionView('a', [], { cwd: path, model: long })));
    // The empty session is checked first, then the same session with a run, a queue, an approval
    // and a waiting command.
    expect(await troubles()).toEqual([]);

    await page.fill('#prompt', title);
    await page.keyboard.press('Enter');
    const start = (await oru.requests()).find(request => request.type === 'run.start')!;
    // One tool has failed and the other is still running, so the long command appears in both
    // states, and again in the queue and in the approval.
    await oru.run(
      start.runId,
      { kind: 'text', delta: `${command}\n\n${path}` },
      { kind: 'tool_start', id: 'failed', name: 'PowerShell', summary: command },
      { kind: 'tool_end', id: 'failed', isError: true, preview: command, lines: 1, exitCode: 1 },
      { kind: 'tool_start', id: 't', name: 'PowerShell', summary: command },
      { kind: 'queue', items: [waiting(command), waiting(title)] },
      {
        kind: 'approval',
        requestId: 'q',
        id: 'q',
        tool: 'PowerShell',
        summary: command,
        detail: JSON.stringify({ command }),
        grantable: true,
        grantLabel: 'node scripts/build.mjs',
        persistRule: `PowerShell(${command}:*)`,
        reason: `${path} 밖을 고칩니다`,
      },
    );
    await oru.agent('a', { ...started, command, cwd: path }, waits);
    expect(await troubles()).toEqual([]);
    // The mode can be read however long the model's name is.
    const mode = await page
      .locator('#mode-chip selectedcontent')
      .evaluate(el => el.scrollWidth - el.clientWidth);
    // The difference is the part of the text that its box cuts off, so less than one pixel means
    // that the mode is shown in full.
    expect(mode).toBeLessThan(1);
  },
);

test('before the sign-in no key of the window works but those for copying', async () => {
  const { page } = oru;
  const prevented = (key: string) =>
    page.evaluate(letter => {
      const init = { key: letter, code: `Key${letter}`, ctrlKey: true, shiftKey: true, cancelable: true };
      // `dispatchEvent` gives false when a listener has called `preventDefault`, so true here
      // means that the window held the key back. The event must be cancelable for that, and must
      // bubble to reach listeners above the body.
      return !document.body.dispatchEvent(new KeyboardEvent('keydown', { ...init, bubbles: true }));
    }, key);
  expect(await prevented('Y')).toBe(false);
  await oru.account(account('signedOut'));
  // Once signed out, Y is held back but C still gets through.
  expect([await prevented('Y'), await prevented('C')]).toEqual([true, false]);
  expect(await page.isVisible('#session-new')).toBe(false);
  expect(await page.isVisible('#status-app')).toBe(true);
});

test('the window finds its panes and groups as they were left, and after a restart its session', async () => {
  const { page } = oru;
  await page.click('#terminal-toggle');
  const splitter = (await page.locator('#terminal-splitter').boundingBox())!;
  await page.mouse.move(splitter.x + 2, splitter.y + 300);
  await page.mouse.down();
  // From 2 pixels right of the splitter's left side to 58 left of it makes a drag of 60 pixels,
  // which gives the pane a width of its own to be found again.
  await page.mouse.move(splitter.x - 58, splitter.y + 300, { steps: 3 });
  await page.mouse.up();
  const wide = await width('#terminal-pane');
  // As the host leaves it before it starts the application again.
  await page.evaluate(() => {
    // The other preferences are kept and one is added. `sessionStorage` outlives a reload of the
    // same tab, so the page finds both the pane's width and the session to resume.
    const known = JSON.parse(sessionStorage.getItem('prefs')!);
    sessionStorage.setItem('prefs', JSON.stringify({ ...known, resumeSession: 'b' }));
  });
  await page.reload();
  await oru.engineState({ kind: 'ready', protocol: 67 });
  await oru.requests();
  await oru.say({ type: 'sessions.rows', sessions: [session('a', 'a'), session('b', 'b')] });
  // The rows contain b, and the page must ask for it without a click. Polling allows for the
  // request coming a little later.
  await expect.poll(() => oru.requests()).toContainEqual({ type: 'session.open', sessionId: 'b' });
  await page.click('#terminal-toggle');
  expect(await width('#terminal-pane')).toBe(wide);
  const known = await page.evaluate(() => JSON.parse(sessionStorage.getItem('prefs')!));
  // The session to resume is cleared once used, so the next start does not open b again. The test
  // sends no view of b, and 'a' stays noted as the open session.
  expect(known).toMatchObject({ openSession: 'a', resumeSession: null });
});
