/*
 * Runs the transport's source text in a separate context, against a host that joins pieces until
 * the message they belong to arrives. It shows that messages keep their order although long ones
 * take several round trips.
 */
import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import type { Transport } from '../../../shared/messages/desktop-api.ts';
import { type HostFunction, installTransport, type PageSetup } from './page-transport.ts';

test('a long text reaches the host in pieces, and what is said after it comes later', async () => {
  const heard: [kind: string, path: string, end: string][] = [];
  let pieces: string[] = [];
  let atOnce = 0;
  const host: HostFunction = async (kind, ...args) => {
    // Never settles, so the loop that receives batches stays parked at its first request.
    if (kind === 'next') return new Promise(() => {});
    const texts = args.map(String);
    atOnce = Math.max(atOnce, ...texts.map(({ length }) => length));
    if (kind === 'piece') return void pieces.push(texts[0]!);
    heard.push([kind, texts[0]!, pieces.join('') + texts[1]!]);
    pieces = [];
    return '"done"';
  };
  const listens = { addEventListener() {} };
  const setup: PageSetup = { binding: 'host', dialogPath: '/dialog/', pieceLength: 7 };
  const page = { host, ...listens, navigation: listens, __oruTransport: {} as Transport };
  runInNewContext(`(${installTransport})(${JSON.stringify(setup)})`, page);
  const { send, call } = page.__oruTransport;

  send('a', [1]);
  // With nothing queued, a short text reaches the host within the call itself, hence no await.
  expect(heard).toEqual([['send', 'a', '[1]']]);
  // As JSON this is 64 characters: nine pieces of 7, and the last one travels with the call.
  const long = '가🙂'.repeat(20);
  const answer = call('b', [long]);
  send('c', [2]);
  send('d', [long]);
  // Queued last, so its answer means that everything before it has been handed over.
  expect(await call('e', [])).toBe('done');
  expect(await answer).toBe('done');
  expect(heard.slice(1)).toEqual([
    ['call', 'b', JSON.stringify([long])],
    ['send', 'c', '[2]'],
    ['send', 'd', JSON.stringify([long])],
    ['call', 'e', '[]'],
  ]);
  expect(atOnce).toBe(7);
});
