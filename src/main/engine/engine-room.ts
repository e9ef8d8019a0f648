import type { PageAnswers } from '../bridge/page-answers.ts';
import type { HostCommands } from '../commands/host-commands.ts';
import type { HostDeps } from '../deps.ts';
import { memorySecretStore } from '../secret-store.ts';
import { CredentialStore } from '../windows/credential-store.ts';
import { EngineHost, type EngineHostOptions } from './engine-host.ts';
import { type AccountServices, engineServices } from './engine-services.ts';
import { ImageRelay } from './image-relay.ts';
import { outputLog } from './output-log.ts';
import { PageRuns } from './page-runs.ts';

export type EngineRoomDeps = HostDeps &
  AccountServices &
  Pick<EngineHostOptions, 'onConnection' | 'onAgentActs'> & {
    commands: Pick<HostCommands, 'start' | 'stop' | 'stopAll'>;
  };

export type EngineRoom = {
  engine: EngineHost;
  answers: PageAnswers<'engine.request' | 'images.prepped'>;
  /** The page that was to prepare images is gone. */
  dropImages(): void;
  /** Nobody else can answer the questions of the runs that the page showed, or stop them. */
  cancelPageRuns(): void;
};

/** The engine with everything that the host does for it, but for the account. */
export function engineRoom(deps: EngineRoomDeps): EngineRoom {
  const { shell, dataDir, log, mark, sendToWindow, commands } = deps;
  const images = new ImageRelay((...request) => sendToWindow('images.onPrep', ...request));
  const pageRuns = new PageRuns();
  const logOutput = outputLog(log, mark);
  const engine: EngineHost = new EngineHost(
    {
      ...deps,
      ...engineServices({
        dataDir,
        secrets: process.platform === 'win32' ? new CredentialStore() : memorySecretStore(),
        prepareImage: (data, bug) => images.prepare(data, bug),
        moveToTrash: path => shell.moveToTrash(path),
        log,
      }),
      home: shell.home,
      appVersion: shell.version,
      devModels: !shell.packaged || process.env.ORU_WINDOWS_DEV_MODELS === '1',
      onState: state => {
        // Nobody waits for their results any more, and only the engine could stop those that run unseen.
        if (state.kind === 'stopped') commands.stopAll();
        sendToWindow('engine.onState', state);
      },
      onOutput: output => {
        logOutput(output);
        pageRuns.follow(output);
        sendToWindow('engine.onOutput', output);
      },
      onCommand: order => commands.start(order, engine),
      onCommandStop: id => commands.stop(id),
    },
    (program, serviceName) => shell.fork(program, serviceName),
  );
  return {
    engine,
    answers: {
      'engine.request': request => {
        if (!engine.request(request)) log('engine request dropped');
      },
      'images.prepped': (id, image, error) => images.prepared(id, image, error),
    },
    dropImages: () => images.drop(),
    cancelPageRuns() {
      for (const runId of pageRuns.live) engine.request({ type: 'run.cancel', runId });
    },
  };
}
