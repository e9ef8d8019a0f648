import { messageOf } from '../../shared/errors.ts';
import type { RunEvent } from '../../shared/messages/run-events.ts';
import type { RunPart } from '../runs/parts.ts';
import { makeFirstMessage } from './first-message/first-message.ts';
import type { AutoMemory } from './memory/auto-memory.ts';

/** What the model knows of the folder before it begins, and what later sessions will know of this one. */
export const contextPart = (
  dataDir: string,
  memory: AutoMemory,
  emit: (runId: string, event: RunEvent) => void,
): RunPart => ({
  join: run => {
    const { session, settings } = run;
    const { id, cwd } = session.meta;
    return {
      afterPrompt: async () => {
        if (session.firstMessage !== null) return;
        const { text, notice } = await makeFirstMessage({
          folder: cwd,
          dataDir,
          sessionId: id,
          autoMemory: settings.autoMemory,
          readDenied: path => run.checker!.readDenied(path),
        });
        session.firstMessage = text;
        if (notice) emit(run.id, { kind: 'notice', text: notice });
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
