export { sha256Digest } from '../../pack/digest.ts';
export { workflowGit } from './git.ts';
export { sameButLineEnds, withLineEndsOf, withoutCr } from './line-ends.ts';
export { fillLabelPolicy, labelPolicyPath, packProjectFiles, regionFile } from './pack-files.ts';
export { checkRepoPath, RepoPathError, readRepoFile } from './paths.ts';
export { buildInstallPlan, planFinding, recordTime } from './plan.ts';
export { localConfigPath } from './plan-local-config.ts';
export { planPackFile, readManagedRegion, unchangedItem } from './plan-pack-file.ts';
export { samePackSource, workflowRecordBytes } from './record-bytes.ts';
export { isRegionContent, replaceRegionContent, wrapManagedRegion } from './region.ts';
export type {
  InstallAction,
  InstallContext,
  InstallFinding,
  InstallPlan,
  InstallPlanItem,
  PackProjectFile,
  PackSource,
  WorkflowGit,
} from './types.ts';
export {
  exclusiveCreate,
  planHasWrites,
  putInPlace,
  removeLeftTemporaries,
  replaceIfUnchanged,
  writePlanFiles,
  writeWhole,
} from './write.ts';
