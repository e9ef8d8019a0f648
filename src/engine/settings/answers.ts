import { setConfigKey } from '../../node/settings/edits.ts';
import { settingsFile } from '../../node/settings/paths.ts';
import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { PageRequest } from '../../shared/messages/page-requests.ts';
import type { Answers } from '../answers.ts';
import { savingProblem } from './saving.ts';
import { settingsView } from './settings-views.ts';

/** One setting was written, or could not be: `problem` says why. */
export type SettingChange = Omit<PageRequest<'settings.set'>, 'type'> & { problem: string | null };

export type SettingsAnswersDeps = {
  dataDir: string;
  managedFile: string | null;
  emit: (output: EngineOutput) => void;
  /** Rooms that have to do something about a change, in the order in which the page hears of it. */
  followers: ((change: SettingChange) => void)[];
};

export function settingsAnswers(deps: SettingsAnswersDeps): Answers<`settings.${'get' | 'set'}`> {
  const { dataDir, managedFile, emit, followers } = deps;
  const send = (folder: string | null, problem: string | null) =>
    emit(settingsView(dataDir, folder, managedFile, problem));
  return {
    'settings.get': ({ cwd }) => send(cwd, null),
    'settings.set': ({ cwd, key, value }) => {
      const problem = savingProblem(() => setConfigKey(settingsFile(dataDir), key, value));
      send(cwd, problem);
      for (const follow of followers) follow({ cwd, key, value, problem });
    },
  };
}
