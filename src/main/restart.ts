import type { PageAnswers } from './bridge/page-answers.ts';
import type { HostDeps } from './deps.ts';
import type { AppJob } from './windows/job-objects.ts';

export type RestartDeps = Pick<HostDeps, 'shell' | 'log'> & {
  preferences: { resumeShownSession(): void };
  appJob: Pick<AppJob, 'releaseKillOnClose'> | null;
};

export type Restart = {
  answers: PageAnswers<'update.restart'>;
  /** Ends the application, which comes back with the session that is shown now. */
  now(why: string): void;
  asked(): boolean;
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

  function now(why: string) {
    if (asked) return;
    preferences.resumeShownSession();
    log(`restart: ${why}`);
    afterQuit();
    shell.quit();
  }

  return {
    afterQuit,
    now,
    asked: () => asked,
    answers: { 'update.restart': () => now('asked from /restart') },
  };
}
