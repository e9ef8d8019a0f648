/*
 * Pins down how a failed model call is judged and what follows from it: its class, whether it may
 * pass by itself, how long to wait, and what the user reads. Small builders make errors that
 * differ in status, body or chain of causes, and tables run them through the functions under test.
 * Many rows meet two rules at once, so they also fix the order in which the checks run.
 */
import { expect, test } from 'vitest';
import { brokenOff } from '../runs/patience.ts';
import { ProviderError, refusedAnswer } from './errors.ts';
import { failedCallText } from './failed-call.ts';
import { classifyModelError, isBusy, isPassing, retryDelay } from './failures.ts';
import type { ModelInfo } from './types.ts';

/**
 * The body goes into the message as well as its own field, as the overflow check reads both. The
 * message of a 413 thus contains `http 413`, which alone marks an overflow unless a rate limit is
 * found first.
 */
const http = (status: number, body = '') => new ProviderError(`HTTP ${status}: ${body}`, { status, body });
/**
 * Without a status, the class comes from the codes of the causes and then from the words of the
 * message.
 */
const failed = (message: string, cause?: unknown) =>
  new ProviderError(`model call failed: ${message}`, { status: null, cause });
/**
 * Both bodies below carry this same sentence, which shows that the wording does not decide: only
 * the code `insufficient_quota` makes a 429 one that waiting cannot help.
 */
const quota = 'You exceeded your current quota, please check your plan and billing details.';
const spent = JSON.stringify({ error: { message: quota, type: 'x', code: 'insufficient_quota' } });
const minuteFull = JSON.stringify({ error: { message: quota, status: 'RESOURCE_EXHAUSTED', code: 429 } });
/**
 * The code sits on the inner error, so under `failed` it is two causes deep and is found only by
 * following the chain.
 */
const coded = (code: string) =>
  new TypeError('fetch failed', { cause: Object.assign(new Error(), { code }) });

// Rows that look alike differ by one rule. Codes are trimmed and put in small letters, but missing
// tool support counts only with status 400. A 503 that says `too many tokens` stays `server`,
// since the status is checked before the overflow words. `exceeds the context` counts as an
// overflow in a `ProviderError`, while a plain `Error` with the same words is `other`.
test.each([
  [null, ''],
  [http(400, '{"error":{"code":"Tools_Not_Supported "}}'), 'tools_not_supported'],
  [http(422, '{"error":{"code":"tools_not_supported"}}'), 'http_422'],
  [http(429), 'rate_limited'],
  [http(429, minuteFull), 'rate_limited'],
  [http(429, spent), 'http_429'],
  [http(400, '{"error":"throttling_error"}'), 'rate_limited'],
  [http(413, '{"type":"error","error":{"type":"rate_limit_error"}}'), 'rate_limited'],
  [http(403, '{"type":"rate_limit_error"}'), 'auth'],
  [http(401), 'auth'],
  [http(404), 'not_found'],
  [http(503, 'too many tokens'), 'server'],
  [http(413, 'Prompt is too long'), 'context_overflow'],
  [http(400, 'Cannot truncate prompt with n_keep (7012) >= n_ctx (4096)'), 'context_overflow'],
  [http(400, 'bad'), 'http_400'],
  [new ProviderError('stream failed: terminated', { status: 200 }), 'http_200'],
  [new ProviderError('ollama: exceeds the context', { status: null }), 'context_overflow'],
  [new Error('exceeds the context'), 'other'],
  [new DOMException('', 'TimeoutError'), 'timeout'],
  [new DOMException('', 'AbortError'), 'canceled'],
  [new ProviderError('interrupted', { status: null, aborted: true }), 'canceled'],
  [new ProviderError('model call timed out', { status: null }), 'timeout'],
  [failed('x', coded('UND_ERR_BODY_TIMEOUT')), 'timeout'],
  [failed('x', coded('UND_ERR_SOCKET')), 'connection'],
  [failed('x', coded('ENOTFOUND')), 'connection'],
  [failed('unexpected EOF'), 'connection'],
  [failed('Rate limit reached'), 'rate_limited'],
  [failed('x', coded('EACCES')), 'other'],
  [failed('x', coded('CERT_HAS_EXPIRED')), 'certificate'],
  [failed('x', coded('DEPTH_ZERO_SELF_SIGNED_CERT')), 'certificate'],
  [failed('x', coded('UNABLE_TO_VERIFY_LEAF_SIGNATURE')), 'certificate'],
  [failed('x', coded('ERR_TLS_CERT_ALTNAME_INVALID')), 'certificate'],
])('%s is classed "%s"', (error, expected) => {
  expect(classifyModelError(error)).toBe(expected);
});

// With a status of null, the body's codes decide: 503 is in the busy set, 502 is not. The row that
// swaps `"x"` for `"429"` has a busy type beside `insufficient_quota`, and the empty balance wins.
test.each([
  [http(529), true],
  [http(503), true],
  [http(500), false],
  [http(429), true],
  [http(400, '[{"error":{"type":"rate_limit_error"}}]'), true],
  [new ProviderError('x', { status: null, body: '{"error":{"type":"overloaded_error"}}' }), true],
  [new ProviderError('x', { status: null, body: '{"error":{"code":503}}' }), true],
  [new ProviderError('x', { status: null, body: '{"error":{"code":502}}' }), false],
  [new ProviderError('x', { status: null, body: spent.replace('"x"', '"429"') }), false],
  [new ProviderError('interrupted', { status: null, aborted: true }), false],
])('%s (%#) may be answered later: %s', (error, expected) => {
  expect(isBusy(error)).toBe(expected);
});

// A refused answer has status 200 and is streamed, which would pass, but `final` is checked first;
// `aborted` works the same way. A 502 passes by its status, while a 500 is classed `server`, which
// does not count as out of reach. The last two rows are plain errors, told apart by their words.
test.each([
  [http(429), true],
  [http(429, minuteFull), true],
  [http(429, spent), false],
  [http(502), true],
  [http(500, 'no template'), false],
  [http(413, 'Prompt is too long'), false],
  [failed('x', coded('ECONNABORTED')), true],
  [new ProviderError('model call timed out', { status: null }), true],
  [new ProviderError('stream failed: terminated', { status: 200, streamed: true }), true],
  [refusedAnswer('', []), false],
  [new ProviderError('interrupted', { status: 200, streamed: true, aborted: true }), false],
  [new ProviderError('claude wrapper: API Error: Overloaded', { status: null }), true],
  [new Error('cannot reach oru-api: fetch failed'), true],
  [new Error('not signed in'), false],
])('%s (%#) passes by itself: %s', (error, expected) => {
  expect(isPassing(error)).toBe(expected);
});

/**
 * A fixed clock makes the waits for dates exact: seven seconds past this midnight gives 7000.
 */
const now = Date.parse('2026-01-01T00:00:00Z');
// 120 seconds is cut to the cap of 30000, and a date already past is raised to 0. Text that is
// neither a plain number nor a date falls back to 2000 doubled per attempt, so `-5` on attempt 1
// gives 4000.
test.each([
  ['3', 0, 3_000],
  [' 0.5 ', 0, 500],
  ['120', 0, 30_000],
  ['Thu, 01 Jan 2026 00:00:07 GMT', 0, 7_000],
  ['Wed, 31 Dec 2025 00:00:00 GMT', 0, 0],
  ['soon', 0, 2_000],
  ['-5', 1, 4_000],
  ['', 0, 2_000],
  ['', 1, 4_000],
])('Retry-After "%s" on attempt %i waits %i ms', (header, attempt, expected) => {
  expect(retryDelay(header, attempt, now)).toBe(expected);
});

const own = { own: true };
// The patterns check the order of the text: advice first, then the cause in brackets. Three kinds
// skip that form: a missing sign-in drops the cause, a message that begins in Korean stands alone,
// and so does a program's message with Korean anywhere in it. The last row has status 200 but is
// aborted, so it reads as stopped and not as broken off.
test.each([
  [new ProviderError('HTTP 401: bad key', { status: 401 }), own, /^API 키.*\(HTTP 401: bad key\)$/],
  [new ProviderError('HTTP 401', { status: 401 }), { own: false }, /다시 로그인하거나.*\(HTTP 401\)$/],
  [
    new ProviderError('model call failed: fetch failed (connect ECONNREFUSED h:1)', {
      status: null,
      cause: Object.assign(new Error('x'), { code: 'ECONNREFUSED' }),
    }),
    own,
    /^모델 서비스에 연결하지 못했습니다.*\(model call failed: fetch failed \(connect ECONNREFUSED h:1\)\)$/,
  ],
  [
    new Error('not signed in — sign in from Settings > 계정'),
    own,
    /^로그인하지 않았습니다\. 로그인한 뒤 다시 하세요$/,
  ],
  [
    failed('certificate has expired', coded('CERT_HAS_EXPIRED')),
    own,
    /날짜와 시간이 맞는지 확인하고, 맞으면 관리자에게 .*\(.*certificate has expired\)$/,
  ],
  // It may have been a compaction: nothing was sent.
  [
    new ProviderError('stream failed: terminated', { status: 200 }),
    own,
    /끊겼습니다\. 이어서 하라고 보내면 계속합니다 \(stream failed: terminated\)$/,
  ],
  [http(500), own, /다시 하거나 다른 모델을/],
  [brokenOff([]), own, /끊겼습니다. 이어서 하라고 보내면 계속합니다 \(stream failed: .*\)$/],
  [
    new ProviderError('claude CLI에 로그인되어 있지 않습니다. 켜세요', { status: null }),
    { own: false, cli: {} as ModelInfo['cli'] },
    /^claude CLI에 로그인.*켜세요$/,
  ],
  [new ProviderError('모델이 거절했습니다: no', { status: 200 }), own, /^모델이 거절했습니다: no$/],
  [new ProviderError('interrupted', { status: 200, aborted: true }), own, /^답을 받다가 멈췄습니다/],
])('users read what to do about %s', (error, model, text) => {
  expect(failedCallText(error, model)).toMatch(text);
});
