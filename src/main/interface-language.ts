import type { Shell } from './desktop/shell.ts';
import type { Log } from './log.ts';

/** Only the web engine's built-in texts follow this choice; the page is Korean. */
export function chooseInterfaceLanguage(
  shell: Pick<Shell, 'preferredLanguages' | 'setInterfaceLanguage'>,
  log: Log,
): void {
  let languages: string[] = [];
  try {
    languages = shell.preferredLanguages();
  } catch (error) {
    log('system languages unread', error);
  }
  const english = /^en(?:$|[-_])/i.test(languages[0]?.trim() ?? '');
  const language = english ? 'en-US' : 'ko';
  shell.setInterfaceLanguage(language);
  log('ui language', languages.slice(0, 3), language);
}
