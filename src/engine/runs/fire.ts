import { bothEnds } from '../../shared/text/output-ends.ts';
import { type HookResult, noHookResult } from '../hooks/result.ts';
import type { HookRunner } from '../hooks/runner.ts';
import type { HookEvent } from '../settings/engine-settings.ts';

const noBashText =
  'hook을 실행할 bash를 찾지 못해 hook이 실행되지 않았습니다. Git for Windows를 설치하거나 bash.exe를 PATH에 두세요';

export type FireHook = (
  /** Or what else has hooks and can be stopped. */
  run: { hooks: HookRunner; abort: Pick<AbortController, 'signal'> },
  event: HookEvent,
  input?: object,
  target?: string,
) => Promise<HookResult>;

const failedText = (event: HookEvent, error: string) =>
  `${event} hook이 실패해서, 없는 것으로 치고 계속합니다: ${bothEnds(error, mostShown)}`;
/** Code points. */
const mostShown = 1_000;

/** Fires the hooks of a run's event. The user hears once in a run, and of its subagents with it, why one does nothing. */
export function hookFirer(say: (sessionId: string, text: string) => void): FireHook {
  return async (run, event, input = {}, target = '') => {
    const { hooks, abort } = run;
    if (!hooks.has(event)) return noHookResult();
    const result = await hooks.fire(event, input, target, abort.signal);
    if (abort.signal.aborted) return result;
    const failures = result.errors.map(({ cause, text }) => ({ cause, text: failedText(event, text) }));
    for (const { cause, text } of hooks.hasShell ? failures : [{ cause: 'no bash', text: noBashText }]) {
      if (!hooks.told.has(cause)) say(hooks.sessionId, text);
      hooks.told.add(cause);
    }
    return result;
  };
}
