/*
 * Runs the session store against real files, so that torn lines, busy files and writes by a second
 * store meet the code as they would in use. Each test gets an empty data folder and a new store,
 * makes its sessions through create, and then often damages files or lets file calls fail without
 * the store knowing. What counts is what the store then reads back, lists or copies. Stubs, spies
 * and faults reach beyond one store, so the test that sets them also undoes them.
 */
import { appendFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { withFault } from '../../../testing/file-system.ts';
import type { ContentBlock } from '../models/types.ts';
import { SessionStore } from './store.ts';

let dataDir: string;
let store: SessionStore;

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'oru-store-'));
  store = new SessionStore(dataDir);
});
afterEach(() => rmSync(dataDir, { recursive: true, force: true }));

const text = (value: string): ContentBlock => ({ type: 'text', text: value });

test('a new session is one header line and a compact meta file with sorted keys', () => {
  // The .345 must be gone from both dates in the meta file, which are kept in whole seconds.
  const meta = store.create('/work', 'm', 'default', new Date('2025-03-01T09:30:12.345Z'));
  const lines = readFileSync(store.transcriptFile(meta.id), 'utf8').split('\n');
  // The header ends in a line feed, so the split gives the line and an empty string behind it.
  expect(lines).toHaveLength(2);
  expect(Object.keys(JSON.parse(lines[0]!))).toEqual(['type', 'format_version', 'uuid', 'timestamp']);
  expect(readFileSync(store.metaFile(meta.id), 'utf8')).toBe(
    `{"created_at":"2025-03-01T09:30:12Z","cwd":"/work","id":"${meta.id}","model":"m",` +
      '"permission_mode":"default","session_allowed_tools":[],"updated_at":"2025-03-01T09:30:12Z"}',
  );
});

function onWindows() {
  // The stub inherits from the real process: only the platform differs, and everything else on it
  // still works.
  vi.stubGlobal('process', Object.create(process, { platform: { value: 'win32' } }));
  onTestFinished(() => void vi.unstubAllGlobals());
}

test('who writes or reads a transcript waits while a virus scanner holds it', async () => {
  const { id } = store.create('/work', 'm', 'default');
  onWindows();
  let tries = 0;
  // Three opens in a row fail and the fourth succeeds, so each successful open adds four to the
  // count.
  onTestFinished(withFault('openSync', () => (++tries % 4 === 0 ? null : 'EBUSY')));
  store.append(id, { type: 'user', blocks: [text('first')] });
  // The next start does not know yet whether the end is whole.
  new SessionStore(dataDir).append(id, { type: 'user', blocks: [text('second')] });
  // Four for the first append, since this store knows the size it left behind and opens the file
  // only to write. Eight for the second: a new store has no such size, so it opens the file once
  // to check its end and once more to write.
  expect(tries).toBe(12);
  expect(store.read(id)).toHaveLength(3);
  expect(await store.readInSlices(id)).toHaveLength(3);
});

test('a session that a virus scanner holds is in the list, and what can never be read is waited for once', () => {
  const metas = [1, 2, 3].map(() => store.create('/work', 'm', 'default'));
  onWindows();
  // Waiting returns at once, so a file that stays busy costs the test no real time.
  const wait = vi.spyOn(Atomics, 'wait').mockReturnValue('timed-out');
  onTestFinished(() => wait.mockRestore());
  const files = metas.map(({ id }) => store.metaFile(id));
  const tries = new Map<string, number>();
  let failing: number[] = [];
  const fault = (path: string) => {
    const count = (tries.get(path) ?? 0) + 1;
    tries.set(path, count);
    // A file fails its first so many reads after the last clear. For a path that is none of the
    // three the limit is undefined, the comparison is false and the read goes through.
    return count <= failing[files.indexOf(path)]! ? 'EBUSY' : null;
  };
  onTestFinished(withFault('readFileSync', fault));
  const list = (...triesFailing: number[]) => {
    // Writing a meta drops it from the cache of the list, so the next list has to read all three
    // files again.
    for (const meta of metas) store.writeMeta(meta);
    tries.clear();
    failing = triesFailing;
    const listed = store.list().length;
    // A file read more than once was waited for; one that is given up at the first failure counts
    // 1.
    return { listed, waitedFor: [...tries.values()].filter(count => count > 1).length };
  };
  const never = Number.POSITIVE_INFINITY;
  expect(list(0, 2, 2)).toEqual({ listed: 3, waitedFor: 2 });
  // The first busy file is retried in vain, which ends the waiting for this list, so the other
  // gets a single try.
  expect(list(0, never, never)).toEqual({ listed: 1, waitedFor: 1 });
  // Both lost files are already in unread and get one try each. They don't use up the waiting, so
  // the first session is still retried and found.
  expect(list(2, never, never)).toEqual({ listed: 1, waitedFor: 1 });
  // A list that reads everything empties unread. Without this step the second and third would not
  // be waited for in the next one.
  expect(list(0, 0, 0)).toEqual({ listed: 3, waitedFor: 0 });
  expect(list(2, 2, 2)).toEqual({ listed: 3, waitedFor: 3 });
  tries.clear();
  // A direct read waits too: the limit is still 2, so the third try succeeds.
  expect(store.meta(metas[0]!.id)).toEqual(metas[0]);
});

test.each([
  ['is torn', '{"type":"persona', []],
  ['is torn and longer than the search window', `{"type":"${'x'.repeat(2_500_000)}`, []],
  ['is damaged inside', '{"type":\0\0\0\0"}\n', []],
  ['is damaged, with blank ones after it', '{"type":"persona"\n\n \n', []],
  ['lacks only its line feed', '{"type":"persona"}', ['persona']],
])('what is read of a transcript whose last line %s can be written on', (_name, last, read) => {
  const { id } = store.create('/work', 'm', 'default');
  store.append(id, { type: 'user', blocks: [text('first')] });
  // Written past the store, so the size it remembers no longer fits and the next append has to
  // mend the end first.
  appendFileSync(store.transcriptFile(id), last);
  const types = () => store.read(id).map(record => record.type);
  expect(types()).toEqual(['header', 'user', ...read]);
  store.append(id, { type: 'assistant', blocks: [text('second')] });
  store.append(id, { type: 'user', blocks: [text('third')] });
  // The damaged rest is gone and neither new record is glued to it, while a whole record without
  // its line feed stays and gets a line of its own.
  expect(types()).toEqual(['header', 'user', ...read, 'assistant', 'user']);
});

test('the list reads only what is new in it, whoever wrote that', () => {
  const [first, second] = [1, 2].map(second =>
    store.create('/work', 'm', 'default', new Date(second * 1_000)),
  );
  const titles = () => store.list().map(({ title }) => title);
  expect(titles()).toEqual([undefined, undefined]);
  const other = new SessionStore(dataDir);
  // The other store can't touch the cache of the first, which has to notice the changed file by
  // its time, size or inode.
  other.writeMeta({ ...other.meta(first!.id), title: 'theirs' });
  store.writeMeta({ ...second!, title: 'ours' });
  expect(titles()).toEqual(['ours', 'theirs']);
  // Spied on only now, after a list that has read both changes: from here on the cache must be
  // enough.
  const parse = vi.spyOn(JSON, 'parse');
  expect(titles()).toEqual(['ours', 'theirs']);
  expect(parse).not.toHaveBeenCalled();
  parse.mockRestore();
});

test('the list says what it had to leave out', () => {
  // No session has been made yet, so the sessions folder doesn't exist, and that is not reported
  // as unread.
  expect([store.list(), store.unread]).toEqual([[], []]);
  const [sound, broken] = [1, 2].map(() => store.create('/work', 'm', 'default').id);
  writeFileSync(store.metaFile(broken!), '{');
  // Left by a program that ended while it made one.
  rmSync(store.metaFile(store.create('/work', 'm', 'default').id));
  // The broken meta is reported, but the session without a meta file is left out silently, as it
  // was never finished.
  expect([store.list().map(({ id }) => id), store.unread]).toEqual([[sound], [store.metaFile(broken!)]]);
  rmSync(store.dir, { recursive: true });
  // A file in place of the folder gives another error than a missing folder, so the folder itself
  // is reported.
  writeFileSync(store.dir, '');
  expect([store.list(), store.unread]).toEqual([[], [store.dir]]);
});

test('a transcript of which nothing whole is left gets a header again', () => {
  const { id } = store.create('/work', 'm', 'default');
  // No whole line is left, so mending cuts the file to size 0, and the append has to put a new
  // header before its record.
  writeFileSync(store.transcriptFile(id), '{"type":"hea');
  store.append(id, { type: 'user', blocks: [text('first')] });
  expect(store.read(id).map(record => record.type)).toEqual(['header', 'user']);
});

test('a prompt with twenty pictures is read in one go', async () => {
  const { id } = store.create('/work', 'm', 'default');
  const picture: ContentBlock = { type: 'image', media_type: 'image/png', data: 'A'.repeat(1_000_000) };
  store.append(id, { type: 'user', blocks: Array<ContentBlock>(20).fill(picture) });
  // Measured against the same file taken whole, and each at its best, so that a busy machine slows both.
  const best = async (read: () => unknown) => {
    const times: number[] = [];
    for (let run = 0; run < 3; run += 1) {
      const began = performance.now();
      await read();
      times.push(performance.now() - began);
    }
    return Math.min(...times);
  };
  const whole = await best(() => {
    const lines = readFileSync(store.transcriptFile(id), 'utf8').trim().split('\n');
    return lines.map(line => JSON.parse(line));
  });
  const sliced = await best(async () => expect(await store.readInSlices(id)).toHaveLength(2));
  // A ratio, not a time limit: joining the slices again and again for one line of 20 MB would push
  // it far up.
  expect(sliced / whole).toBeLessThan(3);
});

test('a prompt with many pictures is written in steps, and what comes meanwhile stands behind it', async () => {
  const { id } = store.create('/work', 'm', 'default');
  const picture: ContentBlock = { type: 'image', media_type: 'image/png', data: 'A'.repeat(1_000_000) };
  const blocks = [text('여기'), ...Array<ContentBlock>(25).fill(picture)];
  const heard: string[] = [];
  store.onAppend.push((_id, { type }) => heard.push(type));
  let turns = 0;
  const count = () => {
    turns += 1;
    // Counts the turns of the event loop that others get while the record is being written.
    next = setImmediate(count);
  };
  let next = setImmediate(count);
  await store.appendInSteps(id, { type: 'user', blocks });
  clearImmediate(next);
  expect(turns).toBeGreaterThan(0);

  const written = store.appendInSteps(id, { type: 'user', blocks });
  // The first call has run up to its first pause, so this append must write the remaining pieces
  // itself before its own line.
  store.append(id, { type: 'persona', payload: { name: 'teacher' } });
  await written;
  const records = store.read(id);
  expect(records.map(({ type }) => type)).toEqual(['header', 'user', 'user', 'persona']);
  expect(records[2]).toMatchObject({ blocks });
  // Each record is told once, though the interrupted call still runs to its end after the append
  // has finished and told its record.
  expect(heard).toEqual(['user', 'user', 'persona']);
});

test('pictures are read as they are, and are no part of what is parsed', async () => {
  const { id } = store.create('/work', 'm', 'default');
  const image = (data: string) => ({ type: 'image', media_type: 'image/png', data }) as const;
  const photo = image(Buffer.alloc(300_000, 'pixels').toString('base64'));
  // An empty picture, a text that looks like the start of one and the same picture twice must all
  // come back in their places.
  store.append(id, {
    type: 'user',
    blocks: [text('화면'), photo, image(''), text('"media_type":"image/png","data":"'), photo],
  });
  // What is said to be a picture may be anything.
  const input = { shown: image('C:\\"화면".png'), data: null, same: [photo] };
  store.append(id, { type: 'assistant', blocks: [{ type: 'tool_use', id: 'a', name: 'mcp__a__b', input }] });
  const lines = readFileSync(store.transcriptFile(id), 'utf8').trim().split('\n');
  const records = lines.map(line => JSON.parse(line));
  // Set after the expected records are parsed, so that only what the store parses is measured. One
  // photo alone is 400,000 characters in base64.
  const parse = vi.spyOn(JSON, 'parse');
  onTestFinished(() => parse.mockRestore());
  expect(store.read(id)).toEqual(records);
  expect(await store.readInSlices(id)).toEqual(records);
  expect(Math.max(...parse.mock.calls.map(([given]) => given.length))).toBeLessThan(1_000);
});

test('a fork is the same conversation without the dispatch name', async () => {
  const { id } = store.create('/work', 'm', 'default');
  store.append(id, { type: 'user', blocks: [text('안녕')] });
  // Cuts the last character in the middle of its UTF-8 bytes. Decoding and encoding it again would
  // change them, so the equality below holds only for a copy made in bytes.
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

test.each([
  [[], 'personal'],
  [['box.lan:1234'], 'box.lan:1234'],
  [['box.lan:1234', 'organization'], 'box.lan:1234, organization'],
])('of %j, which an older version has kept, a copy is only for %s', async (private_services, onlyFor) => {
  const meta = store.create('/work', 'm', 'default');
  // Reading the meta turns a list that isn't empty into only_for, joined by commas, in place of
  // "personal"; an empty list leaves that as it was.
  store.writeMeta({ ...meta, only_for: 'personal', private_services });
  expect((await store.fork(meta.id)).only_for).toBe(onlyFor);
});

test('ids that are no session id never become a path', () => {
  // The id is checked before any path is joined, and the meta and lock files go through the same
  // check.
  expect(() => store.transcriptFile('../../etc')).toThrow('bad session id');
});
