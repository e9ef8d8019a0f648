import { expect, test } from 'vitest';
import { fetchFollowingRedirects } from './redirects.ts';

type Sent = { url: string; method: string; headers: { [name: string]: string }; body: unknown };

/** Answers each request with the next redirect, then with 200. */
async function follow(redirects: [status: number, location: string][], init: RequestInit) {
  const sent: Sent[] = [];
  const send = fetchFollowingRedirects(async (input, { method, headers, body } = {}) => {
    sent.push({ url: String(input), method: String(method), headers: headers as Sent['headers'], body });
    const [status, location] = redirects[sent.length - 1] ?? [200, ''];
    return new Response('', { status, headers: location ? { location } : {} });
  });
  const response = await send('http://first/a', init);
  return { sent, status: response.status };
}
const last = <T>(list: T[]) => list[list.length - 1];

test.each([
  [301, 'POST', 'GET'],
  [302, 'post', 'GET'],
  [303, 'POST', 'GET'],
  [307, 'POST', 'POST'],
  [308, 'POST', 'POST'],
  [301, 'PUT', 'PUT'],
  [303, 'PUT', 'GET'],
  [303, 'HEAD', 'HEAD'],
])('a %i turns %s into %s', async (status, method, expected) => {
  const headers = { 'Content-Type': 'text/plain', 'X-Kept': '1' };
  const body = method === 'HEAD' ? undefined : 'text';
  const { sent } = await follow([[status, '/b?c']], { method, headers, body });
  const keeps = expected === method.toUpperCase() && method !== 'HEAD';
  expect(last(sent)).toEqual({
    url: 'http://first/b?c',
    method: expected,
    headers: { 'x-kept': '1', ...(keeps ? { 'content-type': 'text/plain' } : {}) },
    body: keeps ? 'text' : undefined,
  });
});

test('credentials stay with the first server, and stay dropped on the way back', async () => {
  const headers = new Headers({
    Authorization: 'a',
    'X-Api-Key': 'b',
    Cookie: 'c',
    'X-Key': 'e',
    Accept: 'd',
  });
  const { sent } = await follow(
    [
      [307, 'http://first/b'],
      [307, 'http://second/'],
      [307, 'http://first/a'],
    ],
    { headers },
  );
  expect(sent.map(request => Object.keys(request.headers).length)).toEqual([5, 5, 1, 1]);
});

test('ten redirects are followed', async () => {
  const chain = (length: number) => Array.from({ length }, (): [number, string] => [302, '/']);
  expect((await follow(chain(10), {})).sent).toHaveLength(11);
  // By its name, the log takes another one for a fault of the program.
  const failure = { name: 'Error', message: 'fetch failed: too many redirects' };
  await expect(follow(chain(11), {})).rejects.toMatchObject(failure);
});

test.each([
  [304, '/b'],
  [302, ''],
])('a %i with the location "%s" is the answer', async (status, location) => {
  const send = fetchFollowingRedirects(
    async () => new Response(null, { status, headers: location ? { location } : {} }),
  );
  expect((await send('http://first/')).status).toBe(status);
});
