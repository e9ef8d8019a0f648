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
  /** Hears that the application ends now, and whether it does so in peace. */
  atEnd(inPeace: boolean): void;
  log: Log;
};

/**
 * Holds every request to quit until the engine has ended its work, then quits.
 * Gives the handler for the end of the user's session, which leaves no time for that.
 */
export function prepareQuit({ shell, engine, account, commands, terminals, atEnd, log }: QuitDeps): {
  sessionEnd(): Promise<void>;
  /** Ends all work without ending the application. Nothing holds the quit that has to follow. */
  endWork(): Promise<void>;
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
    atEnd(true);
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

  function settled() {
    state = 'cleaning';
    commands.stopAll();
    return Promise.all([engine.endDispatch(true), accountSettled(accountWait)]);
  }

  async function cleanUp() {
    const since = performance.now();
    await settled();
    if (state !== 'cleaning') return;
    log('cleaned up before quit', Math.round(performance.now() - since));
    state = 'prepared';
    shell.quit();
  }

  return {
    async endWork() {
      await settled();
      if (state === 'cleaning') state = 'prepared';
      stopPrograms();
      engine.stop();
    },
    async sessionEnd() {
      if (state === 'sessionEnding') return;
      state = 'sessionEnding';
      log('session end');
      stopPrograms();
      await Promise.all([engine.endDispatch(true, sessionEndWait), accountSettled(sessionEndWait)]);
      engine.stop();
      atEnd(false);
      shell.exit(0);
    },
  };
}
