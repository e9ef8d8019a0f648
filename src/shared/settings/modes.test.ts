/*
 * Runs loosely written mode names and settings of odd shapes through the readers, to pin what
 * falls back.
 */
import { expect, test } from 'vitest';
import { isBypassDisabled, normalizeStartMode, parseModeName } from './modes.ts';

// 'YOLO MODE' becomes 'yolomode' and matches a label, yet no session may start in that mode, so
// auto takes over. Bare 'yolo' matches neither name nor label.
test.each([
  [' Accept Edits ', 'acceptEdits', 'acceptEdits'],
  ['accept_edits', 'acceptEdits', 'acceptEdits'],
  ['edits-mode', 'acceptEdits', 'acceptEdits'],
  ['Plan Mode', 'plan', 'plan'],
  ['YOLO MODE', 'bypassPermissions', 'auto'],
  ['yolo', null, 'auto'],
  ['', null, 'auto'],
])('%j names the mode %s and starts a session in %s', (text, mode, start) => {
  expect(parseModeName(text)).toBe(mode);
  expect(normalizeStartMode(text)).toBe(start);
});

test.each([
  [{ permissions: { disableBypassPermissionsMode: true } }, true],
  [{ permissions: { disableBypassPermissionsMode: 'disable' } }, true],
  [{ permissions: { disableBypassPermissionsMode: 'true' } }, false],
  [{ permissions: [] }, false],
  [[], false],
  [null, false],
])('%j bars yolo mode: %s', (settings, barred) => {
  expect(isBypassDisabled(settings)).toBe(barred);
});
