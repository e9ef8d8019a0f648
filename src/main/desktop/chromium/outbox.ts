/** Text that may wait for a page that does not take it. */
const maxWaiting = 64 * 1024 * 1024;

/**
 * The way from the host to the page. The page asks for the next batch and gets whatever has been pushed in
 * one turn of the event loop: a message to Chromium costs far more than the records in it.
 */
export class Outbox {
  private waiting: string[] = [];
  private size = 0;
  private handOver: ((batch: string) => void) | null = null;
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
  next(first: boolean): Promise<string> {
    this.handOver?.('[]');
    if (first) this.clear();
    return new Promise(resolve => {
      this.handOver = resolve;
      this.schedule();
    });
  }

  private clear(): void {
    this.waiting = [];
    this.size = 0;
  }

  private schedule(): void {
    if (this.scheduled) return;
    this.scheduled = true;
    setImmediate(() => {
      this.scheduled = false;
      if (!this.handOver || this.waiting.length === 0) return;
      this.handOver(`[${this.waiting.join(',')}]`);
      this.handOver = null;
      this.clear();
    });
  }
}
