import { type ImageSize, sniffImageSize } from '../../../shared/images.ts';
import { pictureHead } from '../transcript/pictures-apart.ts';

const usualHead = 1_024;

/** How large a picture is shown, from its base64 text; null when its first bytes do not tell. */
export function pictureSize(data: string): ImageSize | null {
  // Only a camera puts much before the size.
  return sizeIn(data.slice(0, usualHead)) ?? sizeIn(data.slice(0, pictureHead));
}

function sizeIn(data: string): ImageSize | null {
  const bytes = Buffer.from(data, 'base64');
  const size = sniffImageSize(bytes);
  if (size?.format !== 'jpeg' || !isOnItsSide(bytes)) return size;
  return { ...size, width: size.height, height: size.width };
}

const exifMark = 'Exif\0\0';
const orientationTag = 0x0112;

/** A camera held upright writes a picture that lies on its side, and notes that it is to be turned by a quarter. */
function isOnItsSide(bytes: Buffer): boolean {
  const mark = bytes.indexOf(exifMark, 0, 'latin1');
  if (mark < 0) return false;
  const exif = bytes.subarray(mark + exifMark.length);
  const isLittleEndian = exif.toString('latin1', 0, 2) === 'II';
  const number = (at: number, length: number) => {
    if (at + length > exif.length) return 0;
    return isLittleEndian ? exif.readUIntLE(at, length) : exif.readUIntBE(at, length);
  };
  const entries = number(4, 4) + 2;
  const end = entries + 12 * number(entries - 2, 2);
  for (let entry = entries; entry < end; entry += 12) {
    if (number(entry, 2) === orientationTag) return number(entry + 8, 2) >= 5;
  }
  return false;
}
