export { workflowPipelineTool } from './tool.ts';
