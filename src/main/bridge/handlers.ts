/*
 * Routes messages from the page to the terminals, the agent's terminal, the engine, the image
 * relay and the list of trusted folders. Two tables hold one function per path, calls with an
 * answer and sends without, and the loops at the end register them with the shell. The sender is
 * checked only in those loops, and the arguments only in the functions themselves, so a new entry
 * must check its own arguments.
 */
import { join } from 'node:path';
import { forgetFolder, readTrusted } from '../../node/settings/trusted-folders.ts';
import { messageOf } from '../../shared/errors.ts';
import type { MemberOf, PathsOfKind } from '../../shared/messages/desktop-api.ts';
import type { PtyCommandRunner } from '../commands/pty-runner.ts';
import type { ShellTerminals } from '../commands/shell-terminals.ts';
import type { PageSender, Shell } from '../desktop/shell.ts';
import type { EngineHost } from '../engine/engine-host.ts';
import type { ImageRelay } from '../engine/image-relay.ts';
import type { Log } from '../log.ts';
import { chooseSessionFolder } from '../trust/new-session-folder.ts';
import { isTerminalId, startFolder, terminalSize } from './arguments.ts';

const maxTyped = 65_536;
const maxPathLength = 4_096;

export type PageServices = {
  shell: Shell;
  dataDir: string;
  engine: Pick<EngineHost, 'request'>;
  agent: Pick<PtyCommandRunner, 'write' | 'resize'>;
  terminals: ShellTerminals;
  images: Pick<ImageRelay, 'prepared'>;
  /** Shows text in a terminal of the page. */
  terminalData(id: number, data: string): void;
  jobObject: boolean;
  log: Log;
  /** False for a page in the browser pane and every other one but the main window's. */
  isMainWindowSender(sender: PageSender): boolean;
};

// What comes from the page is not yet checked, whatever the type of the member says.
type CallHandlers = { [P in PathsOfKind<'call'>]: (...args: unknown[]) => ReturnType<MemberOf<P>> };
type SendHandlers = { [P in PathsOfKind<'send'>]: (...args: unknown[]) => void };

/** Answers every member of the page's API object. Other senders change nothing and get an empty answer. */
export function handlePageMessages(services: PageServices): void {
  const { shell, dataDir, engine, agent, terminals, log, isMainWindowSender } = services;
  const trustedFile = join(dataDir, 'trusted_folders.json');
  const calls: CallHandlers = {
    appInfo: async () => ({
      version: shell.version,
      arch: process.arch,
      platform: process.platform,
      jobObject: services.jobObject,
    }),
    newSessionFolder: () => chooseSessionFolder(shell, trustedFile),
    'trust.list': async () => readTrusted(trustedFile),
    'trust.remove': async folder => {
      // Null is passed on just like a path of acceptable length; anything else leaves the file as
      // it is and is answered with the present list.
      const known = folder === null || (typeof folder === 'string' && folder.length <= maxPathLength);
      try {
        if (known) return forgetFolder(trustedFile, folder);
      } catch (error) {
        log('trusted folders not saved', error);
      }
      // Reached for an argument that was turned down and after an error while saving, so the page
      // gets what the file really holds.
      return readTrusted(trustedFile);
    },
  };
  // A refused sender gets an empty list from these paths, the kind of value they normally give;
  // the other calls answer null.
  const emptyLists = new Set<string>(['trust.list', 'trust.remove'] satisfies (keyof CallHandlers)[]);
  const sends: SendHandlers = {
    'engine.request': request => {
      if (!engine.request(request)) log('engine request dropped');
    },
    'images.prepped': (id, image, error) => services.images.prepared(id, image, error),
    'terminal.start': (id, columns, rows, folder) => {
      // Sizes are cut before use: 80.9 columns become 80 and 2000 become 1000, while 0 rows give
      // null and nothing starts.
      const size = terminalSize(columns, rows);
      if (!isTerminalId(id) || !size) return;
      // A folder that startFolder turns down becomes null, and the terminal still starts, in the
      // shell's own folder. An error goes to the log and is also written into that terminal, as a
      // send has no answer that could carry it.
      try {
        terminals.start(id, size, startFolder(folder));
      } catch (error) {
        log('terminal start failed', error);
        const problem = messageOf(error);
        services.terminalData(id, `\r\n[터미널을 시작하지 못했습니다: ${problem}]\r\n`);
      }
    },
    'terminal.input': (id, text) => {
      if (isTerminalId(id) && typeof text === 'string') terminals.write(id, text);
    },
    'terminal.resize': (id, columns, rows) => {
      const size = terminalSize(columns, rows);
      if (isTerminalId(id) && size) terminals.resize(id, size);
    },
    'terminal.stop': id => {
      if (isTerminalId(id)) terminals.stop(id);
    },
    'agent.input': (sessionId, text) => {
      // Text above the limit is dropped whole, not cut, so the agent never gets half of a paste.
      if (typeof sessionId !== 'string' || typeof text !== 'string' || text.length > maxTyped) return;
      agent.write(sessionId, text);
    },
    'agent.resize': (sessionId, columns, rows) => {
      const size = terminalSize(columns, rows);
      if (typeof sessionId === 'string' && size) agent.resize(sessionId, size.columns, size.rows);
    },
  };
  for (const [path, answer] of Object.entries(calls)) {
    const empty = emptyLists.has(path) ? [] : null;
    shell.handleCall(path, (sender, args) => (isMainWindowSender(sender) ? answer(...args) : empty));
  }
  for (const [path, handle] of Object.entries(sends)) {
    shell.handleSend(path, (sender, args) => {
      if (isMainWindowSender(sender)) handle(...args);
    });
  }
}
