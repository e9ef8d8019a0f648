/*
 * Connects the Updater with the running application and returns it cut down to three methods,
 * along with the answers to the window's requests. Process, shell and build supply its fixed
 * values. Settings and the organisation's key are passed as functions, so they are read anew at
 * each call and a change counts without a restart.
 */
import { spawn } from 'node:child_process';
import { loadLayeredConfig } from '../../node/settings/layers.ts';
import { settingsFile } from '../../node/settings/paths.ts';
import { getKeyPath } from '../../node/settings/records.ts';
import type { OrgKeyState } from '../account/organization/org-key-store.ts';
import type { PageAnswers } from '../bridge/page-answers.ts';
import type { HostDeps } from '../deps.ts';
import type { AppJob } from '../windows/job-objects.ts';
import { buildUpdateUrl, updateKeys } from './build.ts';
import type { UpdaterDeps, UpdateSettings } from './deps.ts';
import { Updater } from './updater.ts';

export type UpdateRoomDeps = HostDeps &
  Pick<UpdaterDeps, 'endWork' | 'restart'> & {
    /**
     * Null means that there is no job to release, and releaseJob then does nothing.
     */
    appJob: Pick<AppJob, 'releaseKillOnClose'> | null;
    orgKey(): OrgKeyState;
    bringToFront(): void;
  };

/** Keeps the application up to date, as far as its user wants that. */
export function updateRoom(deps: UpdateRoomDeps): {
  updater: Pick<Updater, 'start' | 'show' | 'end'>;
  answers: PageAnswers<`update.${'check' | 'move' | 'install'}`>;
} {
  const { shell, log, appJob, sendToWindow } = deps;
  // The spread comes first, so the fields written out below win over fields of the same name in
  // deps.
  const updater = new Updater({
    ...deps,
    version: shell.version,
    packaged: shell.packaged,
    temp: shell.temp,
    program: process.execPath,
    arch: process.arch,
    env: process.env,
    keys: updateKeys,
    buildUrl: buildUpdateUrl(deps.programFolder),
    fetch,
    spawn,
    organization() {
      const state = deps.orgKey();
      if (state.kind !== 'imported') return null;
      return { address: state.key.updateUrl, allowInsecure: state.key.updateAllowInsecure };
    },
    settings: () => updateSettings(deps),
    show: view => void sendToWindow('update.onView', view),
    notify: (text, onClick) => shell.notify('oru', text, onClick),
    openScreen() {
      deps.bringToFront();
      sendToWindow('update.onOpenAbout');
    },
    releaseJob() {
      if (!appJob) return;
      // While kill-on-close holds, Windows ends the processes in the job when its last handle
      // closes, which would take an installer started from here along with the application.
      appJob.releaseKillOnClose();
      log('job object: kill-on-close released for the update installer');
    },
    quit: () => shell.quit(),
  });
  // The promises are dropped on purpose: the page has its answer at once and learns the outcome
  // through update.onView.
  return {
    updater,
    answers: {
      'update.check': () => void updater.check(),
      'update.move': () => void updater.moveCheck(),
      'update.install': () => void updater.install(),
    },
  };
}

function updateSettings({ dataDir, managedFile }: UpdateRoomDeps): UpdateSettings {
  const { merged, layers } = loadLayeredConfig(settingsFile(dataDir), null, managedFile);
  const { ui } = merged;
  // The managed server stands before the user's. Notice and download are on unless set to false,
  // while install needs an explicit true. Any non-empty value of the environment variable turns
  // the notice off, even "0".
  return {
    servers: [layers.managed, layers.user].map(layer => getKeyPath(['update', 'nexusURL'], layer)),
    notice: !process.env.ORU_NO_UPDATE_NOTIFIER && ui?.updateNotice !== false,
    download: ui?.autoUpdateDownload !== false,
    install: ui?.autoUpdateInstall === true,
  };
}
