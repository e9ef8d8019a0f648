/*
 * Pins down the parts of image handling that need no decoder: target sizes, paths found in pasted
 * text, and the numbering of images waiting in the prompt box. The first tests are tables of
 * inputs and results. The last one is a single sequence on one `PendingImages`, where each step
 * depends on the numbers given before it.
 */
import { expect, test } from 'vitest';
import { imagePathFromText } from './pasted.ts';
import { PendingImages } from './pending-images.ts';
import { fitWithin, modelImageTarget, shrinkStep } from './sizes.ts';
import { pendingImageLabel, sizeLabel } from './texts.ts';

const mb = 1_048_576;

// Null means the image can go as it is. Base64 turns 3 bytes into 4, so 3.75 MB becomes 5 MB and
// passes, while 4 MB becomes about 5.3 MB and gets a target even at its own size.
test.each([
  [1000, 800, 3 * mb, null],
  // Services may count its base64, which is longer.
  [1000, 800, 4 * mb, [1000, 800]],
  [4000, 1000, 1, [2000, 500]],
  [1000, 4000, 1, [500, 2000]],
  [3000, 1, 1, [2000, 1]],
  [2000, 2000, 3.75 * mb, null],
])('a picture of %i × %i with %i bytes', (width, height, bytes, target) => {
  const size = modelImageTarget(width, height, bytes);
  expect(size && [size.width, size.height]).toEqual(target);
});

test('pictures for a bug report shrink by a quarter down to 200', () => {
  // 1600 × 1600 / 3201 is 799.75, which is rounded down.
  expect(fitWithin(3201, 1600, 1600)).toEqual({ width: 1600, height: 799 });
  // 201 × 0.75 is 150.75, cut to 150; the short side would become 0 and is held at 1.
  expect(shrinkStep(201, 1)).toEqual({ width: 150, height: 1 });
  expect(shrinkStep(200, 200)).toBeNull();
});

test.each([
  [' "C:\\My Files\\a.PNG" ', 'C:\\My Files\\a.PNG'],
  ['file:///C:/My%20Files/a.png', 'C:/My Files/a.png'],
  ['file://server/share/a.png', '\\\\server\\share\\a.png'],
  ['file:///home/a.webp', '/home/a.webp'],
  ['/home/my\\ files/a.gif', '/home/my files/a.gif'],
  ['file:///%zz/a.png', null],
  ['a.png\nb.png', null],
  ['"', null],
  ['a.txt', null],
])('%j names %j', (text, path) => expect(imagePathFromText(text)).toBe(path));

test('images keep their numbers, and go only where their marks stand', () => {
  const image = { mediaType: 'image/png', data: 'AAAA', width: 2, height: 1 } as const;
  const pending = new PendingImages();
  pending.add('a', image);
  pending.add('b', image);
  pending.remove(1);
  const third = pending.add('c', image);
  expect(pendingImageLabel(third)).toBe('[Image #3] c · 2x1 · 1 KB');
  // Number 1 was removed, so its mark finds nothing; number 2 still waits but is not named.
  expect(pending.sent('see [Image #3] and [Image #1]')).toEqual([third]);
  const saved = [...pending.all];
  pending.clear();
  expect(pending.add('d', image).n).toBe(1);
  // Replaces `d` by the saved 2 and 3, and counting goes on after the highest of them.
  pending.restore(saved);
  expect(pending.add('e', image).n).toBe(4);
  expect(sizeLabel(1.55 * mb)).toBe('1.6 MB');
});
