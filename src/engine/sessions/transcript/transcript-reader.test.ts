/*
 * Pins the message with which each kind of damage in a transcript's bytes is reported.
 */
import { expect, test } from 'vitest';
import { parseTranscript } from './transcript-reader.ts';

test.each([
  ['{"type":', 'transcript line 1 is not valid JSON'],
  ['{"type":"header","format_version":1}\n\n{\n{"type":"user"}', 'transcript line 2 is not valid JSON'],
  ['{"type":"header","format_version":1}\n[]', 'transcript line 2 has an unknown event type'],
  ['{"type":"user","blocks":[]}', 'transcript has no header'],
  ['{"type":"header","format_version":2}', 'transcript format 2 is newer than this app supports'],
])('damage is named: %s', (content, message) => {
  expect(() => parseTranscript(Buffer.from(content))).toThrow(message);
});
