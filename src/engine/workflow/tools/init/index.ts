export type { InitRequest } from './context.ts';
export { initIdentity } from './mode.ts';
export {
  authorizationText,
  buildInitializationRecord,
  initSelection,
  sealedState,
  templateBinding,
} from './record.ts';
export type { InitReport } from './report.ts';
export { runInit } from './run.ts';
export { preBootstrapValidation } from './validate-record.ts';
