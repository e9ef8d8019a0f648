/*
 * Lists the font families that the browser reports, sorted by name, and picks out those of fixed
 * width by measuring letters on a canvas. The work is done once per page, and all callers share
 * its promise.
 */
import { isFontFamily } from '../../../shared/settings/preferences.ts';

declare const queryLocalFonts: (() => Promise<{ family: string }[]>) | undefined;

export type InstalledFonts = { all: string[]; fixed: string[] };

let asked: Promise<InstalledFonts | null> | null = null;

/** The fonts of this computer, asked for once; null when nobody tells. */
export function installedFontLists(): Promise<InstalledFonts | null> {
  // A failure becomes null and is kept like a result, so later calls do not try again.
  asked ??= listFonts().catch(() => null);
  return asked;
}

async function listFonts(): Promise<InstalledFonts | null> {
  if (typeof queryLocalFonts !== 'function') return null;
  // The browser reports each style of a family by itself; the set leaves one name for them all.
  const names = new Set((await queryLocalFonts()).map(({ family }) => family));
  const { compare } = new Intl.Collator('ko', { sensitivity: 'base' });
  const all = [...names].filter(name => name.trim() !== '' && isFontFamily(name)).sort(compare);
  const fixed: string[] = [];
  let since = performance.now();
  for (const name of all) {
    if (isMonospaceFont(name)) fixed.push(name);
    // Each font has to be read from the disk, and there may be a thousand.
    if (performance.now() - since < 8) continue;
    // Gives the window a turn after about 8 ms of measuring, so that it stays usable.
    await new Promise(resolve => setTimeout(resolve));
    since = performance.now();
  }
  return { all, fixed };
}

let canvas: CanvasRenderingContext2D | null = null;

export function isMonospaceFont(family: string): boolean {
  canvas ??= document.createElement('canvas').getContext('2d');
  if (!canvas) return false;
  // A family that cannot be used falls back to serif, whose letters differ in width, and so does
  // not pass as fixed.
  canvas.font = `20px "${family.replace(/["\\]/g, '\\$&')}", serif`;
  const widths = ['i', 'W', '.'].map(letter => canvas!.measureText(letter.repeat(10)).width);
  return widths[0]! > 0 && Math.max(...widths) - Math.min(...widths) < 0.5;
}
