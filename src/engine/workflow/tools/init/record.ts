/*
 * Defines the initialization record and builds it with the values and texts that go into it. A
 * record starts as planned, with bootstrap not-run; the run later moves its state and merges
 * sealedState once both seals are accepted. Fields that may have just one value are typed as
 * literals, so other values do not compile. Template and selection are derived from the pack's
 * inputs.
 */
import type { RecordedInitialization } from '../../checks/gate/record.ts';
import type { BootstrapInputs } from '../../checks/gate/seals.ts';
import { recordTime } from '../install/plan.ts';

/**
 * The type below is derived from this list, so a mode added here extends both.
 */
export const initModes = ['copy-into-existing-target', 'template-derived-project'] as const;
export type InitMode = (typeof initModes)[number];

/** What the pack's PROJECT-INITIALIZATION.md asks to be written down; the members stand in its order. */
export type InitializationRecord = {
  record_type: 'target-project-initialization';
  version: '1.0.0';
  mode: InitMode;
  target: { repository_identity: string; initial_revision: string };
  template: { template_id: string; revision: string; qualification_state: 'passed' };
  selection: {
    platform: 'gitlab';
    execution_variant: 'T3';
    consumers: string[];
    runtime: boolean;
    development: boolean;
    tools: boolean;
  };
  authorization: string;
  /**
   * Set from target.initial_revision when the record is built, so the two are equal at the start.
   */
  rollback_revision: string;
  copy: {
    performed: boolean;
    strategy: 'copy-template-tree' | 'already-materialized';
    template_git_metadata_copied: false;
    destructive_delete: false;
    unexpected_overwrite: false;
  };
  /**
   * The three members change together, from not-run, false, false to complete, true, true.
   */
  bootstrap: {
    execution: 'not-run' | 'complete';
    project_binding_present: boolean;
    resolved_lock_present: boolean;
  };
  operational_qualification: 'not-run';
  release: 'not-run';
  deployment: 'not-run';
  /**
   * A good run goes planned, materialized, bootstrap-complete. It ends in validation_failed when
   * the check before the seal does not pass, and in failed when the seal cannot be written or the
   * gate refuses it.
   */
  state: 'planned' | 'materialized' | 'bootstrap-complete' | 'failed' | 'validation_failed';
};

type Parts = Pick<InitializationRecord, 'mode' | 'target' | 'template' | 'selection' | 'authorization'>;

export const buildInitializationRecord = ({
  mode,
  target,
  template,
  selection,
  authorization,
}: Parts): InitializationRecord => {
  // Decides both copy fields: a copy gives performed true with copy-template-tree, a project made
  // from the template gives false with already-materialized.
  const copies = mode === 'copy-into-existing-target';
  // The target, template and selection objects are taken over, not copied, so whoever needs a
  // snapshot has to clone the record.
  return {
    record_type: 'target-project-initialization',
    version: '1.0.0',
    mode,
    target,
    template,
    selection,
    authorization,
    rollback_revision: target.initial_revision,
    copy: {
      performed: copies,
      strategy: copies ? 'copy-template-tree' : 'already-materialized',
      template_git_metadata_copied: false,
      destructive_delete: false,
      unexpected_overwrite: false,
    },
    bootstrap: { execution: 'not-run', project_binding_present: false, resolved_lock_present: false },
    operational_qualification: 'not-run',
    release: 'not-run',
    deployment: 'not-run',
    state: 'planned',
  };
};

/**
 * A release version of 1.2.0 gives the template_id workflow-template-t3-gitlab-1.2.0.
 */
export const templateBinding = (inputs: BootstrapInputs): InitializationRecord['template'] => ({
  template_id: `workflow-template-t3-gitlab-${inputs.releaseVersion}`,
  revision: inputs.sourceRevision,
  qualification_state: 'passed',
});

/**
 * Leaves openwebui out and keeps the order of the others: cli, openwebui, oru becomes cli, oru.
 */
export const initSelection = (inputs: BootstrapInputs): InitializationRecord['selection'] => ({
  platform: 'gitlab',
  execution_variant: 'T3',
  consumers: inputs.consumers.filter(consumer => consumer !== 'openwebui'),
  runtime: true,
  development: true,
  tools: false,
});

/** What the record is once both seals lie in the project. */
export const sealedState = {
  bootstrap: { execution: 'complete', project_binding_present: true, resolved_lock_present: true },
  state: 'bootstrap-complete',
} as const;

export const authorizationText = (
  approval: RecordedInitialization['approval'],
  user: string,
  time: Date,
): string => {
  // Anything other than --yes is worded as an answer on a terminal, so a further kind of approval
  // needs its own branch here.
  const how = approval === '--yes' ? '--yes of a command the human gave' : 'y on a terminal';
  return `human confirmation (${how}) by GitLab user ${user} at ${recordTime(time)}`;
};

/**
 * Also the key by which an open Issue of an earlier run is found again. With other wording that
 * Issue would be missed and a second one created.
 */
export const initIssueTitle = (project: string): string => `New Target Project Initialization — ${project}`;
