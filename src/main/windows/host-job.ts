import type { Log } from '../log.ts';
import { type AppJob, enterAppJob } from './job-objects.ts';

/** What the host starts is to end with it, also when it crashes. Null where that cannot be had. */
export function enterHostJob(log: Log): AppJob | null {
  if (process.platform !== 'win32') return null;
  try {
    const job = enterAppJob();
    log('job object on', { wasInJob: job.wasInJob });
    return job;
  } catch (error) {
    log('job object failed, continuing without it', error);
    return null;
  }
}
