import { autoMemoryDir } from '../../node/memory-folder.ts';
import { messageOf } from '../../shared/errors.ts';
import type { RunEvent } from '../../shared/messages/run-events.ts';
import type { RunPart } from '../runs/parts.ts';
import { makeFirstMessage } from './first-message/first-message.ts';
import { writeAutoMemory } from './memory/auto-memory.ts';
import { transcriptRecords } from './memory/transcript-stream.ts';

/** What the model knows of the folder before it begins, and what later sessions will know of this one. */
export const contextPart = (dataDir: string, emit: (runId: string, event: RunEvent) => void): RunPart => ({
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
          const records = transcriptRecords(session.store.transcriptFile(id));
          await writeAutoMemory(id, cwd, records, autoMemoryDir(dataDir, cwd));
        } catch (error) {
          emit(run.id, { kind: 'notice', text: `자동 메모리를 쓰지 못했습니다: ${messageOf(error)}` });
        }
      },
    };
  },
});
