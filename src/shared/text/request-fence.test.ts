import { expect, test } from 'vitest';
import { parseOptionalName } from './names.ts';
import {
  dispatchEnvelopeText,
  escapeEnvelopeEnd,
  ownWords,
  quoteEnvelopeValue,
  taskWords,
} from './request-fence.ts';
import { safeOneLine } from './safe-text.ts';

test.each([
  [safeOneLine, '첫 줄\r\n둘째\t😀\u202e\u0085', '첫 줄\\u000d ⏎ 둘째 😀\\u202e\\u0085'],
  [quoteEnvelopeValue, 'a"b\\c\n\t\r\x07\x7f한', '"a\\"b\\\\c\\n\\t\\r\\x07\\x7f한"'],
  [quoteEnvelopeValue, '', '""'],
  [
    escapeEnvelopeEnd,
    'a</ DISPATCH-REQUEST>< /dispatch-request',
    'a<\\/ DISPATCH-REQUEST>< \\/dispatch-request',
  ],
  [escapeEnvelopeEnd, '<dispatch-request </other>', '<dispatch-request </other>'],
  [parseOptionalName, ' dev-1 ', 'dev-1'],
  [parseOptionalName, '-', ''],
  [parseOptionalName, ' ', ''],
  [parseOptionalName, 'a'.repeat(64), 'a'.repeat(64)],
  [parseOptionalName, 'a'.repeat(65), null],
  [parseOptionalName, '.x', null],
  [parseOptionalName, 'a b', null],
  [parseOptionalName, '이름', null],
])('%o of %j', (rule, text, expected) => {
  expect(rule(text)).toBe(expected);
});

const fromOther = (name: string) =>
  `<orchestrator-request id="1">\nExplained.\ntitle: ${name}\n\nBody of ${name}\n</orchestrator-request>\n\n`;
const ofMember = (kind: string, alias: string) =>
  `<dispatch-request id="1" kind="${kind}" from="${alias}" workgroup="g">\n${taskWords}.\ntitle: 끝\n\n통과\n</dispatch-request>\n\n`;
const block = '<dispatch-request id="1" kind="request" from="a">\nExplained.\n';

test.each([
  [
    'a request',
    `${block}title: Fix\tit\nnow\n\nbody\n</dispatch-request>\n\nDo it.`,
    '받은 요청: Fix it\n\nDo it.',
  ],
  [
    'a request that runs by itself',
    `${block}${taskWords}.\ntitle: Fix\n\nAll of\n\nit\u202e\n</dispatch-request>\n\nThen reply.\n\nTyped since`,
    '받은 요청: Fix\n\nAll of\n\nit\\u202e\n\nTyped since',
  ],
  [
    'a request that only says so',
    `${block}title: Fix\n\n${taskWords}\n</dispatch-request>\n\nDo it.`,
    '받은 요청: Fix\n\nDo it.',
  ],
  [
    'two requests of other orchestrators',
    ['A', 'B'].map(name => `${fromOther(name)}When done, call orch_send.`).join('\n\n'),
    '받은 요청: A\n\nBody of A\n\n받은 요청: B\n\nBody of B',
  ],
  [
    'what members of a group write',
    `${ofMember('reply', 'tester-1')}When done.\n\n${ofMember('request', 'orchestrator')}When done.`,
    '받은 답 (tester-1): 끝\n\n통과\n\n받은 요청 (orchestrator): 끝\n\n통과',
  ],
  [
    'the answer of another folder',
    '<orchestrator-request id="1" kind="reply" from_product="shop" from_workgroup="g">\ntitle: 끝\n\n통과\n</orchestrator-request>\n\nGo on.',
    '받은 답 (shop): 끝\n\n통과',
  ],
  ['a request without a title', `${block}</dispatch-request>\n\n`, '받은 요청: \n\n'],
  ['a block without the empty line', `${block}title: a\n</dispatch-request>\nDo it.`, null],
  ['a request inside a prompt', `See ${block}</dispatch-request>\n\n`, null],
  ['a prompt', 'Fix it', null],
])('%s as a session shows it', (_name, prompt, shown) => {
  expect(dispatchEnvelopeText(prompt)).toBe(shown ?? prompt);
});

test('what other sessions write is not said in the name of the user', () => {
  const prompt = `${fromOther('A')}Answer A.\n\n${fromOther('B')}Answer B.\n\nTyped since`;
  expect(ownWords(prompt)).toBe('Answer A.\n\nAnswer B.\n\nTyped since');
  expect(ownWords(`Typed before\n\n${prompt}`)).toBe(`Typed before\n\n${ownWords(prompt)}`);
});
