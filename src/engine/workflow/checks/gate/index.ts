export { type BootstrapGateReport, bootstrapGate, type GateState } from './gate.ts';
export { bootstrapInputs, parseDistributionManifest } from './inputs.ts';
export {
  agentRegistration,
  isGitLabProjectPath,
  isGitLabUserName,
  parseProjectRecord,
  type Rebootstrap,
  type RecordedAgent,
  type RecordedFile,
  type RecordedInitialization,
  readProjectRecord,
  recordFormat,
  recordPath,
  type WorkflowProjectRecord,
} from './record.ts';
export { type BootstrapInputs, bindingPath, checkSeals, lockPath, sealDigest } from './seals.ts';
export { bootstrapGateResult, bootstrapGateText, gateStateTexts } from './texts.ts';
