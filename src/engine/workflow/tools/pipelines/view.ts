/*
 * Picks the fields of pipelines and jobs that go into the report.
 */
import type { PipelineJob, PipelineRecord } from '../../gitlab/records.ts';

// What the model reads as JSON. What is undefined is not written.

export const jobView = ({ name, stage, status, duration, allowFailure, failureReason }: PipelineJob) => ({
  name,
  stage,
  status,
  duration,
  allow_failure: allowFailure,
  failure_reason: failureReason || undefined,
});

/**
 * Without jobs the key is undefined and so absent from the JSON, which means a pipeline whose jobs
 * were not read looks the same as one that has none.
 */
export const pipelineView = ({ id, status, ref, sha }: PipelineRecord, jobs: PipelineJob[] = []) => ({
  id,
  status,
  ref,
  sha,
  jobs: jobs.length > 0 ? jobs.map(jobView) : undefined,
});

export type JobView = ReturnType<typeof jobView>;
export type PipelineView = ReturnType<typeof pipelineView>;
