/*
 * Plays the page's part against an Outbox: `batch` keeps asking until no more is announced and
 * returns the joined text. The tests fix what goes into one batch, where a long one is cut, and
 * when a page counts as stuck.
 */
import { expect, test, vi } from 'vitest';
import { Outbox } from './outbox.ts';

/** As the page puts it together. */
async function batch(outbox: Outbox, first = false, pieces: string[] = []): Promise<string> {
  // Only the first request may carry `first`: repeated on a later piece, it would throw away the
  // rest of the batch.
  const { text, more } = await outbox.next(first);
  pieces.push(text);
  return more ? batch(outbox, false, pieces) : pieces.join('');
}

test('what is pushed in one turn travels together, and a new page gets nothing from before', async () => {
  const outbox = new Outbox(() => {});
  outbox.push('old', []);
  // The request is registered before this call returns, so it drops `old` but not the two records
  // pushed after it.
  const first = batch(outbox, true);
  outbox.push('a', [1]);
  outbox.push('b', [{ text: '가' }]);
  expect(await first).toBe('[["a",[1]],["b",[{"text":"가"}]]]');
  outbox.push('c', []);
  expect(await batch(outbox)).toBe('[["c",[]]]');
});

test('a long text travels in pieces of whole characters, of which a new page gets none', async () => {
  const outbox = new Outbox(() => {});
  const text = '가🙂'.repeat(100_000);
  // The eight characters `[["a",["` precede the text. Without the extra letter, index 99,999 holds
  // the first half of an emoji, so the first piece ends at 99,999 characters; with it, that piece
  // has the full 100,000.
  for (const wanted of [text, `a${text}`]) {
    const pieces: string[] = [];
    const whole = batch(outbox, false, pieces);
    outbox.push('a', [wanted]);
    expect(JSON.parse(await whole)).toEqual([['a', [wanted]]]);
    for (const piece of pieces) {
      expect(piece.length).toBeLessThanOrEqual(100_000);
      // Half a surrogate pair turns into a replacement character in UTF-8, so a bad cut would not
      // survive this round trip.
      expect(Buffer.from(piece).toString()).toBe(piece);
    }
  }
  outbox.push('a', [text]);
  // Takes one piece and leaves the rest lying, which the new page's first request must discard.
  expect(await outbox.next(false)).toMatchObject({ more: true });
  const first = batch(outbox, true);
  outbox.push('b', []);
  expect(await first).toBe('[["b",[]]]');
});

test('the largest picture that the engine may send passes whole', async () => {
  const onOverflow = vi.fn();
  const outbox = new Outbox(onOverflow);
  const first = batch(outbox, true);
  outbox.push('text', ['before']);
  // This exceeds the limit of 67,108,864 by itself, but little was waiting before it, so it is not
  // held against the page.
  outbox.push('images.onPrep', ['x'.repeat(69_905_068)]);
  expect((await first).length).toBeGreaterThan(69_905_068);
  expect(onOverflow).not.toHaveBeenCalled();
});

test('a page that takes nothing is given up', () => {
  const onOverflow = vi.fn();
  const outbox = new Outbox(onOverflow);
  const text = 'x'.repeat(1024 * 1024);
  // Each record has 1,048,589 characters with its wrapping: 63 make 66,061,107, under the limit,
  // and the 64th brings 67,109,696, over it.
  for (let count = 0; count < 63; count += 1) outbox.push('text', [text]);
  expect(onOverflow).not.toHaveBeenCalled();
  outbox.push('text', [text]);
  expect(onOverflow).toHaveBeenCalledOnce();
});
