/*
 * Makes those labels on GitLab that a comparison has marked as missing. Several workers take them
 * from one list, sharing the position in it and a slot for the first failure. Errors that may pass
 * are tried again, a label that turns out to exist is skipped, and any other error keeps further
 * labels from being begun. Labels made before a failure are still reported.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { messageOf } from '../../../../shared/errors.ts';
import type { GitLabClient } from '../../gitlab/client.ts';
import { GlabError } from '../../gitlab/errors.ts';
import type { DesiredLabel, LabelComparison } from './wanted.ts';

type Client = Pick<GitLabClient, 'createLabel'>;

const workers = 8;
const attempts = 3;

export type CreatedLabels = {
  /** The names that this run has made, in the order of the rows. */
  created: string[];
  /** The first label that could not be made. */
  failure: { name: string; error: unknown } | null;
};

/** Makes the missing labels, several at once. After a failure no more are begun. */
export async function createLabelsParallel(
  client: Client,
  rows: readonly LabelComparison[],
  firstPauseMs = 500,
): Promise<CreatedLabels> {
  const missing = rows.filter(({ state }) => state === 'create').map(({ label }) => label);
  const made = new Set<string>();
  let failure: CreatedLabels['failure'] = null;
  let next = 0;
  const work = async () => {
    while (next < missing.length && !failure) {
      // There is no await between reading `next` and raising it, so two workers never take the
      // same label.
      const label = missing[next]!;
      next += 1;
      try {
        if (await createLabelWithRetry(client, label, firstPauseMs)) made.add(label.name);
      } catch (error) {
        // Keeps the first failure in time, which need not be the first in the rows. Calls already
        // under way still finish, and their labels count as made.
        failure ??= { name: label.name, error };
      }
    }
  };
  await Promise.all(Array.from({ length: workers }, work));
  // Labels are finished in any order; filtering the original list restores the order of the rows.
  return { created: missing.map(({ name }) => name).filter(name => made.has(name)), failure };
}

/** False when the label has turned out to exist. */
async function createLabelWithRetry(
  client: Client,
  { name, color, description }: DesiredLabel,
  firstPauseMs: number,
): Promise<boolean> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      await client.createLabel(name, color, description);
      return true;
    } catch (error) {
      const kind = labelErrorKind(error);
      if (kind === 'taken') return false;
      // With a first pause of 500 ms the waits are 500 and 1000 ms, and the third failure is
      // thrown.
      if (kind !== 'passing' || attempt === attempts) throw error;
      await sleep(firstPauseMs * 2 ** (attempt - 1));
    }
  }
}

function labelErrorKind(error: unknown): 'taken' | 'passing' | 'lasting' {
  const status = error instanceof GlabError ? error.status : 0;
  if (status !== 0) {
    if (status === 409) return 'taken';
    return status >= 500 && status < 600 ? 'passing' : 'lasting';
  }
  // Without a status the message has to do: "(HTTP 503)" is tried again, "already exists" counts
  // as taken, and unknown texts are lasting.
  const message = messageOf(error);
  if (/\(HTTP 409\)|already been taken|already exists/i.test(message)) return 'taken';
  return /\(HTTP 5\d\d\)/i.test(message) ? 'passing' : 'lasting';
}
