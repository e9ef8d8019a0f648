/*
 * Bundles the renderer's focus module in memory, loads it into an empty page and redraws that page
 * while a syllable is being composed. Nothing else of the application runs, so the result depends
 * on `redraw` alone. The composition is driven through the DevTools protocol, with one redraw
 * between its two steps.
 */
import { build } from 'esbuild';
import { expect, onTestFinished, test } from 'vitest';
import type { redraw } from '../../src/renderer/dom/focus.ts';
import { openBrowser } from './harness.ts';

/**
 * Exists only in the page, under the `globalName` of the bundle; here it is declared for the
 * types.
 */
declare const focus: { redraw: typeof redraw };

test('a syllable that is being composed survives that all around its field is drawn anew', async () => {
  const { outputFiles } = await build({
    entryPoints: ['src/renderer/dom/focus.ts'],
    bundle: true,
    globalName: 'focus',
    write: false,
  });
  const browser = await openBrowser();
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  await page.addScriptTag({ content: outputFiles[0]!.text });
  const draw = (state: string) =>
    page.evaluate(text => {
      // Each drawing makes new fields with the same ids and the value 'v', so what has been typed
      // is in none of them.
      const rows = ['first', 'second', 'third'].map(id => {
        const row = document.createElement('p');
        const field = document.createElement('input');
        field.id = id;
        field.defaultValue = 'v';
        row.append(`${id} ${text} `, field, text);
        return row;
      });
      // The second drawing puts a line in front, so the rows also change their places.
      focus.redraw(document.body, ...(text === 'old' ? [] : [document.createElement('hr')]), ...rows);
    }, state);
  await draw('old');
  await page.locator('#second').press('End');
  const input = await page.context().newCDPSession(page);
  const compose = (text: string) =>
    input.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 });
  await compose('하');
  await draw('new');
  // Goes on with the syllable that was begun before the redraw; a field that had lost its
  // composition would not end with exactly 'v한x'.
  await compose('한');
  await input.send('Input.insertText', { text: '한' });
  await page.keyboard.type('x');
  expect(await page.inputValue('#second')).toBe('v한x');
  expect(await page.innerText('body')).not.toContain('old');
  // The field being written in may not remain beside its successor.
  expect(await page.locator('input').count()).toBe(3);
});
