/*
 * Draws the mark as a new SVG element: a square with rounded corners, or a full circle with
 * `round`, filled by a gradient and crossed by an arc.
 */
import { makeSvg } from './elements.ts';

let drawn = 0;

/** The application's mark: one open arc, like a hill seen from afar, on a gradient ground. */
export function logoMark(size: number, className = 'oru-mark', round = false): SVGSVGElement {
  // `url(#…)` looks for the id in the whole document: with one id for all, a mark would depend on
  // the gradient of another.
  drawn += 1;
  const gradient = `oru-mark-bg-${drawn}`;
  return makeSvg(
    'svg',
    { viewBox: '0 0 24 24', width: size, height: size, class: className, role: 'img', 'aria-label': 'oru' },
    makeSvg(
      'linearGradient',
      { id: gradient, x1: 0, y1: 0, x2: 1, y2: 1 },
      makeSvg('stop', { offset: 0, 'stop-color': '#7cb0ff' }),
      makeSvg('stop', { offset: 1, 'stop-color': '#8b7cf6' }),
    ),
    makeSvg('rect', { width: 24, height: 24, rx: round ? 12 : 6, fill: `url(#${gradient})` }),
    makeSvg('path', {
      d: 'M6.5 14c2.7-6 8.3-6 11 0',
      fill: 'none',
      stroke: '#fff',
      'stroke-width': 2.2,
      'stroke-linecap': 'round',
    }),
  );
}
