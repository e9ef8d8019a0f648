import { maxModelImageBytes } from '../../shared/images.ts';

export type Size = { width: number; height: number };

/** Models take no more than this. */
export const maxModelSide = 2_000;

/** The size to draw an image in for the model; null when it can go as it is. */
export function modelImageTarget(width: number, height: number, bytes: number): Size | null {
  if (width <= maxModelSide && height <= maxModelSide)
    return bytes <= maxModelImageBytes ? null : { width, height };
  return fitWithin(width, height, maxModelSide);
}

/** Scaled down, if at all, so that no side is longer than `longest`. */
export function fitWithin(width: number, height: number, longest: number): Size {
  if (width <= longest && height <= longest) return { width, height };
  const share = (side: number, other: number) => Math.max(1, Math.floor((side * longest) / other));
  return width >= height
    ? { width: longest, height: share(height, width) }
    : { width: share(width, height), height: longest };
}

const smallestSide = 200;

/** The next smaller size to try; null when there is none. */
export function shrinkStep(width: number, height: number): Size | null {
  if (width <= smallestSide && height <= smallestSide) return null;
  const shrink = (side: number) => Math.max(1, Math.floor((side * 3) / 4));
  return { width: shrink(width), height: shrink(height) };
}
