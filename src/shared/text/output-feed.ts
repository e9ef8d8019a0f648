import { outputTailLimit } from '../messages/fields.ts';

/** Sends the tail of a growing output at most once an interval, and only when it has changed. */
export class OutputFeed {
  private readonly send: (tail: string) => void;
  private readonly intervalMs: number;
  private tail = '';
  private changed = false;
  private timer: ReturnType<typeof setInterval> | null = null;

  constructor(send: (tail: string) => void, intervalMs = 500) {
    this.send = send;
    this.intervalMs = intervalMs;
  }

  add(chunk: string) {
    if (chunk === '') return;
    this.tail = (this.tail + chunk).slice(-outputTailLimit);
    this.changed = true;
    this.timer ??= setInterval(() => this.sendChange(), this.intervalMs);
  }

  /** What was added since the last interval is not sent. */
  stop() {
    if (this.timer !== null) clearInterval(this.timer);
    this.timer = null;
    this.changed = false;
  }

  private sendChange() {
    if (!this.changed) return;
    this.changed = false;
    this.send(this.tail);
  }
}
