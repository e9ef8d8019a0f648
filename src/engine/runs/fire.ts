import type { RunEvent } from '../../shared/messages/run-events.ts';
import { type HookResult, noHookResult } from '../hooks/result.ts';
import type { HookEvent } from '../settings/engine-settings.ts';
import type { RunState } from './run-state.ts';

const noBashText =
  'hook을 실행할 bash를 찾지 못해 hook이 실행되지 않았습니다. Git for Windows를 설치하거나 bash.exe를 PATH에 두세요';

export type FireHook = (
  run: RunState,
  event: HookEvent,
  input?: object,
  target?: string,
) => Promise<HookResult>;

/** Fires the hooks of a run's event; the user hears once in a run that they cannot run. */
export function hookFirer(emit: (runId: string, event: RunEvent) => void): FireHook {
  return async (run, event, input = {}, target = '') => {
    const { hooks } = run;
    if (!hooks.has(event)) return noHookResult();
    if (!hooks.hasShell && !run.bashSaid) {
      run.bashSaid = true;
      emit(run.id, { kind: 'notice', text: noBashText });
    }
    return hooks.fire(event, input, target, run.abort.signal);
  };
}
