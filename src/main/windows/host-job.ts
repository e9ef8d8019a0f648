import type { Log } from '../log.ts';
import { type AppJob, enterAppJob } from './job-objects.ts';

/** A process is in its job for good, whoever asks. */
let hostJob: AppJob | null = null;

/** What the host starts is to end with it, also when it crashes. Null where that cannot be had. */
export function enterHostJob(log: Log): AppJob | null {
  if (process.platform !== 'win32') return null;
  try {
    hostJob = enterAppJob();
    log('job object on', { wasInJob: hostJob.wasInJob });
  } catch (error) {
    log('job object failed, continuing without it', error);
  }
  return hostJob;
}

/** For what is opened for the user: an editor must not end with the host, and take unsaved work with it. */
export function outsideHostJob<T>(open: () => Promise<T>): Promise<T> {
  return hostJob ? hostJob.outside(open) : open();
}
