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
export async function outsideHostJob<T>(open: () => Promise<T>): Promise<T> {
  const back = leaveHostJob();
  try {
    return await open();
  } finally {
    back();
  }
}

/** What starts from here on lives on, until what this gives is called. */
export const leaveHostJob = (): (() => void) => hostJob?.leave() ?? (() => {});
