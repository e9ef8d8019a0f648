/*
 * Holds the request and the report of an upgrade. One report is made per run and passed through
 * the steps, which fill it in place, so it also shows how far a run came that was refused.
 */
import type { BootstrapGateReport, GateState } from '../../checks/gate/gate.ts';
import { bootstrapGateText } from '../../checks/gate/texts.ts';
import type { CheckResult, CheckStatus } from '../../checks/results.ts';
import type { InstallAction } from '../install/types.ts';

export type UpgradeRequest = {
  dir: string;
  /** The agent's ID, when the caller gives one. */
  session?: string | null;
  /**
   * When false, the run ends after the preview and the project stays untouched.
   */
  apply: boolean;
};

export type UpgradeReport = {
  status: CheckStatus;
  wrote: boolean;
  /** Versions of the pack; empty until known. */
  from: string;
  to: string;
  /** The commit to go back to. */
  rollbackRevision: string;
  initializationAdded: boolean;
  bootstrap: GateState | '';
  /**
   * The line counts are there only for skipped files that could be compared.
   */
  files: { path: string; action: InstallAction; note: string; added?: number; removed?: number }[];
  dropped: string[];
  written: string[];
  results: CheckResult[];
  preview: string;
};

export const newReport = (): UpgradeReport => ({
  status: 'not_run',
  wrote: false,
  from: '',
  to: '',
  rollbackRevision: '',
  initializationAdded: false,
  bootstrap: '',
  files: [],
  dropped: [],
  written: [],
  results: [],
  preview: '',
});

/**
 * Adds to the preview instead of replacing it, and ends the text with exactly one line feed so
 * that later parts start on a new line.
 */
export const showGate = (gate: BootstrapGateReport, report: UpgradeReport) => {
  report.preview += `${bootstrapGateText(gate).trimEnd()}\n`;
};
