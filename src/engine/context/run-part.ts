import { autoMemoryDir } from '../../node/memory-folder.ts';
import { messageOf } from '../../shared/errors.ts';
import type { RunEvent } from '../../shared/messages/run-events.ts';
import { localDate } from '../../shared/text/local-date.ts';
import { hearerOf, privateServiceOf } from '../models/catalog/models-view.ts';
import type { RunPart } from '../runs/parts.ts';
import type { SessionState } from '../sessions/state.ts';
import { makeFirstMessage } from './first-message/first-message.ts';
import { type AutoMemory, namesDeleted, nobody } from './memory/auto-memory.ts';

/** A first message with the memory in it, and the day that it speaks of. */
type Made = { text: string; memory: string | null; day: string };

/**
 * Those of each session, by the service that hears them; null while the memory is off. Whoever changes the model and
 * back goes on with the same one: its service has it in a cache.
 */
const made = new WeakMap<SessionState, Map<string | null, Made>>();

/** What the model knows of the folder before it begins, and what later sessions will know of this one. */
export const contextPart = (
  dataDir: string,
  memory: AutoMemory,
  emit: (runId: string, event: RunEvent) => void,
): RunPart => ({
  join: run => {
    const { session, settings } = run;
    const { meta } = session;
    const { id, cwd } = meta;
    const { autoMemory } = settings;
    const service = hearerOf(run.model);
    const tellOfToday = async () => {
      const today = localDate(new Date());
      const messages = made.get(session) ?? new Map<string | null, Made>();
      made.set(session, messages);
      const hearer = autoMemory ? service : null;
      const known = messages.get(hearer);
      if (known?.day === today && !namesDeleted(known.memory ?? '', autoMemoryDir(dataDir, cwd))) {
        session.firstMessage = known.text;
        return;
      }
      const { text, memory, notice } = await makeFirstMessage({
        folder: cwd,
        dataDir,
        sessionId: id,
        autoMemory,
        service,
        readDenied: path => run.checker!.readDenied(path),
      });
      session.firstMessage = text;
      messages.set(hearer, { text, memory, day: today });
      if (notice) emit(run.id, { kind: 'notice', text: notice });
    };
    return {
      afterPrompt: tellOfToday,
      // A goal may go on for days. In the midst of its calls, services want all that came before to stay as it was.
      atStop: async () => {
        await tellOfToday();
        return null;
      },
      modelCalled: ({ firstPiece, answer }) => {
        // What nobody has answered stands in no digest.
        if (firstPiece === null && 'error' in answer) return;
        const { only_for: before } = meta;
        if (before === undefined && privateServiceOf(run.model) === null) return;
        // Only a summary made in place has no id: whoever else goes on with it has not heard what the digest tells.
        const isHeard = !before || before === service || session.messages[0]?.id;
        const hearer = isHeard ? service : nobody;
        if (before === hearer) return;
        meta.only_for = hearer;
        // The program may end before the run does.
        session.store.writeMeta(meta);
      },
      afterResult: async () => {
        if (!autoMemory) return;
        try {
          await memory.write(session);
        } catch (error) {
          emit(run.id, { kind: 'notice', text: `자동 메모리를 쓰지 못했습니다: ${messageOf(error)}` });
        }
      },
    };
  },
});
