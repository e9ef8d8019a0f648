import { type Preferences, uiPrefsDefaults } from '../../shared/settings/preferences.ts';
import type { PageAnswers } from '../bridge/page-answers.ts';
import type { HostDeps } from '../deps.ts';
import { preferencesFile, readPreferencesFile, writePreferencesFile } from './file.ts';
import { normalizePreferences } from './normalize.ts';

/** What the window remembers for its user. The file is read once; after that only the host writes it. */
export class WindowPreferences {
  readonly answers: PageAnswers<`prefs.${string}`> = {
    'prefs.get': async () => this.current,
    'prefs.set': async changes => {
      this.save(normalizePreferences(this.current, changes));
      return this.current;
    },
  };
  private readonly file: string;
  private readonly log: HostDeps['log'];
  private current: Preferences;

  constructor({ dataDir, log }: Pick<HostDeps, 'dataDir' | 'log'>) {
    this.file = preferencesFile(dataDir);
    this.log = log;
    this.current = normalizePreferences(uiPrefsDefaults, this.read());
    const { terminalWidth, browserWidth } = this.current;
    log('panes', { terminalWidth, browserWidth });
  }

  /** The next start shows the session again that is shown now. */
  resumeShownSession(): void {
    this.save({ ...this.current, resumeSession: this.current.openSession });
  }

  private read(): unknown {
    try {
      return readPreferencesFile(this.file);
    } catch (error) {
      this.log('preferences unread, starting with the defaults', error);
      return null;
    }
  }

  /** What could not be saved does not hold either, and the page sees that. */
  private save(preferences: Preferences): void {
    try {
      writePreferencesFile(this.file, preferences);
      this.current = preferences;
    } catch (error) {
      this.log('preferences save failed', error);
    }
  }
}
