import type { BootstrapGateReport, GateState } from '../../checks/gate/gate.ts';
import { bootstrapGateResult, bootstrapGateText } from '../../checks/gate/texts.ts';
import { type CheckResult, type CheckStatus, overallStatus } from '../../checks/results.ts';
import type { InstallAction } from '../install/types.ts';
import type { InitMode } from './record.ts';

/** How an initialization went. What is absent was not reached. */
export type InitReport = {
  status: CheckStatus;
  /** In the order of the steps. */
  results: CheckResult[];
  files: { path: string; action: InstallAction; note: string }[];
  written: string[];
  /** For the user; every line has its end. */
  preview: string;
  project?: string;
  agentId?: string;
  pack?: string;
  projectId?: string;
  bootstrap?: GateState;
  mode?: InitMode;
  rollbackRevision?: string;
  /** The initialization Issue, once there is one. */
  issue?: number;
};

/** Writes the report while the steps run. */
export class InitReporter {
  readonly report: InitReport = { status: 'passed', results: [], files: [], written: [], preview: '' };

  /** Says whether it has passed. */
  add(result: CheckResult): boolean {
    this.report.results.push(result);
    this.report.status = overallStatus(this.report.results);
    return result.status === 'passed';
  }

  say(...lines: string[]): void {
    for (const line of lines) this.report.preview += `${line}\n`;
  }

  showGate(gate: BootstrapGateReport): void {
    this.report.bootstrap = gate.state;
    this.say(bootstrapGateText(gate).trimEnd());
  }

  addGate(gate: BootstrapGateReport): boolean {
    this.showGate(gate);
    return this.add(bootstrapGateResult(gate, 'seal'));
  }
}
