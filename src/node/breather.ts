import { setImmediate as nextTurn } from 'node:timers/promises';

const longestStretch = 10;

/** To be awaited between the steps of a long computation: now and then it lets everything else have its turn. */
export function breather(): () => Promise<void> {
  let began = performance.now();
  return async () => {
    if (performance.now() - began < longestStretch) return;
    await nextTurn();
    began = performance.now();
  };
}
