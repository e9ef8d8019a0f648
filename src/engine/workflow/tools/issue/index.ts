export { contractSourcesOf } from './run-publish.ts';
export { workflowIssueTool } from './tool.ts';
