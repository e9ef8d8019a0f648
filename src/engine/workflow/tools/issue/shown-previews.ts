import { comparablePath } from '../../../../shared/paths.ts';
import { freshnessToken, type IssueRecord } from '../../gitlab/records.ts';

/** An Issue as a preview was made of it. */
export interface SeenIssue {
  title: string;
  /** Of body, labels and state. */
  token: string;
}

type Write = 'edit' | 'close';

export const seenIssue = (issue: IssueRecord): SeenIssue => ({
  title: issue.title,
  token: freshnessToken(issue),
});

export const isUnchanged = (issue: IssueRecord, ...seen: (SeenIssue | null)[]): boolean => {
  const now = seenIssue(issue);
  return seen.every(then => then === null || (then.title === now.title && then.token === now.token));
};

const most = 1_000;

/**
 * What users last saw of each Issue before they said yes. Minutes may pass until the write, in which a colleague
 * changes the Issue.
 */
export class ShownPreviews {
  readonly #seen = new Map<string, SeenIssue>();

  keep(folder: string, iid: number, write: Write, issue: IssueRecord): void {
    const key = keyOf(folder, iid, write);
    this.#seen.delete(key);
    this.#seen.set(key, seenIssue(issue));
    if (this.#seen.size > most) this.#seen.delete(this.#seen.keys().next().value!);
  }

  of(folder: string, iid: number, write: Write): SeenIssue | null {
    return this.#seen.get(keyOf(folder, iid, write)) ?? null;
  }

  /** After a write no earlier preview holds. */
  forget(folder: string, iid: number): void {
    for (const write of ['edit', 'close'] as const) this.#seen.delete(keyOf(folder, iid, write));
  }
}

const keyOf = (folder: string, iid: number, write: Write) => `${write} ${iid} ${comparablePath(folder)}`;

/** Of the whole engine: the tools themselves are made anew for each run. */
export const shownPreviews = new ShownPreviews();
