/*
 * Turns loosely typed GitLab answers into the records of Issues, notes, labels, pipelines, jobs
 * and merge requests. Each parser first takes the answer as a record and then reads member by
 * member, so an unexpected shape gives empty values rather than an error. Callers that need a
 * member must therefore check for 0 or an empty text themselves. `freshnessToken` works on a
 * parsed Issue and condenses it into a digest that can be compared later.
 */
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { recordIn, recordOf, textIn } from '../../../shared/loose-json.ts';
import { compareCodePoints } from '../../../shared/text/code-points.ts';
import { goJsonQuote } from '../checks/json/quote.ts';
import { sha256Digest } from '../pack/digest.ts';

// What GitLab answers, as the workflow reads it: a missing or foreign member counts as an empty one.

export const intIn = (from: PlainRecord, key: string): number => {
  // Text and fractions are not converted: `"12"` and 12.5 both give 0, which callers read as "no
  // id".
  const value = from[key];
  return Number.isInteger(value) ? (value as number) : 0;
};
/**
 * Only a real `true` counts; the text `"true"` or the number 1 gives false.
 */
const flagIn = (from: PlainRecord, key: string): boolean => from[key] === true;
export const entriesOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export type IssueRecord = {
  iid: number;
  title: string;
  body: string;
  /** "opened" or "closed". */
  state: string;
  labels: string[];
  updatedAt: string;
};

/**
 * Entries of `labels` that are not text, such as label objects with details, are dropped rather
 * than converted.
 */
export function issueRecord(answer: unknown): IssueRecord {
  const from = recordOf(answer);
  return {
    iid: intIn(from, 'iid'),
    title: textIn(from, 'title'),
    body: textIn(from, 'description'),
    state: textIn(from, 'state'),
    labels: entriesOf(from.labels).filter(label => typeof label === 'string'),
    updatedAt: textIn(from, 'updated_at'),
  };
}

/** Changes whenever somebody changes an Issue's body, labels or state. */
export function freshnessToken({ body, labels, state }: IssueRecord): string {
  // Sorted, so that the labels `b, a` and `a, b` give the same token, and on a copy, because
  // `sort` would reorder the caller's record.
  const quoted = [...labels].sort(compareCodePoints).map(goJsonQuote).join(',');
  // The JSON is put together by hand to fix the order of members and the quoting; altering either
  // gives another token for an unchanged Issue. The title is not part of it, so a new title alone
  // leaves the token as it was.
  return sha256Digest(`{"body":${goJsonQuote(body)},"labels":[${quoted}],"state":${goJsonQuote(state)}}`);
}

/** Those of the changes that are given are made; an empty list changes nothing. */
export type IssueChanges = {
  title?: string;
  body?: string;
  addLabels?: string[];
  removeLabels?: string[];
  stateEvent?: string;
};

export type IssueNote = {
  id: number;
  body: string;
  /** Written by GitLab itself. */
  system: boolean;
  author: string;
  createdAt: string;
  updatedAt: string;
};

/**
 * The author is a nested record, of which only the username is kept; it is empty when GitLab names
 * no author.
 */
export function issueNote(answer: unknown): IssueNote {
  const from = recordOf(answer);
  return {
    id: intIn(from, 'id'),
    body: textIn(from, 'body'),
    system: flagIn(from, 'system'),
    author: textIn(recordIn(from, 'author'), 'username'),
    createdAt: textIn(from, 'created_at'),
    updatedAt: textIn(from, 'updated_at'),
  };
}

export type GitLabLabel = { name: string; color: string; description: string; isProjectLabel: boolean };

/**
 * `isProjectLabel` is false both for a label inherited from a group and when the answer lacks the
 * member.
 */
export function gitLabLabel(answer: unknown): GitLabLabel {
  const from = recordOf(answer);
  return {
    name: textIn(from, 'name'),
    color: textIn(from, 'color'),
    description: textIn(from, 'description'),
    isProjectLabel: flagIn(from, 'is_project_label'),
  };
}

export type PipelineRecord = { id: number; status: string; ref: string; sha: string };

export function pipelineRecord(answer: unknown): PipelineRecord {
  const from = recordOf(answer);
  return {
    id: intIn(from, 'id'),
    status: textIn(from, 'status'),
    ref: textIn(from, 'ref'),
    sha: textIn(from, 'sha'),
  };
}

export type PipelineJob = {
  name: string;
  stage: string;
  status: string;
  /** Seconds. */
  duration: number;
  allowFailure: boolean;
  failureReason: string;
};

/**
 * The duration does not go through `intIn`, which would turn a fraction such as 12.5 into 0. A job
 * without a duration, for instance one that has not started, also gets 0.
 */
export function pipelineJob(answer: unknown): PipelineJob {
  const from = recordOf(answer);
  return {
    name: textIn(from, 'name'),
    stage: textIn(from, 'stage'),
    status: textIn(from, 'status'),
    duration: typeof from.duration === 'number' ? from.duration : 0,
    allowFailure: flagIn(from, 'allow_failure'),
    failureReason: textIn(from, 'failure_reason'),
  };
}

export type MergeRequestRecord = {
  iid: number;
  title: string;
  state: string;
  sourceBranch: string;
  targetBranch: string;
  sha: string;
  draft: boolean;
  hasConflicts: boolean;
  mergeStatus: string;
  detailedMergeStatus: string;
  /**
   * Null while GitLab gives no time of merging.
   */
  mergedAt: string | null;
  /**
   * Null rather than a record of empty values, so that "no pipeline" differs from a pipeline with
   * missing members.
   */
  headPipeline: PipelineRecord | null;
  /** It merges by itself once its pipeline has succeeded. */
  autoMerge: boolean;
  /** False only when GitLab says so; in lists it says nothing. */
  mayMerge: boolean;
};

/**
 * Flags default to false, except `mayMerge`: without `user.can_merge` it is true, so true alone
 * does not prove the right to merge.
 */
export function mergeRequestRecord(answer: unknown): MergeRequestRecord {
  const from = recordOf(answer);
  return {
    iid: intIn(from, 'iid'),
    title: textIn(from, 'title'),
    state: textIn(from, 'state'),
    sourceBranch: textIn(from, 'source_branch'),
    targetBranch: textIn(from, 'target_branch'),
    sha: textIn(from, 'sha'),
    draft: flagIn(from, 'draft'),
    hasConflicts: flagIn(from, 'has_conflicts'),
    mergeStatus: textIn(from, 'merge_status'),
    detailedMergeStatus: textIn(from, 'detailed_merge_status'),
    mergedAt: typeof from.merged_at === 'string' ? from.merged_at : null,
    headPipeline: isRecord(from.head_pipeline) ? pipelineRecord(from.head_pipeline) : null,
    autoMerge: flagIn(from, 'merge_when_pipeline_succeeds'),
    mayMerge: recordIn(from, 'user').can_merge !== false,
  };
}

/** The ref under which the pipelines of a merge request run. */
export type MergeRequestHeadRef = { iid: number; ref: string };
