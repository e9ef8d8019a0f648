import { messageOf } from '../../shared/errors.ts';
import type { RunEvent } from '../../shared/messages/run-events.ts';
import { localDate } from '../../shared/text/local-date.ts';
import type { RunPart } from '../runs/parts.ts';
import type { SessionState } from '../sessions/state.ts';
import { makeFirstMessage } from './first-message/first-message.ts';
import type { AutoMemory } from './memory/auto-memory.ts';

/** The day that the first message of a session speaks of. */
const days = new WeakMap<SessionState, string>();

/** What the model knows of the folder before it begins, and what later sessions will know of this one. */
export const contextPart = (
  dataDir: string,
  memory: AutoMemory,
  emit: (runId: string, event: RunEvent) => void,
): RunPart => ({
  join: run => {
    const { session, settings } = run;
    const { id, cwd } = session.meta;
    const tellOfToday = async () => {
      const today = localDate(new Date());
      if (session.firstMessage !== null && days.get(session) === today) return;
      const { text, notice } = await makeFirstMessage({
        folder: cwd,
        dataDir,
        sessionId: id,
        autoMemory: settings.autoMemory,
        readDenied: path => run.checker!.readDenied(path),
      });
      session.firstMessage = text;
      days.set(session, today);
      if (notice) emit(run.id, { kind: 'notice', text: notice });
    };
    return {
      afterPrompt: tellOfToday,
      // A goal may go on for days. In the midst of its calls, services want all that came before to stay as it was.
      atStop: async () => {
        await tellOfToday();
        return null;
      },
      afterResult: async () => {
        if (!settings.autoMemory) return;
        try {
          await memory.write(session);
        } catch (error) {
          emit(run.id, { kind: 'notice', text: `자동 메모리를 쓰지 못했습니다: ${messageOf(error)}` });
        }
      },
    };
  },
});
