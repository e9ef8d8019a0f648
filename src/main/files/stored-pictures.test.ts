/*
 * Writes transcripts with the real `SessionStore`, lets `ViewItems` name their pictures, and reads
 * each name through one `StoredPictures`. That object is kept for the whole test, so what it
 * remembers of a transcript must stay right while records are added, torn, or cleared and written
 * anew. The numbers that the view gives and those that the reader counts have to agree.
 */
import { randomBytes } from 'node:crypto';
import { appendFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { ContentBlock } from '../../engine/models/types.ts';
import { SessionStore } from '../../engine/sessions/store.ts';
import { ViewItems } from '../../engine/sessions/view/view-items.ts';
import { StoredPictures } from './stored-pictures.ts';

const dataDir = mkdtempSync(join(tmpdir(), 'oru-pictures-'));
afterAll(() => rmSync(dataDir, { recursive: true }));
const store = new SessionStore(dataDir);
const pictures = new StoredPictures(dataDir);

/**
 * The Korean letter takes three bytes in UTF-8, so places counted in characters would miss the
 * pictures behind it. The quote and the line feed are escaped in the record and must not be taken
 * for its marks.
 */
const text = (length: number): ContentBlock => ({ type: 'text', text: '가"\n'.repeat(length) });
const head = Buffer.from('89504e470d0a1a0a0000000d4948445200000280000001e0', 'hex');
/**
 * The random bytes make the pictures differ, so that a mixed-up number shows. All begin with
 * `head`, for which the view is expected to give 640 by 480.
 */
const image = (bytes: number) => {
  const data = Buffer.concat([head, randomBytes(bytes)]).toString('base64');
  return { type: 'image', media_type: 'image/png', data } as const;
};
const message = (...blocks: ContentBlock[]) => ({ type: 'user', blocks }) as const;

/** What the view names, read by its name. */
async function named(id: string): Promise<(string | undefined)[]> {
  // One view is fed from `read` and the other from `readInSlices`. Both must give the same items.
  const [drawn, again] = [new ViewItems(undefined, null, id), new ViewItems(undefined, null, id)];
  for (const record of store.read(id)) drawn.add(record);
  // As it is read to be shown again.
  for (const record of await store.readInSlices(id, 'starts')) again.add(record);
  expect(again.items).toEqual(drawn.items);
  const names = drawn.items.flatMap(item => (item.kind === 'images' ? item.images : []));
  expect(names).toEqual(names.map(name => ({ ...name, width: 640, height: 480 })));
  const found = await Promise.all(names.map(name => pictures.read(name)));
  return found.map(picture => picture?.body.toString('base64'));
}

test('every picture that a view names is found, whatever lies between, and whatever becomes of the session', async () => {
  const { id } = store.create(dataDir, 'practice-1', 'default');
  // Every seventh picture has about 400,000 characters of base64, more than the 262,144 bytes that
  // the reader takes at a time, so it spans slices. The others are small.
  const images = Array.from({ length: 60 }, (_, at) => image(at % 7 === 0 ? 300_000 : 1 + at));
  const [first, second, third, ...more] = images as [
    (typeof images)[0],
    (typeof images)[0],
    (typeof images)[0],
  ];
  store.append(id, message(text(9), first, second));
  // None of these is shown.
  store.append(id, {
    type: 'assistant',
    blocks: [
      { type: 'text', text: JSON.stringify(message(first)) },
      { type: 'tool_use', id: 'a', name: 'mcp__a__b', input: { picture: image(9) } },
    ],
  });
  const before = { role: 'user', blocks: [first] } as const;
  store.append(id, {
    type: 'compact',
    compact_messages: [{ ...before, blocks: [first] }],
    payload: { trigger: 'auto' },
  });
  // The picture inside `content` is JSON within a string, so its quotes are escaped and it does
  // not count. `third` stands as a block of its own in a user record and does.
  store.append(id, message({ type: 'tool_result', tool_use_id: 'a', content: JSON.stringify(first) }, third));
  expect(await named(id)).toEqual([first, second, third].map(({ data }) => data));

  // The session goes on, and a crash leaves half a record, which the next one replaces.
  appendFileSync(store.transcriptFile(id), JSON.stringify(message(image(50), image(50))).slice(0, -9));
  // The torn record holds one complete picture and the start of another. The view still names
  // three.
  expect(await named(id)).toHaveLength(3);
  // The text grows by 97 repeats each time, from none at all, so the pictures begin at ever
  // different places within the slices.
  for (const [at, next] of more.entries()) store.append(id, message(text(at * 97), next));
  expect(await named(id)).toEqual(images.map(({ data }) => data));
  // Numbers start at one, so this is the first one past the end.
  const name = { session: id, number: images.length + 1 };
  expect(await pictures.read(name)).toBeNull();

  // As long as before, and another one.
  store.clear(id);
  expect(await pictures.read({ ...name, number: 1 })).toBeNull();
  const other = image(1);
  store.append(id, message(text(9), other, image(2)));
  // The first picture is the new one, although the reader had remembered a place for number 1 in
  // the earlier transcript.
  expect((await named(id))[0]).toBe(other.data);
});
