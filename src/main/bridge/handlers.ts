import type { MemberOf, PathsOfKind } from '../../shared/messages/desktop-api.ts';
import type { EngineHost } from '../engine-host.ts';
import type { Log } from '../log.ts';
import type { PageSender, Shell } from '../shell/shell.ts';

export type PageServices = {
  shell: Shell;
  engine: Pick<EngineHost, 'request'>;
  log: Log;
  /** False for a page in the browser pane and every other one but the main window's. */
  isMainWindowSender(sender: PageSender): boolean;
};

// What comes from the page is not yet checked, whatever the type of the member says.
type CallHandlers = { [P in PathsOfKind<'call'>]: (...args: unknown[]) => ReturnType<MemberOf<P>> };
type SendHandlers = { [P in PathsOfKind<'send'>]: (...args: unknown[]) => void };

/** Answers every member of the page's API object. Other senders change nothing and get null. */
export function handlePageMessages({ shell, engine, log, isMainWindowSender }: PageServices): void {
  const calls: CallHandlers = {
    appInfo: async () => ({
      version: shell.version,
      arch: process.arch,
      platform: process.platform,
      jobObject: false,
    }),
    newSessionFolder: () =>
      shell.pickFolder({ title: '세션에서 작업할 폴더를 고르세요', buttonLabel: '선택' }),
  };
  const sends: SendHandlers = {
    'engine.request': request => {
      if (!engine.request(request)) log('engine request dropped');
    },
  };
  for (const [path, answer] of Object.entries(calls)) {
    shell.handleCall(path, (sender, args) => (isMainWindowSender(sender) ? answer(...args) : null));
  }
  for (const [path, handle] of Object.entries(sends)) {
    shell.handleSend(path, (sender, args) => {
      if (isMainWindowSender(sender)) handle(...args);
    });
  }
}
