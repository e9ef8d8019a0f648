/*
 * Marks text with mouse and keys, copies it and compares what the clipboard holds as plain text
 * and as HTML; later tests paste into the prompt box and the report. `placeOf` finds where a text
 * lies on the screen, the mouse marks from there, and `copied` presses the keys and reads both
 * formats. One page serves all tests, so what one leaves behind (a changed picture, an unfolded
 * prompt, the session in view) is there for the next. The conversation of `beforeAll` therefore
 * has to stay until the test of the numbered list replaces it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ViewItem } from '../../src/shared/messages/views.ts';
import { openSettingsTab } from '../../testing/settings-tab.ts';
import { editDiff, sessionView, shown, showSessions, storedPicture } from './fixtures.ts';
import { type Harness, type PageUnderTest, startHarness } from './harness.ts';
import { permissions } from './settings-fixtures.ts';

/**
 * Holds the cases where copying can go wrong: two spaces within code, a list within a list, a code
 * block with an empty line and an indentation, a table with an empty cell. The tests find their
 * places by these words, so a word used a second time further up would move a mark.
 */
const answer = `원인은 \`npm  ci\` **때문** 입니다.

## 바꿀 곳

1. 첫째 [글](https://example.com/a)
   - 안쪽 <b>
2. 다음:

   \`\`\`ts
   let a;

     let b;
   \`\`\`

| 이름 | 값 |
|---|---|
| 하나 | |
| 다섯 | 여섯 |

끝`;
const log = Array.from({ length: 40 }, (_, at) => `기록 ${at}`);
const ended = { isError: false, lines: 1 };
const items: ViewItem[] = [
  { kind: 'user', text: '질문\n  둘째 줄' },
  { kind: 'images', shown: false, images: [storedPicture(1, 400, 300)] },
  { kind: 'thinking', text: '숨은 생각' },
  { kind: 'answer', text: answer },
  { kind: 'tool', id: 'e', name: 'Edit', summary: '', preview: 'Edited', diff: editDiff, ...ended },
  { kind: 'user', text: log.join('\n') },
];

let harness: Harness;
let oru: PageUnderTest;
beforeAll(async () => {
  harness = await startHarness();
  // The mouse takes coordinates of the viewport, and `placeOf` does not scroll, so the places that
  // are marked must fit into the window. The clicks at a height of 1,500 need it as well.
  oru = await harness.open({ width: 1280, height: 1600 });
  await oru.page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await showSessions(oru, 'a');
  await oru.say(shown(sessionView('a', items)));
});
afterAll(() => harness.close());

async function copied(): Promise<{ text: string; html: string }> {
  await oru.page.keyboard.press('Control+C');
  return oru.page.evaluate(async () => {
    const [item] = await navigator.clipboard.read();
    // `getType` rejects when the format is not there, so a copy without HTML fails here, before
    // any comparison.
    const read = async (type: string) => (await item!.getType(type)).text();
    return { text: await read('text/plain'), html: await read('text/html') };
  });
}

/** Where a text begins and ends on the screen. */
const placeOf = (text: string) =>
  oru.page.evaluate(wanted => {
    const texts = document.createTreeWalker(document.querySelector('.transcript')!, NodeFilter.SHOW_TEXT);
    // Stops at the first text node that holds the whole text. A text spread over two elements is
    // not found: `nextNode` then gives null, and reading `data` throws.
    while (!(texts.nextNode() as Text).data.includes(wanted));
    const node = texts.currentNode as Text;
    const range = document.createRange();
    range.setStart(node, node.data.indexOf(wanted));
    range.setEnd(node, range.startOffset + wanted.length);
    const { left, right, top, height } = range.getBoundingClientRect();
    return { left, right, middle: top + height / 2 };
  }, text);

// Each row gives the text where the mark begins, the one where it ends, the whole plain text and a
// part of the HTML. From '값' to '여섯', for example, the empty cell beside '하나' remains a tab at the
// end of its line in the text and an empty `td` in the HTML.
test.each([
  ['npm', 'ci', 'npm  ci', '<code>npm<span style="white-space: pre">  </span>ci</code>'],
  ['ci', '입니', 'ci 때문 입니', '<code>ci</code> <strong>때문</strong> 입니'],
  ['곳', '첫', '곳\n\n1. 첫', '<h2>곳</h2><ol><li>첫</li></ol>'],
  ['첫째', '다음', '첫째 글\n   • 안쪽 <b>\n2. 다음', '<ul><li>안쪽 &lt;b&gt;</li></ul></li><li>다음<'],
  ['•', '안쪽', '• 안쪽', '<ul><li>안쪽</li></ul>'],
  ['다음:', 'let b', '다음:\n\nlet a;\n\n  let b', '다음:<pre>let a;\n\n  let b</pre>'],
  ['값', '여섯', '값\n하나\t\n다섯\t여섯', '<tr><td>하나</td><td></td></tr>'],
  ['login.ts', ' const', 'login.ts +3 −1 완료\n   const', '완료<pre>   const</pre>'],
  [
    'throw',
    'if (!user ||',
    "throw new Error('login');\n+  if (!user ||",
    "<pre>throw new Error('login');\n+",
  ],
])('marked from %s to %s, it is copied as %j', async (from, to, text, html) => {
  const { mouse } = oru.page;
  const [start, end] = [await placeOf(from), await placeOf(to)];
  // What is marked already would be dragged.
  await mouse.click(start.left, 1_500);
  await mouse.move(start.left, start.middle);
  await mouse.down();
  await mouse.move(end.right, end.middle, { steps: 3 });
  await mouse.up();
  // The plain text has to agree to the letter, while of the HTML a part is enough, since the
  // elements around it vary with where the mark begins.
  expect(await copied()).toEqual({ text, html: expect.stringContaining(html) });
});

// Three clicks in Chromium mark up to the beginning of the next block, which would put a line feed
// behind the copied line.
test.each([
  ['안쪽', '안쪽 <b>', '안쪽 &lt;b&gt;'],
  ['바꿀', '바꿀 곳', '<h2>바꿀 곳</h2>'],
  ['let a', 'let a;', '<code>let a;</code>'],
  ['다섯', '다섯', '다섯'],
])('of a line with %s that three clicks mark, no line feed is copied', async (word, text, html) => {
  const { left, middle } = await placeOf(word);
  await oru.page.mouse.click(left + 4, middle, { clickCount: 3 });
  expect(await copied()).toEqual({ text, html });
});

test('of the whole page the conversation is copied, as it is read, and a document takes it in its own colours', async () => {
  const { page } = oru;
  // Gives the picture a size that is known and too wide for a mail. Waiting for `decode` makes
  // sure that the size is there before the copy is made.
  await page.locator('.msg-images img').evaluate((image: HTMLImageElement) => {
    const canvas = document.createElement('canvas');
    Object.assign(canvas, { width: 900, height: 1_000 }).getContext('2d')!.fillRect(0, 0, 9, 9);
    image.src = canvas.toDataURL();
    return image.decode();
  });
  // Beside the conversation.
  await page.mouse.click(320, 800);
  await page.keyboard.press('Control+A');
  const { text } = await copied();
  const beginning =
    '질문\n  둘째 줄\n\n↳ 이미지 첨부 (png)\n\n생각 과정\n\n원인은 npm  ci 때문 입니다.\n\n바꿀 곳\n\n1. 첫째 글\n';
  expect(text.slice(0, beginning.length)).toBe(beginning);
  expect(text.slice(-60)).toMatch(/\n기록 5\n… \+28줄\n기록 34\n(?:기록 \d+\n){4}기록 39$/);

  const mail = await page.context().newPage();
  await mail.setContent('<div contenteditable></div>');
  await mail.locator('div').focus();
  await mail.keyboard.press('Control+V');
  const looks = await mail.evaluate(async () => {
    const look = (selector: string) => getComputedStyle(document.querySelector(selector)!);
    const image = document.querySelector('img')!;
    await image.decode();
    // Links are left out, as the browser gives them a colour of its own that says nothing about
    // the copied styles.
    const elements = [...document.querySelectorAll('body *:not(a)')].map(element =>
      getComputedStyle(element),
    );
    return {
      colours: [...new Set(elements.flatMap(({ color, backgroundColor }) => [color, backgroundColor]))],
      code: look('pre').fontFamily,
      link: document.querySelector('a')!.href,
      picture: [image.naturalWidth, image.width, image.height],
    };
  });
  await mail.close();
  const black = ['rgb(0, 0, 0)', 'rgba(0, 0, 0, 0)'];
  // Black on transparent is what an unstyled document has, so no colour of the page came along.
  // The picture keeps its 900 pixels but is shown 600 wide, and its height follows: 1,000 × 600 /
  // 900 = 666.7, rounded to 667.
  expect(looks).toEqual({
    colours: black,
    code: 'monospace',
    link: 'https://example.com/a',
    picture: [900, 600, 667],
  });

  // Unfolded, the long prompt is one text.
  await page.locator('.prompt-rest > summary').click();
  await page.keyboard.press('Control+A');
  expect((await copied()).text.endsWith(`\n\n${log.join('\n')}`)).toBe(true);
});

test.each([
  ['the head of the window', '#chat-folder'],
  ['the settings', '#settings .item .path'],
])('a path in %s is copied in one line', async (_, place) => {
  const { page } = oru;
  if (place !== '#chat-folder') await openSettingsTab(page, '권한');
  await oru.say(permissions());
  await page.mouse.click(600, 1_500);
  const { x, y, width } = (await page.locator(place).first().boundingBox())!;
  await page.mouse.move(x + 1, y + 10);
  await page.mouse.down();
  // Ends two pixels behind the box, so that the last letter of the path is surely marked.
  await page.mouse.move(x + width + 2, y + 10, { steps: 3 });
  await page.mouse.up();
  await page.keyboard.press('Control+C');
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('/home/kim/work/web-shop');
  // Closes the settings, which would otherwise lie over the page in the tests that follow.
  await page.keyboard.press('Escape');
});

test.each([
  ['the conversation', 'text=둘째 줄', 'Control+C', '질문\r\n  둘째 줄'],
  ['the button above a code', '.md-code-copy', 'Enter', 'let a;\r\n\r\n  let b;'],
  ['the prompt box', '#prompt', 'Control+C', '하나\r\n둘'],
  ['the prompt box, from which it is cut,', '#prompt', 'Control+X', '하나\r\n둘'],
])('on Windows a text from %s ends its lines as old programs want it', async (_, place, key, text) => {
  const { page } = oru;
  const browser = await page.context().newCDPSession(page);
  // Makes the page believe that it runs on Windows, for as long as this CDP session is attached.
  await browser.send('Emulation.setUserAgentOverride', { userAgent: 'Windows' });
  const box = page.locator('#prompt');
  await box.fill('하나\n둘');
  await page.locator(place).selectText();
  await page.locator(place).press(key);
  await browser.detach();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(text);
  await box.fill('');
  await box.press('Control+V');
  // A textarea gives its value with plain line feeds, whatever was pasted, so the carriage returns
  // of the clipboard are gone here.
  expect(await box.inputValue()).toBe(text.replaceAll('\r', ''));
});

const cells = '<table><tr><td>나사</td><td>3</td></tr></table>';
const picture = /^\[Image #\d+\]$/;
// Each row gives the plain text, the HTML, the names of the files and what the box must then hold.
// Spreadsheets put a picture beside copied cells, so a picture alone decides nothing: cells and
// words arrive as text, while a document whose text is blank arrives as its picture. Four lines
// '나사\t3\r\n' have four line breaks, hence '+4 lines'.
test.each([
  ['cells', '나사\t3', cells, ['image.png'], /^나사 {4}3$/],
  ['many cells', '나사\t3\r\n'.repeat(4), cells, ['image.png'], /^\[Pasted text #\d+ \+4 lines\]$/],
  ['a cell', '나사\r\n', cells, ['image.png'], /^나사$/],
  ['an empty cell', '\r\n', '<table><tr><td></td></tr></table>', ['image.png'], /^$/],
  ['a line', '나사\r\n', '<p>나사</p>', [], /^나사\n$/],
  ['words with a picture', '나사', '<p>나사<img src="a"></p>', ['image.png'], /^나사$/],
  ['a picture of a document', ' \r\n', '<p><img src="a">&nbsp;</p>', ['image.png'], picture],
  ['a picture in a browser', 'https://a.b/c.png', '<img src="https://a.b/c.png">', ['image.png'], picture],
  ['a screenshot', '', '', ['image.png'], picture],
  ['files', 'C:\\a b\\c.png\r\n"C:\\d.txt"', '', ['c.png', 'd.txt'], picture],
  ['files by their addresses', 'file:///C:/%ED%95%9C.png', '', ['한.png'], picture],
])('what was copied as %s arrives so', async (_, text, html, files, written) => {
  const pasted = await oru.page.evaluate(
    ([text, html, files]) => {
      const clipboardData = new DataTransfer();
      for (const name of files) {
        const type = name.endsWith('.png') ? 'image/png' : 'text/plain';
        clipboardData.items.add(new File(['a'], name, { type }));
      }
      if (text) clipboardData.setData('text/plain', text);
      if (html) clipboardData.setData('text/html', html);
      const box = document.querySelector<HTMLTextAreaElement>('#prompt')!;
      box.value = '';
      // A browser inserts nothing for an event that a script has made, so what is in the box was
      // put there by the page itself. It is read in the same breath, before an answer about a
      // picture could come.
      box.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }));
      return box.value;
    },
    [text, html, files] as const,
  );
  expect(pasted).toMatch(written);
});

test('copied files that are no pictures are named, as if they were dropped', async () => {
  const { page } = oru;
  await page.evaluate(() => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(['a'], '/home/kim/work/web-shop/a.txt', { type: 'text/plain' }));
    const box = document.querySelector<HTMLTextAreaElement>('#prompt')!;
    box.value = '봐:';
    box.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }));
  });
  // The name of the file is its whole path, and the part that is the folder of the session falls
  // away.
  await expect.poll(() => page.inputValue('#prompt')).toBe('봐: @a.txt ');
});

test('a document counts the items of a list as the page shows them', async () => {
  await oru.say(shown(sessionView('a', [{ kind: 'answer', text: '3. 5. 착수\n3. 12. 보고' }])));
  await oru.page.fill('#prompt', '');
  await oru.page.click('text=착수');
  await oru.page.keyboard.press('Control+A');
  const { html } = await copied();
  // The second item is numbered 3 in the text, where a list that starts with 3 would count 4. Its
  // `value` keeps the number that the page shows.
  expect(html).toContain('<ol start="3"><li>5. 착수</li><li value="3">12. 보고</li></ol>');
});

test('cells arrive as text in a report, too', async () => {
  const { page } = oru;
  await page.keyboard.press('Control+Shift+U');
  await page.getByRole('button', { name: '새 버그 신고…' }).click();
  await page.evaluate(async html => {
    const canvas = new OffscreenCanvas(9, 9);
    canvas.getContext('2d')!.fillRect(0, 0, 9, 9);
    const picture = await canvas.convertToBlob();
    // One copy in three formats, as a spreadsheet leaves it. The report takes the text with its
    // tab, while the prompt box above makes four spaces of it.
    const copied = { 'text/plain': '나사\t3', 'text/html': html, 'image/png': picture };
    await navigator.clipboard.write([new ClipboardItem(copied)]);
  }, cells);
  const report = page.locator('#bug-report').getByLabel('내용');
  await report.press('Control+V');
  await expect.poll(() => report.inputValue()).toBe('나사\t3');
});
