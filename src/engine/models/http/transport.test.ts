import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { type AddressInfo, createServer as createTcpServer, type Server, type Socket } from 'node:net';
import { afterEach, expect, test, vi } from 'vitest';
import { sleepyMachine } from '../../../../testing/sleep.ts';
import type { ProviderError } from '../errors.ts';
import { anthropicRequest } from '../protocols/anthropic.ts';
import { ollamaRequest } from '../protocols/ollama.ts';
import { openAiRequest } from '../protocols/openai.ts';
import type { ModelCallOptions } from '../types.ts';
import { patientFetch } from './patient-fetch.ts';
import { postModelStream } from './transport.ts';

type Answer = (response: ServerResponse, request: IncomingMessage) => void;
const open: (() => void)[] = [];
afterEach(() => {
  for (const close of open.splice(0)) close();
});

async function serve(answer: Answer): Promise<{ url: string; connections: Socket[] }> {
  const connections: Socket[] = [];
  const server = createServer((request, response) => {
    request.resume().on('end', () => answer(response, request));
  });
  server.on('connection', socket => connections.push(socket));
  await new Promise<void>(listening => server.listen(0, '127.0.0.1', listening));
  open.push(() => {
    server.close();
    server.closeAllConnections();
  });
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, connections };
}

function call(baseUrl: string, options: ModelCallOptions = {}) {
  const model = { id: 'm', baseUrl, key: null, own: true };
  return postModelStream(ollamaRequest(model, null, { system: '', messages: [] }), options);
}
/** The failure of a call that must fail. */
async function failure(baseUrl: string, options: ModelCallOptions = {}): Promise<ProviderError> {
  return call(baseUrl, options).then(
    result => Promise.reject(new Error(`answered ${JSON.stringify(result)}`)),
    error => error,
  );
}
const says = (content: string) => `${JSON.stringify({ message: { content } })}\n`;
const end = '{"done":true}';
const half = [{ type: 'text', text: 'half' }];

test('lines and characters torn between pieces are joined, and shown as they come', async () => {
  const bytes = Buffer.from(`${says('안녕하세요')}${says(' 👋')}${end}`);
  const { url } = await serve(async (response, request) => {
    expect(request.headers).toMatchObject({ 'content-type': 'application/json', 'user-agent': 'me' });
    for (const byte of bytes) {
      response.write(Buffer.of(byte));
      await new Promise(setImmediate);
    }
    response.end();
  });
  const shown: string[] = [];
  const result = await call(url, { userAgent: 'me', onText: piece => shown.push(piece) });
  expect(shown).toEqual(['안녕하세요', ' 👋']);
  expect(result).toMatchObject({ complete: true, blocks: [{ type: 'text', text: '안녕하세요 👋' }] });
});

test('a silence longer than the limits for connecting and for unused connections ends no call', async () => {
  const { url } = await serve(response => {
    const later = (step: () => void) => setTimeout(step, 300);
    later(() => {
      response.write(says('a'));
      later(() => response.end(says('b') + end));
    });
  });
  const fetchImpl = patientFetch({ idleMs: 50, connectMs: 50 });
  expect(await call(url, { fetchImpl })).toMatchObject({ complete: true, blocks: [{ text: 'ab' }] });
});

test('a model on the same computer goes on once both have slept', async () => {
  const sleep = sleepyMachine();
  const { url } = await serve(response => {
    response.write(says('a'));
    sleep(7_200_000);
    setImmediate(() => response.end(says('b') + end));
  });
  expect(await call(url)).toMatchObject({ complete: true, blocks: [{ text: 'ab' }] });
});

test('the next call takes the same connection, or a new one when the server has left', async () => {
  const used = new Set<Socket>();
  let resets = 0;
  const { url, connections } = await serve((response, { url: path, socket }) => {
    // What happens when a server closes an unused connection just as the next request arrives.
    if (path?.startsWith('/leaving') && used.has(socket)) {
      resets += 1;
      socket.resetAndDestroy();
      return;
    }
    used.add(socket);
    // The end of the body comes later than the protocol's own end.
    response.write(`${end}\n`);
    setTimeout(() => response.end(), 10);
  });
  const takesUsedConnection = async () => {
    const before = connections.length;
    await call(url);
    return connections.length === before;
  };
  await expect.poll(takesUsedConnection).toBe(true);
  const timesLeft = async () => {
    await call(`${url}/leaving`);
    return resets;
  };
  await expect.poll(timesLeft).toBeGreaterThan(0);
});

/** Answers the first request of each connection, and hands the next one on it to `breaks`. */
async function serveOnce(breaks: (socket: Socket, server: Server) => void): Promise<string> {
  const server = createTcpServer(socket => {
    let requests = 0;
    socket.on('error', () => {});
    socket.on('data', data => {
      if (!data.toString().endsWith('}')) return;
      requests += 1;
      if (requests === 1) socket.write(`HTTP/1.1 200 OK\r\ncontent-length: ${end.length}\r\n\r\n${end}`);
      else breaks(socket, server);
    });
  });
  await new Promise<void>(listening => server.listen(0, '127.0.0.1', listening));
  open.push(() => server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test.each<[string, (socket: Socket, server: Server) => void]>([
  ['breaks while the server is at work', socket => setTimeout(() => socket.resetAndDestroy(), 500)],
  [
    'breaks at once, and there is no other',
    (socket, server) => {
      server.close();
      socket.resetAndDestroy();
    },
  ],
])('a request whose connection %s is neither sent again nor called unsent', async (_what, breaks) => {
  let broken = 0;
  const url = await serveOnce((socket, server) => {
    broken += 1;
    breaks(socket, server);
  });
  const lost = () => failure(url).catch(() => null);
  await expect.poll(lost, { timeout: 10_000 }).toMatchObject({ status: null, unsent: false });
  expect(broken).toBe(1);
});

test.each([
  [
    'a cut stream',
    (response: ServerResponse) => response.destroy(),
    { message: /^stream failed: /, status: 200 },
  ],
  [
    'a foreign line',
    (response: ServerResponse) => response.end('<html>'),
    { message: /<html>/, status: null },
  ],
  [
    'an endless line',
    (response: ServerResponse) => response.write('x'.repeat(1_048_577)),
    { message: /^stream line too long$/, status: 200 },
  ],
])('%s fails the call and keeps what had come', async (_what, go, { message, status }) => {
  let response: ServerResponse | undefined;
  const { url } = await serve(answer => {
    response = answer;
    answer.write(says('half'));
  });
  const error = await failure(url, { onText: () => response && go(response) });
  expect(error).toMatchObject({ status, streamed: true, partial: half, aborted: false, unsent: false });
  expect(error.message).toMatch(message);
});

test('the caller, or the time limit, stops a call before and during the answer', async () => {
  const silent = await serve(() => {});
  const talking = await serve(response => response.write(says('half')));
  const stop = (ms?: number) => {
    const caller = new AbortController();
    if (ms === undefined) return { signal: caller.signal, onText: () => caller.abort() };
    setTimeout(() => caller.abort(), ms);
    return { signal: caller.signal };
  };
  const interrupted = { message: 'interrupted', aborted: true, unsent: false };
  const timedOut = { message: 'model call timed out', aborted: false, unsent: false };
  const streamed = { status: 200, streamed: true, partial: half };

  expect(await failure(silent.url, stop(20))).toMatchObject({ ...interrupted, status: null });
  expect(await failure(talking.url, stop())).toMatchObject({ ...interrupted, ...streamed });
  expect(await failure(silent.url, { timeoutMs: 20 })).toMatchObject({ ...timedOut, status: null });
  expect(await failure(talking.url, { timeoutMs: 200 })).toMatchObject({ ...timedOut, ...streamed });

  const deaf = async () => new Response(new ReadableStream());
  expect(await failure(silent.url, { ...stop(20), fetchImpl: deaf })).toMatchObject(interrupted);
});

const begin = (type: string) =>
  `data: {"type":"content_block_start","index":0,"content_block":{"type":"${type}","id":"a","name":"b"}}\n`;
const delta = (fields: object) =>
  `data: ${JSON.stringify({ type: 'content_block_delta', index: 0, delta: fields })}\n`;
const text = delta({ type: 'text_delta', text: 'a' });
const timedOut = { message: 'model call timed out' };

test.each<[what: string, minute: number, begin: string, piece: string, end: object, timeoutMs?: number]>([
  ['text', 45, begin('text'), text, { complete: true }],
  ['thinking', 45, begin('thinking'), delta({ type: 'thinking_delta', thinking: 'a' }), { complete: true }],
  [
    'a call',
    45,
    begin('tool_use'),
    delta({ type: 'input_json_delta', partial_json: ' ' }),
    { complete: true },
  ],
  ['pings', 10, begin('text'), 'data: {"type":"ping"}\n', { ...timedOut, final: false }],
  ['comments', 10, begin('text'), ': at work\n', { ...timedOut, final: false }],
  ['text to a caller with a limit', 20, begin('text'), text, { ...timedOut, final: false }, 1_200_000],
  ['text without end', 60, begin('text'), text, { ...timedOut, final: true, streamed: true }],
])('a model that slowly sends %s is heard until minute %i', async (_, last, first, piece, end, timeoutMs) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  try {
    let stream!: ReadableStreamDefaultController;
    const body = new ReadableStream({
      start: controller => {
        stream = controller;
      },
    });
    const model = { id: 'm', baseUrl: 'http://host', key: null, own: true };
    const request = anthropicRequest(model, null, { system: '', messages: [] });
    const options = { fetchImpl: async () => new Response(body), ...(timeoutMs ? { timeoutMs } : {}) };
    let outcome: object | null = null;
    postModelStream(request, options)
      .catch(error => error)
      .then(ended => {
        outcome = ended;
      });
    const say = (line: string) => stream.enqueue(Buffer.from(line));
    say(first);
    let minute = 0;
    while (!outcome && minute < 99) {
      await new Promise(setImmediate);
      await vi.advanceTimersByTimeAsync(60_000);
      minute += 1;
      if (minute === 45 && last === 45) say('data: {"type":"message_stop"}\n');
      else if (minute % 9 === 0) say(piece);
      await new Promise(setImmediate);
    }
    expect(minute).toBe(last);
    expect(outcome).toMatchObject(end);
  } finally {
    vi.useRealTimers();
  }
});

test.each([
  ['anthropic', anthropicRequest],
  ['openai', openAiRequest],
  ['ollama', ollamaRequest],
])('a login page in the place of an %s model is called a web page', async (_, build) => {
  const model = { id: 'm', baseUrl: 'http://host', key: null, own: true };
  const ask = (text: string) => {
    const response = new Response(text, { headers: { 'content-type': 'text/html; charset=utf-8' } });
    const request = build(model, null, { system: '', messages: [] });
    return postModelStream(request, { fetchImpl: async () => response });
  };
  await expect(ask('<!DOCTYPE html>\n<title>Log in</title>')).rejects.toMatchObject({
    message: expect.stringMatching(/^모델 대신 웹페이지가/),
    status: 200,
  });
  // Some servers call every answer so.
  const failure =
    build === ollamaRequest ? '{"error":"full"}' : 'data: {"type":"error","error":{"message":"full"}}';
  await expect(ask(failure)).rejects.toThrow('full');
});

test('only a request that no server can have seen counts as unsent', async () => {
  const gone = await serve(() => {});
  open.pop()?.();
  const refused = { status: null, message: expect.stringMatching(/^model call failed: .*ECONNREFUSED/) };
  expect(await failure(gone.url)).toMatchObject({ ...refused, unsent: true });
  expect(await failure(gone.url, { fetchImpl: fetch })).toMatchObject({ ...refused, unsent: true });

  // It takes the connection, and then never shakes hands.
  const mute = createTcpServer();
  await new Promise<void>(listening => mute.listen(0, '127.0.0.1', listening));
  open.push(() => mute.close());
  const secure = `https://127.0.0.1:${(mute.address() as AddressInfo).port}`;
  const fetchImpl = patientFetch({ idleMs: 50, connectMs: 50 });
  expect(await failure(secure, { fetchImpl })).toMatchObject({ status: null, unsent: true });

  const moved = await serve(response => response.writeHead(307, { location: gone.url }).end());
  expect(await failure(moved.url)).toMatchObject({ ...refused, unsent: false });
  const rude = await serve((_response, request) => request.socket.destroy());
  expect(await failure(rude.url)).toMatchObject({ status: null, unsent: false });
});

test('an error answer is kept with the start of its text', async () => {
  const long = '가'.repeat(5_000);
  const { url } = await serve(response => response.writeHead(429, { 'retry-after': '7' }).end(long));
  const body = long.slice(0, 4_096);
  expect(await failure(url)).toMatchObject({
    message: `HTTP 429: ${body}`,
    status: 429,
    body,
    retryAfter: '7',
    streamed: false,
  });
  const silent = await serve(response => response.writeHead(500).end());
  expect(await failure(silent.url)).toMatchObject({ message: 'HTTP 500', body: '', retryAfter: '' });
  const empty = await serve(response => response.writeHead(204).end());
  expect(await failure(empty.url)).toMatchObject({ message: 'empty response body', status: 204 });
});

test.each([
  [
    403,
    '<!DOCTYPE html>\n<title> Blocked </title>',
    /^모델 대신 웹페이지가 .*관리자에게 .*\(HTTP 403: Blocked\)$/,
  ],
  [407, '<html><h1>Log in</h1>', /^모델 대신 웹페이지가 .*\(HTTP 407: <html>/],
  [403, '{"error":"<html>"}', /^HTTP 403: <html>$/],
  [503, '<html><title>Busy</title>', /^HTTP 503: Busy$/],
])('%i with %j is told from what a service says', async (status, text, message) => {
  const { url } = await serve(response => response.writeHead(status).end(text));
  expect(await failure(url)).toMatchObject({ status, body: text, message: expect.stringMatching(message) });
});

test('an error answer that does not end tells its status all the same', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const body = new ReadableStream({ start: stream => stream.enqueue(Buffer.from('busy')) });
    const fetchImpl = async () => new Response(body, { status: 503 });
    let error: ProviderError | null = null;
    void failure('http://host', { fetchImpl }).then(failed => {
      error = failed;
    });
    let seconds = 0;
    for (; !error && seconds < 60; seconds += 1) await vi.advanceTimersByTimeAsync(1_000);
    expect(error).toMatchObject({ message: 'HTTP 503: busy', status: 503 });
  } finally {
    vi.useRealTimers();
  }
});

test.each([
  ['101 Switching Protocols\r\nconnection: upgrade\r\nupgrade: x', 101],
  ['101 Switching Protocols', 101],
  ['999 No', 999],
])('a status that answers nothing ends the call and its connection: %j', async (head, status) => {
  const { url, connections } = await serve(({ socket }) => socket?.write(`HTTP/1.1 ${head}\r\n\r\n`));
  const message = expect.stringContaining(`unexpected HTTP status ${status}`);
  expect(await failure(url)).toMatchObject({ message, status: null, unsent: false });
  await expect.poll(() => connections.every(socket => socket.destroyed)).toBe(true);
});

test('no failure repeats a key or a password', async () => {
  const options = { fetchImpl: () => Promise.reject(new Error('not to be sent')) };
  const model = { id: 'm', baseUrl: 'http://host', key: null, own: true };
  const request = ollamaRequest(model, 'sk-secret\nsecret', { system: '', messages: [] });
  const error = await postModelStream(request, options).catch(failed => failed);
  expect(error.message).toMatch(/^model call failed: the key or another header/);
  const { message } = await failure('http://me:secret@host', options);
  expect(message).toBe('model call failed: the address must not hold a user name or a password');
});

test('half an emoji is replaced, and everything that only looks like one is kept', async () => {
  let sent = '';
  const fetchImpl: typeof fetch = async (_input, init) => {
    sent = String(init?.body);
    return new Response(end);
  };
  const system = 'a\ud83d "\\ud83d" 👋 \\\\ \udc4b\n';
  const model = { id: 'm', baseUrl: 'http://host', key: null, own: true };
  await postModelStream(ollamaRequest(model, null, { system, messages: [] }), { fetchImpl });
  const [{ content }] = JSON.parse(sent).messages;
  expect(content).toBe('a\ufffd "\\ud83d" 👋 \\\\ \ufffd\n');
});
