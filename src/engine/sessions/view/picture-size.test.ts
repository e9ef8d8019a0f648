/*
 * Wraps a handwritten Exif block in a tiny JPEG and checks that pictureSize gives the sides as
 * shown: orientations 6 and 8 swap them, while 1, 3 and unreadable entries leave them.
 */
import { expect, test } from 'vitest';
import { pictureSize } from './picture-size.ts';

/**
 * The height comes first: 000a and 0014 make it 10 high and 20 wide.
 */
const frame = 'ffc0001108000a0014030000000000000000';
/**
 * The segment's length counts its own two bytes and the six of the Exif mark, hence the 8.
 */
const photo = (exif: string) =>
  Buffer.from(
    `ffd8ffe1${(exif.length / 2 + 8).toString(16).padStart(4, '0')}457869660000${exif}${frame}`,
    'hex',
  );

/** Two entries, of which the second is the orientation. */
const bigEndian = (orientation: number) =>
  `4d4d002a000000080002010000030000000100140000011200030000000100${orientation.toString(16).padStart(2, '0')}0000`;
const littleEndian = (orientation: number) =>
  `49492a0008000000020000010300010000001400000012010300010000000${orientation}000000`;

test.each([
  ['as it was written', bigEndian(1), 20, 10],
  ['on its head', bigEndian(3), 20, 10],
  ['of a camera held upright', bigEndian(6), 10, 20],
  ['of another maker', littleEndian(8), 10, 20],
  ['of another maker, as it was written', littleEndian(1), 20, 10],
  ['with entries that lie nowhere', '4d4d002affffffff', 20, 10],
])('a photo %s takes the place in which it is shown', (_name, exif, width, height) => {
  expect(pictureSize(photo(exif).toString('base64'))).toEqual({ format: 'jpeg', width, height });
});
