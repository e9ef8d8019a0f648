/*
 * Follows the engine's outputs with a cursor and turns remote inputs into runs. With no run going,
 * an input starts one; otherwise it joins that run's queue, and what is left there at the end
 * starts the next.
 */
import type { WaitingPrompt } from '../src/shared/messages/fields.ts';
import type { TestEngine } from './engine.ts';
import { waiting } from './waiting.ts';

/** Does with prompts that nobody typed what the page does: one run of the session after the other, and nothing is dropped. */
export function servePrompts(engine: TestEngine, sessionId: string): { busy(): boolean } {
  let runId: string | null = null;
  let queued: WaitingPrompt[] = [];
  let at = 0;
  const start = ([first, ...rest]: WaitingPrompt[]) => {
    if (first) runId = engine.run(sessionId, first.text, { queued: rest }).id;
  };
  const serve = () => {
    for (const output of engine.outputs.slice(at)) {
      at += 1;
      if (output.type === 'remote.input') {
        const prompt = waiting(output.text);
        if (runId === null) start([prompt]);
        else engine.controller.handle({ type: 'run.queue', runId, op: 'add', ...prompt });
      } else if (output.type === 'run.event' && output.runId === runId) {
        if (output.event.kind === 'queue') queued = output.event.items;
        if (output.event.kind !== 'done') continue;
        runId = null;
        // `splice` empties the list as it hands it over: from [b, c], b is run and c is queued
        // behind it.
        start(queued.splice(0));
      }
    }
  };
  void (async () => {
    for (;;) {
      await engine.until(() => engine.outputs.length > at);
      serve();
    }
  })().catch(() => {});
  // Unread outputs count as busy, since they may still start a run.
  return { busy: () => runId !== null || engine.outputs.length > at };
}
