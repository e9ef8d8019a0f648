/*
 * Checks the pane sums in roomy and narrow windows, and on both sides of the width at which a pane
 * closes.
 */
import { expect, test } from 'vitest';
import { clampPaneWidth, fitPaneWidths, paneRoom } from './widths.ts';

// At 1000 pixels 190 are missing: the browser gives 80, the terminal 80 and the chat the last 30,
// which leaves it 330.
test.each([
  [1600, true, true, { chat: 360, terminal: 280, browser: 320 }],
  [1000, true, true, { chat: 330, terminal: 200, browser: 240 }],
  [900, true, true, { chat: 280, terminal: 200, browser: 240 }],
  [800, true, false, { chat: 360, terminal: 215, browser: 320 }],
])('in a window of %d pixels, terminal %s, browser %s', (width, terminal, browser, least) =>
  expect(fitPaneWidths(width, terminal, browser)).toEqual(least),
);

test.each([
  [139, 600, null],
  [140, 600, 280],
  [300.4, 600, 300],
  [700, 600, 600],
  [700, 100, 280],
])('a terminal asked to be %d wide in a room of %d becomes %s', (proposed, room, width) =>
  expect(clampPaneWidth(proposed, room)).toBe(width),
);

test('the room of a pane is what session column, chat and the other pane leave', () =>
  expect(paneRoom(1280, 325)).toBe(370));
