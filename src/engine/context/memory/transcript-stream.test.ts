/*
 * Streams a transcript with two large pictures again and again, shifting the text in front of them
 * so that the border between pieces falls elsewhere each time.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { transcriptRecords } from './transcript-stream.ts';

test('pictures come without their data, wherever the file is cut into pieces, and all else as it was', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'oru-stream-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'transcript.jsonl');
  const picture = (data: string) => ({ type: 'image', media_type: 'image/png', data });
  // The text holds the same characters as a picture's data key, but JSON escapes its quotes, so it
  // must survive.
  const record = (before: number, data: string) => ({
    type: 'user',
    blocks: [{ type: 'text', text: `"data":"${'가'.repeat(before)}` }, picture(data), picture(data)],
  });
  // Pieces hold 65,536 bytes: the start of the first picture moves over their border.
  for (let before = 21_780; before < 21_850; before += 1) {
    // Each 가 takes three bytes, so the prefix moves from 65,340 to 65,547 bytes of them.
    const lines = [record(before, 'A'.repeat(70_000)), { type: 'result', result: {} }];
    writeFileSync(file, `${lines.map(line => JSON.stringify(line)).join('\n')}\n{"torn`);
    const read = [];
    for await (const each of transcriptRecords(file)) read.push(each);
    expect(read).toEqual([record(before, ''), lines[1]]);
  }
});
