import { join } from 'node:path';
import type { PathsOfKind, Pushed } from '../shared/messages/desktop-api.ts';
import { handlePageMessages } from './bridge/handlers.ts';
import { HostCommands } from './commands/host-commands.ts';
import { spawnTerminal } from './commands/pseudo-terminal.ts';
import { ShellTerminals } from './commands/shell-terminals.ts';
import type { Shell, ShellWindow } from './desktop/shell.ts';
import { EngineHost } from './engine/engine-host.ts';
import { engineServices } from './engine/engine-services.ts';
import { ImageRelay } from './engine/image-relay.ts';
import { outputLog } from './engine/output-log.ts';
import { PageRuns } from './engine/page-runs.ts';
import { launchMarks } from './launch-marks.ts';
import { hostLog, openHostLog } from './log.ts';
import { createMainWindow } from './main-window.ts';
import { prepareQuit } from './quit.ts';
import { memorySecretStore } from './secret-store.ts';
import { CredentialStore } from './windows/credential-store.ts';
import { type AppJob, enterAppJob } from './windows/job-objects.ts';

/** Brings up the host's services in their order. The engine, the bridge and the page lie in `programFolder`. */
export async function startHost(shell: Shell, programFolder: string): Promise<void> {
  let window: ShellWindow | null = null;
  if (!(await shell.lockSingleInstance(() => window?.bringToFront()))) {
    shell.exit(0);
    return;
  }
  const dataDir = join(shell.appData, 'oru-windows');
  const logFile = openHostLog(dataDir);
  const appJob = process.platform === 'win32' ? enterJob() : null;
  hostLog('start', { version: shell.version, arch: process.arch, pid: process.pid, log: logFile });
  const marks = launchMarks(
    () => performance.now(),
    times => hostLog('launch', times),
  );

  /** False when there is no window to show it in. */
  function sendToWindow<P extends PathsOfKind<'listener'>>(path: P, ...values: Pushed<P>): boolean {
    if (!window || window.destroyed) return false;
    window.send(path, ...values);
    return true;
  }

  const logOutput = outputLog(hostLog, marks.mark);
  const pageRuns = new PageRuns();
  const commands = new HostCommands({
    homedir: shell.home,
    log: hostLog,
    show: event => {
      sendToWindow('agent.onView', event);
      if (event.kind === 'waiting' && event.waiting && window?.focused === false) window.flash(true);
    },
    engine: () => engine,
  });
  const terminals = new ShellTerminals({
    spawn: spawnTerminal,
    env: process.env,
    homedir: shell.home,
    log: hostLog,
    data: (id, data) => sendToWindow('terminal.onData', { id, data }),
    exit: (id, exitCode) => sendToWindow('terminal.onExit', { id, exitCode }),
  });
  const images = new ImageRelay((...request) => sendToWindow('images.onPrep', ...request));
  const engine = new EngineHost(
    {
      ...engineServices({
        dataDir,
        secrets: process.platform === 'win32' ? new CredentialStore() : memorySecretStore(),
        prepareImage: (data, bug) => images.prepare(data, bug),
        moveToTrash: path => shell.moveToTrash(path),
        log: hostLog,
      }),
      dataDir,
      home: shell.home,
      appVersion: shell.version,
      devModels: !shell.packaged || process.env.ORU_WINDOWS_DEV_MODELS === '1',
      log: hostLog,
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
      onCommand: order => commands.start(order),
      onCommandStop: id => commands.stop(id),
    },
    (program, serviceName) => shell.fork(program, serviceName),
  );
  const quit = prepareQuit({ shell, engine, commands, terminals, log: hostLog });
  // The engine's connections may have died unnoticed while the machine or the window was away.
  const kickNetwork = () => engine.request({ type: 'connection.retry' });

  chooseInterfaceLanguage(shell);
  await shell.whenReady();
  marks.mark('whenReady');
  shell.onResume(kickNetwork);
  handlePageMessages({
    shell,
    dataDir,
    engine,
    agent: commands.agent,
    terminals,
    images,
    terminalData: (id, data) => sendToWindow('terminal.onData', { id, data }),
    jobObject: appJob !== null,
    log: hostLog,
    isMainWindowSender: sender => window !== null && !window.destroyed && sender.window === window,
  });
  let loadedBefore = false;
  window = createMainWindow({
    shell,
    programFolder,
    log: hostLog,
    mark: marks.mark,
    onLoaded: () => {
      images.drop();
      // A page that begins anew knows nothing of what the one before it has begun.
      if (loadedBefore) {
        terminals.stopAll();
        for (const runId of pageRuns.live) engine.request({ type: 'run.cancel', runId });
      }
      loadedBefore = true;
      sendToWindow('engine.onState', engine.current());
    },
    onFocus: kickNetwork,
    onClosed: () => {
      window = null;
      images.drop();
      commands.stopAll();
      terminals.stopAll();
      shell.quit();
    },
    onSessionEnd: quit.sessionEnd,
  });
  engine.start(programFolder);
}

/** What the host starts is to end with it, also when it crashes. */
function enterJob(): AppJob | null {
  try {
    const job = enterAppJob();
    hostLog('job object on', { wasInJob: job.wasInJob });
    return job;
  } catch (error) {
    hostLog('job object failed, continuing without it', error);
    return null;
  }
}

/** Only the web engine's built-in texts follow this choice; the page is Korean. */
function chooseInterfaceLanguage(shell: Shell) {
  let languages: string[] = [];
  try {
    languages = shell.preferredLanguages();
  } catch (error) {
    hostLog('system languages unread', error);
  }
  const english = /^en(?:$|[-_])/i.test(languages[0]?.trim() ?? '');
  const language = english ? 'en-US' : 'ko';
  shell.setInterfaceLanguage(language);
  hostLog('ui language', languages.slice(0, 3), language);
}
