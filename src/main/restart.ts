import type { PageAnswers } from './bridge/page-answers.ts';
import type { HostDeps } from './deps.ts';
import type { AppJob } from './windows/job-objects.ts';

export type RestartDeps = Pick<HostDeps, 'shell' | 'log'> & {
  preferences: { resumeShownSession(): void };
  appJob: Pick<AppJob, 'releaseKillOnClose'> | null;
};

export function restartAnswers({
  shell,
  log,
  preferences,
  appJob,
}: RestartDeps): PageAnswers<'update.restart'> {
  let asked = false;
  return {
    'update.restart': () => {
      // Each time the shell is asked, it would start one more.
      if (asked) return;
      asked = true;
      preferences.resumeShownSession();
      log('restart: asked from /restart');
      try {
        appJob?.releaseKillOnClose();
      } catch (error) {
        log('job object not released: it may end the new start too', error);
      }
      shell.relaunchAfterQuit();
      shell.quit();
    },
  };
}
