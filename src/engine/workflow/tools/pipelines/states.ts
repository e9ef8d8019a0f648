/*
 * Sorts pipeline statuses into finished and running, and turns a pipeline into a check result.
 * Only success passes; failed and canceled give a failed result, and the remaining cases give a
 * blocked one whose code says why.
 */
import { blockedResult, type CheckResult, failedResult, passedResult } from '../../checks/results.ts';
import type { PipelineRecord } from '../../gitlab/records.ts';

/**
 * Waiting ends on these alone, so a status in neither set, "manual" among them, is polled until
 * the timeout.
 */
const finished = new Set(['success', 'failed', 'canceled', 'skipped']);
const running = new Set(['created', 'waiting_for_resource', 'preparing', 'pending', 'running', 'scheduled']);

/** One that waits for a person ("manual") is neither finished nor running. */
export const isPipelineFinished = ({ status }: PipelineRecord): boolean => finished.has(status);
export const isPipelineRunning = (pipeline: PipelineRecord | null): boolean =>
  pipeline !== null && running.has(pipeline.status);

export const shortSha = (sha: string): string => sha.slice(0, 8);

/** Whether the pipeline has succeeded, and for that commit; an empty `headSha` stands for any. */
export function checkHeadPipeline(pipeline: PipelineRecord | null, headSha: string): CheckResult {
  const block = (code: string, message: string) => blockedResult('pipeline', { code, message });
  if (!pipeline) {
    return block(
      'pipeline_missing',
      'head 파이프라인이 없다 — success일 때만 병합한다(막 만들었거나 push했으면 WorkflowPipeline으로 파이프라인을 기다린 뒤 다시 부른다)',
    );
  }
  const { id, status, sha } = pipeline;
  const name = `파이프라인 #${id}`;
  // Comes before the status, so a success that belongs to another commit does not pass. If either
  // commit is empty there is nothing to compare and the status decides.
  if (sha && headSha && sha !== headSha) {
    return block('pipeline_stale', `${name}는 ${shortSha(sha)}의 것이다(head는 ${shortSha(headSha)})`);
  }
  if (status === 'success') return passedResult('pipeline');
  if (status === 'failed' || status === 'canceled') {
    return failedResult('pipeline', { code: 'pipeline_failed', message: `${name}가 ${status}다` });
  }
  if (status === 'skipped') {
    return block('pipeline_skipped', `${name}가 skipped다 — success일 때만 병합한다`);
  }
  // Takes whatever is left, unknown statuses and "manual" included, so a new status can block but
  // not pass.
  return block('pipeline_not_finished', `${name}가 ${status}다 — 끝나기를 기다린 뒤 다시 확인한다`);
}
