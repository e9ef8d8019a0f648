import { hostname } from 'node:os';
import { join } from 'node:path';
import { accountRoom } from './account/account-room.ts';
import { factAnswers } from './app-facts.ts';
import { answerPage } from './bridge/page-answers.ts';
import { HostCommands } from './commands/host-commands.ts';
import { userTerminals } from './commands/user-terminals.ts';
import type { HostDeps } from './deps.ts';
import type { Shell } from './desktop/shell.ts';
import { engineRoom } from './engine/engine-room.ts';
import { chooseInterfaceLanguage } from './interface-language.ts';
import { launchMarks } from './launch-marks.ts';
import { hostLog, openHostLog } from './log.ts';
import { MainWindow } from './main-window.ts';
import { prepareQuit } from './quit.ts';
import { trustAnswers } from './trust/answers.ts';
import { enterHostJob } from './windows/host-job.ts';

/**
 * Brings up the host: the rooms are made, the shell gets ready, the page is answered and shown, the services
 * start. The order in which the host ends stands in `prepareQuit`.
 */
export async function startHost(shell: Shell, programFolder: string): Promise<void> {
  const window = new MainWindow();
  if (!(await shell.lockSingleInstance(() => window.bringToFront()))) {
    shell.exit(0);
    return;
  }
  const dataDir = join(shell.appData, 'oru-windows');
  const logFile = openHostLog(dataDir);
  const appJob = enterHostJob(hostLog);
  hostLog('start', { version: shell.version, arch: process.arch, pid: process.pid, log: logFile });
  const { mark } = launchMarks(
    () => performance.now(),
    times => hostLog('launch', times),
  );
  const { sendToWindow, isMainWindowSender } = window;
  const deps: HostDeps = { shell, programFolder, dataDir, log: hostLog, mark, sendToWindow };

  // The rooms. None does anything yet.
  const commands = new HostCommands({ ...deps, callForUser: () => window.callForUser() });
  const terminals = userTerminals(deps);
  const account = accountRoom({
    ...deps,
    env: process.env,
    hostname: hostname(),
    fetch,
    engine: () => engine,
    showState: state => sendToWindow('account.onState', state),
    showConnection: phase => sendToWindow('connection.onStatus', phase),
    modelsKnown: () => mark('accountModels'),
    kickNetwork,
  });
  const { engine, ...engineWork } = engineRoom({
    ...deps,
    ...account.services,
    onConnection: account.connectionChanged,
    commands,
  });
  const quit = prepareQuit({ shell, engine, commands, terminals, log: hostLog });

  chooseInterfaceLanguage(shell, hostLog);
  await shell.whenReady();
  mark('whenReady');
  shell.onResume(kickNetwork);
  answerPage(shell, isMainWindowSender, {
    ...factAnswers(shell, appJob !== null),
    ...trustAnswers(deps),
    ...account.answers,
    ...engineWork.answers,
    ...commands.answers,
    ...terminals.answers,
  });
  window.open(deps, {
    onLoaded(again) {
      engineWork.dropImages();
      // A page that begins anew knows nothing of what the one before it has begun.
      if (again) {
        terminals.stopAll();
        engineWork.cancelPageRuns();
      }
      sendToWindow('engine.onState', engine.current());
      account.pageLoaded();
    },
    onFocus: kickNetwork,
    onClosed() {
      engineWork.dropImages();
      commands.stopAll();
      terminals.stopAll();
      shell.quit();
    },
    onSessionEnd: quit.sessionEnd,
  });
  startServices();

  /** What depends on sound settings. */
  function startServices() {
    account.start();
    engine.start(programFolder);
  }

  /** Connections may have died unnoticed while the machine or the window was away. */
  function kickNetwork() {
    account.kick();
    engine.request({ type: 'connection.retry' });
  }
}
