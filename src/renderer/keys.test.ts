/*
 * Checks for one pressed key at a time both the name it gets and whether it counts as locked.
 */
import { expect, test } from 'vitest';
import { isLockedShortcut, keyName } from './keys.ts';

const none = { ctrlKey: false, altKey: false, shiftKey: false, metaKey: false };
const shifted = { ...none, ctrlKey: true, shiftKey: true };

// In the second row `key` is a Korean letter, so the name comes from `code`; in the last one both
// are Latin and disagree, and `key` wins.
test.each([
  [{ ...shifted, key: 'B', code: 'KeyB' }, 'Ctrl+Shift+B', true],
  [{ ...shifted, key: 'ㅠ', code: 'KeyB' }, 'Ctrl+Shift+B', true],
  [{ ...shifted, key: 'c', code: 'KeyC' }, 'Ctrl+Shift+C', false],
  [{ ...shifted, key: 'Escape', code: 'Escape' }, 'Ctrl+Shift+Escape', false],
  [{ ...shifted, altKey: true, key: 'B', code: 'KeyB' }, 'Ctrl+Alt+Shift+B', false],
  [{ ...none, ctrlKey: true, key: ',', code: 'Comma' }, 'Ctrl+,', false],
  [{ ...none, ctrlKey: true, key: 'o', code: 'KeyS' }, 'Ctrl+O', false],
])('%o is %s', (pressed, name, locked) => {
  expect(keyName(pressed)).toBe(name);
  expect(isLockedShortcut(pressed)).toBe(locked);
});
