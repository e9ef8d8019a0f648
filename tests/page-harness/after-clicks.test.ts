import { beforeEach, expect, test } from 'vitest';
import { pageForEachTest } from './each-test.ts';
import { sessionView, shown, showSessions } from './fixtures.ts';

const oru = pageForEachTest();
const paragraphs = Array.from({ length: 60 }, (_, at) => `문단 ${at}`);
const answer = [...paragraphs, '[링크](https://example.com)'].join('\n\n');
beforeEach(async () => {
  await showSessions(oru, 'a');
  await oru.say(
    shown(sessionView('a', [{ kind: 'answer', text: `${answer}\n\n\`\`\`\n코드\n\`\`\`\n\n끝 문단` }])),
  );
  await oru.page.fill('#prompt', '쓰던 글');
});

/** The input method is on only where something can be written. */
const isOn = () => oru.page.evaluate(() => document.activeElement?.id === 'prompt');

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

test('after a click in the conversation the keys that read, and a click with Shift, go on from there', async () => {
  const { page } = oru;
  const top = () => page.locator('#messages').evaluate(element => element.scrollTop);
  const marked = () => page.evaluate(() => document.getSelection()!.toString());
  const click = async () => {
    await page.click('text=끝 문단');
    await expect.poll(isOn).toBe(true);
  };
  const end = await top();
  for (const key of ['ArrowUp', 'PageUp', 'Home']) {
    await click();
    await page.keyboard.press(key);
    await expect.poll(top).toBeLessThan(end);
    await page.keyboard.press('End');
    await expect.poll(top).toBe(end);
    // Whoever has read on writes next.
    await expect.poll(isOn).toBe(true);
  }
  await click();
  await page.keyboard.press('Control+A');
  expect(await marked()).toContain('문단 0');
  await page.click('text=문단 58');
  await expect.poll(isOn).toBe(true);
  await page.click('text=끝 문단', { modifiers: ['Shift'] });
  expect(await marked()).toContain('문단 59');
  expect(await page.inputValue('#prompt')).toBe('쓰던 글');
});

test('whoever clicks into the box after that has the keys there', async () => {
  const { page } = oru;
  await page.click('text=끝 문단');
  await expect.poll(isOn).toBe(true);
  await page.click('#prompt');
  for (const key of ['Home', 'Space', 'End', 'Space', 'Control+A', 'x']) {
    if (key === 'Control+A') expect(await page.inputValue('#prompt')).toBe(' 쓰던 글 ');
    await page.keyboard.press(key);
  }
  expect(await page.inputValue('#prompt')).toBe('x');
});
