import { overallStatus, passedResult } from '../../checks/results.ts';
import { initIdentity } from '../init/mode.ts';
import type { UpgradeEnv } from '../setup/env.ts';
import { readBack, writeUpgrade } from './apply.ts';
import { planPackUpgrade, type UpgradePlan } from './plan.ts';
import { skippedDiff, upgradePreview } from './preview.ts';
import { openProject, type UpgradedProject } from './project.ts';
import { newReport, type UpgradeReport, type UpgradeRequest } from './report.ts';

/** Moves a project to the pack of this build. What the user changed or deleted stays as it is. */
export const runUpgrade = async (env: UpgradeEnv, request: UpgradeRequest): Promise<UpgradeReport> => {
  const report = newReport();
  const project = await openProject(env, request, report);
  const upgrade = project && (await showPlan(env, project, report));
  if (upgrade && request.apply) {
    report.results.push(passedResult('confirmation'));
    if (writeUpgrade(env, project, report)) {
      report.results.push(await readBack(project, report));
    }
  }
  report.status = overallStatus(report.results);
  return report;
};

/** Null when there is nothing to write, or something stands against it. */
const showPlan = async (
  { git }: UpgradeEnv,
  { dir, view, files, record }: UpgradedProject,
  report: UpgradeReport,
): Promise<UpgradePlan | null> => {
  const { upgrade, result } = planPackUpgrade(dir, files, view.source);
  report.results.push(result);
  if (!upgrade) return null;
  if (upgrade.current) {
    report.preview += `이미 ${view.source.version} — 바꿀 것이 없다\n`;
    return null;
  }
  // An upgrade that was ended has written some files already; they must not stop the next.
  const { items, record: next } = upgrade.plan;
  const written = items
    .filter(({ action, path }) => {
      return action === 'same' && next.files.get(path)?.digest !== record.files.get(path)?.digest;
    })
    .map(({ path }) => path);
  const identity = await initIdentity(git, dir, async path => written.includes(path));
  report.results.push(identity.result);
  if (identity.result.status !== 'passed') return null;

  report.rollbackRevision = identity.head;
  report.initializationAdded = !record.initialization;
  report.files = items.map(item => {
    const diff = skippedDiff(item);
    const { path, action, note } = item;
    return { path, action, note, ...(diff && { added: diff.added, removed: diff.removed }) };
  });
  report.dropped = upgrade.dropped;
  report.preview += upgradePreview(upgrade, identity.head, report.initializationAdded);
  return upgrade;
};
