/*
 * Lets the service fail in four ways and checks the error that mine() rejects with, on a fake
 * clock.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { McpError } from '../../mcp/errors.ts';
import { BugReportClient } from './bug-reports.ts';

/**
 * It returns a function, so the rejection arises only when the tool is called and someone handles
 * it.
 */
const fails = (error: Error) => () => Promise.reject(error);

test.each<[string, () => Promise<never>, RegExp]>([
  [
    'cannot be reached',
    fails(new TypeError('fetch failed', { cause: new Error('connect ECONNREFUSED') })),
    /연결할 수 없습니다.*ECONNREFUSED/,
  ],
  ['is down', fails(new McpError('http', 'HTTP 503')), /연결할 수 없습니다.*HTTP 503/],
  ['never answers', () => new Promise(() => {}), /연결할 수 없습니다/],
  ['refuses what waiting does not mend', fails(new McpError('http', 'HTTP 413')), /^HTTP 413$/],
])('a service that %s keeps nobody waiting', async (_, callTool, text) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // The expectation is attached before the clock moves; otherwise the rejection would come with no
  // handler.
  const told = expect(new BugReportClient({ callTool }).mine()).rejects.toThrow(text);
  await vi.advanceTimersByTimeAsync(120_000);
  await told;
});
