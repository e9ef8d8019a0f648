import { appendFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ContentBlock } from '../models/types.ts';
import type { TranscriptRecord } from './records.ts';
import { SessionStore } from './store.ts';
import { closeDanglingToolCalls, lastCallMark, parseTranscript } from './transcript.ts';

let dataDir: string;
let store: SessionStore;

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'oru-store-'));
  store = new SessionStore(dataDir);
});
afterEach(() => rmSync(dataDir, { recursive: true, force: true }));

const text = (value: string): ContentBlock => ({ type: 'text', text: value });
const call = (id: string): ContentBlock => ({ type: 'tool_use', id, name: 'Read', input: {} });
const answer = (id: string): ContentBlock => ({ type: 'tool_result', tool_use_id: id, content: 'ok' });
const interrupted = (id: string): ContentBlock => ({
  type: 'tool_result',
  tool_use_id: id,
  content: 'interrupted before completion',
  is_error: true,
});

test('a new session is one header line and a compact meta file with sorted keys', () => {
  const meta = store.create('/work', 'm', 'default', new Date('2025-03-01T09:30:12.345Z'));
  const lines = readFileSync(store.transcriptFile(meta.id), 'utf8').split('\n');
  expect(lines).toHaveLength(2);
  expect(Object.keys(JSON.parse(lines[0]!))).toEqual(['type', 'format_version', 'uuid', 'timestamp']);
  expect(readFileSync(store.metaFile(meta.id), 'utf8')).toBe(
    `{"created_at":"2025-03-01T09:30:12Z","cwd":"/work","id":"${meta.id}","model":"m",` +
      '"permission_mode":"default","session_allowed_tools":[],"updated_at":"2025-03-01T09:30:12Z"}',
  );
});

test.each([
  ['short', 'x'.repeat(20)],
  ['longer than the search window', 'x'.repeat(2_500_000)],
])('a torn last line (%s) is cut before the next record', (_name, torn) => {
  const { id } = store.create('/work', 'm', 'default');
  store.append(id, { type: 'user', blocks: [text('first')] });
  appendFileSync(store.transcriptFile(id), `{"type":"user","blocks":[{"${torn}`);
  expect(store.read(id).map(record => record.type)).toEqual(['header', 'user']);
  store.append(id, { type: 'assistant', blocks: [text('second')] });
  expect(store.read(id).map(record => record.type)).toEqual(['header', 'user', 'assistant']);
});

test('the list reads only what is new in it, whoever wrote that', () => {
  const [first, second] = [1, 2].map(second =>
    store.create('/work', 'm', 'default', new Date(second * 1_000)),
  );
  const titles = () => store.list().map(({ title }) => title);
  expect(titles()).toEqual([undefined, undefined]);
  const other = new SessionStore(dataDir);
  other.writeMeta({ ...other.meta(first!.id), title: 'theirs' });
  store.writeMeta({ ...second!, title: 'ours' });
  expect(titles()).toEqual(['ours', 'theirs']);
  const parse = vi.spyOn(JSON, 'parse');
  expect(titles()).toEqual(['ours', 'theirs']);
  expect(parse).not.toHaveBeenCalled();
  parse.mockRestore();
});

test('a transcript of which nothing whole is left gets a header again', () => {
  const { id } = store.create('/work', 'm', 'default');
  writeFileSync(store.transcriptFile(id), '{"type":"hea');
  store.append(id, { type: 'user', blocks: [text('first')] });
  expect(store.read(id).map(record => record.type)).toEqual(['header', 'user']);
});

test.each([
  ['{"type":', 'transcript line 1 is not valid JSON'],
  ['{"type":"header","format_version":1}\n\n{\n{"type":"user"}', 'transcript line 2 is not valid JSON'],
  ['{"type":"header","format_version":1}\n[]', 'transcript line 2 has an unknown event type'],
  ['{"type":"user","blocks":[]}', 'transcript has no header'],
  ['{"type":"header","format_version":2}', 'transcript format 2 is newer than this app supports'],
])('damage is named: %s', (content, message) => {
  expect(() => parseTranscript(content)).toThrow(message);
});

test('a prompt with twenty pictures is read in one go', async () => {
  const { id } = store.create('/work', 'm', 'default');
  const picture: ContentBlock = { type: 'image', media_type: 'image/png', data: 'A'.repeat(3_000_000) };
  store.append(id, { type: 'user', blocks: Array<ContentBlock>(20).fill(picture) });
  // Measured against the same file taken whole, so that a busy machine slows both.
  let began = performance.now();
  parseTranscript(readFileSync(store.transcriptFile(id), 'utf8'));
  const whole = performance.now() - began;
  began = performance.now();
  expect(await store.readInSlices(id)).toHaveLength(2);
  expect((performance.now() - began) / whole).toBeLessThan(3);
});

test('a fork is the same conversation without the dispatch name', async () => {
  const { id } = store.create('/work', 'm', 'default');
  store.append(id, { type: 'user', blocks: [text('안녕')] });
  const half = Buffer.from('\n{"type":"user","blocks":"녕').subarray(0, -1);
  appendFileSync(store.transcriptFile(id), half);
  const before = readFileSync(store.transcriptFile(id));
  expect(readFileSync(store.transcriptFile((await store.fork(id)).id))).toEqual(before);

  store.append(id, { type: 'dispatch_name', payload: { name: 'kim' } });
  store.append(id, { type: 'persona', payload: { name: 'teacher' } });
  const copy = await store.fork(id);
  expect(copy.forked_from).toBe(id);
  expect(store.read(copy.id).map(record => record.type)).toEqual(['header', 'user', 'persona']);
});

test('ids that are no session id never become a path', () => {
  expect(() => store.transcriptFile('../../etc')).toThrow('bad session id');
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
