export { workflowMrTool } from './tool.ts';
