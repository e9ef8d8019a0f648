/** So many lines may wait; a program that writes on regardless waits for its reader. */
const mostWaiting = 10_000;

/** Lines that wait for their one reader. */
export class LineQueue {
  private readonly lines: string[] = [];
  private waiter: ((line: string | null) => void) | null = null;
  private ended = false;
  private roomAgain: (() => void) | null = null;

  push(line: string): void {
    if (this.ended || line.trim() === '') return;
    if (this.waiter) this.waiter(line);
    else this.lines.push(line);
  }

  /** What has come already can still be read. */
  end(): void {
    this.ended = true;
    this.waiter?.(null);
    this.roomAgain?.();
  }

  /** Settles when the reader has caught up. */
  async room(): Promise<void> {
    if (this.lines.length < mostWaiting || this.ended) return;
    await new Promise<void>(resolve => {
      this.roomAgain = resolve;
    });
  }

  /** The next line; null at the end, at an abort, or when none came in time. */
  next(signal?: AbortSignal, timeoutMs?: number): Promise<string | null> {
    const line = this.lines.shift();
    if (line !== undefined) {
      if (this.lines.length < mostWaiting / 2) this.roomAgain?.();
      return Promise.resolve(line);
    }
    if (this.ended || signal?.aborted) return Promise.resolve(null);
    return new Promise(resolve => {
      const leave = () => take(null);
      const timer = timeoutMs === undefined ? undefined : setTimeout(leave, Math.max(0, timeoutMs));
      const take = (taken: string | null) => {
        this.waiter = null;
        clearTimeout(timer);
        signal?.removeEventListener('abort', leave);
        resolve(taken);
      };
      this.waiter = take;
      signal?.addEventListener('abort', leave, { once: true });
    });
  }
}
