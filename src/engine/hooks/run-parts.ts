import type { FireHook } from '../runs/fire.ts';
import type { RunPart } from '../runs/parts.ts';

/** The hooks of a conversation's first run. What they say goes with the first message. */
export const sessionStartHooks = (fireHook: FireHook): RunPart => ({
  join: run => ({
    beforePrompt: async ({ resendOf }) => {
      if (run.session.messages.length !== (resendOf === undefined ? 0 : 1)) return;
      run.startContext = (await fireHook(run, 'SessionStart', { source: 'startup' })).context;
    },
  }),
});

export const stopHookPrefix = 'stop hook: ';

/** The hooks that may refuse a prompt, and those that may send the model on when it would stop. */
export const promptHooks = (fireHook: FireHook, atStop: 'Stop' | 'SubagentStop' = 'Stop'): RunPart => ({
  join: run => ({
    beforePrompt: async ({ resendOf, prompt }) => {
      if (resendOf !== undefined) return;
      const { blocked, reason } = await fireHook(run, 'UserPromptSubmit', { prompt });
      if (!blocked) return;
      run.parts.tell('promptBlocked', prompt, reason);
      throw new Error(`prompt blocked by hook: ${reason}`);
    },
    atStop: async () => {
      const fire = () => fireHook(run, atStop);
      const { blocked, reason } = await (run.hooks.has(atStop) ? run.session.seen.throughHook(fire) : fire());
      const text = `${stopHookPrefix}${reason}`;
      return blocked ? { text, event: { kind: 'queued_prompt', text } } : null;
    },
  }),
});
