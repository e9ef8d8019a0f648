/*
 * Pastes, scrolls and copies pictures in a real page, and checks what the page asks of the engine
 * and what it shows. One harness is started for all tests and closed after the last, while each
 * test opens a page of its own from it. The engine's side is played with `say`, and what the page
 * sends is read back with `requests`. The drawing functions run inside the page, not in the test
 * process.
 */
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import type { AttachedImage } from '../../src/shared/messages/fields.ts';
import type { ViewItem } from '../../src/shared/messages/views.ts';
import { model, models, session, sessionView, shown, showSessions, storedPicture } from './fixtures.ts';
import { type Harness, startHarness } from './harness.ts';

let harness: Harness;
beforeAll(async () => {
  harness = await startHarness();
});
afterAll(() => harness.close());

/** A photo as a camera held upright writes it, and drawings on nothing: one that only a JPEG makes small enough. */
const pictures = {
  // Stored 4000 wide and 1000 high, but with the orientation it is seen as 1000 by 4000.
  upright: async (): Promise<Uint8Array> => {
    const canvas = new OffscreenCanvas(4_000, 1_000);
    canvas.getContext('2d')!.fillRect(0, 0, 9, 9);
    const jpeg = new Uint8Array(await (await canvas.convertToBlob({ type: 'image/jpeg' })).arrayBuffer());
    // Exif with one entry: orientation 6, to be turned by a quarter.
    const exif = 'ffe100224578696600004d4d002a00000008000101120003000000010006000000000000';
    const bytes = exif.match(/../g)!.map(pair => Number.parseInt(pair, 16));
    // A JPEG begins with a two-byte start marker, so the Exif segment is put in right behind it
    // and the rest follows unchanged.
    return Uint8Array.from([...jpeg.subarray(0, 2), ...bytes, ...jpeg.subarray(2)]);
  },
  'seen through': async (): Promise<Uint8Array> => {
    const canvas = new OffscreenCanvas(4_000, 1_000);
    // The mark begins at 99, 99, so the corner pixel that is checked later stays transparent.
    canvas.getContext('2d')!.fillRect(99, 99, 9, 9);
    return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
  },
  'on nothing': async (): Promise<Uint8Array> => {
    const canvas = new OffscreenCanvas(1_600, 1_600);
    // The noise is 1500 rows high and is put 100 rows down, which leaves the top rows, and with
    // them the corner, transparent.
    const noise = new ImageData(1_600, 1_500);
    for (let at = 0; at < noise.data.length; at += 1) {
      // Each fourth byte is the alpha of a pixel and is made opaque; the other three are random
      // colour.
      noise.data[at] = at % 4 === 3 ? 255 : Math.random() * 256;
    }
    canvas.getContext('2d')!.putImageData(noise, 0, 100);
    return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
  },
};

// The columns are the drawing, then the type and size that must be sent. 1000 by 4000 is halved to
// 500 by 2000, and 4000 by 1000 to 2000 by 500, while 1600 by 1600 keeps its size and only changes
// its type.
test.each<[keyof typeof pictures, string, number, number]>([
  // As a PNG it would be ten times as large.
  ['upright', 'image/jpeg', 500, 2_000],
  ['seen through', 'image/png', 2_000, 500],
  ['on nothing', 'image/jpeg', 1_600, 1_600],
])('a picture %s reaches the model as it looks', async (which, mediaType, width, height) => {
  const oru = await harness.open();
  const { page } = oru;
  await oru.engineState({ kind: 'ready', protocol: 67 });
  await oru.say(
    models(model('practice-1')),
    { type: 'sessions.rows', sessions: [session('a', 'a', { open: true })] },
    shown(sessionView('a')),
  );
  // The source text of the drawing function is written into the script, so it can use nothing from
  // outside its own body. The file is called a PNG whatever its bytes are, also for the upright
  // JPEG.
  await page.evaluate(`(async () => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([await (${pictures[which]})()], 'a', { type: 'image/png' }));
    const event = new ClipboardEvent('paste', { clipboardData, cancelable: true });
    document.getElementById('prompt').dispatchEvent(event);
  })()`);
  // The chip shows that the picture is attached; an Enter before that could send the prompt
  // without it.
  await page.locator('.image-chip img').waitFor();
  // Not by the page itself, whose keys would wait for it.
  expect(page.workers()).toHaveLength(1);
  await page.press('#prompt', 'Enter');
  const request = (await oru.requests()).find(({ type }) => type === 'run.start') as {
    images: AttachedImage[];
  };
  const [{ data, ...image }] = request.images as [AttachedImage];
  expect(image).toEqual({ mediaType, width, height });
  // The picture is drawn unscaled on a canvas of one pixel, so only its top left corner is read,
  // as red, green, blue and alpha.
  const corner = await page.evaluate(async address => {
    const picture = new Image();
    picture.src = address;
    await picture.decode();
    const context = new OffscreenCanvas(1, 1).getContext('2d')!;
    context.drawImage(picture, 0, 0);
    return [...context.getImageData(0, 0, 1, 1).data];
  }, `data:${mediaType};base64,${data}`);
  if (which === 'seen through') expect(corner[3]).toBe(0);
  // A JPEG has no transparency, so the empty corner must have become nearly white; the margin
  // allows for what compression changes.
  if (which === 'on nothing') for (const part of corner) expect(part).toBeGreaterThan(245);
  await oru.close();
});

test('the pictures of a long conversation come as they are scrolled to, and move nothing', async () => {
  const oru = await harness.open();
  onTestFinished(() => oru.close());
  const { page } = oru;
  const asked = new Set<string>();
  // Listens before the conversation is shown, so that its first requests are counted too. A set
  // keeps the order in which addresses were first asked for.
  page.on('request', request => asked.add(request.url()));
  // Stored width and height, then the size expected on the page. 1600 by 1000 at a width of 238 is
  // 148.75 high, rounded to 149; 20 by 10 is not enlarged; 4000 by 10 still takes up one pixel of
  // height.
  const sizes = [
    [1_600, 1_000, 238, 149],
    [300, 2_000, 24, 158],
    [20, 10, 20, 10],
    [4_000, 10, 238, 1],
  ] as const;
  const count = 200;
  const items = Array.from({ length: count }, (_, at): ViewItem[] => {
    const [width, height] = sizes[at % sizes.length]!;
    const images = [storedPicture(at + 1, width, height)];
    return [
      { kind: 'user', text: `${at}` },
      { kind: 'images', shown: false, images },
    ];
  });
  await showSessions(oru, 'a');
  await oru.say(shown(sessionView('a', items.flat())));
  const pictures = page.locator('.msg-images img');
  await expect.poll(() => pictures.count()).toBe(count);
  const places = () =>
    pictures.evaluateAll(all => all.map(({ clientWidth, clientHeight }) => [clientWidth, clientHeight]));
  const before = await places();
  // `items` is still nested here, one pair for each picture, so its index finds the size that
  // belongs to the picture.
  expect(before).toEqual(items.map((_, at) => sizes[at % sizes.length]!.slice(2)));
  // Counts requests of all kinds, so fewer than 100 addresses means that most of the 200 pictures
  // have not been asked for.
  expect(asked.size).toBeLessThan(count / 2);
  await pictures.first().scrollIntoViewIfNeeded();
  await expect
    .poll(() => pictures.first().evaluate(picture => (picture as HTMLImageElement).complete))
    .toBe(true);
  // The sizes were right before the loading and are the same after it, so nothing below a picture
  // has moved.
  expect(await places()).toEqual(before);
  expect([...asked].at(-1)).toMatch(/^http:\/\/oru\.localhost\/picture\/a\/\d+\?A$/);
});

test('a conversation is copied without addresses that lead nowhere', async () => {
  const oru = await harness.open();
  onTestFinished(() => oru.close());
  const { page } = oru;
  await showSessions(oru, 'a');
  const images = [storedPicture(1, 20, 10)];
  const items: ViewItem[] = [
    { kind: 'user', text: 'look at this' },
    { kind: 'images', shown: false, images },
    { kind: 'answer', text: 'a green square' },
  ];
  await oru.say(shown(sessionView('a', items)));
  await page.locator('.msg-images img').waitFor();
  // An editable element outside the conversation takes the paste as HTML, so that addresses of
  // pictures would show up in it. The selection is made last, since the copy takes what is
  // selected.
  await page.evaluate(() => {
    const letter = document.createElement('div');
    letter.id = 'letter';
    letter.contentEditable = 'true';
    document.body.append(letter);
    getSelection()!.selectAllChildren(document.getElementById('messages')!);
  });
  await page.keyboard.press('Control+C');
  await page.locator('#letter').focus();
  await page.keyboard.press('Control+V');
  // The `s` flag lets the dot match line breaks, since the question and the answer stand in
  // different blocks.
  const letter = page.locator('#letter', { hasText: /look at this.*a green square/s });
  await letter.waitFor();
  expect(await letter.innerHTML()).not.toContain('/picture/');
});
