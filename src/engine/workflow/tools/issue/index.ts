export { type IssueClientFactory, type IssueToolClient, issueClientFactory } from './client.ts';
export { contractSourcesOf } from './run-publish.ts';
export { workflowIssueTool } from './tool.ts';
