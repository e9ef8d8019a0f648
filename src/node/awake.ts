/** How often somebody looks at the clock, once it was asked for. */
const lookMs = 5_000;
/** A look that comes so late has slept. A machine that is short of memory may stand still for some seconds, too. */
const sleptMs = 30_000;

let lastLook = performance.now();
let asleepMs = 0;
let nextLook: NodeJS.Timeout | undefined;

/**
 * Like `performance.now()`, which on Windows goes on while the machine sleeps, but this clock stands still then, and
 * counts whole milliseconds.
 */
export function awakeNow(): number {
  const now = performance.now();
  if (now - lastLook > sleptMs) asleepMs += now - lastLook;
  lastLook = now;
  clearTimeout(nextLook);
  nextLook = setTimeout(awakeNow, lookMs).unref();
  return Math.floor(now - asleepMs);
}

/** Acts after so much time awake; gives what takes that back. */
export function afterAwake(ms: number, act: () => void): () => void {
  const end = awakeNow() + ms;
  const wait = (left: number) =>
    setTimeout(() => {
      const more = end - awakeNow();
      if (more > 0) timer = wait(more);
      else act();
    }, left);
  let timer = wait(ms);
  return () => clearTimeout(timer);
}
