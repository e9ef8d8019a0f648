import { expect, test } from 'vitest';
import { looksLikeInputPrompt } from './input-prompt.ts';

test.each([
  ['done\nEnter PASSWORD now', true],
  ['Overwrite [Y] yes, [N] no', true],
  ['Enter a name: ', true],
  ['Token for host:', true],
  ['계속하시겠습니까', true],
  ['Really?   ', true],
  [`${'x'.repeat(199)}?`, true],
  [`${'x'.repeat(200)}?`, false],
  ['password\n', false],
  ['error:', false],
  ['[y] only', false],
])('%j: %s', (text, waits) => expect(looksLikeInputPrompt(text)).toBe(waits));
