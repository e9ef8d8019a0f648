/*
 * Checks that an unsent message with a picture survives when every process of the application is
 * killed at once. The text is typed word by word, and the page's IndexedDB is read after each one,
 * so the kill comes when all of it is known to be stored. The application is then reopened, and
 * emptying the prompt must also remove the stored picture.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { newSession, type OpenApplication, openApplication, stillRunning } from '../testing/application.ts';
import { killAll } from '../testing/kill-all.ts';

let app: OpenApplication;
beforeEach(async () => {
  app = await openApplication();
});
afterEach(() => app.dispose());

const pastePicture = () =>
  app.page.evaluate(async () => {
    const canvas = new OffscreenCanvas(3, 2);
    // Chromium refuses to turn a canvas into a blob while it has no context, even if nothing is
    // drawn.
    canvas.getContext('2d');
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'a.png', { type: 'image/png' }));
    document.getElementById('prompt')!.dispatchEvent(new ClipboardEvent('paste', { clipboardData }));
  });

/** What the page has put on the disk: the texts, and the names of all there is. */
const onDisk = () =>
  app.page.evaluate(async () => {
    const done = <T>(request: IDBRequest<T>) =>
      new Promise<T>(resolve => {
        request.onsuccess = () => resolve(request.result);
      });
    const database = await done(indexedDB.open('oru.kept-texts'));
    const store = database.transaction('kept').objectStore('kept');
    // Both requests are made before the first await, while the transaction is still active.
    const [names, text] = await Promise.all([done(store.getAllKeys()), done(store.get('text'))]);
    database.close();
    return { text: String(text?.text), count: names.length };
  });

test('what was being written, and its picture, outlive a power cut', async () => {
  await newSession(app, 'shop');
  await pastePicture();
  await app.page.locator('.image-chip', { hasText: '3x2' }).waitFor();
  for (const word of ['첫', '둘째', '셋째']) {
    await app.page.locator('#prompt').pressSequentially(` ${word}`);
    // The text, the picture and its only piece.
    await expect.poll(onDisk).toEqual({ text: expect.stringContaining(word), count: 3 });
  }
  // The pids are gathered first, because children can no longer be found through a host that has
  // died.
  const pids = [app.host.pid!, ...app.pids()];
  killAll(pids);
  await expect.poll(() => stillRunning(pids)).toEqual([]);

  // The variable is replaced so that afterEach disposes of the application now running.
  app = await app.reopen();
  await app.page.locator('#session-list [role=option]', { hasText: 'shop' }).dblclick();
  await expect.poll(() => app.page.inputValue('#prompt')).toBe('[Image #1] 첫 둘째 셋째');
  expect(await app.page.locator('.image-chip').innerText()).toContain('3x2');
  // Once the message is gone, so is its picture.
  await app.page.locator('#prompt').fill('');
  // What remains is the text record, now empty; the other two are gone.
  await expect.poll(onDisk).toEqual({ text: '', count: 1 });
});
