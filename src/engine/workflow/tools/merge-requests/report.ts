import type { MergeRequestRecord } from '../../gitlab/records.ts';
import { newStepReport, type StepReport } from '../steps.ts';

/** How the creation or merge of one merge request went. */
export type MergeRequestReport = StepReport & {
  mode: 'create' | 'merge';
  /** 0 until there is one. */
  iid: number;
  /** GitLab has carried out the write, whatever came after. */
  wrote: boolean;
  mergeRequest: MergeRequestRecord | null;
  /** GitLab merges once the pipeline has succeeded. */
  autoMerged: boolean;
  /** The branch that a new one goes to, and why when that is not plain. */
  target: string;
  targetReason: string;
};

export const newReport = (mode: 'create' | 'merge', iid = 0): MergeRequestReport => ({
  ...newStepReport(),
  mode,
  iid,
  wrote: false,
  mergeRequest: null,
  autoMerged: false,
  target: '',
  targetReason: '',
});
