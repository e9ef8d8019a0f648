import { expect, test } from 'vitest';
import { classifyGlabOutput, glabErrorFromOutput, glabSummary } from './errors.ts';
import { redact, redactUnlessPlainName } from './redact.ts';
import { parseIssueRef } from './references.ts';

const unreachable = 'GitLab에 연결할 수 없습니다. 네트워크를 확인한 뒤 다시 시도해 주세요.';

test.each<[stderr: string, stdout: string, code: string, status: number, summary: string]>([
  [
    'glab: 401 Unauthorized (HTTP 401)',
    '',
    'glab_not_logged_in',
    401,
    'glab에 로그인되어 있지 않다(glab auth login): glab: 401 Unauthorized (HTTP 401)',
  ],
  ['403 Forbidden (HTTP 403)', '', 'glab_forbidden', 403, '권한이 없다: 403 Forbidden (HTTP 403)'],
  ['404 Not Found (HTTP 404)', '', 'gitlab_issue_not_found', 404, '찾을 수 없다: 404 Not Found (HTTP 404)'],
  ['502 Bad Gateway (HTTP 502)', '', 'gitlab_unreachable', 502, unreachable],
  ['dial tcp: lookup host: no such host', '', 'gitlab_unreachable', 0, unreachable],
  // As a call ends that was given no more time.
  ['glab: timed out', '', 'gitlab_unreachable', 0, unreachable],
  ['(HTTP 500) then (HTTP 422)', '', 'gitlab_unreachable', 422, unreachable],
  ['WARNING: old\n  Warning: older', '403', 'glab_forbidden', 0, '권한이 없다: 403'],
  ['WARNING: old 404', ' ', 'gitlab_issue_not_found', 0, '찾을 수 없다: WARNING: old 404'],
  ['', '', 'glab_failed', 0, '출력 없음'],
  // Why GitLab has refused, as newer programs print it, and none of them in words.
  [
    'glab: map[message:map[base:[403 lines] title:[is too short is odd]]]+\n',
    '{"message":{"title":["is too short","is odd"],"base":["403 lines"]}}',
    'glab_failed',
    0,
    'title: is too short, is odd; base: 403 lines',
  ],
  [
    'WARNING: old\nglab: map[message:[Another open merge request\nalready exists: !404]]+\n',
    '{"message":["Another open merge request\\nalready exists: !404"]}',
    'glab_failed',
    0,
    'Another open merge request already exists: !404',
  ],
  [
    'glab: title is too short (HTTP 422)',
    '{"message":"title is too short"}',
    'glab_failed',
    422,
    'title is too short (HTTP 422)',
  ],
  [
    'glab: HTTP 401',
    '{"error":"invalid_token","error_description":"Token was revoked."}',
    'glab_not_logged_in',
    401,
    'glab에 로그인되어 있지 않다(glab auth login): invalid_token — Token <가림> revoked. (HTTP 401)',
  ],
  ['glab: HTTP 400', '{"error":"title is missing"}', 'glab_failed', 400, 'title is missing (HTTP 400)'],
  [
    'json: cannot unmarshal object into Go struct field .Message of type string',
    '',
    'glab_failed',
    0,
    'GitLab이 거절했다. 이 glab은 이유를 읽지 못한다 — 더 새로운 glab은 이유를 알려 준다',
  ],
  ["invalid character '<' looking for beginning of value", '', 'gitlab_unreachable', 0, unreachable],
  // Numbers that are no answer of GitLab.
  [
    'POST https://a.test:403/p/401: 422 title is too long',
    '',
    'glab_failed',
    0,
    'POST <주소> 422 title is too long',
  ],
  ['projects/404/issues of gitlab.test:503 #401', '', 'glab_failed', 0, 'projects/404/issues of <주소> #401'],
])('%j and %j are %s', (stderr, stdout, code, status, summary) => {
  const error = glabErrorFromOutput(Buffer.from(stderr), Buffer.from(stdout));
  expect(error).toMatchObject({ code, status, summary, message: `${code}: ${summary}` });
});

const opaque = 'a1'.repeat(15);

test.each<[text: string, redacted: string]>([
  ['token: s3cret now', 'token: <가림> now'],
  ['at https://kim:p\'w"d@git.test:8443/a?b=c, or 10.0.0.1:80 or [::1]:80', 'at <주소> or <주소> or <주소>'],
  ['Authorization: Basic a2lt OK', 'Authorization: <가림> OK'],
  ['authorization Bearer abc', 'authorization <가림>'],
  ['> Authorization: Digest username="kim", response="ab" end', '> Authorization: <가림> end'],
  ['Set-Cookie: a=b; c=d\nnext', 'Set-Cookie: <가림>\nnext'],
  ['map[Private-Token:[abc def] Accept:[x]]', 'map[Private-Token:<가림> Accept:[x]]'],
  ['{"private_token":"a \\" b","id":1}', '{"private_token":"<가림>","id":1}'],
  [
    '{"headers":"{\\"Authorization\\":\\"Basic a b\\",\\"x\\":1}"}',
    '{"headers":"{\\"Authorization\\":\\"<가림>\\",\\"x\\":1}"}',
  ],
  ['{"secrets":["a b","c d"],"id":1}', '{"secrets":<가림>,"id":1}'],
  ['GITLAB_TOKEN=abc CI_JOB_TOKEN=def', 'GITLAB_TOKEN=<가림> CI_JOB_TOKEN=<가림>'],
  ['password "two words" left', 'password <가림> left'],
  ['password=\\s3cret token=Bearer abc', 'password=<가림> token=<가림>'],
  ['> Authorization: Digest username="kim lee", response="ab"', '> Authorization: <가림>'],
  ['{"password"=>"two words", "id"=>1}', '{"password"=>"<가림>", "id"=>1}'],
  ['token := abc private_token%3Dabc', 'token := <가림> private_token%3D<가림>'],
  ["refs to 'kim:s3cret@git.test:a/b.git'", "refs to '<가림>@git.test:a/b.git'"],
  ['_glpat-abcdefgh.01.xyz', '_<가림>'],
  [`${opaque} ${'a'.repeat(30)}`, `<가림> ${'a'.repeat(30)}`],
])('%j is shown as %j, also the second time', (text, redacted) => {
  expect(redact(text)).toBe(redacted);
  expect(redact(redacted)).toBe(redacted);
});

test('a summary is one short line without names of hosts', () => {
  expect(glabSummary('  a\n\tb  on git.example.com:80 ')).toBe('a b on <주소>');
  expect(glabSummary('가'.repeat(200))).toBe(`${'가'.repeat(160)}…`);
  expect(classifyGlabOutput('x'.repeat(3_000_000)).code).toBe('glab_failed');
});

test('long texts do not hold up the engine', () => {
  const started = performance.now();
  for (const piece of ['token', 'a-', 'a.', 'token "', 'a://', ' ', '\\"', 'authorization ', 'x,']) {
    redact(piece.repeat(300_000 / piece.length));
  }
  expect(performance.now() - started).toBeLessThan(5_000);
  expect(redact('a1-'.repeat(3_000_000))).toBe('<가림>');
});

test.each([
  ['team/sub-group/app.x', 'team/sub-group/app.x'],
  [`team/${opaque}`, 'team/<가림>'],
  ['team/_glpat-abcdefgh', 'team/_<가림>'],
  ['팀 token x', '팀 token <가림>'],
])('the path %j is shown as %j', (path, shown) => {
  expect(redactUnlessPlainName(path)).toBe(shown);
});

test('references name Issues and merge requests', () => {
  expect(parseIssueRef('GH-7')).toEqual({ kind: 'issue', n: 7n });
  expect(parseIssueRef('!18446744073709551615')?.kind).toBe('mr');
  for (const text of ['#0', '012', ' #5', '5\n', '18446744073709551616', '']) {
    expect(parseIssueRef(text)).toBeNull();
  }
});
