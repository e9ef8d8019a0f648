import type { PageAnswers } from './bridge/page-answers.ts';
import type { HostDeps } from './deps.ts';
import type { AppJob } from './windows/job-objects.ts';

export type RestartDeps = Pick<HostDeps, 'shell' | 'log'> & {
  preferences: { resumeShownSession(): void };
  appJob: Pick<AppJob, 'releaseKillOnClose'> | null;
};

export type Restart = {
  answers: PageAnswers<'update.restart'>;
  /** Starts the application again once this run of it has ended. */
  afterQuit(): void;
};

export function prepareRestart({ shell, log, preferences, appJob }: RestartDeps): Restart {
  let asked = false;

  function afterQuit() {
    // Each time the shell is asked, it would start one more.
    if (asked) return;
    asked = true;
    try {
      appJob?.releaseKillOnClose();
    } catch (error) {
      log('job object not released: it may end the new start too', error);
    }
    shell.relaunchAfterQuit();
  }

  return {
    afterQuit,
    answers: {
      'update.restart': () => {
        if (asked) return;
        preferences.resumeShownSession();
        log('restart: asked from /restart');
        afterQuit();
        shell.quit();
      },
    },
  };
}
