import { expect, test } from 'vitest';
import { isImagePath, sniffImageSize } from './images.ts';

const bytes = (...parts: (string | number[])[]) =>
  Uint8Array.from(
    parts.flatMap(part => (typeof part === 'string' ? [...Buffer.from(part, 'latin1')] : part)),
  );
const zeros = (count: number) => Array<number>(count).fill(0);
const png = (width: number) =>
  bytes('\x89PNG\r\n\x1a\n', [0, 0, 0, 13], 'IHDR', [0, 0, 0, width, 0, 0, 1, 2], zeros(5));
const webp = (...parts: (string | number[])[]) => bytes('RIFF', zeros(4), 'WEBP', ...parts);
const frame = [0xff, 0xc2, 0, 17, 8, 0, 3, 1, 4, 3];
const segment = (length: number) => [0xff, 0xe1, length >> 8, length & 255, ...zeros(length - 2)];

test.each([
  ['png', png(5), { format: 'png', width: 5, height: 258 }],
  ['png of no width', png(0), null],
  ['png signature alone', png(5).subarray(0, 8), null],
  ['png cut in its height', png(5).subarray(0, 23), null],
  ['gif', bytes('GIF89a', [3, 1, 4, 0]), { format: 'gif', width: 259, height: 4 }],
  ['lossy webp', webp('VP8 ', zeros(10), [3, 0x41, 4, 0x80]), { format: 'webp', width: 259, height: 4 }],
  [
    'lossless webp',
    webp('VP8L', zeros(4), [0x2f, 0xff, 0xff, 0x02, 0x10]),
    { format: 'webp', width: 16_384, height: 12 },
  ],
  ['lossless webp, wrong mark', webp('VP8L', zeros(4), [0x2e, 0xff, 0xff, 0x02, 0x10]), null],
  ['extended webp', webp('VP8X', zeros(8), [2, 1, 0, 3, 0, 0]), { format: 'webp', width: 259, height: 4 }],
  [
    'jpeg after a segment and fill bytes',
    bytes([0xff, 0xd8], segment(9), [0xff], frame),
    { format: 'jpeg', width: 260, height: 3 },
  ],
  [
    'jpeg after a table',
    bytes([0xff, 0xd8, 0xff, 0xc4, 0, 2], frame),
    { format: 'jpeg', width: 260, height: 3 },
  ],
  ['jpeg with a stray byte', bytes([0xff, 0xd8], segment(9), [0], frame), null],
  [
    'jpeg of a camera, with a preview before the frame',
    bytes([0xff, 0xd8], segment(65_530), segment(65_530), frame),
    { format: 'jpeg', width: 260, height: 3 },
  ],
  ['jpeg of fill bytes alone', bytes([0xff, 0xd8], Array(70_000).fill(0xff), frame), null],
  ['jpeg with a segment of no length', bytes([0xff, 0xd8, 0xff, 0xe1, 0, 0], frame), null],
  ['text', bytes('RIFF and more text'), null],
  ['nothing', bytes(), null],
])('%s', (_name, file, size) => {
  const read = Buffer.from(file);
  expect(sniffImageSize(read)).toEqual(size);
  expect(read.equals(file), 'the bytes go on to the model as they were').toBe(true);
});

test.each([
  ['a.JPG', true],
  ['a.b.webp', true],
  ['a.jpg.txt', false],
  ['png', false],
])('%s is an image path: %s', (name, expected) => {
  expect(isImagePath(name)).toBe(expected);
});
