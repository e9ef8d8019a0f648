import { comparablePath } from '../../../../shared/paths.ts';
import { freshnessToken, type IssueRecord } from '../../gitlab/records.ts';
import { RecentMap } from '../recent-map.ts';

/** An Issue as a preview was made of it. */
export type SeenIssue = {
  title: string;
  /** Of body, labels and state. */
  token: string;
  body: string;
};

type Write = 'edit' | 'close';

export const seenIssue = (issue: IssueRecord): SeenIssue => ({
  title: issue.title,
  token: freshnessToken(issue),
  body: issue.body,
});

/** What is no longer as it was seen, for the user; null when all is. */
export const changedSince = (issue: IssueRecord, seen: readonly (SeenIssue | null)[]): string | null => {
  const now = seenIssue(issue);
  if (seen.some(then => then && then.token !== now.token)) return '본문·상태·라벨';
  return seen.some(then => then && then.title !== now.title) ? '제목' : null;
};

/**
 * What users last saw of each Issue before they said yes. Minutes may pass until the write, in which a colleague
 * changes the Issue.
 */
export class ShownPreviews {
  readonly #seen = new RecentMap<SeenIssue>();

  keep(folder: string, iid: number, write: Write, issue: IssueRecord): void {
    this.#seen.set(keyOf(folder, iid, write), seenIssue(issue));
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
