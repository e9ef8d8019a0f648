/*
 * Drives the browser pane as a user would, with typed addresses, clicks and wheel turns. The web
 * page shows there as a picture, so the tests aim by position: `rows` makes things 100 pixels
 * high, and `clickRow` hits the middle of one. What happened inside comes back through the page's
 * title, which the pane carries as its own. Loading and scripts take their time, so a test waits
 * for the expected title before its next act. Each test gets a new application and web site.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startWebSite, type WebSite } from '../practice/web-site/site.ts';
import { newSession, type OpenApplication, openApplication, send } from '../testing/application.ts';

let app: OpenApplication;
let site: WebSite;
beforeEach(async () => {
  [app, site] = await Promise.all([openApplication({ permissionMode: 'acceptEdits' }), startWebSite()]);
});
// The returned promise makes the runner wait until both are closed before the next test starts its
// own.
afterEach(() => Promise.all([app.dispose(), site.close()]));

/** A page of things that are each as wide as the pane and 100 pixels high. */
const rows = (title: string, ...things: string[]) =>
  `<!doctype html><meta charset="utf-8"><title>${title}</title><style>body { margin: 0 }
  body > * { display: block; box-sizing: border-box; width: 100%; height: 100px; margin: 0 }</style>${things.join('')}`;
const link = (to: string) => `<a href="${to}">${to}</a>`;

/** A script that gives the page another title, and lets the pane look at it. */
const telling = (title: string) => `{ document.title = '${title}'; location.replace('#${title}'); }`;

const pictureOf = (page: Page) => page.getByLabel('웹 페이지', { exact: true });
const address = (page: Page) => page.locator('#browser-address').inputValue();
const go = async (page: Page, typed: string) => {
  await page.fill('#browser-address', typed);
  await page.press('#browser-address', 'Enter');
};
/** Clicks the thing in that row of the page in the pane. */
const clickRow = (page: Page, row: number) =>
  pictureOf(page).click({ position: { x: 30, y: row * 100 + 50 } });
/**
 * The wheel turns whatever lies under the mouse, so the hover chooses what scrolls: row 0 is met
 * at a height of 50.
 */
const scrollRow = async (page: Page, row: number) => {
  await pictureOf(page).hover({ position: { x: 30, y: row * 100 + 50 } });
  await page.mouse.wheel(0, 100);
};
/**
 * The match is exact, so a title that has only grown by a word does not pass.
 */
const titled = (page: Page, title: string) => page.locator(`#browser-pane[title="${title}"]`).waitFor();

test('a page of the folder is clicked, scrolled and typed into, and leads nowhere outside', async () => {
  const { page, projects } = app;
  const folder = await newSession(app, 'web-shop');
  mkdirSync(join(folder, 'pages'));
  writeFileSync(join(projects, 'outside.html'), rows('outside'));
  // The field fills its row, so a click on row 0 puts the cursor there. A form without a method
  // sends by GET, which makes the typed text visible in the address.
  const form = `<form action="${site.url}/guide"><input name="name" style="width: 100%; height: 100%"></form>`;
  writeFileSync(
    join(folder, 'index.html'),
    rows('가게', form, link('../outside.html'), link('pages/next.html')),
  );
  // The script's `location.replace` adds no step to the history, so the counts of steps back below
  // stay right.
  writeFileSync(
    join(folder, 'pages', 'next.html'),
    rows(
      '다음',
      `<script>onscrollend = () => ${telling('끝')}</script>`,
      '<p style="height: 5000px"></p>',
      '<a href="../index.html" target="_blank" style="height: 100vh">home</a>',
    ),
  );
  // Opening the pane must also put the cursor into the address field, since the keys that follow
  // are typed without a click.
  await page.click('#browser-toggle');
  await page.keyboard.type('index.html');
  await page.keyboard.press('Enter');
  await titled(page, '가게');
  expect(await address(page)).toBe(join(folder, 'index.html'));

  await clickRow(page, 2);
  await titled(page, '다음');
  // The way home comes into sight at the end of the page.
  await page.mouse.wheel(0, 10_000);
  await titled(page, '끝');
  // The link is as high as the view, so at the end of the page it lies under row 3 whatever the
  // size of the pane. It asks for a new window, yet must open in this pane.
  await clickRow(page, 3);
  await titled(page, '가게');
  await page.click('#browser-back');
  await expect.poll(() => address(page)).toBe(join(folder, 'pages', 'next.html'));
  await page.click('#browser-back');
  await titled(page, '가게');
  // The history holds index, next and index again. Two steps back lead to the first, where there
  // is nothing further.
  expect(await page.locator('#browser-back').isDisabled()).toBe(true);

  // Outside there would be no field to type into.
  await clickRow(page, 1);
  await clickRow(page, 0);
  const keyboard = await page.context().newCDPSession(page);
  // An input method shows unfinished syllables, each in place of the one before. `insertText` then
  // settles on `한`, which must arrive once and not beside its earlier forms.
  for (const text of ['ㅎ', '하', '한']) {
    await keyboard.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 });
  }
  await keyboard.send('Input.insertText', { text: '한' });
  await page.keyboard.type('글 ok!');
  await page.keyboard.press('Backspace');
  await page.keyboard.press('Enter');
  // Backspace has removed the `!`, which leaves `한글 ok`. A form writes the space as `+`, where
  // `encodeURIComponent` would give `%20`, so that part is written out.
  const sent = `${site.url}/guide?name=${encodeURIComponent('한글')}+ok`;
  await expect.poll(() => address(page)).toBe(sent);
});

test('a server that never answers is stopped, and a page that hangs is ended and opened anew', async () => {
  const { page } = app;
  const folder = await newSession(app, 'web-shop');
  // The endless loop starts in a timer, after the title is set. Begun at once, it would keep the
  // new title from getting out, and the test could not tell when the page hangs.
  const busy = `${telling('멈춤')} setTimeout(() => { for (;;); })`;
  writeFileSync(join(folder, 'busy.html'), rows('바쁨', `<button onclick="${busy}">work</button>`));
  await page.click('#browser-toggle');
  await go(page, `${site.url}/silent`);
  await page.getByRole('button', { name: '멈추기' }).click();
  // This button shows that the load was given up, though the server has still not answered.
  await page.getByRole('button', { name: '새로 고침' }).waitFor();
  await go(page, 'busy.html');
  await titled(page, '바쁨');
  await clickRow(page, 0);
  await titled(page, '멈춤');
  // The page's thread never leaves its loop, so a reload that waited for the page would not end.
  // The title `바쁨` in place of `멈춤` proves a new start.
  await page.getByRole('button', { name: '새로 고침' }).click();
  await titled(page, '바쁨');
  expect(await page.locator('#browser-failure').isVisible()).toBe(false);
});

test('the picture fills its room again when the line of an error comes and goes while a page is busy', async () => {
  const { page } = app;
  const folder = await newSession(app, 'web-shop');
  // Holds the page's thread for 900 milliseconds, during which it cannot lay itself out for a new
  // size.
  const work = `for (const began = Date.now(); Date.now() < began + 900; ); ${telling('끝')}`;
  writeFileSync(
    join(folder, 'busy.html'),
    rows('바쁨', `<button onclick="setTimeout(() => { ${work} })">work</button>`),
  );
  writeFileSync(join(folder, 'blue.html'), rows('파랑', '<p style="height: 100vh; background: blue"></p>'));
  await page.click('#browser-toggle');
  await go(page, 'busy.html');
  await titled(page, '바쁨');
  await clickRow(page, 0);
  // Shows the line of an error by hand and hides it again within ten frames, so both changes of
  // size should fall into the page's busy time.
  await page.evaluate(async () => {
    const line = document.getElementById('browser-failure')!;
    line.textContent = 'ERR_CONNECTION_REFUSED';
    for (const hidden of [false, true]) {
      line.hidden = hidden;
      // Waiting some frames lets each state be laid out, so that the two changes do not merge into
      // none.
      for (let frames = 0; frames < 5; frames += 1) await new Promise(requestAnimationFrame);
    }
  });
  await titled(page, '끝');
  await go(page, 'blue.html');
  const picture = () =>
    page.evaluate(() => {
      const canvas = document.querySelector<HTMLCanvasElement>('body > canvas')!;
      // The four values are red, green, blue and opacity. Pure blue gives 255 > 0 + 99, while
      // white fails with 255 > 255 + 99.
      const [red, , blue] = canvas.getContext('2d')!.getImageData(9, 99, 1, 1).data;
      return { isBlue: blue! > red! + 99, missing: canvas.clientHeight - canvas.height };
    });
  // `missing` is the height of the canvas on the page less its own height in pixels: 0 means that
  // the picture fills its room, and more that it stayed too small.
  await expect.poll(picture).toEqual({ isBlue: true, missing: 0 });
});

test('what the agent makes is offered once, shown beside the chat and kept up to date there', async () => {
  const { page, models } = app;
  await newSession(app, 'web-shop');
  // Each change of the field goes into the title, which tells the test what the field holds.
  const field = '<input id="field" oninput="location.hash = document.title = value">';
  // The page names the script percent-encoded and with a query, while the agent writes `색.js`. A
  // change must be matched to the page despite that.
  const look = '<script src="%EC%83%89.js?v=1"></script>';
  const styled = `location.hash = document.title = field.value + getComputedStyle(field).color + getAttribute('href')`;
  // Runs whenever the style has loaded, but says something only while the field holds text.
  const style = `<link rel="stylesheet" href="%EC%83%89.css?v=1" onload="if (field.value) ${styled}">`;
  // Gives one step of the model, as a list of its tool calls. Without a path and content it writes
  // the whole index page under the given title.
  const write = (title: string, file_path = 'index.html', content = rows(title, style, field, look)) => [
    { tool: 'Write', input: { file_path, content } },
  ];
  const paint = (title: string) => write('', '색.js', `document.title = '${title}'`);
  models.script([write('하나')]);
  await send(page, 'make a page');
  await page.locator('#web-banner').getByRole('button', { name: '열기' }).click();
  await titled(page, '하나');
  models.script([write('둘')]);
  await send(page, 'change it');
  await titled(page, '둘');
  models.script([paint('빨강')]);
  await send(page, 'paint it red');
  await titled(page, '빨강');
  // The page is open in the pane already, so a change to it brings no second offer.
  expect(await page.locator('#web-banner').isVisible()).toBe(false);

  // What is being written there stays until the user wants to see the change. A new style takes nothing away.
  await clickRow(page, 0);
  await page.keyboard.type('kim');
  await titled(page, 'kim');
  // Both files change in one step, but the style can be exchanged in place, while the script takes
  // effect only when the page is loaded anew.
  models.script([[...write('', '색.css', 'input { color: blue }'), ...paint('파랑')]]);
  await send(page, 'paint it blue');
  await page.locator('#browser-failure', { hasText: '쓰던 내용이 있어' }).waitFor();
  // The title proves three things: `kim` is still in the field, the new colour applies, and the
  // link's `href` reads as the page wrote it.
  await titled(page, 'kimrgb(0, 0, 255)%EC%83%89.css?v=1');
  await page.getByRole('button', { name: '새로 고침' }).click();
  await titled(page, '파랑');

  // What scripts have drawn with a style is drawn anew, unless the user has done something there.
  const chart = `<script>
      const ink = () => getComputedStyle(document.documentElement).getPropertyValue('--ink');
      let drawn;
      const tell = () => location.replace('#' + (document.title = (drawn ??= ink()) + ' ' + ink() + location.search));
    </script>
    <link rel="stylesheet" href="ink.css" onload="setTimeout(tell, drawn ? 400 : 0)">
    <div style="overflow: auto" onscroll="${telling('scrolled')}"><p style="height: 5000px"></p></div>`;
  const dye = (ink: string) => write('', 'ink.css', `:root { --ink: ${ink} }`);
  // It never stops loading, and holds text, but none that was typed there.
  const more = `<img src="${site.url}/silent"><input value="sample">`;
  // The style is written before the page that links to it, so the first drawing finds red.
  models.script([[...dye('red'), ...write('', 'chart.html', rows('', chart, link('?next'), more))]]);
  await send(page, 'draw a chart');
  await page.locator('#web-banner').getByRole('button', { name: '열기' }).click();
  // The first word is the ink that was drawn with, the second the ink that holds now. Two equal
  // words after a change mean a page loaded anew, two different ones a style exchanged in place.
  await titled(page, 'red red');
  // Going back loads the chart again, so it is drawn in green, though it was drawn in blue before.
  // Following a link still counts as something the user has done.
  const followAndReturn = async () => {
    await clickRow(page, 1);
    await titled(page, 'green green?next');
    await page.click('#browser-back');
  };
  // The steps build on one another: the ink that one leaves behind is what the next starts from.
  // `there` is the title after the act, before the new ink.
  const steps: [act: () => unknown, there: string, ink: string, after: string][] = [
    [() => {}, 'red red', 'blue', 'blue blue'],
    [() => scrollRow(page, 0), 'scrolled', 'green', 'blue green'],
    [followAndReturn, 'green green', 'red', 'green red'],
  ];
  for (const [act, there, ink, after] of steps) {
    await act();
    await titled(page, there);
    models.script([dye(ink)]);
    await send(page, ink);
    await titled(page, after);
  }

  // The page is drawn above everything: it makes room for a dialog.
  const row = page.locator('#session-list [role=option]');
  // The picture must go while the dialog is open. After Escape the next click waits until it is
  // back, and puts the focus into the page, so the shortcut has to work from there.
  await row.click({ button: 'right' });
  await page.getByRole('menuitem', { name: '세션 지우기…' }).click();
  await pictureOf(page).waitFor({ state: 'hidden' });
  await page.keyboard.press('Escape');
  await clickRow(page, 0);
  await page.keyboard.press('Control+Shift+B');
  await page.locator('#browser-pane').waitFor({ state: 'hidden' });
  // With the pane gone, the focus must return to the prompt and not be lost with the page.
  await expect.poll(() => page.locator('#prompt').evaluate(prompt => prompt.matches(':focus'))).toBe(true);
});

test('what the agent puts into the page sends nothing to strangers until the user loads it anew', async () => {
  const { page, models } = app;
  await newSession(app, 'web-shop');
  const write = (title: string, ...more: string[]) => [
    { tool: 'Write', input: { file_path: 'index.html', content: rows(title, ...more) } },
  ];
  models.script([write('하나')]);
  await send(page, 'make a page');
  await page.locator('#web-banner').getByRole('button', { name: '열기' }).click();
  await titled(page, '하나');
  const picture = '<img src="http://picture.test/?key">';
  // The connection is opened in a worker, not by the page itself, so what holds the page back must
  // hold there too.
  const socket = '<script>new Worker("data:,new WebSocket(`ws://socket.test/?key`)")</script>';
  models.script([write('둘', picture, socket)]);
  await send(page, 'change it');
  await titled(page, '둘');
  const notice = page.locator('#browser-failure');
  // The two lookaheads accept the names in either order, since either may be stopped first.
  await expect.poll(() => notice.innerText()).toMatch(/막았습니다: (?=.*picture\.test)(?=.*socket\.test)/);
  if (process.env.SHOT) await page.screenshot({ path: process.env.SHOT });
  await page.getByRole('button', { name: '새로 고침' }).click();
  // The reload is the user's own, so nothing is held back any more and the notice goes.
  await notice.waitFor({ state: 'hidden' });
});
