import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import {
  app,
  shell as desktop,
  dialog,
  ipcMain,
  Menu,
  Notification,
  powerMonitor,
  protocol,
  safeStorage,
  utilityProcess,
} from 'electron';
import { hostLog } from '../log.ts';
import { outsideHostJob } from '../windows/host-job.ts';
import { ElectronView } from './electron/view.ts';
import { ElectronWindow, scheme } from './electron/window.ts';
import type { PageSender, PickerOptions, Shell, ShellChild } from './shell.ts';
import { starterRestarts } from './starter.ts';

/**
 * Must be called before anything else runs: the page's scheme is fixed once Electron is ready. An application that
 * is not installed keeps its data in `practiceData`, and leaves the user's own alone.
 */
export function createElectronShell(practiceData: string): Shell {
  protocol.registerSchemesAsPrivileged([
    { scheme, privileges: { standard: true, secure: true, supportFetchAPI: true } },
  ]);
  app.enableSandbox();
  // Unless told otherwise every site that asks for a certificate of the user gets the first there is.
  app.on('select-client-certificate', (event, _page, _address, _certificates, choose) => {
    event.preventDefault();
    choose();
  });
  const appData = app.isPackaged ? app.getPath('appData') : practiceData;
  // The key that protects the stored secrets lies beside them.
  const userData = join(appData, 'oru-windows');
  // Electron takes no folder that does not exist, and before the first start there is none.
  mkdirSync(userData, { recursive: true });
  app.setPath('userData', userData);
  let window: ElectronWindow | null = null;
  const senderOf = (event: Parameters<ElectronWindow['senderOf']>[0]): PageSender =>
    window?.senderOf(event) ?? { window: null };
  const parent = () => (window && !window.destroyed ? window.browserWindow : undefined);
  // A notification that nothing refers to loses its click.
  const notifications = new Set<Notification>();

  async function pick(options: PickerOptions, properties: Electron.OpenDialogOptions['properties']) {
    const owner = parent();
    const wanted = { ...options, properties };
    const { filePaths } = await (owner
      ? dialog.showOpenDialog(owner, wanted)
      : dialog.showOpenDialog(wanted));
    return filePaths;
  }

  return {
    name: 'electron',
    packaged: app.isPackaged,
    version: app.getVersion(),
    appData,
    home: app.getPath('home'),
    temp: app.getPath('temp'),

    async lockSingleInstance(onSecond) {
      app.on('second-instance', onSecond);
      return app.requestSingleInstanceLock();
    },
    async whenReady() {
      await app.whenReady();
      Menu.setApplicationMenu(null);
      // Host names resolve as they do for every other program of the machine.
      app.configureHostResolver({ secureDnsMode: 'off' });
    },
    preferredLanguages: () => app.getPreferredSystemLanguages(),
    setInterfaceLanguage: language => app.commandLine.appendSwitch('lang', language),

    createWindow(options) {
      window = new ElectronWindow(options);
      return window;
    },
    createView(host) {
      if (!window) throw new Error('A view needs the window that it stands in.');
      return new ElectronView(window, host);
    },
    handleCall: (channel, handler) =>
      ipcMain.handle(channel, (event, ...args) => handler(senderOf(event), args)),
    handleSend: (channel, handler) =>
      void ipcMain.on(channel, (event, ...args) => handler(senderOf(event), args)),

    fork(program, serviceName) {
      const child = utilityProcess.fork(program, [], { serviceName, stdio: ['ignore', 'ignore', 'pipe'] });
      if (child.stderr) {
        createInterface({ input: child.stderr }).on('line', line => hostLog(`${serviceName} says`, line));
      }
      child.on('error', (type, location, report) =>
        hostLog(`${serviceName} failed`, type, location, eventOf(report)),
      );
      return {
        get pid() {
          return child.pid;
        },
        onSpawn: listener => void child.on('spawn', listener),
        onMessage: listener => void child.on('message', listener),
        onExit: listener => void child.on('exit', listener),
        post: record => child.postMessage(record),
        kill: () => void child.kill(),
      } satisfies ShellChild;
    },

    messageBox(options) {
      // One that closes by itself must not hold the window.
      const owner = options.signal ? undefined : parent();
      const plain = { ...options, noLink: true };
      return owner ? dialog.showMessageBox(owner, plain) : dialog.showMessageBox(plain);
    },
    async pickFolder(options) {
      return (await pick(options, ['openDirectory']))[0] ?? null;
    },
    pickFiles: ({ multiple, ...options }) =>
      pick(options, multiple ? ['openFile', 'multiSelections'] : ['openFile']),

    notify(title, body, onClick) {
      if (!Notification.isSupported()) return false;
      const notification = new Notification({ title, body });
      notifications.add(notification);
      notification.on('click', () => {
        notifications.delete(notification);
        onClick();
      });
      notification.on('close', ({ reason }) => {
        // Only its banner is gone: in the notification centre it can still be clicked.
        if (reason !== 'timedOut') notifications.delete(notification);
      });
      notification.on('failed', (_event, error) => {
        hostLog('notification not shown', error);
        notifications.delete(notification);
      });
      notification.show();
      return true;
    },
    get protection() {
      if (!safeStorage.isEncryptionAvailable()) return null;
      return {
        encrypt: (text: string) => safeStorage.encryptString(text),
        decrypt: (bytes: Uint8Array) => safeStorage.decryptString(Buffer.from(bytes)),
      };
    },
    openPath: path => outsideHostJob(() => desktop.openPath(path)),
    openExternal: address => outsideHostJob(() => desktop.openExternal(address)),
    moveToTrash: path => desktop.trashItem(path),
    showInFolder: path => desktop.showItemInFolder(path),

    onResume: listener => void powerMonitor.on('resume', listener),
    onQuitRequest: listener => void app.on('before-quit', event => listener(() => event.preventDefault())),
    onQuit: listener => void app.on('will-quit', listener),
    quit: () => app.quit(),
    relaunchAfterQuit: () => {
      if (app.isPackaged || !starterRestarts()) app.relaunch();
    },
    exit: code => app.exit(code),
  };
}

/** What went wrong, out of the long report on a program that has failed. */
function eventOf(report: string): string {
  try {
    return String(JSON.parse(report).header.event);
  } catch {
    return '';
  }
}
