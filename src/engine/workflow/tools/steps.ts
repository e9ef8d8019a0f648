import { bootstrapGate } from '../checks/gate/gate.ts';
import { bootstrapGateResult, bootstrapGateText } from '../checks/gate/texts.ts';
import { type CheckResult, type CheckStatus, overallStatus } from '../checks/results.ts';
import type { SetupEnv } from './setup/env.ts';

/** What an action has found out and done so far. */
export type StepReport = {
  /** Of all results together, once the action has ended. */
  status: CheckStatus;
  results: CheckResult[];
  /** For the user: lines, each with its end. */
  preview: string;
};

export const newStepReport = (): StepReport => ({ status: 'not_run', results: [], preview: '' });

class ActionEnded extends Error {
  readonly result: CheckResult | null;

  constructor(result: CheckResult | null) {
    super('the action has ended');
    this.result = result;
  }
}

/** Ends the running action: with a last result that says why, or because there is nothing left to do. */
export const endAction = (result: CheckResult | null = null): never => {
  throw new ActionEnded(result);
};

/** Runs an action up to its end or its first failure. */
export async function runSteps<Report extends Pick<StepReport, 'status' | 'results'>>(
  report: Report,
  action: (report: Report) => Promise<void>,
): Promise<Report> {
  try {
    await action(report);
  } catch (error) {
    if (!(error instanceof ActionEnded)) throw error;
    if (error.result) report.results.push(error.result);
  }
  report.status = overallStatus(report.results);
  return report;
}

/** What the step gives. When it fails, the action ends with what `why` makes of the error. */
export async function step<T>(
  work: () => T | Promise<T>,
  why: (error: unknown) => CheckResult | Promise<CheckResult>,
): Promise<T> {
  try {
    return await work();
  } catch (error) {
    return endAction(await why(error));
  }
}

/** Adds a result; one that did not pass is the last. */
export function requirePassed(report: Pick<StepReport, 'results'>, result: CheckResult): void {
  if (result.status !== 'passed') endAction(result);
  report.results.push(result);
}

/** The setup actions work in sealed projects only. */
export async function requireSealedProject(
  report: StepReport,
  dir: string,
  inputs: SetupEnv['inputs'],
): Promise<void> {
  const gate = await bootstrapGate(dir, inputs);
  if (gate.state !== 'bootstrap-complete') report.preview += `${bootstrapGateText(gate).trimEnd()}\n`;
  requirePassed(report, bootstrapGateResult(gate));
}
