import type { RunPart } from '../runs/parts.ts';
import type { ToolDefinition } from '../tools/types.ts';
import { getWorkflowPack } from './pack/load.ts';
import type { WorkflowPack } from './pack/pack.ts';
import { workflowShowTool } from './pack/show-tool.ts';

/** In the order in which models are offered them. The tools for GitLab join here. */
const workflowTools = (pack: WorkflowPack): ToolDefinition[] => [workflowShowTool(pack)];

/** Nothing without a pack, nor with a damaged one: the status says why. */
export const workflowPart: RunPart = {
  tools: () => {
    try {
      const pack = getWorkflowPack();
      return pack ? workflowTools(pack) : [];
    } catch {
      return [];
    }
  },
};
