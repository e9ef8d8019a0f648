export { planPackUpgrade, type UpgradePlan } from './plan.ts';
export { planUpgrade } from './plan-file.ts';
export { upgradePreview } from './preview.ts';
export type { UpgradeReport, UpgradeRequest } from './report.ts';
export { runUpgrade } from './run.ts';
export { comparePackVersions } from './versions.ts';
