export { type SetupAgent, setupAgentId } from './agent-id.ts';
export { type LabelsSetupReport, runSetupLabels } from './setup.ts';
export { desiredLabels, missingLabels } from './wanted.ts';
