/*
 * Drives the reconnect loop by hand, with promises and timers that the tests settle themselves, so
 * no real waiting is needed. The cases cover the waits, retrying until connected, and stopping
 * while an attempt is under way.
 */
import { expect, test } from 'vitest';
import { backoffDelay, ReconnectController, type ReconnectPhase } from './reconnect.ts';

// The factor runs from 0.8 to 1.2: the first step of 1,000 gives 800 or 1,200. The last step would
// reach 36,000 but is held at 30,000, and later attempts stay on that step.
test.each([
  [0, [0, 800, 1_600, 3_200, 6_400, 12_800, 24_000, 24_000]],
  [1, [0, 1_200, 2_400, 4_800, 9_600, 19_200, 30_000, 30_000]],
])('the waits with chance %d', (chance, delays) => {
  expect(delays.map((_, attempt) => backoffDelay(attempt, chance))).toEqual(delays);
});

/** A loop whose attempts and timers the test settles itself. */
function loop() {
  const phases: ReconnectPhase[] = [];
  const attempts: { resolve: (outcome: string) => void; reject: (error: Error) => void }[] = [];
  const timers = new Map<number, { delay: number; fire: () => void }>();
  // The first handle is 0, a falsy value; the controller wraps handles in an object, so this one
  // still counts as a timer.
  let nextTimer = 0;
  const controller = new ReconnectController<number>(
    {
      setTimer: (fire, delay) => {
        timers.set(nextTimer, { delay, fire });
        return nextTimer++;
      },
      clearTimer: timer => timers.delete(timer),
      // Gives a factor of exactly 1, so the waits equal the plain steps.
      random: () => 0.5,
    },
    () => new Promise((resolve, reject) => attempts.push({ resolve, reject })),
    phase => phases.push(phase),
  );
  const settle = async (attempt: number, outcome: string) => {
    if (outcome === 'error') attempts[attempt]!.reject(new Error('refused'));
    else attempts[attempt]!.resolve(outcome);
    // Lets the controller's pending promise callbacks run before the test looks at the result.
    await new Promise(resolve => setImmediate(resolve));
  };
  const fire = () => {
    // Goes through a copy, so that a timer set while firing waits for the next call.
    for (const [id, timer] of [...timers]) {
      timers.delete(id);
      timer.fire();
    }
  };
  return { controller, phases, attempts, timers, settle, fire };
}

test('retries after failures and errors until it connects', async () => {
  const { controller, phases, attempts, timers, settle, fire } = loop();
  controller.kick();
  expect(attempts).toHaveLength(0);
  controller.start();
  controller.start();
  controller.kick();
  expect(attempts).toHaveLength(1);
  await settle(0, 'error');
  expect([...timers.values()].map(timer => timer.delay)).toEqual([1_000]);
  fire();
  await settle(1, 'refused');
  expect([...timers.values()].map(timer => timer.delay)).toEqual([2_000]);
  // Kicking during the wait drops the timer and begins the third attempt at once.
  controller.kick();
  expect(timers.size).toBe(0);
  await settle(2, 'ok');
  expect(phases).toEqual(['connecting', 'reconnecting', 'reconnecting', 'connected']);
  expect(controller.active).toBe(false);
});

// The late "ok" of the first attempt belongs to an older generation, so it neither reports nor
// ends the second loop. The second stop reports nothing, as the loop is no longer running.
test('an attempt overtaken by stop has no say, even after a new start', async () => {
  const { controller, phases, attempts, timers, settle } = loop();
  controller.start();
  controller.stop();
  controller.stop();
  controller.start();
  expect(attempts).toHaveLength(2);
  await settle(0, 'ok');
  expect(phases).toEqual(['connecting', null, 'connecting']);
  expect(controller.active).toBe(true);
  await settle(1, 'stop');
  expect(phases.at(-1)).toBeNull();
  expect(controller.active).toBe(false);
  expect(timers.size).toBe(0);
});
