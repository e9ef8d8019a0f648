import { expect, test } from 'vitest';
import type { RunRequest } from '../../shared/messages/page-requests.ts';
import type { RunState } from '../runs/run-state.ts';
import type { DispatchClient } from './client.ts';
import { GroupBooks } from './groups/books.ts';
import { parseDispatchMessage } from './groups/messages.ts';
import { directRequest } from './groups/prompts.ts';
import { dispatchPart } from './run-part.ts';
import { TakenRequests } from './taken-requests.ts';

test.each<[string, string[] | null, number]>([
  ['nothing', null, 0],
  ['a request that was cut off', [], 5],
  ['a request with a part that nobody has answered', ['x'], 0],
])(
  'after %s a loop goes on at its own place in the chain, whatever was not handed on',
  async (_, parts, hop) => {
    const [books, taken] = [new GroupBooks(), new TakenRequests(undefined, async () => {})];
    const book = books.of('s');
    // Hop 9 must not show up in any row: beforePrompt puts the chain back to 0.
    book.handOff = { groupId: 'g', others: ['tester'], hop: 9, left: 1 };
    const request = directRequest(parseDispatchMessage({ id: 'a', from: {} })!);
    // With no parts, the begun request is at work and lifts the hop from 0 to its own 5. With 'x'
    // still open it waits for others, so the hop stays 0.
    if (parts) taken.add('s', { ...request, hop: 5, state: 'begun', parts });
    const client = { books, taken, runBegins: () => {} } as unknown as DispatchClient;
    const part = dispatchPart({ client, isDevSpaceTool: () => false, isEnding: () => false });
    const session = { meta: { id: 's' } };
    // afterPrompt looks for begun requests only when mustGoOn is true.
    const run = { session, typed: [], parts: { mustGoOn: () => true } } as unknown as RunState;
    const { beforePrompt, afterPrompt } = part.join!(run);
    await beforePrompt!({} as RunRequest);
    await afterPrompt!({} as RunRequest);
    expect(book.chainHop).toBe(hop);
    // What the session is given meanwhile counts from where it stands.
    book.raiseHop(12);
    expect(book.chainHop).toBe(12);
  },
);
