export { type DoctorReport, doctorText, runDoctor } from './doctor.ts';
export { renderWorkflowStatus, type WorkflowStatusView, workflowStatusView } from './status.ts';
