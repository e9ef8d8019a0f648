/*
 * Offers addresses on real local sockets to the room and checks that the user is asked only about
 * a server that accepts a connection.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { FakeShell } from '../../../testing/fake-shell.ts';
import { browserRoom } from './browser-room.ts';

const listen = async (host: string, port = 0) => {
  const server = createServer(socket => socket.on('error', () => {})).listen(port, host);
  await once(server, 'listening');
  // A test may have closed it already, and then the call at its end does nothing.
  const close = async () => void (server.listening && (await once(server.close(), 'close')));
  onTestFinished(close);
  return { port: (server.address() as AddressInfo).port, close };
};

test.each([
  ['at 127.0.0.1', '127.0.0.1', 'stays', 'ask'],
  ['at ::1', '::1', 'stays', 'ask'],
  ['a moment later', '127.0.0.1', 'comes', 'ask'],
  ['no more', '127.0.0.1', 'is gone', 'skip'],
] as const)('a server that answers %s', async (_, host, what, answer) => {
  const { port, close } = await listen(host);
  if (what !== 'stays') await close();
  const { answers } = browserRoom({
    shell: new FakeShell('/data'),
    log: () => {},
    sendToWindow: () => true,
  } as unknown as Parameters<typeof browserRoom>[0]);
  const url = `http://localhost:${port}/`;
  const offered = answers['browser.offer']('s', { url, label: url, file: false });
  // The first try is refused. The server listens again after 200 ms, so the second try, about 500
  // ms in, connects and the answer is "ask".
  if (what === 'comes') setTimeout(() => void listen(host, port), 200);
  expect(await offered).toBe(answer);
});
