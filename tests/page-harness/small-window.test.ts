/*
 * Checks that things stay in sight in a window of 900 by 600, where lists, tabs, pictures and long
 * answers do not fit as they are. Session a is shown before each test; the tests then hand the
 * page more than it has room for and measure boxes, often with isWithin. The last two are about
 * what stays or is folded away, across a reload or until a click.
 */
import { beforeEach, expect, test } from 'vitest';
import { pageForEachTest } from './each-test.ts';
import { account, session, sessionView, shown, showSessions } from './fixtures.ts';

const oru = pageForEachTest({ width: 900, height: 600 });
beforeEach(() => showSessions(oru, 'a'));

/** Whether all of an element is in sight within another. */
const isWithin = (inner: string, outer: string) =>
  oru.page.evaluate(
    names => {
      // A selector stands for its first match, so '#shell-tabs .tab' is the first tab. An element
      // that does not exist throws here instead of counting as out of sight.
      const [one, other] = names.map(name => document.querySelector(name)!.getBoundingClientRect());
      const isWide = one!.left >= other!.left && one!.right <= other!.right;
      // Edges that meet count as within, with no tolerance beyond that. An element without height
      // is not in sight, wherever it lies.
      return one!.height > 0 && isWide && one!.top >= other!.top && one!.bottom <= other!.bottom;
    },
    [inner, outer],
  );

test('the settings open at what can be set, however much there is to know of the account', async () => {
  const { page } = oru;
  await oru.account(
    account('signedIn', { displayName: '김하늘', email: 'haneul@example.com', modelCount: 12 }),
  );
  // Opened twice, because the second opening has to stand as well as the first.
  for (let opening = 0; opening < 2; opening += 1) {
    await page.click('#settings-open');
    const strip = (await page.locator('.settings > .tabs').boundingBox())!;
    // The lower edge of the tabs has to lie in the upper third of the 600 pixels.
    expect(strip.y + strip.height).toBeLessThan(200);
    await page.keyboard.press('Escape');
  }
});

test('a new session is in sight in a long list, and the list stays where the user scrolls it', async () => {
  // One ninetieth of an hour is 40 seconds, so the rows follow each other closely and the last is
  // 26 minutes old.
  const rows = Array.from({ length: 40 }, (_, at) =>
    session(`old${at}`, `지난 일 ${at}`, { hoursAgo: at / 90 }),
  );
  const list = oru.page.locator('#session-list');
  const scrollTo = (top: number) => list.evaluate((element, place) => element.scrollTo(0, place), top);
  await oru.say({ type: 'sessions.rows', sessions: rows }, shown(sessionView('old0')));
  // Far more than the list is long; the browser stops at its end, away from the top.
  await scrollTo(9_999);
  const added = [session('new', '', { open: true, openOrder: 0 }), ...rows];
  // In either order.
  await oru.say(shown(sessionView('new')), { type: 'sessions.rows', sessions: added });
  expect(await isWithin('[data-key=new]', '#session-list')).toBe(true);
  await scrollTo(9_999);
  // Only the list changes here and no session is opened, so the page must leave the place that the
  // user scrolled to.
  await oru.say({ type: 'sessions.rows', sessions: [session('other', ''), ...added] });
  expect(await isWithin('[data-key=new]', '#session-list')).toBe(false);
});

test.each([false, true])(
  'an opened session is in sight where it moves to, its row first: %s',
  async rowFirst => {
    const rows = Array.from({ length: 40 }, (_, at) => session(`old${at}`, '지난 일', { hoursAgo: at / 90 }));
    await oru.say(
      { type: 'sessions.rows', sessions: rows },
      shown(sessionView('old39', [], { preview: true })),
    );
    expect(await isWithin('[data-key=old39]', '#session-list')).toBe(true);
    // A copy of the rows in which the last one, so far a preview, is marked as open.
    const opened = { type: 'sessions.rows' as const, sessions: rows.with(39, { ...rows[39]!, open: true }) };
    const view = shown(sessionView('old39'));
    // Row and view are separate outputs. The page has to scroll to the row whichever of them comes
    // first.
    await oru.say(...(rowFirst ? [opened, view] : [view, opened]));
    expect(await isWithin('[data-key=old39]', '#session-list')).toBe(true);
  },
);

test('the wheel leads to the shells that there is no room for', async () => {
  const { page } = oru;
  await page.click('#terminal-toggle');
  // Eight clicks add more tabs than the bar has room for, which pushes the first one out of sight.
  for (let shell = 1; shell < 9; shell += 1) await page.click('#shell-add');
  expect(await isWithin('#shell-tabs .tab', '#shell-tabs')).toBe(false);
  // The pointer rests on the close button and not on a tab, and the wheel has to work from there
  // as well.
  await page.hover('#shell-close');
  await page.mouse.wheel(0, -2_000);
  // The wheel call does not wait for the scrolling it causes, so the place is asked for until it
  // is right.
  await expect.poll(() => isWithin('#shell-tabs .tab', '#shell-tabs')).toBe(true);
});

test('a picture that the model is shown fits between two open panes', async () => {
  const { page } = oru;
  await page.click('#terminal-toggle');
  await page.click('#browser-toggle');
  await page.fill('#prompt', '보여 줘');
  await page.press('#prompt', 'Enter');
  const run = (await oru.requests()).find(({ type }) => type === 'run.start') as { runId: string };
  const data = await page.evaluate(() => {
    // At 1,600 pixels the picture is wider than the whole window, so it can fit only when it is
    // scaled down.
    const canvas = Object.assign(document.createElement('canvas'), { width: 1_600, height: 1_000 });
    return canvas.toDataURL('image/png').split(',')[1]!;
  });
  await oru.run(run.runId, { kind: 'images', id: 'x', images: [{ mediaType: 'image/png', data }] });
  // The picture has its real size only after decoding; measured earlier, it could have no height.
  await page.locator('.msg-images img').evaluate(picture => (picture as HTMLImageElement).decode());
  expect(await isWithin('.msg-images img', '.transcript')).toBe(true);
});

test('what the user has to know stands there until he has read it, also in the next window', async () => {
  const { page } = oru;
  const banner = page.locator('#notice-banner');
  await oru.say({ type: 'session.notice', sessionId: 'a', text: '사용 기록을 보냅니다', untilSeen: true });
  // An answer of 10,000 characters would carry the notice out of sight if it scrolled along with
  // the conversation.
  await oru.say(shown(sessionView('b', [{ kind: 'answer', text: '답 '.repeat(5_000) }])));
  expect(await isWithin('#notice-banner', '#chat-pane')).toBe(true);
  await page.reload();
  expect(await banner.innerText()).toContain('사용 기록을 보냅니다');
  await banner.getByRole('button', { name: '확인' }).click();
  // The first reload kept the notice because nobody had confirmed it. After the button it must
  // stay away, also in a page that starts anew.
  await page.reload();
  expect(await banner.isVisible()).toBe(false);
});

test('the summary of an earlier conversation is folded at the head of the one that goes on', async () => {
  const summary = '## 남은 일\n\n- 문서';
  await oru.say(
    shown(
      sessionView('a', [
        { kind: 'compacted', summary },
        { kind: 'user', text: '계속' },
      ]),
    ),
  );
  const text = oru.page.getByRole('heading', { name: '남은 일' });
  // The heading is inside the folded part, so it comes into sight only with the click on the line
  // above it.
  expect(await text.isVisible()).toBe(false);
  await oru.page.getByText('이전 대화를 요약했습니다').click();
  expect(await text.isVisible()).toBe(true);
});
