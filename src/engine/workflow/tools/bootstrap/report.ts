import type { BootstrapGateReport, GateState } from '../../checks/gate/gate.ts';
import { bootstrapGateText } from '../../checks/gate/texts.ts';
import { type CheckResult, type CheckStatus, overallStatus } from '../../checks/results.ts';
import type { SealChange } from '../seals/changes.ts';

/** How writing the seals of a project went. */
export type BootstrapReport = {
  status: CheckStatus;
  /** The seals were written. */
  wrote: boolean;
  projectId: string;
  stateBefore: GateState | '';
  state: GateState | '';
  rebootstrap: boolean;
  /** Without secrets. */
  reason: string;
  /** What another seal changes. */
  changes: SealChange[];
  written: string[];
  results: CheckResult[];
  /** For the user; every line has its end. */
  preview: string;
};

/** Ends the action: the result is in the report. */
export class Stop extends Error {}

export class BootstrapReporter {
  readonly report: BootstrapReport;

  constructor(rebootstrap: boolean, reason: string) {
    this.report = {
      status: 'not_run',
      wrote: false,
      projectId: '',
      stateBefore: '',
      state: '',
      rebootstrap,
      reason,
      changes: [],
      written: [],
      results: [],
      preview: '',
    };
  }

  /** What did not pass ends the action. */
  add(result: CheckResult): void {
    this.report.results.push(result);
    this.report.status = overallStatus(this.report.results);
    if (result.status !== 'passed') throw new Stop();
  }

  say(...lines: string[]): void {
    for (const line of lines) this.report.preview += `${line}\n`;
  }

  showGate(gate: BootstrapGateReport): void {
    this.report.preview += bootstrapGateText(gate);
  }
}
