/*
 * Drives one follower over a temporary transcript that grows, is replaced, is deleted and comes
 * back, and compares the ids gathered each time.
 */
import { appendFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { TranscriptFollower } from './transcript-follower.ts';

test('a transcript is read on from where it stopped, and anew when another has taken its place', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'oru-follower-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'transcript.jsonl');
  let read = 0;
  // The count sits outside the factory, so it goes on across gatherers while each fresh gatherer
  // starts with no ids.
  const follower = new TranscriptFollower(() => {
    const ids: string[] = [];
    const add = ({ uuid }: { uuid: string }) => {
      ids.push(uuid);
      read += 1;
    };
    return { ids, add };
  });
  const ids = async () => (await follower.gathered('a', file)).ids.join('');
  const line = (uuid: string) => `${JSON.stringify({ type: 'result', uuid, text: '가'.repeat(300) })}\n`;

  writeFileSync(file, `${line('a')}${line('b')}{"torn`);
  expect(await ids()).toBe('ab');
  appendFileSync(file, `\n${line('c')}`);
  // Two that ask at once get the same.
  expect(await Promise.all([ids(), ids()])).toEqual(['abc', 'abc']);
  // Three records, three adds: a later call waits for the one before it and goes on from its
  // place.
  expect(read).toBe(3);

  // As long as before.
  writeFileSync(file, `${line('x')}${line('y')}${line('z')}`);
  expect(await ids()).toBe('xyz');
  rmSync(file);
  await expect(ids()).rejects.toThrow('ENOENT');
  writeFileSync(file, line('n'));
  // The rejected promise is still kept for the session; the next call takes it as no place and
  // begins at byte 0.
  expect(await ids()).toBe('n');
});
