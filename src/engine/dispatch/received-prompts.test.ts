/*
 * Checks when a request that a session has taken over is handed to it again, and when it is
 * finally let go. Each open() builds a new ReceivedPrompts over the same folder, so what passes
 * from one to the next goes through the stored file, as between two programs. run() plays the
 * moments of a run in their real order, and given() shows which prompts were handed over since it
 * was last asked.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { LoopOutcome } from '../runs/loop.ts';
import type { ModelCallFacts } from '../runs/parts.ts';
import type { RunState } from '../runs/run-state.ts';
import { ReceivedPrompts } from './received-prompts.ts';

/** What a session is given, by each program that has it open one after the other. */
function sessionWithFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'oru-received-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Shared by all that open() builds, so a test can change it under a living object. Only againMs
  // is fixed when one is opened; at 30 seconds its timer stays out of the way of most tests.
  const state = { given: [] as string[], off: false, reachable: false, againMs: 30_000 };
  const open = () => {
    const received = new ReceivedPrompts({
      folderOf: () => folder,
      deliver: async (_id, prompt) => void state.given.push(prompt),
      running: () => false,
      off: () => state.off,
      reachable: async () => state.reachable,
      report: () => {},
      againMs: state.againMs,
    });
    received.handOverAgain('s');
    /** A run that begins with these prompts, or is the same once more. */
    const run = async (end: 'unsent' | 'read' | 'refused' | 'stopped', ...prompts: string[]) => {
      // Holds only what the part reads. With sendsNow left out, a stopped run counts as stopped
      // for good, and what waits is handed over again.
      const run = {
        session: { meta: { id: 's' } },
        unsent: end === 'unsent',
        turn: end === 'refused' ? 0 : 1,
      };
      const moments = received.part.join!(run as RunState);
      // Recorded before the model is called, since only what stands in the conversation can count
      // as read by it.
      for (const prompt of prompts) received.recorded('s', prompt);
      if (end === 'read') moments.modelCalled!({ answer: {} } as ModelCallFacts);
      const outcome = { reason: end === 'stopped' ? 'interrupted' : 'error' } as LoopOutcome;
      await moments.afterResult!(outcome);
      await moments.afterDone!(outcome);
    };
    return { received, run };
  };
  const given = async () => {
    // Delivery is asynchronous, so its pending steps get their turn before the list is emptied.
    await new Promise(setImmediate);
    return state.given.splice(0);
  };
  return { state, open, given };
}

test('a request that no model could read is kept, and goes again with its run or with the next program', async () => {
  const { open, given } = sessionWithFolder();
  const first = open();
  first.received.handOver('s', 'one');
  expect(await given()).toEqual(['one']);
  await first.run('unsent', 'one');
  // The page sends the run again. What comes meanwhile waits behind it, also when a hook refuses another prompt.
  first.received.handOver('s', 'two');
  // Turn 0 means that no model was asked, so "one" must stay kept.
  await first.run('refused');
  first.received.handOverAgain('s');
  expect(await given()).toEqual([]);

  const next = open();
  // The new object knows nothing of the page's attempts and finds both in the file, with "one"
  // still in front.
  expect(await given()).toEqual(['one', 'two']);
  await next.run('unsent', 'one');
  await next.run('read');
  // The model has read "one" now, which frees "two" from waiting behind it.
  expect(await given()).toEqual(['two']);
  await next.run('read', 'two');
  open();
  expect(await given()).toEqual([]);
});

test('when the user has taken back what waited, the request goes with whatever service there is', async () => {
  const { state, open, given } = sessionWithFolder();
  const { received, run } = open();
  received.handOver('s', 'one');
  await run('unsent', 'one');
  await given();
  // Taking back ends the page's time at once, and from then on only the reachability of the server
  // decides.
  for (const reachable of [false, true]) {
    state.reachable = reachable;
    received.sendsNoMore('s');
    received.handOverAgain('s');
    expect(await given()).toEqual(reachable ? ['one'] : []);
  }
});

test('when the page has given up, the request goes again as soon as the server of the model is back', async () => {
  const { state, open, given } = sessionWithFolder();
  const { received, run } = open();
  received.handOver('s', 'one');
  await run('unsent', 'one');
  await given();
  const { now } = Date;
  onTestFinished(() => {
    Date.now = now;
  });
  // The page has 660 seconds to send again, so 700 put the clock past that.
  Date.now = () => now() + 700_000;
  received.handOverAgain('s');
  expect(await given()).toEqual([]);
  state.reachable = true;
  received.handOverAgain('s');
  expect(await given()).toEqual(['one']);
});

test('what was taken over as the user switches that off waits until he switches it on', async () => {
  const { state, open, given } = sessionWithFolder();
  const { received } = open();
  state.off = true;
  received.handOver('s', 'one');
  expect(await given()).toEqual([]);
  state.off = false;
  received.handOverAgain('s');
  expect(await given()).toEqual(['one']);
});

test('what has waited in a run that the user stops is done next, unless the session does nothing by itself', async () => {
  const { state, open, given } = sessionWithFolder();
  const { received, run } = open();
  received.handOver('s', 'one');
  await given();
  state.off = true;
  await run('stopped');
  // Handed over after the stop, but held back by the switch; it stays kept for the next round.
  expect(await given()).toEqual([]);
  state.off = false;
  await run('stopped');
  expect(await given()).toEqual(['one']);
  // Also when that has lasted over the end of the program.
  Object.assign(state, { off: true, againMs: 1 });
  // Opened while switched off, with a timer of 1 ms: the first attempt gives nothing, and only the
  // timer can bring the prompt later.
  const { received: next } = open();
  state.off = false;
  await expect.poll(given).toContain('one');
  // Once it is recorded nothing waits any more, and the timer stops itself at its next look.
  next.recorded('s', 'one');
});
