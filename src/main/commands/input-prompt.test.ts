/*
 * Checks the guess on whole outputs, with near misses that must not count as a prompt.
 */
import { expect, test } from 'vitest';
import { looksLikeInputPrompt } from './input-prompt.ts';

// The length limit is 200 characters: 199 and the question mark just fit, 200 and the mark make
// 201. "password" with a line feed behind it fails because the last line is then empty.
test.each([
  ['done\nEnter PASSWORD now', true],
  ['Overwrite [Y] yes, [N] no', true],
  ['Enter a name: ', true],
  ['Token for host:', true],
  ['계속하시겠습니까', true],
  ['Really?   ', true],
  ['C:\\build> pause\r\n계속하려면 아무 키나 누르십시오 . . . ', true],
  ['Press any key to continue . . . ', true],
  ['계속하려면 <Enter> 키를 누르십시오...: ', true],
  ['이름을 입력하세요: ', true],
  ['나이 입력: ', true],
  [`${'x'.repeat(199)}?`, true],
  [`${'x'.repeat(200)}?`, false],
  ['[Y] Yes  [A] Yes to All  [N] No  [L] No to All\n[S] Suspend  [?] Help (default is "Y"): ', true],
  ['[Y] 예(Y)  [N] 아니요(N)  [?] 도움말\n(기본값은 "Y"):', true],
  ['[F] First one  [S] Second thing  [?] Help ', true],
  [
    'cmdlet Get-Item at command pipeline position 1\nSupply values for the following parameters:\nPath[0]: ',
    true,
  ],
  ['password\n', false],
  ['error:', false],
  ['입력 파일 읽는 중', false],
  ['중지하려면 Ctrl+C를 누르세요', false],
  ['[y] only', false],
])('%j: %s', (text, waits) => expect(looksLikeInputPrompt(text)).toBe(waits));
