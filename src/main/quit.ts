import type { Shell } from './desktop/shell.ts';
import type { EngineHost } from './engine/engine-host.ts';
import type { Log } from './log.ts';

const sessionEndWait = 800;

export type QuitDeps = {
  shell: Pick<Shell, 'onQuitRequest' | 'onQuit' | 'quit' | 'exit'>;
  engine: Pick<EngineHost, 'endDispatch' | 'stop'>;
  /** Both end their programs in the background. */
  commands: { stopAll(): void };
  terminals: { stopAll(): void };
  log: Log;
};

/**
 * Holds every request to quit until the engine has ended its work, then quits.
 * Gives the handler for the end of the user's session, which leaves no time for that.
 */
export function prepareQuit({ shell, engine, commands, terminals, log }: QuitDeps): {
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

  async function cleanUp() {
    state = 'cleaning';
    const since = performance.now();
    commands.stopAll();
    await engine.endDispatch(true);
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
      await engine.endDispatch(true, sessionEndWait);
      engine.stop();
      shell.exit(0);
    },
  };
}
