import type { Shell } from './desktop/shell.ts';
import type { EngineHost } from './engine/engine-host.ts';
import type { Log } from './log.ts';

const sessionEndWait = 800;
const accountWait = 2_000;

export type QuitDeps = {
  shell: Pick<Shell, 'onQuitRequest' | 'onQuit' | 'quit'>;
  engine: Pick<EngineHost, 'endDispatch' | 'stop'>;
  account: { settled(): Promise<void> };
  /** Both end their programs in the background. */
  commands: { stopAll(): void; settled(): Promise<void> };
  terminals: { stopAll(): void };
  /** Hears that the application ends now, and whether it does so in peace. */
  atEnd(inPeace: boolean): void;
  log: Log;
};

/** Holds every request to quit until the engine has ended its work, then quits. */
export function prepareQuit({ shell, engine, account, commands, terminals, atEnd, log }: QuitDeps): {
  /** The user's session ends, and this program with it as soon as this returns: nothing may be left for later. */
  sessionEnd(): void;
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

  function accountSettled() {
    return new Promise<void>(resolve => {
      const timer = setTimeout(resolve, accountWait);
      void account.settled().then(() => {
        clearTimeout(timer);
        resolve();
      });
    });
  }

  function settled() {
    state = 'cleaning';
    commands.stopAll();
    return Promise.all([engine.endDispatch(true), accountSettled(), commands.settled()]);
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
    sessionEnd() {
      if (state === 'sessionEnding') return;
      state = 'sessionEnding';
      log('session end');
      stopPrograms();
      engine.stop(sessionEndWait);
      atEnd(false);
    },
  };
}
