/** Work that is done once at a time: whoever asks meanwhile gets the same result. */
export class JoinedWork<T> {
  private running: Promise<T> | null = null;

  get active(): boolean {
    return this.running !== null;
  }

  /** Waits for what runs now, however it ends. */
  async settled(): Promise<void> {
    await this.running?.catch(() => {});
  }

  run(work: () => Promise<T>): Promise<T> {
    if (this.running) return this.running;
    const mine = work().finally(() => {
      if (this.running === mine) this.running = null;
    });
    this.running = mine;
    return mine;
  }

  /** Nobody joins what runs now any more. */
  leave(): void {
    this.running = null;
  }
}
