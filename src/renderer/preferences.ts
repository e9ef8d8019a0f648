import type { DesktopApi } from '../shared/messages/desktop-api.ts';
import { type Preferences, uiPrefsDefaults } from '../shared/settings/preferences.ts';
import type { PageFacts } from './facts.ts';

export type PagePreferences = {
  /** What the window remembered when it was opened. */
  loaded: Promise<Preferences>;
  /** The session to show once, after the application has restarted itself. */
  resumed: Promise<string | null>;
  /** What the host makes of the changes holds from then on. */
  save(changes: Partial<Preferences>): void;
};

/** What the window remembers for its user, kept by the host and followed by the rooms. */
export function pagePreferences(
  api: DesktopApi['prefs'],
  { preferences, shown }: PageFacts,
): PagePreferences {
  const loaded = api.get().then(known => known ?? { ...uiPrefsDefaults });
  const save = (changes: Partial<Preferences>) =>
    void api.set(changes).then(known => known && preferences.set(known));
  const resumed = loaded.then(known => {
    // A later reload of the page must not open it again.
    if (known.resumeSession !== null) save({ resumeSession: null });
    return known.resumeSession;
  });
  void loaded.then(known => {
    preferences.set(known);
    let saved = known.openSession;
    shown.follow(({ id }) => {
      if (id === null || id === saved) return;
      saved = id;
      save({ openSession: id });
    });
  });
  return { loaded, resumed, save };
}
