/*
 * Runs small conversations through requestMessages and compares the whole list that comes back,
 * with user turns side by side or an answer between them.
 */
import { expect, test } from 'vitest';
import type { ContentBlock, ModelMessage } from '../models/types.ts';
import type { SessionState } from '../sessions/state.ts';
import { requestMessages } from './request-messages.ts';

/**
 * It has no `source`, so no text block with a file name is put in front of it.
 */
const photo: ContentBlock = { type: 'image', media_type: 'image/png', data: 'AAAA' };
const user = (text: string, ...more: ContentBlock[]): ModelMessage => ({
  role: 'user',
  content: [{ type: 'text', text }, ...more],
});
const answer: ModelMessage = { role: 'assistant', content: [{ type: 'text', text: 'ok' }] };

test.each<[string, ModelMessage[], ModelMessage[]]>([
  ['sent again', [user('a', photo), user('a', photo)], [user('a', photo)]],
  ['sent again with more', [user('a'), user('b'), user('a\nb\nc')], [user('a\nb\nc')]],
  ['answered', [user('a'), answer, user('a')], [user('a'), answer, user('a')]],
  ['repeats the answer before it', [user('a'), answer, user('ok')], [user('a'), answer, user('ok')]],
  ['only alike', [user('a'), user('ab'), user('b a')], [user('a'), user('ab'), user('b a')]],
])('a model reads a prompt once that nobody had read: %s', (_, messages, sent) => {
  // An empty firstMessage keeps the context block out, and the null model below leaves images in
  // place, so neither step alters the lists being compared.
  const session = { messages, firstMessage: '' } as unknown as SessionState;
  expect(requestMessages(session, null)).toEqual(sent);
});
