import type { Shell } from './desktop/shell.ts';
import type { EngineHost } from './engine/engine-host.ts';
import type { Log } from './log.ts';

const sessionEndWait = 800;
const accountWait = 2_000;

export type QuitDeps = {
  shell: Pick<Shell, 'onQuitRequest' | 'onQuit' | 'quit' | 'exit'>;
  engine: Pick<EngineHost, 'endDispatch' | 'stop'>;
  account: { settled(): Promise<void> };
  /** Both end their programs in the background. */
  commands: { stopAll(): void };
  terminals: { stopAll(): void };
  log: Log;
};

/**
 * Holds every request to quit until the engine has ended its work, then quits.
 * Gives the handler for the end of the user's session, which leaves no time for that.
 */
export function prepareQuit({ shell, engine, account, commands, terminals, log }: QuitDeps): {
  sessionEnd(): Promise<void>;
} {
  let state: 'running' | 'cleaning' | 'prepared' | 'sessionEnding' = 'running';

  shell.onQuitRequest(hold => {
    if (state === 'prepared' || state === 'sessionEnding') return;
    hold();
    if (state === 'running') void cleanUp();
  });
  shell.onQuit(() => {
    log('quit');
    stopPrograms();
    engine.stop();
  });

  function stopPrograms() {
    commands.stopAll();
    terminals.stopAll();
  }

  function accountSettled(waitMs: number) {
    return new Promise<void>(resolve => {
      const timer = setTimeout(resolve, waitMs);
      void account.settled().then(() => {
        clearTimeout(timer);
        resolve();
      });
    });
  }

  async function cleanUp() {
    state = 'cleaning';
    const since = performance.now();
    commands.stopAll();
    await Promise.all([engine.endDispatch(true), accountSettled(accountWait)]);
    if (state !== 'cleaning') return;
    log('cleaned up before quit', Math.round(performance.now() - since));
    state = 'prepared';
    shell.quit();
  }

  return {
    async sessionEnd() {
      if (state === 'sessionEnding') return;
      state = 'sessionEnding';
      log('session end');
      stopPrograms();
      await Promise.all([engine.endDispatch(true, sessionEndWait), accountSettled(sessionEndWait)]);
      engine.stop();
      shell.exit(0);
    },
  };
}
