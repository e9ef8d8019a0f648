/*
 * Feeds the Issue tool calls that must be refused and compares the start of each error text, from
 * a folder outside the session to a contract file that cannot be read.
 */
import { expect, test } from 'vitest';
import { testProject } from '../../../../../testing/project.ts';
import { openedPack, packSources } from '../../../../../testing/workflow-packs.ts';
import { GitLabClient } from '../../gitlab/client.ts';
import { makePackRecord } from '../../pack/seal.ts';
import { workflowIssueTool } from './tool.ts';

const pack = openedPack(makePackRecord(packSources()));

// The last row has acceptable arguments, so it gets past their checks and fails only when the
// contract file `a` is read.
test.each<[object, string]>([
  [{ dir: '..' }, 'dir ".." is outside the session folder'],
  [{}, 'unknown mode "" (want'],
  [{ mode: 'read' }, 'mode read needs issue'],
  [{ mode: 'note', issue: 1, message: ' ' }, 'mode note needs message'],
  [{ mode: 'close', issue: 1 }, "closing an Issue needs the user's explicit yes"],
  [
    { mode: 'plan', contract: ' ' },
    'contract and fields are required (the paths of the JSON files; missing: contract, fields)',
  ],
  [{ mode: 'publish', contract: 'a', fields: 'b', issue: 1.5 }, 'issue 1.5 (want 1 or more'],
  [{ mode: 'publish', contract: 'a', fields: 'b' }, "publishing an Issue needs the user's explicit yes"],
  [
    { mode: 'plan', contract: 'a', fields: 'b', completion_mr: 3 },
    'completion-reconciliation (completion_mr)',
  ],
  [{ mode: 'plan', contract: 'a', fields: 'b' }, 'issue draft printed no JSON\n계약 파일를 읽지 못했다: '],
])('%j is refused', async (input, message) => {
  // The callback under this client fails when it is called, so each expected refusal has to come
  // before any request to GitLab.
  const tool = workflowIssueTool(pack, () => new GitLabClient(async () => expect.unreachable()));
  expect(await testProject().call(tool, { ...input })).toContain(`ToolError: workflowissue: ${message}`);
});
