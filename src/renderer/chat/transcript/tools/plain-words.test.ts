/*
 * Checks the Korean for three things: how a call ended, why it is asked about, and what a tool has
 * told the model. The tables match by pattern, so wording beyond the tested parts may change
 * freely. The other tests guard the opposite side, that the words of commands, pages, files and
 * foreign tools are not translated by mistake.
 */
import { expect, test } from 'vitest';
import { plainResult } from './plain-results.ts';
import { askedReason, callEnd } from './plain-words.ts';

// What follows the first line must survive: the output behind `cancelled` and the half JSON behind
// the timeout are both still there. Names are carried over as they are, even with braces as in `a
// {b}.md`.
test.each([
  ['interrupted before completion', '중단됨', /^끝나기 전에/],
  ['cancelled\nbuilding …', '중단됨', /^중단했습니다\nbuilding …$/],
  ['the user denied this tool call', '거절함', /^거절해서/],
  ['permission denied: plan mode is read-only', '막음', /^plan mode.*권한 모드를 바꾸세요$/],
  // It may be the administrator's.
  ['permission denied: denied by rule Write(a)', '막음', /막았습니다: Write\(a\)\. .*볼 수 있습니다$/],
  ['permission denied: a is covered by a Read deny rule', '막음', /있습니다: a\. .*볼 수 있습니다$/],
  [
    'permission denied: runs in C:\\x, outside the working directory',
    '막음',
    /: 작업 폴더 밖에서 실행합니다: C:\\x$/,
  ],
  [
    'blocked by the auto-mode classifier: too risky. Do not retry it or work around it with another command; if …',
    '막음',
    /막았습니다: too risky\. 필요하면/,
  ],
  ['a.md has changed since you last saw it — nothing was written; …', '막음', /덮어쓰지 않았습니다: a\.md$/],
  ['denied by hook: not here', '막음', /^hook이 막았습니다: not here$/],
  [
    "denied by hook: its script is gone (check.sh), and the user has yet to agree to the folder's new hooks",
    '막음',
    /없어져 막았습니다: check\.sh\. .*동의할 수 있습니다$/,
  ],
  ['file not found: a {b}.md', '오류', /^파일이 없습니다: a {b}\.md$/],
  [
    "cannot write a.md: EACCES: permission denied, open 'C:\\a.md'",
    '오류',
    /a\.md: C:\\a\.md: 권한이 없습니다$/,
  ],
  ['timed out after 120s\n{"message":"half"', '오류', /^120초 안에 .*\n\{"message":"half"$/],
  ['https://a.b/c: HTTP 404', '오류', /\(HTTP 404\): https:\/\/a\.b\/c$/],
])('%j is told as %s', (result, state, text) => {
  // Of the four states only `오류` counts as failed; a call that was stopped, denied or blocked does
  // not.
  expect(callEnd(result)).toEqual({ state, text: expect.stringMatching(text), failed: state === '오류' });
});

test('a tool, a command and a service keep their own words', () => {
  // `null` means that no known ending was found. In the second text `cancelled` is on the second
  // line, where it is a command's output and not the state of the call.
  expect(
    ['MCP tool x error: no such issue', 'error TS2304\ncancelled', '다음: 값을 적는다'].map(callEnd),
  ).toEqual([null, null, null]);
});

test('why a call is asked about is said in Korean, each reason of several', () => {
  // A hook's own words have no translation and stay, while the reason behind the semicolon is
  // still recognised.
  const said = 'my hook asks; runs in D:\\b, outside the working directory';
  expect(askedReason(said)).toBe('my hook asks; 작업 폴더 밖에서 실행합니다: D:\\b');
  expect(askedReason('ask rule PowerShell(git push:*)')).toBe('묻기 규칙: PowerShell(git push:*)');
});

// In the first `PowerShell` row `(no output)` has to be replaced before the line below it, since
// its pattern looks for the English `(until`. In the second, `Created a (1 bytes)` reads like a
// report of `Write` but is a command's output, so only the exit code changes.
test.each([
  ['propose_goal', 'Goal proposal recorded. The user must approve it — …', /^목표를 제안했습니다\. 승인해야/],
  [
    'Agent',
    'task started: task_id=a1 (subagent=general-purpose). It runs in the background; …',
    /^백그라운드에서 시작했습니다: a1 \(general-purpose\)\. /,
  ],
  ['Edit', 'Edited a.ts (1 replacement) at line 41', /^파일을 고쳤습니다: a\.ts \(41번째 줄\)$/],
  [
    'PowerShell',
    '(no output)\n(until matched after 2 run(s), 3s)',
    /^\(출력이 없습니다\)\n\(2번째 실행에서 /,
  ],
  ['PowerShell', 'Created a (1 bytes)\n(exit code 1)', /^Created a \(1 bytes\)\n\(종료 코드 1\)$/],
  [
    'WebSearch',
    'websearch: brave: HTTP 500 — continue without web search',
    /^웹 검색을 .*: brave: HTTP 500$/,
  ],
  ['WorkgroupSend', '보냈습니다 · encrypted for 2 device(s)', /기기 2대만/],
])('what %s tells the model is read in Korean: %s', (tool, result, read) => {
  expect(plainResult(tool, result)).toMatch(read);
});

test('a page that was fetched keeps its words, whatever it begins with', () => {
  // The same text goes in twice, and only the error flag decides whether it is a page or a
  // failure.
  const text = 'too many redirects (more than 5)';
  expect(plainResult('WebFetch', text)).toBe(text);
  expect(plainResult('WebFetch', text, true)).toMatch(/^다른 주소로 너무 여러 번/);
});

test('an answer, a file and a foreign tool keep their words', () => {
  // The tool is looked up by its exact name, so a foreign one that merely ends in `propose_goal`
  // gets none of that tool's words.
  for (const tool of ['Agent', 'Read', 'mcp__x__propose_goal']) {
    expect(plainResult(tool, 'Goal proposal recorded. (no output)')).toContain('Goal proposal recorded.');
  }
});
