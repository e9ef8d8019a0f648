/*
 * Checks that `errorText` finds the readable reason in raw error bodies: nested records, JSON
 * inside strings, validation lists, cut-off JSON and plain text.
 */
import { expect, test } from 'vitest';
import { errorText } from './error-text.ts';

/**
 * Put into another record as a string, its quotes are escaped twice, so the expected text proves
 * that both layers were parsed.
 */
const inner = JSON.stringify({ error: { code: 400, message: 'No "signature".' } });

// The row ending in x's has no closing brace and needs `cutReason`; "messages[2]" has brackets but
// no record, so it must come back unchanged.
test.each([
  ['{"error":{"message":"Bad value","type":"x"}}', 'Bad value'],
  [
    '{"type":"error","error":{"type":"overloaded_error","message":"Overloaded"},"request_id":"r"}',
    'Overloaded',
  ],
  ['{"error":"model not found"}', 'model not found'],
  [`[${inner}]`, 'No "signature".'],
  [
    JSON.stringify({
      error: { message: 'Provider returned error', metadata: { raw: inner, provider_name: 'G' } },
    }),
    'No "signature".',
  ],
  [
    '{"detail":[{"type":"extra_forbidden","loc":["body","stream_options"],"msg":"Extra inputs are not permitted"}]}',
    'Extra inputs are not permitted (body.stream_options)',
  ],
  [
    JSON.stringify({ error: { message: `gateway: Maker - ${inner}. Group=a` } }),
    'gateway: Maker - No "signature".. Group=a',
  ],
  ['{"status":"paused"}', 'paused'],
  [`{"error":{"message":"Long \\"and\\" ${'x'.repeat(20)}`, `Long "and" ${'x'.repeat(20)}`],
  [
    "Invalid 'messages[2].tool_calls[0].id': string too long",
    "Invalid 'messages[2].tool_calls[0].id': string too long",
  ],
  ['busy\n', 'busy'],
])('%s says: %s', (text, said) => {
  expect(errorText(text)).toBe(said);
});
