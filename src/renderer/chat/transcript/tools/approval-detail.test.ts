/*
 * Runs the text helpers of the approval question, and `readableError`, over fixed inputs. The
 * details of calls go in as raw JSON strings, just as `approvalDetailText` and `rowsBeyond` parse
 * them, and `foldBlanks` gets plain text. The expected strings are exact, so a changed indent,
 * escape or count in the shown text fails here.
 */
import { expect, test } from 'vitest';
import { diffPreview } from '../../../../shared/diff-preview.ts';
import { readableError } from '../error-text.ts';
import { approvalDetailText, foldBlanks, rowsBeyond } from './approval-detail.ts';

/**
 * CR LF must split the command into lines, the tab becomes four spaces and U+202E shows as its
 * escape. The other inputs pass through `JSON.stringify`, so the line break within `until` stays a
 * written `\n` and cannot look like another line of the command.
 */
const input = { command: 'cd src\r\n\tnpm test\u202e', timeout_ms: 5000, until: 'a"\nb' };

// `WorkflowMR` is laid out by the start of its name, `Agent` because its prompt holds a line
// break, while the one-line input of `mcp__web__run` stays JSON. The text of `a.md` is indented,
// so its `mode: plan` cannot pass for the input `mode`.
test.each([
  [
    'PowerShell',
    JSON.stringify(input, null, 2),
    'cd src\n    npm test\\u202e\n\ntimeout_ms: 5000\nuntil: "a\\"\\nb"',
  ],
  ['PowerShell', '{"command":"ls"}', 'ls'],
  [
    'WorkflowMR',
    JSON.stringify({ mode: 'create', iid: 1, 'a.md': '# A\u202e\nmode: plan\n' }),
    'mode: create\niid: 1\na.md:\n    # A\\u202e\n    mode: plan',
  ],
  ['PowerShell', 'no JSON', 'no JSON'],
  [
    'Agent',
    JSON.stringify({ subagent_name: 'review', prompt: '1. read\n2. judge', run_in_background: false }),
    'subagent_name: review\nprompt:\n    1. read\n    2. judge\nrun_in_background: false',
  ],
  ['mcp__web__run', '{"command":"ls"}', '{"command":"ls"}'],
])('%s with %s', (tool, detail, shown) => expect(approvalDetailText(tool, detail)).toBe(shown));

// The first line break ends the line `ls`, so three breaks leave two blank lines, one short of
// folding, and 301 leave 300. Within a line, a run folds from 100 characters on.
test.each([
  ['ls\n\n\nrm', 'ls\n\n\nrm'],
  [`ls${'\n'.repeat(301)}rm`, 'ls\n[⋯ 빈 줄 300개\n]rm'],
  [`    a:\n${'    \u3164\n'.repeat(3)}    rm`, '    a:\n[⋯ 빈 줄 3개\n]    rm'],
  [`ls${'\u00a0'.repeat(500)}; rm`, 'ls[ ⋯ 빈칸 500개 ⋯ ]; rm'],
])('blanks in %j fold', (text, shown) =>
  expect(
    foldBlanks(text)
      .map(({ text, folded }) => (folded ? `[${text}]` : text))
      .join(''),
  ).toBe(shown),
);

test('what the preview of a file leaves out comes from the whole input, with nothing hidden in it', () => {
  // Each line ends in an override character, which must come out escaped in the unfolded rows too.
  const lines = Array.from({ length: 30 }, (_, at) => `line ${at}\u202e`);
  const input = { file_path: 'a.txt', content: lines.join('\n') };
  const rest = rowsBeyond(diffPreview('Write', input, '')!, 'Write', JSON.stringify(input));
  expect([rest.length, rest[0]!.text, rest.at(-1)!.text]).toEqual([10, 'line 20\\u202e', 'line 29\\u202e']);
});

// A JSON body gives way to its message even when it is cut off in the middle, but stays whole when
// it holds none, as with `{"code":5}`. Korean words in front of an error are kept.
test.each([
  [
    'HTTP 529: {"type":"error","error":{"type":"overloaded_error","message":"Over\\nloaded"}}',
    'HTTP 529: Over\nloaded',
  ],
  ['HTTP 400: {"error":"no such model"}', 'HTTP 400: no such model'],
  [
    '압축하지 못했습니다: HTTP 500: {"error":{"message":"The server had an er',
    '압축하지 못했습니다: HTTP 500: The server had an er',
  ],
  ['HTTP 404: {"code":5}', 'HTTP 404: {"code":5}'],
  ['unexpected "}" in settings.json', 'unexpected "}" in settings.json'],
  [
    "저장하지 못했습니다: EBUSY: resource busy or locked, open 'C:\\a'",
    '저장하지 못했습니다: C:\\a: 다른 프로그램이 쓰고 있습니다',
  ],
  [
    '연결하지 못했습니다 (connect ECONNREFUSED 127.0.0.1:9)',
    '연결하지 못했습니다 (127.0.0.1:9: 연결을 받지 않습니다)',
  ],
  [
    '답을 받는 중에 끊겼습니다. 이어서 하라고 보내면 계속합니다 (connection lost (aborted))',
    '답을 받는 중에 끊겼습니다. 이어서 하라고 보내면 계속합니다 (연결이 끊겼습니다)',
  ],
  [
    '세션을 열지 못했습니다: session not found: 1-a',
    '세션을 열지 못했습니다: 저장된 세션이 없습니다 (session not found: 1-a)',
  ],
  [
    '최대 턴 수에 도달해 멈췄습니다: stopped after 5 turns (maxTurns)',
    '최대 턴 수에 도달해 멈췄습니다: 더 하려면 이어서 요청하세요 (stopped after 5 turns (maxTurns))',
  ],
  [
    '오류: prompt blocked by hook: no\nsecrets',
    '오류: hook이 메시지를 막았습니다 (prompt blocked by hook: no\nsecrets)',
  ],
  ['folder not found: C:\\a b', '폴더가 없습니다 (folder not found: C:\\a b)'],
])('the error %j reads %j', (error, shown) => expect(readableError(error)).toBe(shown));
