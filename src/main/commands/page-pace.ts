/** In characters. What a page draws in a moment. */
const mostUndrawn = 400_000;
const silentMs = 2_000;

/**
 * Terminals write for the page, which may draw more slowly: whoever writes much waits for it. Otherwise the output of
 * one program that writes without end would fill the page's memory within minutes.
 */
export class PagePace {
  private undrawn = 0;
  private heard = 0;
  private readonly waiting = new Set<() => void>();
  private watch: NodeJS.Timeout | null = null;

  wrote(length: number): void {
    this.undrawn += length;
  }

  drew(length: number): void {
    this.heard = performance.now();
    this.undrawn = Math.max(0, this.undrawn - length);
    if (this.undrawn < mostUndrawn) this.goOn();
  }

  /** Calls back once the page keeps up. A page that says nothing is being loaded, or there is none. */
  ready(goOn: () => void): void {
    if (this.undrawn < mostUndrawn) {
      goOn();
      return;
    }
    this.waiting.add(goOn);
    const began = performance.now();
    this.watch ??= setInterval(() => {
      if (performance.now() - Math.max(this.heard, began) < silentMs) return;
      this.undrawn = 0;
      this.goOn();
    }, silentMs / 4);
  }

  private goOn(): void {
    if (this.watch) clearInterval(this.watch);
    this.watch = null;
    const waiting = [...this.waiting];
    this.waiting.clear();
    for (const goOn of waiting) goOn();
  }
}

/** There is one page. */
export const pagePace = new PagePace();
