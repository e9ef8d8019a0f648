import { expect, test, vi } from 'vitest';
import type { ToolContext, ToolInput } from '../../../tools/types.ts';
import { type MergeRequestRecord, mergeRequestRecord } from '../../gitlab/records.ts';
import { workflowPipelineTool } from '../pipelines/tool.ts';
import { mergeChecks } from './checks.ts';
import type { MrClient } from './tool.ts';
import { workflowMrTool } from './tool.ts';

const sha = 'a'.repeat(40);
const pipeline = (status: string, ofSha = sha) => ({ id: 7, status, ref: 'x', sha: ofSha });
const mergeable = mergeRequestRecord({ iid: 1, state: 'opened', sha, detailed_merge_status: 'mergeable' });

test.each<[string, Partial<MergeRequestRecord>, auto: boolean, string[]]>([
  ['ready', {}, false, []],
  ['merged', { state: 'merged' }, false, ['mr_not_opened']],
  ['in conflict', { hasConflicts: true }, false, ['mr_conflicts']],
  ['a draft', { draft: true }, false, ['mr_not_mergeable']],
  [
    'of an older GitLab',
    { detailedMergeStatus: '', mergeStatus: 'cannot_be_merged' },
    false,
    ['mr_not_mergeable'],
  ],
  ['without a pipeline', { headPipeline: null }, true, ['pipeline_missing']],
  ['pushed to since', { headPipeline: pipeline('success', 'b') }, false, ['pipeline_stale']],
  ['skipped', { headPipeline: pipeline('skipped') }, true, ['pipeline_skipped']],
  ['failed', { headPipeline: pipeline('failed') }, true, ['pipeline_failed']],
  ['waiting for a person', { headPipeline: pipeline('manual') }, true, ['pipeline_not_finished']],
  ['running', { headPipeline: pipeline('running') }, false, ['pipeline_not_finished']],
  [
    'running, and left to GitLab',
    { headPipeline: pipeline('running'), detailedMergeStatus: 'ci_still_running' },
    true,
    [],
  ],
  ['running for another commit', { headPipeline: pipeline('running', 'b') }, true, ['pipeline_stale']],
])('a merge request that is %s', (_what, changes, auto, codes) => {
  const results = mergeChecks({ ...mergeable, headPipeline: pipeline('success'), ...changes }, sha, auto);
  expect(results.flatMap(({ findings }) => findings.map(({ code }) => code))).toEqual(codes);
});

const context = { cwd: '/', signal: AbortSignal.abort() } as ToolContext;
const nobody = () => {
  throw new Error('GitLab was asked');
};

test.each<[ToolInput, string]>([
  [{ mode: 'show' }, 'workflowmr: unknown mode "show" (want status, plan, create or merge)'],
  [{ mode: 'status', iid: -1 }, 'workflowmr: iid -1 (want 1 or more, or 0)'],
  [{ mode: 'plan', title: ' ', body_file: 'a' }, 'workflowmr: a plan with iid 0 previews a create'],
  [{ mode: 'merge', confirm: true }, 'workflowmr: mode merge needs iid'],
  [{ mode: 'create', title: 'a', body_file: 'a' }, 'workflowmr: creating or merging needs'],
])('GitLab is not asked for %j', async (input, problem) => {
  await expect(workflowMrTool(nobody).run(input, context)).rejects.toThrow(problem);
});

test('a merge that names no commit takes the one that its plan has shown', async () => {
  let [head, state] = [sha, 'opened'];
  const found = async () => ({ ...mergeable, state, sha: head, headPipeline: pipeline('success', head) });
  const mergeMergeRequest = vi.fn(() => {
    state = 'merged';
    return found();
  });
  const client = { mergeRequest: found, mergeMergeRequest } as unknown as MrClient;
  const call = (mode: string) => workflowMrTool(() => client).run({ mode, iid: 1, confirm: true }, context);
  await call('plan');
  head = 'b'.repeat(40);
  await expect(call('merge')).rejects.toThrow('mr_sha_mismatch');
  expect(mergeMergeRequest).not.toHaveBeenCalled();
  await call('plan');
  expect(await call('merge')).toContain('!1를 병합했다');
});

test('a stopped wait tells how the pipeline stands', async () => {
  const client = {
    latestPipeline: async () => pipeline('running'),
    mergeRequestHeadRef: async () => null,
    pipelineJobs: async () => [],
  };
  const tool = workflowPipelineTool(() => client);
  const text = await tool.run({ mode: 'wait', ref: 'x' }, context);
  expect(text).toContain('"timed_out": true');
  await expect(tool.run({ mode: 'wait', timeout: 901 }, context)).rejects.toThrow('timeout 901초');
});
