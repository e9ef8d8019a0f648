/*
 * Builds the host out of its parts and ties them together. After the lock for a single instance is
 * taken, every room is made from the same `deps`. Then the page's questions get their answers, the
 * window opens, and the services start unless the managed settings block them. Some rooms need
 * each other, so they get functions that look up `engine`, `updater` or `restart` when called;
 * these must not be called before the room in question exists. Window events lead back into the
 * rooms, and closing the window leads to the quit.
 */
import { hostname } from 'node:os';
import { join } from 'node:path';
import { managedSettingsPath } from '../node/settings/paths.ts';
import { trustSystemCertificates } from '../node/system-certificates.ts';
import { messageOf } from '../shared/errors.ts';
import { platformKind } from '../shared/paths.ts';
import { accountRoom } from './account/account-room.ts';
import { factAnswers } from './app-facts.ts';
import { answerPage } from './bridge/page-answers.ts';
import { browserRoom } from './browser/browser-room.ts';
import { HostCommands } from './commands/host-commands.ts';
import { userTerminals } from './commands/user-terminals.ts';
import type { HostDeps } from './deps.ts';
import type { Shell } from './desktop/shell.ts';
import { engineRoom } from './engine/engine-room.ts';
import { attachmentAnswers } from './files/attachments.ts';
import { openFiles } from './files/open-files.ts';
import { chooseInterfaceLanguage } from './interface-language.ts';
import { launchMarks } from './launch-marks.ts';
import { hostLog, openHostLog } from './log.ts';
import { MainWindow } from './main-window.ts';
import { ManagedSettings } from './managed/managed-settings.ts';
import { WindowPreferences } from './preferences/preferences.ts';
import { moveStartMode } from './preferences/start-mode.ts';
import { prepareQuit } from './quit.ts';
import { prepareRestart } from './restart.ts';
import { trustAnswers } from './trust/answers.ts';
import { unreadFiles } from './unreadable-files.ts';
import { buildUpdateUrl } from './updates/build.ts';
import { updateRoom } from './updates/update-room.ts';
import { enterHostJob } from './windows/host-job.ts';
import { yoloQuestion } from './yolo-question.ts';

/**
 * Brings up the host: the rooms are made, the shell gets ready, the page is answered and shown, the services
 * start. The order in which the host ends stands in `prepareQuit`.
 */
export async function startHost(
  shell: Shell,
  programFolder: string,
  managedFile = managedSettingsPath(platformKind(), process.env),
): Promise<void> {
  const window = new MainWindow(hostLog);
  const startedAgain = () => {
    // This run may need seconds to end, and only then can the next one begin.
    if (window.closed) restart.afterQuit();
    else window.bringToFront();
  };
  // Comes before the log is opened and anything is made in the data folder, so a second instance
  // leaves no trace there.
  if (!(await shell.lockSingleInstance(startedAgain))) {
    shell.exit(0);
    return;
  }
  const dataDir = join(shell.appData, 'oru-windows');
  const logFile = openHostLog(dataDir);
  // Null when there is no job, which the page is told as `jobObject: false`.
  const appJob = enterHostJob(hostLog);
  hostLog('start', { version: shell.version, arch: process.arch, pid: process.pid, log: logFile });
  const { mark } = launchMarks(
    () => performance.now(),
    times => hostLog('launch', times),
  );
  const { sendToWindow, isMainWindowSender } = window;
  const deps: HostDeps = { shell, programFolder, dataDir, managedFile, log: hostLog, mark, sendToWindow };

  // Stands before the rooms because `startServices` can also be called by `ManagedSettings`, not
  // just at the end of the start.
  let servicesStarted = false;
  // Before anybody writes them anew.
  const unread = unreadFiles(deps);

  // The rooms. None does anything yet.
  const preferences = new WindowPreferences(deps);
  // Called when the settings no longer block the start. The services start first, so the reloaded
  // page finds the engine on its way.
  const managed = new ManagedSettings(deps, () => {
    startServices();
    // After the answer to the page that has asked.
    setImmediate(() => window.reload());
  });
  const files = openFiles(deps);
  const commands = new HostCommands({ ...deps, callForUser: () => window.callForUser() });
  const terminals = userTerminals({ ...deps, managed });
  const browser = browserRoom(deps);
  const account = accountRoom({
    ...deps,
    env: process.env,
    hostname: hostname(),
    fetch,
    updateUrl: buildUpdateUrl(programFolder),
    // A function, because `engine` is made only below, from this room's own services. Passing the
    // value here would throw, as the constant is not yet set.
    engine: () => engine,
    showState: state => sendToWindow('account.onState', state),
    showConnection: phase => sendToWindow('connection.onStatus', phase),
    modelsKnown: () => mark('accountModels'),
    kickNetwork,
  });
  // `engine` is the process and its messages. The rest, `engineWork`, holds the page's answers and
  // the cleaning up when a page goes.
  const { engine, ...engineWork } = engineRoom({
    ...deps,
    ...account.services,
    onConnection: account.connectionChanged,
    onAgentActs: browser.agentActs,
    commands,
  });
  const restart = prepareRestart({ ...deps, preferences, appJob });
  const quit = prepareQuit({
    shell,
    engine,
    account,
    commands,
    terminals,
    // The updater gets true only if the quit went in peace and no restart was asked for. `updater`
    // is made below, which is fine since this runs at the end.
    atEnd: inPeace => updater.end(inPeace && !restart.asked()),
    log: hostLog,
  });
  const { updater, answers: updateAnswers } = updateRoom({
    ...deps,
    appJob,
    orgKey: account.orgKey,
    bringToFront: () => window.bringToFront(),
    // Lets an update end the work in the same way as a quit does, after the preferences were told
    // to resume the session that is shown.
    endWork() {
      preferences.resumeShownSession();
      return quit.endWork();
    },
    restart: () => restart.now('the installer of an update did not start'),
  });

  chooseInterfaceLanguage(shell, hostLog);
  await shell.whenReady();
  mark('whenReady');
  // After the machine has slept, connections are tried anew at once.
  shell.onResume(kickNetwork);
  // Must come before the window opens, or the page's first questions would find no answer. All
  // answers go into one object, so of two with the same name the later would win without a word.
  answerPage(shell, isMainWindowSender, {
    ...factAnswers({ ...deps, jobObject: appJob !== null, unread, orgKey: account.orgKey }),
    ...window.answers,
    ...managed.answers,
    ...trustAnswers(deps),
    ...restart.answers,
    ...updateAnswers,
    ...preferences.answers,
    ...yoloQuestion(deps),
    ...files.answers,
    ...attachmentAnswers(deps),
    ...account.answers,
    ...engineWork.answers,
    ...commands.answers,
    ...terminals.answers,
    ...browser.answers,
  });
  window.open(deps, {
    // Runs at every load of the page; `again` is false for the first. The states are pushed each
    // time because a page has missed whatever was sent before it was loaded.
    onLoaded(again) {
      engineWork.dropImages();
      // A page that begins anew knows nothing of what the one before it has begun.
      if (again) {
        terminals.stopAll();
        engineWork.cancelPageRuns();
      }
      sendToWindow('engine.onState', engine.current());
      account.pageLoaded();
      updater.show();
    },
    onFocus() {
      kickNetwork();
      // Asking clears the flag, so the servers are reconnected once after the settings were opened
      // and not at every focus.
      if (files.settingsMayHaveChanged()) engine.request({ type: 'mcp.reconnect' });
    },
    // Stops what only the window could show or answer, then asks for the quit. The engine is not
    // stopped here but by `prepareQuit`, which may first wait for its work to end.
    onClosed() {
      browser.closeAll();
      engineWork.dropImages();
      commands.stopAll();
      terminals.stopAll();
      shell.quit();
    },
    onSessionEnd: quit.sessionEnd,
  });
  // If the managed settings block the start, the page is shown all the same, and the services wait
  // for the callback given to `ManagedSettings`.
  if (!managed.blocked) startServices();

  /** What depends on sound settings. Once: they may be broken and mended again while everything runs. */
  function startServices() {
    if (servicesStarted) return;
    servicesStarted = true;
    // The steps run in the order in which they stand here. The system's certificates come first,
    // before the account and the engine.
    const steps = {
      certificates: trustSystemCertificates,
      account: account.start,
      'start mode': () => moveStartMode(deps),
      engine: () => engine.start(programFolder),
      updates: () => updater.start(),
    };
    for (const [name, step] of Object.entries(steps)) {
      // Each step has its own `try`, so that one which throws is logged by name and the next ones
      // still start.
      try {
        step();
      } catch (error) {
        hostLog('start: failed', name, messageOf(error));
      }
    }
  }

  /** Connections may have died unnoticed while the machine or the window was away. */
  function kickNetwork() {
    // The function is hoisted, so `accountRoom` can be given it further up. It may be called only
    // once `engineRoom` has returned, since it needs `engine`.
    account.kick();
    engine.request({ type: 'connection.retry' });
  }
}
