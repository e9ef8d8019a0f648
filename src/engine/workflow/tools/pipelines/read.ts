/*
 * Reads the newest pipeline of a ref with its jobs, optionally polling until it has finished, and
 * renders the outcome as JSON. One PipelineReadResult is filled in along the way by readPipeline
 * and ofMergeRequest, so what was learned before a failing step is still in it. When a branch has
 * no pipeline, the refs of its open merge request are tried, and the one that answered is the one
 * polled from then on.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { messageOf } from '../../../../shared/errors.ts';
import { blockedResult, type CheckResult, type CheckStatus, resultsForJson } from '../../checks/results.ts';
import type { GitLabClient } from '../../gitlab/client.ts';
import { glabSummary } from '../../gitlab/errors.ts';
import type { PipelineRecord } from '../../gitlab/records.ts';
import { runSteps, step } from '../steps.ts';
import { checkHeadPipeline, isPipelineFinished } from './states.ts';
import { type JobView, jobView, type PipelineView, pipelineView } from './view.ts';

export type PipelineClient = Pick<GitLabClient, 'latestPipeline' | 'mergeRequestHeadRef' | 'pipelineJobs'>;

export type PipelineReadResult = {
  /** As it was asked for, also when the pipeline of a merge request has answered. */
  ref: string;
  status: CheckStatus;
  waited: boolean;
  timedOut: boolean;
  pipeline: PipelineView | null;
  jobs: JobView[];
  results: CheckResult[];
  /** The open merge request whose pipeline has answered; 0 when the branch has one of its own. */
  mergeRequest: number;
  mergeRequestRef: string;
};

export type PipelineQuestion = {
  ref: string;
  /** Until the pipeline has finished, or the time is over. */
  wait: boolean;
  timeoutSeconds: number;
  pollMs: number;
  signal: AbortSignal;
};

export function readPipeline(
  client: PipelineClient,
  { ref, wait, timeoutSeconds, pollMs, signal }: PipelineQuestion,
): Promise<PipelineReadResult> {
  const read: PipelineReadResult = {
    ref,
    status: 'not_run',
    waited: false,
    timedOut: false,
    pipeline: null,
    jobs: [],
    results: [],
    mergeRequest: 0,
    mergeRequestRef: '',
  };
  return runSteps(read, async () => {
    // Used for the first read, for the merge request's refs and for each poll, so a failed read is
    // reported in the same way in all three.
    const latest = (place: string) =>
      step(
        () => client.latestPipeline(place),
        error => blockedBy('pipeline', 'read_failed', '', error),
      );
    let pipeline = await latest(ref);
    // A ref that already names a merge request is taken as it is; the detour is only for branches.
    if (!pipeline && !ref.startsWith('refs/merge-requests/')) {
      pipeline = await ofMergeRequest(client, read, latest);
    }

    // Counted from here, so the time spent on the first reads is not taken from the caller's
    // timeout.
    const deadline = Date.now() + timeoutSeconds * 1_000;
    while (wait && pipeline && !isPipelineFinished(pipeline)) {
      // The sleep is cut to the time that is left: with pollMs 5000 and 3200 ms to go it sleeps
      // 3200 ms, reads once more, and the next round stops unless that pipeline has finished. A
      // signal that fires during the sleep also ends the loop here.
      const left = deadline - Date.now();
      if (left <= 0 || !(await abortableSleep(Math.min(pollMs, left), signal))) {
        read.timedOut = true;
        break;
      }
      // Asks for the newest pipeline again rather than for the same id, so a later push can
      // replace the one being waited for.
      pipeline = await latest(read.mergeRequestRef || ref);
    }
    read.waited = wait;
    // The empty head commit switches off the comparison of commits; only presence and status are
    // judged here.
    read.results.push(checkHeadPipeline(pipeline, ''));
    if (!pipeline) return;

    const { id } = pipeline;
    // Set before the jobs are read, so the report still shows the pipeline when that read fails.
    // It is replaced below by a view that includes the jobs.
    read.pipeline = pipelineView(pipeline);
    const jobs = await step(
      () => client.pipelineJobs(id),
      error => blockedBy('pipeline-jobs', 'jobs_read_failed', '', error),
    );
    read.pipeline = pipelineView(pipeline, jobs);
    read.jobs = jobs.map(jobView);
  });
}

/** A branch that was pushed for a merge request has no pipelines under its own name. */
async function ofMergeRequest(
  client: PipelineClient,
  read: PipelineReadResult,
  latest: (ref: string) => Promise<PipelineRecord | null>,
): Promise<PipelineRecord | null> {
  const problem = '열린 merge request의 head 파이프라인을 찾지 못했다: ';
  const head = await step(
    () => client.mergeRequestHeadRef(read.ref),
    error => blockedBy('pipeline', 'mr_lookup_failed', problem, error),
  );
  if (!head) return null;
  // Those that run on what the merge would give have a ref of their own.
  let newest: PipelineRecord | null = null;
  // For head.ref "refs/merge-requests/7/head" the second one is "refs/merge-requests/7/merge".
  for (const ref of [head.ref, head.ref.replace(/head$/, 'merge')]) {
    const pipeline = await latest(ref);
    // The higher id wins: with 120 on the head ref and 125 on the merge ref the second replaces
    // the first, while with 130 and 125 the first stays.
    if (!pipeline || (newest && newest.id > pipeline.id)) continue;
    newest = pipeline;
    // Written only together with a pipeline, so mergeRequest stays 0 when neither ref has one. The
    // polling loop and the report both depend on these two fields.
    read.mergeRequest = head.iid;
    read.mergeRequestRef = ref;
  }
  return newest;
}

const blockedBy = (validator: string, code: string, text: string, error: unknown) =>
  blockedResult(validator, { code, message: text + glabSummary(messageOf(error)) });

/** False as soon as the signal fires. */
const abortableSleep = (ms: number, signal: AbortSignal): Promise<boolean> =>
  sleep(ms, true, { signal }).catch(() => false);

/**
 * Without a pipeline jobs is written as null rather than as an empty list, and the merge request
 * keys appear only when one has answered. The closing line break lets the caller append text.
 */
export function pipelineReportText(read: PipelineReadResult): string {
  const { ref, status, waited, timedOut, pipeline, jobs, results, mergeRequest, mergeRequestRef } = read;
  const report = {
    ref,
    status,
    waited,
    timed_out: timedOut,
    pipeline,
    jobs: pipeline && jobs,
    results: resultsForJson(results),
    ...(mergeRequest > 0 && { merge_request: mergeRequest, merge_request_ref: mergeRequestRef }),
  };
  return `${JSON.stringify(report, null, 2)}\n`;
}
