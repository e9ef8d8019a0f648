/*
 * Checks both ends of the mode recommender: the sample text built from transcript records, and the
 * reading of the model's one-line answer, including the answers it must refuse.
 */
import { expect, test } from 'vitest';
import type { TranscriptEntry } from '../sessions/transcript/records.ts';
import { modeSample, parseModeRecommendation } from './mode-recommender.ts';

test('The sample holds the last prompts and the first tools', () => {
  const records: TranscriptEntry[] = [{ type: 'header', format_version: 1 }];
  // Of these eleven prompts the blank one is dropped, and the last eight of the remaining ten
  // begin at 3. The longest is cut from 200 characters to 159 and a mark.
  for (const text of ['1', '2', ' \n', '3', '4', '5', '6', '7', 'a \n b', '9', '한'.repeat(200)]) {
    records.push({ type: 'user', blocks: [{ type: 'text', text }] });
  }
  // Sixty calls over thirty names make two of each, and only the first 24 names are listed.
  for (let n = 0; n < 60; n += 1) {
    records.push({
      type: 'assistant',
      blocks: [{ type: 'tool_use', id: '', name: `t${n % 30}`, input: {} }],
    });
  }
  const shown = ['3', '4', '5', '6', '7', 'a b', '9', `${'한'.repeat(159)}…`]
    .map(text => `- ${text}\n`)
    .join('');
  const tools = Array.from({ length: 24 }, (_, n) => `t${n}×2`).join(', ');
  expect(modeSample('C:\\p', 'auto', records)).toBe(
    `current mode: auto\nworking dir: C:\\p\n\nrecent user prompts:\n${shown}\ntools used: ${tools}\n`,
  );
});

// The cases cover a blank line before the answer, a second line that is ignored, a bar inside the
// reason, other letter case, a missing reason, and one cut to 160 characters.
test.each([
  ['\nacceptEdits|edits|files\nplan|x', 'acceptEdits', 'edits|files'],
  ['ACCEPTEDITS', 'acceptEdits', ''],
  [' plan | reads ', 'plan', 'reads'],
  [`default|${'x'.repeat(300)}`, 'default', 'x'.repeat(160)],
])('%j recommends %s', (answer, mode, reason) => {
  expect(parseModeRecommendation(answer)).toEqual({ mode, reason });
});

test.each([
  ['', '모델이 아무 답도 하지 않았습니다 (classifier answered nothing; nothing applied)'],
  [
    'auto | x',
    '모델이 추천할 수 없는 모드를 답했습니다 (classifier answered "auto" — outside the recommendation candidates (default, acceptEdits, plan); nothing applied)',
  ],
])('%j recommends nothing', (answer, message) => {
  expect(() => parseModeRecommendation(answer)).toThrow(message);
});
