import type { RunEvent } from '../../shared/messages/run-events.ts';
import type { RunPart } from '../runs/parts.ts';
import type { FolderSettings } from './folder-settings.ts';

/** Tells the user what is wrong with the settings that hold for a run, each thing once. */
export const settingsNews = (
  folders: FolderSettings,
  emit: (runId: string, event: RunEvent) => void,
): RunPart => ({
  join: run => ({
    beforePrompt: () => {
      for (const text of folders.news(run.session.meta.cwd)) emit(run.id, { kind: 'notice', text });
    },
  }),
});
