/*
 * Checks how a conversation is rebuilt from transcript records: open tool calls get an answer, the
 * last call's token count is marked, and prompts that no model has answered are kept apart. The
 * last table runs the same records down two paths, once as the session itself takes them up again
 * and once through `ReadRecords` as others hear of them.
 */
import { expect, test } from 'vitest';
import type { ContentBlock } from '../../models/types.ts';
import { ReadRecords } from './read-records.ts';
import type { TranscriptRecord } from './records.ts';
import { closeDanglingToolCalls, lastCallMark, leftWaiting, rebuildMessages } from './transcript.ts';

const text = (value: string): ContentBlock => ({ type: 'text', text: value });
const call = (id: string): ContentBlock => ({ type: 'tool_use', id, name: 'Read', input: {} });
const answer = (id: string): ContentBlock => ({ type: 'tool_result', tool_use_id: id, content: 'ok' });
/**
 * What `closeDanglingToolCalls` puts in for a call that has no result of its own in `ended`.
 */
const interrupted = (id: string): ContentBlock => ({
  type: 'tool_result',
  tool_use_id: id,
  content: 'interrupted before completion',
  is_error: true,
});

test('every open call is answered in the very next message', () => {
  const messages = closeDanglingToolCalls([
    { role: 'user', content: [text('go')] },
    { role: 'assistant', content: [call('a'), call('b')] },
    { role: 'user', content: [answer('b')] },
    { role: 'assistant', content: [call('c')] },
    { role: 'user', content: [text('another prompt')] },
    { role: 'assistant', content: [call('d')] },
  ]);
  // The result for `a` joins the message that already answers `b`, in front of it. The prompt
  // after `c` holds no results, so a message of its own goes before it, and `d`, the last, gets
  // one at the end.
  expect(messages.map(message => message.content)).toEqual([
    [text('go')],
    [call('a'), call('b')],
    [interrupted('a'), answer('b')],
    [call('c')],
    [interrupted('c')],
    [text('another prompt')],
    [call('d')],
    [interrupted('d')],
  ]);
});

test('the last call counts until a compaction', () => {
  const records = [
    { type: 'header', format_version: 1 },
    { type: 'user', blocks: [text('a')] },
    { type: 'assistant', blocks: [text('b')] },
    { type: 'result', result: { last_call_tokens: 42 } },
    { type: 'user', blocks: [text('c')] },
  ] as unknown as TranscriptRecord[];
  // The result stands at index 3; the records up to it rebuild to two messages, so the prompt `c`
  // is message 2, the first after that call.
  expect(lastCallMark(records)).toEqual({ tokens: 42, from: 2 });
  const compact = { type: 'compact', compact_messages: [] } as unknown as TranscriptRecord;
  expect(lastCallMark([...records, compact])).toBeNull();
});

const said = (uuid: string) => ({ type: 'user', uuid, blocks: [text(uuid)] });
const answered = { type: 'assistant', uuid: 'answer', blocks: [text('ok')] };
/**
 * Even with no ids this gives an empty `unsent` list, which leaves earlier prompts waiting. A
 * result without the field, as in `notAnswered`, clears them.
 */
const ended = (...unsent: string[]) => ({ type: 'result', result: { unsent } });
/** It was refused, stopped or cut off. */
const notAnswered = { type: 'result', result: {} };
/**
 * The ids survive the compaction, so a later `back('A')` still takes A out and leaves S.
 */
const compacted = (...ids: string[]) => ({
  type: 'compact',
  compact_messages: ids.map(id => ({ role: 'user', blocks: [text(id)], id })),
});
const back = (...prompts: string[]) => ({ type: 'withdrawn', prompts });
/**
 * Without ids `leftWaiting` no longer finds A among the compacted messages and stops counting it
 * as waiting, so A stays in the conversation.
 */
const old = ({ type, compact_messages }: ReturnType<typeof compacted>) => ({
  type,
  compact_messages: compact_messages.map(({ id: _id, ...message }) => message),
});

// When the program has ended, A is in its box or in the conversation. Nobody else hears of it in the first case.
test.each<[string, object[], string, string]>([
  ['it waits', [said('A'), ended('A')], '', ''],
  ['a phone or a goal has written behind it', [said('A'), ended('A'), said('B'), ended()], 'B', ''],
  ['the one before it went back', [said('B'), ended('B'), said('A'), ended('A'), back('B')], '', ''],
  [
    'it went back, and the next one was read',
    [said('A'), ended('A'), back('A'), said('B'), answered],
    'B ok',
    'B ok',
  ],
  ['the conversation was compacted as it went out', [said('A'), ended('A'), compacted('S', 'A')], 'S', ''],
  [
    'and then it went back',
    [said('A'), ended('A'), compacted('S', 'A'), back('A'), answered],
    'S ok',
    'S ok',
  ],
  ['it was sent again and answered', [said('A'), ended('A'), answered], 'A ok', 'A ok'],
  ['its service was there again and has not answered', [said('A'), ended('A'), notAnswered], 'A', ''],
  [
    'it went back after that',
    [said('A'), ended('A'), notAnswered, back('A'), said('B'), answered],
    'B ok',
    'B ok',
  ],
  [
    'an earlier version has compacted',
    [said('A'), ended('A'), old(compacted('A')), answered],
    'A ok',
    'A ok',
  ],
])('a message that waited for its service: %s', (_what, given, held, heard) => {
  const records = given as TranscriptRecord[];
  const words = (blocks: ContentBlock[]) => blocks.map(block => (block as { text: string }).text);
  // Prompts still waiting are left out here, as the user gets them back.
  const conversation = rebuildMessages(records, leftWaiting(records));
  expect(conversation.flatMap(({ content }) => words(content)).join(' ')).toBe(held);
  const read = new ReadRecords();
  // Records held until the end never come out, so a prompt without an answer is not heard, even
  // where the conversation itself keeps it.
  const others = rebuildMessages(records.flatMap(record => read.add(record)));
  expect(others.flatMap(({ content }) => words(content)).join(' ')).toBe(heard);
});
