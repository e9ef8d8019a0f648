export { evaluateIssueEvent, type IssueEvent } from './events.ts';
export { lifecycleMessages, unsupportedTransitionText, violationMessage } from './messages.ts';
export { type LifecycleRecord, type LifecycleVerdict, lifecycleRecord, verdict } from './records.ts';
export { allowedNextStates, workflowStates } from './states.ts';
export { isIsoTimestamp } from './timestamp.ts';
export {
  checkBlock,
  checkClose,
  checkLifecycleRecord,
  checkStateTransition,
  checkTransaction,
} from './transactions.ts';
