import type { DesktopApi } from '../shared/messages/desktop-api.ts';
import type { PageFacts } from './facts.ts';
import type { OutputHandlers } from './outputs.ts';

/** Keeps the page told of the settings that hold in the shown session's folder. */
export function shownSettings(
  request: DesktopApi['engine']['request'],
  { engine, shown, settings }: PageFacts,
): OutputHandlers<'settings.view'> {
  const ask = () => {
    if (engine.value === 'ready') request({ type: 'settings.get', cwd: shown.value.folder });
  };
  let { folder } = shown.value;
  shown.follow(now => {
    if (now.folder === folder) return;
    folder = now.folder;
    ask();
  });
  engine.follow(ask);
  return {
    'settings.view': ({ view: { cwd, rows } }) => {
      // Something may have been changed that holds here, too.
      if (cwd !== shown.value.folder) ask();
      else settings.set(Object.fromEntries(rows.map(({ key, value }) => [key.join('.'), value])));
    },
  };
}
