/*
 * Works out the state of a pipeline from its age instead of storing it, so nothing has to run for
 * one to finish. `statusOf` decides for the pipeline, its job and the merge check alike.
 */
import { type MergeRequest, notFound, type Pipeline, type Project, type World } from './state.ts';

const pendingMs = 2_000;
const runningMs = 6_000;

/** Those of "merge" run on what the merge would give. */
export const refOf = ({ iid }: MergeRequest, kind: 'head' | 'merge' = 'head') =>
  `refs/merge-requests/${iid}/${kind}`;

export function statusOf(world: World, { started, fails }: Pipeline): string {
  // Each limit belongs to the next state: at exactly 2 000 ms it is running, at 8 000 ms it has
  // ended.
  const age = world.now() - started;
  if (age < pendingMs) return 'pending';
  if (age < pendingMs + runningMs) return 'running';
  return fails ? 'failed' : 'success';
}

export const pipelineAnswer = (world: World, pipeline: Pipeline) => ({
  id: pipeline.id,
  status: statusOf(world, pipeline),
  ref: pipeline.ref,
  sha: pipeline.sha,
  source: 'merge_request_event',
});

export function jobsAnswer(world: World, project: Project, id = '') {
  const pipeline = project.pipelines.find(each => String(each.id) === id);
  if (!pipeline) throw notFound();
  const status = statusOf(world, pipeline);
  // Time spent pending does not count: an age of 5 000 ms gives 3 s.
  const seconds = Math.max(0, world.now() - pipeline.started - pendingMs) / 1_000;
  return [
    {
      id: pipeline.id * 10,
      name: 'workflow',
      stage: 'test',
      status,
      duration: status === 'pending' ? null : Math.min(seconds, runningMs / 1_000),
      allow_failure: false,
      ...(status === 'failed' ? { failure_reason: 'script_failure' } : {}),
    },
  ];
}
