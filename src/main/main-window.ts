import { join } from 'node:path';
import type { Shell, ShellWindow } from './desktop/shell.ts';
import type { LaunchMark } from './launch-marks.ts';
import type { Log } from './log.ts';

/** The page's own background, so that the window does not flash before the page paints. */
const background = '#101216';

export type MainWindowDeps = {
  shell: Pick<Shell, 'createWindow' | 'openExternal'>;
  programFolder: string;
  log: Log;
  mark(name: LaunchMark): void;
  onLoaded(): void;
  onFocus(): void;
  onClosed(): void;
  onSessionEnd(): void;
};

/** Makes the one window and begins to load its page. */
export function createMainWindow(deps: MainWindowDeps): ShellWindow {
  const { shell, programFolder, log } = deps;
  const window = shell.createWindow({
    title: 'oru',
    width: 1280,
    height: 800,
    minWidth: 900,
    minHeight: 560,
    background,
    pageFolder: join(programFolder, 'page'),
    page: 'page.html',
    bridge: join(programFolder, 'bridge.js'),
  });
  window.on('readyToShow', () => {
    window.show();
    deps.mark('readyToShow');
  });
  window.on('loaded', deps.onLoaded);
  window.on('focus', () => {
    window.flash(false);
    deps.onFocus();
  });
  window.on('closed', deps.onClosed);
  window.on('sessionEnd', deps.onSessionEnd);
  window.on('consoleError', (message, line) => log('renderer error', message.slice(0, 300), line));
  window.on('pageGone', reason => log('renderer gone', reason));
  window.on('openWindow', address => {
    if (!/^https?:\/\//i.test(address)) return;
    shell.openExternal(address).catch(error => log('link not opened', error));
  });
  window.load().catch(error => log('page load failed', error));
  return window;
}
