import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test, vi } from 'vitest';
import type { ModelInfo } from '../types.ts';
import { PreconnectGate, preconnect, reaches } from './preconnect.ts';
import { modelFetch } from './transport.ts';

test.each([
  [{ baseUrl: ' https://a.com:8443/v1 ', protocol: 'openai' }, 'https://a.com:8443/'],
  [{ baseUrl: '', protocol: 'anthropic' }, 'https://api.anthropic.com/'],
  [{ baseUrl: '', protocol: 'openai' }, null],
  [{ baseUrl: 'file:///etc', protocol: 'openai' }, null],
  [{ baseUrl: 'https://a.com', protocol: 'openai', cli: 'x' }, null],
])('%j opens %s, once in a while', async (model, origin) => {
  const fetchImpl = vi.fn(async () => {
    throw new Error('refused');
  });
  const gate = new PreconnectGate();
  for (let typed = 0; typed < 2; typed += 1)
    await preconnect(model as unknown as ModelInfo, gate, 'oru/1', fetchImpl);
  expect(fetchImpl.mock.calls.map(([address]: unknown[]) => address)).toEqual(origin ? [origin] : []);
  if (origin) expect(gate.passes(origin, performance.now() + 90_000)).toBe(true);
});

test('the first call takes the connection that was opened ahead', async () => {
  const server = createServer((_request, response) => response.setHeader('content-length', 2).end('ok'));
  let connections = 0;
  server.on('connection', () => {
    connections += 1;
  });
  await new Promise<void>(listening => server.listen(0, '127.0.0.1', listening));
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  await preconnect({ id: 'm', baseUrl, key: null, own: true }, new PreconnectGate(), 'oru/1');
  // The connection is free one turn of the event loop after the answer.
  await new Promise(setImmediate);
  expect(await (await modelFetch(baseUrl)).text()).toBe('ok');
  expect(connections).toBe(1);
  server.close();
  server.closeAllConnections();
});

const fails = (message: string) => () => Promise.reject(new Error(message));
test.each([
  ['answers as it likes', 404, {}, true],
  ['still begins', 503, {}, false],
  ['is gone', null, {}, false],
  ['is there before that of its key', 200, { getKey: fails('cannot reach oru-api: fetch failed') }, false],
  ['is there, and nobody is signed in', 200, { getKey: fails('not signed in') }, true],
  ['runs on this computer', null, { cli: 'x' }, true],
])('a server that %s', async (_what, status, more, reached) => {
  const fetchImpl = async () => {
    if (status === null) throw new Error('refused');
    return new Response(null, { status });
  };
  const model = { id: 'm', baseUrl: 'https://a.com', key: null, own: true, ...more } as unknown as ModelInfo;
  expect(await reaches(model, 'oru/1', fetchImpl)).toBe(reached);
});
