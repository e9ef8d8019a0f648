/*
 * Follows the memory of sessions from transcript records to the text that a new session gets.
 * Records are gathered into a digest, `writeAutoMemory` stores it as a file and rebuilds the
 * index, and `autoMemoryBlock` reads the digests back for one folder. Some tests write digest
 * files by hand to choose their dates and folders. The reader of transcripts and the name of the
 * memory folder are tried by themselves at the end.
 */
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { autoMemoryDir, memoryFolderKey } from '../../../node/memory-folder.ts';
import type { TranscriptEntry, TranscriptRecord } from '../../sessions/transcript/records.ts';
import { autoMemoryBlock, writeAutoMemory } from './auto-memory.ts';
import { readDigests } from './index-file.ts';
import { parseMemoryMarker } from './marker.ts';
import { SessionDigest } from './session-digest.ts';
import { transcriptRecords } from './transcript-stream.ts';

let memory: string;
beforeEach(() => {
  // Only the parent is made here. The memory folder itself stays absent until something is
  // written, so a test can see that nothing was.
  memory = join(mkdtempSync(join(tmpdir(), 'oru-memory-')), 'memory');
});
afterEach(() => rmSync(join(memory, '..'), { recursive: true }));

/**
 * The seconds start at 10 to have two digits: the seventh record is of 09:30:16.
 */
const records = (...entries: TranscriptEntry[]): TranscriptRecord[] =>
  entries.map((entry, n) => ({ ...entry, uuid: 'u', timestamp: `2025-03-01T09:30:${10 + n}Z` }));
const digestOf = (...entries: TranscriptEntry[]): SessionDigest => {
  const digest = new SessionDigest();
  for (const record of records(...entries)) digest.add(record);
  return digest;
};
const prompt = (text: string): TranscriptEntry => ({ type: 'user', blocks: [{ type: 'text', text }] });
/**
 * All calls share the id "1", which the results in these tests refer to. Without a path the input
 * names no file.
 */
const calls = (...named: [name: string, path?: string][]): TranscriptEntry => ({
  type: 'assistant',
  blocks: named.map(([name, file_path]) => ({ type: 'tool_use', id: '1', name, input: { file_path } })),
});

test('the digest of a session', () => {
  const usage = { input_tokens: 1_200, output_tokens: 30 };
  const digest = digestOf(
    prompt(' fix\r\n\tthe | login '),
    calls(['Read', 'a'], ['Edit', 'b'], ['Read']),
    prompt('The conversation before this point was compacted. Summary:\nthe login works'),
    calls(['Edit', 'b'], ['Write', 'c']),
    { type: 'user', blocks: [{ type: 'tool_result', tool_use_id: '1', content: 'x' }] },
    prompt('😀'.repeat(201)),
    { type: 'result', result: { subtype: 'success', num_turns: 3, usage } },
  ).text('id', 'C:\\Work\\my app\\');
  // White space in a prompt shrinks to single spaces, and the sentence before a compaction's
  // summary is dropped. The long prompt keeps 199 emoji and the ellipsis, 200 characters in all,
  // though each emoji takes two UTF-16 units. "a" was only read, so it is counted under the tools
  // but not listed as a file.
  expect(digest).toBe(`# Session id — my app

- cwd: C:\\Work\\my app\\
- ended: 2025-03-01T09:30:16Z
- result: success, 3 turns, 1200 in / 30 out tokens

Prompts:
- fix the | login
- the login works
- ${'😀'.repeat(199)}…

Tools: Read×2, Edit×2, Write×1

Files:
- b
- c

<!-- oru:auto-memory-entry: id | 2025-03-01 09:30 | fix the | login -->
`);
  // The prompt has the separator of the marker in it, so everything after the second one must be
  // taken as the hook.
  expect(parseMemoryMarker(digest!)).toEqual({ id: 'id', date: '2025-03-01 09:30', hook: 'fix the | login' });
});

const input = { file_path: 'a' };
const call = (id: string): TranscriptEntry => ({
  type: 'assistant',
  blocks: [{ type: 'tool_use', id, name: 'Write', input }],
});
const result = (id: string, more: { is_error?: true } = {}): TranscriptEntry => ({
  type: 'user',
  blocks: [{ type: 'tool_result', tool_use_id: id, content: 'x', ...more }],
});
const refusal = (id: string) => result(id, { is_error: true });

// A file counts once a single call has changed it. A later refusal does not take it out again, and
// a "called" record proves that the tool ran even where its result is an error.
test.each<[string, TranscriptEntry[], boolean]>([
  ['was written', [call('1'), result('1')], true],
  ['the user did not want written', [call('1'), refusal('1')], false],
  ['was written before he said no', [call('1'), result('1'), call('2'), refusal('2')], true],
  [
    'was written and then refused by a hook',
    [call('1'), { type: 'called', call: { tool: 'Write', input } }, refusal('1')],
    true,
  ],
])('a file that %s: in the digest or not', (_what, entries, isThere) => {
  const text = digestOf(prompt('hi'), ...entries).text('id', '/a')!;
  expect(text.includes('\nFiles:\n- a\n')).toBe(isThere);
});

// Only the title and the text of the request count as its words; the instructions around them must
// stay out of the digest and the marker.
test('the digest of a session that works for others has their words', () => {
  const asked = '<dispatch-request id="1" kind="request" from="lead">\nDo it as a task in this session.\n';
  const request = `${asked}title: 로그인 고치기\n\n새 창에서 막힙니다\n</dispatch-request>\n\nWhen done, call dispatch_send.`;
  const digest = digestOf(prompt(request), calls(['Read'])).text('id', '/a')!;
  expect(digest).toContain('\n- 받은 요청: 로그인 고치기 새 창에서 막힙니다\n');
  expect(parseMemoryMarker(digest)?.hook).toBe('받은 요청: 로그인 고치기 새 창에서 막힙니다');
});

// It takes a prompt and a tool call, or two prompts. Attached files and diagnostics arrive as user
// records too, but are not counted as prompts.
test.each<[string, TranscriptEntry[], boolean]>([
  ['a prompt alone', [prompt('hi')], false],
  ['a tool call alone', [calls(['Read'])], false],
  ['a prompt and a tool call', [prompt('hi'), calls(['Read'])], true],
  ['two prompts', [prompt('hi'), prompt(' '), prompt('you')], true],
  [
    "a prompt with an attached file and a language server's news",
    [
      prompt('hi'),
      prompt('<referenced-file path="a.ts" lines="1">\nlet a\n</referenced-file>'),
      prompt('[lsp diagnostics] a.ts:1: no type'),
    ],
    false,
  ],
])('%s: worth a digest or not', async (_name, entries, written) => {
  expect(await writeAutoMemory('id', '/a', digestOf(...entries), memory)).toBe(written);
  expect([existsSync(join(memory, 'MEMORY.md')), (await readDigests(memory)).length]).toEqual([
    written,
    written ? 1 : 0,
  ]);
});

/**
 * Writes a digest without touching the index, with just a heading, the folder and the marker.
 */
const digestFile = (id: string, folder: string, marker: string) => {
  mkdirSync(memory, { recursive: true });
  writeFileSync(join(memory, `${id}.md`), `# Session ${id}\n\n- cwd: ${folder}\n\n${marker}\n`);
};
const marker = (id: string, date: string, hook = 'did this') =>
  `<!-- oru:auto-memory-entry: ${id} | ${date} | ${hook} -->`;
const index = () => readFileSync(join(memory, 'MEMORY.md'), 'utf8').split('\n');

test('the index has the newest 200, and a new session hears of the newest 20 of its own folder', async () => {
  for (let n = 0; n < 250; n += 1) {
    // Every fifth digest belongs to the other folder: 50 there and 200 here. The padded numbers
    // make the order of the dates as text the same as that of the numbers.
    digestFile(
      `s${n}`,
      n % 5 === 0 ? '/문서' : '/작업',
      marker(`s${n}`, `2025-01-01 ${String(n).padStart(4, '0')}`),
    );
  }
  digestFile('torn', '/작업', '<!-- oru:auto-memory-entry: torn | 2026 -->');
  // The digests lie there, but without an index file there is no block yet.
  expect(await autoMemoryBlock(memory, null, '/작업')).toBeNull();
  await writeAutoMemory('now', '/작업', digestOf(prompt('one'), prompt('two')), memory);
  const lines = index();
  expect(lines.slice(0, 4)).toEqual([
    '# oru auto memory',
    '',
    '- [2025-03-01 09:30](now.md) — one',
    '- [2025-01-01 0249](s249.md) — did this',
  ]);
  // 251 digests have a proper marker, the 250 and "now". Less the 200 in the list, that leaves 51.
  expect(lines.slice(-3)).toEqual(['', '… 51 older session(s) trimmed (32KiB cap)', '']);
  expect(lines).toHaveLength(2 + 200 + 3);

  const block = (await autoMemoryBlock(memory, 'now', '/작업'))!.split('\n');
  expect(block.slice(0, 6)).toEqual([
    '== auto memory (previous sessions in this project) ==',
    `Digest files: ${memory}`,
    '',
    '# oru auto memory',
    '',
    '- [2025-01-01 0249](s249.md) — did this',
  ]);
  // Numbers that end in 0 or 5 are those of the other folder.
  expect(block.filter(line => /\(s\d*[05]\.md\)/.test(line))).toEqual([]);
  // Of 200 digests of the folder and the one without a proper marker.
  expect(block.slice(-3)).toEqual([
    '',
    '… 181 older session(s) not loaded — their digests are in the folder above, with times in UTC',
    '',
  ]);
  expect(await autoMemoryBlock(memory, 'now', '/작업/')).toBe(block.join('\n'));
  expect(await autoMemoryBlock(memory, 'now', '/다른')).toBeNull();
  // The index file reaches back only to s51. That s1 is found shows that the block is made from
  // the digests themselves, and that sessions which are not stored are left out before the newest
  // 20 are taken.
  const onlyOldest = (id: string) => id === 's1';
  expect(await autoMemoryBlock(memory, 'now', '/작업', null, onlyOldest)).toContain('(s1.md)');
});

test('a session that has just ended is dated by the clock of the user', async () => {
  vi.stubEnv('TZ', 'Asia/Seoul');
  onTestFinished(() => void vi.unstubAllEnvs());
  // Seoul is nine hours ahead of UTC, so 23:34 becomes 08:34 of the next day.
  digestFile('a', '/a', marker('a', '2025-03-01 23:34'));
  // Another folder's session is written only to have the index made, without which the block would
  // be null.
  await writeAutoMemory('b', '/b', digestOf(prompt('one'), prompt('two')), memory);
  expect(await autoMemoryBlock(memory, null, '/a')).toContain('\n- [2025-03-02 08:34](a.md) — did this\n');
});

test('a line that is too long for the index does not keep shorter ones out', async () => {
  // With 33,000 characters this line alone exceeds the 32,768 bytes of the index. It is the newest
  // and so comes up first, yet the older ones must still get in.
  digestFile('a', '/a', marker('a', '2026-01-01 00:00', 'x'.repeat(33_000)));
  digestFile('b', '/a', marker('b', '2025-01-01 00:00'));
  await writeAutoMemory('c', '/a', digestOf(prompt('one'), prompt('two')), memory);
  expect(index().filter(line => line.startsWith('-') || line.startsWith('…'))).toEqual([
    '- [2025-03-01 09:30](c.md) — one',
    '- [2025-01-01 00:00](b.md) — did this',
    '… 1 older session(s) trimmed (32KiB cap)',
  ]);
});

test('sessions that end together all stand in the index', async () => {
  const ids = Array.from({ length: 30 }, (_, n) => `s${n}`);
  // Each call waits only before it writes. Its file and the index are then written in one go, so
  // the last rebuild finds all 30 digests.
  await Promise.all(ids.map(id => writeAutoMemory(id, '/a', digestOf(prompt('a'), prompt('b')), memory)));
  expect(index().filter(line => line.startsWith('- ['))).toHaveLength(30);
});

test('the records of a transcript come whole, whatever the size of a line, and without a torn end', async () => {
  mkdirSync(memory, { recursive: true });
  const file = join(memory, 'transcript.jsonl');
  // U+2028 stands unescaped in JSON and must not be taken for the end of a line. The long texts
  // are of characters with several bytes, which may be split between two chunks of the stream.
  const all = records(prompt('가\u2028나'.repeat(50_000)), prompt('😀'.repeat(40_000)), prompt('end'));
  // Each record has its own line break already, so the join puts empty lines between them, which
  // must yield no record.
  writeFileSync(file, all.map(record => `${JSON.stringify(record)}\n`).join('\n'));
  appendFileSync(file, '{"type":"user","blo');
  const read: TranscriptRecord[] = [];
  for await (const record of transcriptRecords(file)) read.push(record);
  expect(read).toEqual(all);
});

// Each character other than a plain letter or digit becomes one hyphen here, an emoji too: "/작업/K"
// gives four and the K. The last path has 300 characters; its first 200 are kept, followed by a
// hyphen and eight hex digits.
test.each([
  ['C:\\Work\\app', /^C--Work-app$/],
  ['/작업/K', /^----K$/],
  // The Kelvin sign is no K.
  ['/😀\u212a', /^---$/],
  [`/${'a'.repeat(299)}`, /^-a{199}-[0-9a-f]{8}$/],
])('the folder of the memory of %s', (folder, key) => {
  expect(memoryFolderKey(folder)).toMatch(key);
  expect(autoMemoryDir('/data', folder)).toBe(join('/data', 'projects', memoryFolderKey(folder), 'memory'));
});
