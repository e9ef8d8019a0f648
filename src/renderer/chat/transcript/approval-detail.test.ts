/*
 * Checks that only a PowerShell call with readable JSON is laid out line by line, and that
 * anything else comes back unchanged.
 */
import { expect, test } from 'vitest';
import { approvalDetailText } from './approval-detail.ts';

/**
 * JSON.stringify leaves the direction mark as it is, so escaping it is up to the tested function.
 */
const input = { command: 'cd src\r\n\tnpm test\u202e', timeout_ms: 5000, until: 'a"\nb' };

test.each([
  [
    'PowerShell',
    JSON.stringify(input, null, 2),
    'cd src\n    npm test\\u202e\n\ntimeout_ms: 5000\nuntil: "a\\"\\nb"',
  ],
  ['PowerShell', '{"command":"ls"}', 'ls'],
  ['PowerShell', 'no JSON', 'no JSON'],
  ['mcp__web__run', '{"command":"ls"}', '{"command":"ls"}'],
])('%s with %s', (tool, detail, shown) => expect(approvalDetailText(tool, detail)).toBe(shown));
