/*
 * Checks how a connection starts, loses and replaces its transport, using fake transports in
 * memory. `server` scripts one behaviour per opened transport and records every method sent, so
 * the tests can prove from that list what was sent again and what was not.
 */
import { expect, test } from 'vitest';
import { McpConnection } from './connection.ts';
import type { McpTransport } from './transport/transport.ts';

type Life = 'answers' | 'hangs' | 'dies at a call' | Promise<void>;

/** A server with a new life for every connection; a promise is one that is late. */
function server(...lives: Life[]) {
  const calls: string[] = [];
  const open = (): McpTransport => {
    // The connection's constructor opens the first transport, so the first life belongs to
    // `connect` and the next ones to later restarts.
    const life = lives.shift()!;
    return {
      lost: false,
      setProtocolVersion() {},
      notify: async () => {},
      close: async () => {},
      async request({ method }) {
        calls.push(method);
        // Never settles, so only the time limit can end this request.
        if (life === 'hangs') return new Promise(() => {});
        await life;
        if (life === 'dies at a call' && method === 'tools/call') {
          // The flag is set before the error is thrown, so the next call already sees the
          // transport as lost and opens another.
          Object.assign(this, { lost: true });
          throw new Error('gone');
        }
        return { result: { content: [{ type: 'text', text: 'done' }] } };
      },
    };
  };
  const client = { name: 'test', version: '1' };
  // With a late life the start may go on for 5 s while a call waits only 50 ms for it; otherwise
  // the start itself ends after 50 ms.
  const limits = lives.some(life => life instanceof Promise)
    ? { limitMs: 5_000, waitMs: 50 }
    : { limitMs: 50 };
  const connection = new McpConnection({ open, client, ...limits });
  const call = () =>
    connection.callTool('x', {}).then(
      ({ text }) => text,
      error => error.message,
    );
  return { calls, connection, call };
}

test('after a lost connection each call tries a new one, and none is sent twice', async () => {
  const { calls, connection, call } = server('dies at a call', 'hangs', 'answers');
  await connection.connect();
  expect(await call()).toBe('gone');
  // Both calls wait for the same start, which is why the hanging life adds just one 'initialize'
  // below. The limit of 50 ms reads as 0s in whole seconds.
  expect(await Promise.all([call(), call()])).toEqual(['no answer within 0s', 'no answer within 0s']);
  expect(await Promise.all([call(), call()])).toEqual(['done', 'done']);
  expect(calls).toEqual([
    ...['initialize', 'tools/list', 'tools/call'],
    'initialize',
    ...['initialize', 'tools/call', 'tools/call'],
  ]);
  await connection.close();
  expect(await call()).toBe('the connection was closed');
});

test('a program that is late when it starts again is not given up: a later call finds it', async () => {
  let install = () => {};
  const installed = new Promise<void>(resolve => {
    install = resolve;
  });
  const { calls, connection, call } = server('dies at a call', installed);
  await connection.connect();
  expect([await call(), await call(), await call()]).toEqual([
    'gone',
    'no answer within 0s',
    'no answer within 0s',
  ]);
  install();
  expect(await call()).toBe('done');
  // One handshake for the first life and one for the late one: the calls that gave up waiting did
  // not begin another.
  expect(calls.filter(method => method === 'initialize')).toHaveLength(2);
});

test('a list of tools without end is read for a hundred pages', async () => {
  let pages = 0;
  const open = (): McpTransport => ({
    lost: false,
    setProtocolVersion() {},
    notify: async () => {},
    close: async () => {},
    async request({ method }) {
      if (method === 'tools/list') pages += 1;
      // Each page has one usable tool beside two entries without a name, and always points to a
      // next page. A hundred pages therefore give 100 tools, the last of them t100.
      return { result: { tools: [{ name: `t${pages}` }, null, { name: '' }], nextCursor: 'more' } };
    },
  });
  const client = { name: 'test', version: '1' };
  const { tools, leftOut } = await new McpConnection({ open, client, limitMs: 5_000 }).connect();
  expect([tools.length, leftOut, tools[99]]).toEqual([
    100,
    0,
    { name: 't100', description: '', inputSchema: { type: 'object' } },
  ]);
});
