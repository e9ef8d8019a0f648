/*
 * Starts a Chromium shell on the folder given as first argument, which holds the page, its bridge
 * and the child's script. The page reaches the shell through `shell` calls, and events of the
 * window and the child go to standard output as lines of words.
 */
import { join } from 'node:path';
import { createChromiumShell } from '../src/main/desktop/chromium.ts';
import type { ShellWindow, WindowEvents } from '../src/main/desktop/shell.ts';

/** A small host for the tests: its page may call every member of the shell. What happens is printed. */
const [folder = ''] = process.argv.slice(2);
const say = (...words: unknown[]) => console.log(words.join(' '));
const told: (keyof WindowEvents)[] = ['loaded', 'closed', 'openWindow', 'consoleError', 'pageGone'];

const shell = createChromiumShell({
  appData: folder,
  profile: join(folder, 'chromium'),
  version: '1.2.3',
  headless: true,
  debugPort: true,
});

async function main() {
  let window: ShellWindow | null = null;
  // Without the lock the process ends here, before there is a child or a window.
  if (!(await shell.lockSingleInstance(() => say('second')))) return shell.exit(0);
  await shell.whenReady();
  shell.onQuit(() => say('quit'));
  const child = shell.fork(join(folder, 'child.js'), 'oru-child');
  child.onMessage(record => say('child', (record as Map<string, string>).get('answer')));
  child.post(new Map([['answer', 'echoed']]));
  shell.handleCall('shell', ({ window: sender }, [member, ...args]) => {
    // `window` is null until `createWindow` has returned, so a caller is compared with the one
    // window made here.
    if (sender !== window) return 'foreign';
    const members = shell as unknown as { [member: string]: (...args: unknown[]) => unknown };
    return members[member as string]!(...args);
  });
  shell.handleSend('count', (_sender, [count]) => {
    // A count of 3 sends 0, 1 and 2, in that order.
    for (let index = 0; index < Number(count); index += 1) window?.send('number', index, { text: '가' });
  });
  window = shell.createWindow({
    title: 'oru',
    width: 1280,
    height: 800,
    minWidth: 900,
    minHeight: 560,
    background: '#000000',
    pageFolder: join(folder, 'page'),
    page: 'page.html',
    readPicture: async () => null,
    bridge: join(folder, 'bridge.js'),
  });
  // Listening starts before `load`, or 'loaded' could be missed.
  for (const event of told) window.on(event, (...args: unknown[]) => say(event, ...args));
  await window.load();
}

void main();
