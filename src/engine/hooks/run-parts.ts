import { localDate } from '../../shared/text/local-date.ts';
import type { FireHook } from '../runs/fire.ts';
import type { RunPart } from '../runs/parts.ts';
import type { RunState } from '../runs/run-state.ts';
import type { HookEvent } from '../settings/engine-settings.ts';

/** The hooks of a conversation's first run. What they say goes with the first message, as long as there are any. */
export const sessionStartHooks = (fireHook: FireHook): RunPart => ({
  join: run => ({
    beforePrompt: async ({ resendOf, prompt }) => {
      if (!run.hooks.has('SessionStart')) return;
      const { session } = run;
      const { messages, meta, store } = session;
      if (messages.length === (resendOf === undefined ? 0 : 1)) {
        const { context } = await fireHook(run, 'SessionStart', { source: 'startup' });
        // With the prompt in the conversation they would not be asked again.
        if (run.abort.signal.aborted && resendOf === undefined) refuse(run, prompt, promptStoppedText);
        // It may speak of today, and the conversation may go on for weeks.
        const date = localDate(new Date());
        const text = context && `<session-start-hook date="${date}">\n${context}\n</session-start-hook>`;
        if (text !== session.startSaid) store.append(meta.id, { type: 'start_said', text });
        session.startSaid = text;
      }
      run.startContext = session.startSaid;
    },
  }),
});

export const stopHookPrefix = 'stop hook: ';

/** Why a prompt must not go into the conversation; null if it may. A hook that was stopped might have refused it. */
export async function promptRefusal(
  fireHook: FireHook,
  run: RunState,
  prompt: string,
): Promise<string | null> {
  if (!run.hooks.has('UserPromptSubmit')) return null;
  const { blocked, reason } = await fireHook(run, 'UserPromptSubmit', { prompt });
  if (blocked) return reason;
  return run.abort.signal.aborted ? promptStoppedText : null;
}

/** It was no hook that has refused the prompt. */
export const promptStoppedText = '확인이 끝나기 전에 실행을 멈췄습니다';
export const promptBlockedText = (reason: string) => `prompt blocked by hook: ${reason}`;

function refuse(run: RunState, prompt: string, reason: string): never {
  run.parts.tell('promptBlocked', prompt, reason);
  throw new Error(reason === promptStoppedText ? reason : promptBlockedText(reason));
}

/** In a row, while the model does nothing but talk: it cannot do what the hook wants. */
const mostRefusedStops = 5;
const stopAnywayText = (event: HookEvent) =>
  `${event} hook이 ${mostRefusedStops}번 잇달아 끝내지 못하게 했지만 에이전트가 그동안 한 일이 없어, 더 묻지 않고 마칩니다`;

/** The hooks that may refuse a prompt, and those that may send the model on when it would stop. */
export const promptHooks = (
  fireHook: FireHook,
  say: (sessionId: string, text: string) => void,
  atStop: 'Stop' | 'SubagentStop' = 'Stop',
): RunPart => ({
  join: run => {
    let refusedStops = 0;
    return {
      beforePrompt: async ({ resendOf, prompt }) => {
        if (resendOf !== undefined) return;
        const refusal = await promptRefusal(fireHook, run, prompt);
        if (refusal !== null) refuse(run, prompt, refusal);
      },
      calling: () => {
        refusedStops = 0;
      },
      atStop: async () => {
        const fire = () => fireHook(run, atStop);
        const { blocked, reason } = await (run.hooks.has(atStop)
          ? run.session.seen.throughHook(fire)
          : fire());
        if (!blocked) return null;
        refusedStops += 1;
        const text = `${stopHookPrefix}${reason}`;
        if (refusedStops < mostRefusedStops) return { text, event: { kind: 'queued_prompt', text } };
        if (refusedStops === mostRefusedStops) say(run.hooks.sessionId, stopAnywayText(atStop));
        return null;
      },
    };
  },
});
