/** Text that may wait for a page that does not take it. */
const maxWaiting = 64 * 1024 * 1024;
/** Chromium takes a longer text in one go, which holds up the page, and all in all it needs three times as long. */
const pieceLength = 100_000;

/** `more`: the rest of the batch comes when the page asks again. */
export type BatchPiece = { text: string; more: boolean };

/**
 * The way from the host to the page. The page asks for the next batch and gets whatever has been pushed in
 * one turn of the event loop: a message to Chromium costs far more than the records in it.
 */
export class Outbox {
  private waiting: string[] = [];
  private size = 0;
  private handOver: ((piece: BatchPiece) => void) | null = null;
  /** Of the batch that the page is being given. */
  private rest = '';
  private scheduled = false;
  private readonly onOverflow: () => void;

  /** `onOverflow`: the page has taken nothing for so long that everything waiting was dropped. */
  constructor(onOverflow: () => void) {
    this.onOverflow = onOverflow;
  }

  push(path: string, args: unknown[]): void {
    const record = JSON.stringify([path, args]);
    const before = this.size;
    this.waiting.push(record);
    this.size += record.length;
    // One large picture alone is longer than that, and says nothing about the page.
    if (this.size > maxWaiting && before > maxWaiting / 2) {
      this.clear();
      this.onOverflow();
    }
    this.schedule();
  }

  /** The page's request for more. The first one of a new page gets nothing that was meant for an older one. */
  async next(first: boolean): Promise<BatchPiece> {
    this.handOver?.({ text: '[]', more: false });
    if (first) this.clear();
    if (this.rest !== '') return this.piece();
    return new Promise(resolve => {
      this.handOver = resolve;
      this.schedule();
    });
  }

  private clear(): void {
    this.waiting = [];
    this.size = 0;
    this.rest = '';
  }

  private piece(): BatchPiece {
    // Half a character would not arrive.
    const isCut = /[\uD800-\uDBFF]/.test(this.rest.charAt(pieceLength - 1));
    const end = isCut ? pieceLength - 1 : pieceLength;
    const text = this.rest.slice(0, end);
    this.rest = this.rest.slice(end);
    return { text, more: this.rest !== '' };
  }

  private schedule(): void {
    if (this.scheduled) return;
    this.scheduled = true;
    setImmediate(() => {
      this.scheduled = false;
      if (!this.handOver || this.waiting.length === 0) return;
      const batch = `[${this.waiting.join(',')}]`;
      this.clear();
      this.rest = batch;
      this.handOver(this.piece());
      this.handOver = null;
    });
  }
}
