import type { Log } from '../../log.ts';

const signals = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;
const cleanUpWait = 5_000;
/** One Ctrl+C may arrive twice: from the terminal, and from the program that started this one. */
const impatience = 1_000;

/** How the application ends: asked first whether it may, then told, then cleaned up. */
export class Ending {
  readonly requests: ((hold: () => void) => void)[] = [];
  readonly farewells: (() => void)[] = [];
  private ending = false;
  private readonly cleanUp: () => Promise<void>;
  private readonly log: Log;

  constructor(cleanUp: () => Promise<void>, log: Log) {
    this.cleanUp = cleanUp;
    this.log = log;
  }

  /** The terminal and the system ask with signals. Who asks again a while later does not want to wait. */
  watchSignals(): void {
    let first = Number.POSITIVE_INFINITY;
    const onSignal = () => {
      const now = performance.now();
      if (now - first > impatience) process.exit(1);
      first = Math.min(first, now);
      this.quit();
    };
    for (const signal of signals) process.on(signal, onSignal);
  }

  quit(): void {
    if (this.ending) return;
    let held = false;
    const hold = () => {
      held = true;
    };
    for (const listener of this.requests) listener(hold);
    if (held) return;
    this.ending = true;
    for (const listener of this.farewells) listener();
    setTimeout(() => process.exit(0), cleanUpWait);
    this.cleanUp()
      .catch(error => this.log('clean-up failed', error))
      .finally(() => process.exit(0));
  }
}
