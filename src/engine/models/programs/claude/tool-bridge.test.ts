/*
 * Exercises the bridge over real HTTP together with a real `ToolCalls`, so the pairing of
 * requests, announcements and results is tested along the path a program would use. Each test gets
 * a fresh bridge on its own port, and its headers are read from the config text just as the
 * program would read them. The last test leaves HTTP out and drives the timer of `ToolCalls`
 * directly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { McpToolBridge } from './tool-bridge.ts';
import { ToolCalls } from './tool-calls.ts';

let bridge: McpToolBridge;
let calls: ToolCalls;
let headers: { [name: string]: string };
beforeEach(async () => {
  calls = new ToolCalls();
  const tools = [{ name: 'Read', description: 'reads', parameters: { type: 'object' } }];
  bridge = await McpToolBridge.start(tools, (name, input) => calls.wait(name, input));
  headers = JSON.parse(bridge.config()).mcpServers.oru.headers;
});
afterEach(() => {
  // Real timers come back first, so a test with fake ones cannot affect the next.
  vi.useRealTimers();
  calls.close();
  bridge.close();
});

const post = async (method: string, params: object = {}) => {
  const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method, params });
  return (await fetch(bridge.url, { method: 'POST', headers, body })).json();
};

test.each<[string, RequestInit, number]>([
  ['no token', { method: 'POST', headers: {} }, 401],
  ['another token', { method: 'POST', headers: { Authorization: `Bearer ${'0'.repeat(64)}` } }, 401],
  ['a look', { method: 'GET' }, 405],
  ['the end of a session', { method: 'DELETE' }, 200],
  ['no JSON', { method: 'POST', body: '{' }, 400],
  ['a notification', { method: 'POST', body: '{"method":"notifications/initialized"}' }, 202],
])('%s', async (_, request, status) => {
  // The row is spread last, so its own `headers` replace the valid ones; rows without any keep the
  // token and get past the 401.
  const response = await fetch(bridge.url, { headers, ...request });
  expect(response.status).toBe(status);
  expect(response.headers.get('allow')).toBe(status === 405 ? 'POST' : null);
});

test('tells of its tools, and of nothing else', async () => {
  const { result } = await post('tools/list');
  expect(result.tools).toEqual([{ name: 'Read', description: 'reads', inputSchema: { type: 'object' } }]);
  expect((await post('initialize')).result.protocolVersion).toBe('2025-06-18');
  expect((await post('resources/list')).error).toEqual({
    code: -32_601,
    message: 'method not found: resources/list',
  });
});

test('each call gets its own result, in whatever order all of it comes', async () => {
  // The keys of `deep` stand in the other order than in `asked`, so a match needs input compared
  // in canonical form.
  const use = (id: string, file: string) => ({ id, name: 'Read', input: { file, deep: { b: 1, a: 2 } } });
  const asked = (file: string) =>
    post('tools/call', { name: 'Read', arguments: { deep: { a: 2, b: 1 }, file } });
  // The result for id 2 is there before its call or its announcement.
  calls.answer({ id: '2', content: '', isError: false });
  const first = asked('one');
  const second = asked('two');
  calls.announce(use('2', 'two'));
  const text = (value: string, isError: boolean) => ({ content: [{ type: 'text', text: value }], isError });
  expect((await second).result).toEqual(text('(no output)', false));
  calls.announce(use('1', 'one'));
  calls.answer({ id: '1', content: 'broken', isError: true });
  expect((await first).result).toEqual(text('broken', true));
  const last = asked('three');
  // `close` gives the same answer whether the request has already arrived or comes later, as a
  // closed `ToolCalls` resolves new waits with null.
  await vi.waitFor(() => calls.close());
  expect((await last).error).toEqual({ code: -32_603, message: 'oru session closed' });
});

test('a call without its own announcement takes one of the same name only after a while', async () => {
  // Just these two are faked; the wait uses no others.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const answered = vi.fn();
  void calls.wait('Read', { file: 'a' }).then(answered);
  calls.announce({ id: '1', name: 'Read', input: { file: 'b' } });
  calls.answer({ id: '1', content: 'b', isError: false });
  // 900 ms lies within the 1000 ms kept for an exact match; 200 more make 1100, and the
  // announcement with input `b` is then taken for the call with `a`.
  await vi.advanceTimersByTimeAsync(900);
  expect(answered).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(200);
  expect(answered).toHaveBeenCalledWith({ content: 'b', isError: false });
});
