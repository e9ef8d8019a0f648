import { isWorkflowPrompt } from '../../shared/workflow/prompt.ts';
import { workflowPanelTexts } from '../../shared/workflow/texts.ts';
import type { RunPart } from '../runs/parts.ts';
import type { ToolDefinition } from '../tools/types.ts';
import { getWorkflowPack } from './pack/load.ts';
import type { WorkflowPack } from './pack/pack.ts';
import { workflowShowTool } from './pack/show-tool.ts';
import { workflowIssueTool } from './tools/issue/tool.ts';
import { workflowMrTool } from './tools/merge-requests/tool.ts';
import { type MakeNewProjectEnv, workflowNewTool } from './tools/new-project/tool.ts';
import { workflowPipelineTool } from './tools/pipelines/tool.ts';
import { workflowSetupTool } from './tools/setup/tool.ts';

/** In the order in which models are offered them. */
const workflowTools = (pack: WorkflowPack, newProjectEnv: MakeNewProjectEnv): ToolDefinition[] => [
  workflowShowTool(pack),
  workflowIssueTool(pack),
  workflowMrTool(),
  workflowPipelineTool(),
  workflowSetupTool(pack, {}, context => newProjectEnv(context, pack).installBase),
  workflowNewTool(pack, newProjectEnv),
];

/** Nothing without a pack, nor with a damaged one: the status says why. */
export const workflowPartWith = (newProjectEnv: MakeNewProjectEnv): RunPart => ({
  tools: () => {
    try {
      const pack = getWorkflowPack();
      return pack ? workflowTools(pack, newProjectEnv) : [];
    } catch {
      return [];
    }
  },
  join: () => ({
    // The model would be told to use a tool that it does not have.
    beforePrompt: ({ prompt }) => {
      if (isWorkflowPrompt(prompt) && !getWorkflowPack()) throw new Error(workflowPanelTexts.noPack);
    },
  }),
});
