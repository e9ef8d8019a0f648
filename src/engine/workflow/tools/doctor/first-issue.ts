import { isNotFound } from '../../gitlab/connection.ts';
import { validationLabel } from '../issue/checks.ts';
import { firstIssueTitle } from '../new-project/first-issue.ts';
import type { DoctorClient } from './reads.ts';

/** The first Issue to work on; "unfinished" when its publishing was cut off. */
export type FirstIssue = { iid: number; state: 'there' | 'missing' | 'unfinished' };

/**
 * Looks behind the initialization Issue (0: there is none). A new project whose making was cut off right before its
 * end lacks nothing else. One that had Issues before it was set up has work of its own.
 */
export async function readFirstIssue(gl: DoctorClient, initialization: number): Promise<FirstIssue> {
  const iid = initialization + 1;
  if (initialization <= 0) return { iid, state: 'there' };
  if ((await gl.latestIid()) < iid) return { iid, state: initialization === 1 ? 'missing' : 'there' };
  try {
    const { title, state, labels } = await gl.read(iid);
    const isOurs = title === firstIssueTitle && state === 'opened';
    return { iid, state: isOurs && !labels.includes(validationLabel) ? 'unfinished' : 'there' };
  } catch (error) {
    // Somebody has deleted it.
    if (isNotFound(error)) return { iid, state: 'there' };
    throw error;
  }
}
