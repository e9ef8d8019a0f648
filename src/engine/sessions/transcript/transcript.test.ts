import { expect, test } from 'vitest';
import type { ContentBlock } from '../../models/types.ts';
import type { TranscriptRecord } from './records.ts';
import { closeDanglingToolCalls, lastCallMark } from './transcript.ts';

const text = (value: string): ContentBlock => ({ type: 'text', text: value });
const call = (id: string): ContentBlock => ({ type: 'tool_use', id, name: 'Read', input: {} });
const answer = (id: string): ContentBlock => ({ type: 'tool_result', tool_use_id: id, content: 'ok' });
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
  expect(lastCallMark(records)).toEqual({ tokens: 42, from: 2 });
  const compact = { type: 'compact', compact_messages: [] } as unknown as TranscriptRecord;
  expect(lastCallMark([...records, compact])).toBeNull();
});
