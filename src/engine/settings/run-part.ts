import type { RunEvent } from '../../shared/messages/run-events.ts';
import type { RunPart } from '../runs/parts.ts';
import type { FolderSettings } from './folder-settings.ts';

/**
 * Tells the user what is wrong with the settings that hold for a run, each thing once. Of what he has not agreed to
 * `ask` tells him, who may never look into the run's own session.
 */
export const settingsNews = (
  folders: FolderSettings,
  emit: (runId: string, event: RunEvent) => void,
  ask: (sessionId: string, folder: string, text: string) => void,
): RunPart => ({
  join: run => ({
    beforePrompt: () => {
      const { id, cwd } = run.session.meta;
      folders.runs(cwd);
      for (const text of folders.news(cwd)) emit(run.id, { kind: 'notice', text });
      const question = folders.unagreedNews(cwd);
      if (question !== null) ask(id, cwd, question);
    },
  }),
});
