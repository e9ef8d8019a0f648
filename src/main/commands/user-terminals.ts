/*
 * Answers the page's terminal messages through one `ShellTerminals`, and sends output and exit
 * codes back to the window under the same ids. Values from the page are narrowed on the way: sizes
 * by `terminalSize`, folders by `startFolder`. A start that throws is logged and shown as text in
 * the terminal that it was meant for.
 */
import { isAbsolute } from 'node:path';
import { messageOf } from '../../shared/errors.ts';
import type { PageAnswers } from '../bridge/page-answers.ts';
import type { HostDeps } from '../deps.ts';
import { leaveHostJob } from '../windows/host-job.ts';
import { pagePace } from './page-pace.ts';
import { type SpawnTerminal, spawnTerminal, terminalSize } from './pseudo-terminal.ts';
import { ShellTerminals } from './shell-terminals.ts';

export type UserTerminals = {
  stopAll(): void;
  answers: PageAnswers<`terminal.${string}`>;
};

/** The user's own shells as the page shows them. */
export function userTerminals(
  {
    shell,
    log,
    sendToWindow,
    managed,
  }: Pick<HostDeps, 'shell' | 'log' | 'sendToWindow'> & { managed: { blocked: boolean } },
  spawn: SpawnTerminal = spawnForUser,
): UserTerminals {
  const terminals = new ShellTerminals({
    spawn,
    env: process.env,
    homedir: shell.home,
    log,
    data: (id, data) => sendToWindow('terminal.onData', { id, data }),
    exit: (id, exitCode) => sendToWindow('terminal.onExit', { id, exitCode }),
  });
  return {
    stopAll: () => terminals.stopAll(),
    answers: {
      'terminal.start': (id, columns, rows, folder) => {
        // Read at each start, so a change applies from the next one; shells that already run are
        // not touched here.
        if (managed.blocked) return;
        try {
          terminals.start(id, terminalSize(columns, rows), startFolder(folder));
        } catch (error) {
          log('terminal start failed', error);
          const data = `\r\n[터미널을 시작하지 못했습니다: ${messageOf(error)}]\r\n`;
          sendToWindow('terminal.onData', { id, data });
        }
      },
      'terminal.input': (id, text) => terminals.write(id, text),
      'terminal.resize': (id, columns, rows) => terminals.resize(id, terminalSize(columns, rows)),
      'terminal.stop': id => terminals.stop(id),
      'terminal.drew': length => pagePace.drew(length),
    },
  };
}

/** What is opened from such a shell must not end with the host. The shell itself ends with its terminal. */
export const spawnForUser: SpawnTerminal = (...launch) => {
  // Must come before the spawn, since a Windows process gets its job when it is created. The
  // `finally` brings the host back even when the spawn throws.
  const back = leaveHostJob();
  try {
    return spawnTerminal(...launch);
  } finally {
    back();
  }
};

const maxPathLength = 4_096;

/** Null stands for the shell's own folder. */
function startFolder(folder: unknown): string | null {
  if (typeof folder !== 'string' || folder.length > maxPathLength || folder.includes('\0')) return null;
  // Windows paths need a drive and a separator: `C:\work` passes, while `C:work` and
  // `\\server\share` give null.
  const rooted = process.platform === 'win32' ? /^[a-z]:[\\/]/i.test(folder) : isAbsolute(folder);
  // Only a whole segment counts: `/tmp/../etc` gives null, `/tmp/a..b` passes.
  return rooted && !folder.split(/[\\/]/).includes('..') ? folder : null;
}
