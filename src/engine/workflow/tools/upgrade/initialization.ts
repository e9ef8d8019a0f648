/*
 * Builds the initialization entry that an upgrade adds to a record without one. The project comes
 * from the record, the initial revision from the commit to go back to, and the approval from the
 * `--yes` flag, the user and the time. One `now` serves both the authorization text and
 * `approved_at`.
 */
import type { RecordedInitialization, WorkflowProjectRecord } from '../../checks/gate/record.ts';
import {
  authorizationText,
  buildInitializationRecord,
  initSelection,
  sealedState,
  templateBinding,
} from '../init/record.ts';
import { recordTime } from '../install/plan.ts';
import { projectIdFromPath } from '../seals/build.ts';
import type { PackView } from '../setup/env.ts';

type Facts = {
  inputs: PackView['inputs'];
  /** Of the seal; empty when it names none. */
  projectId: string;
  /**
   * Becomes `initial_revision` of the target.
   */
  rollbackRevision: string;
  user: string;
  now: Date;
};

/** For a project that was set up before initializations were recorded. */
export const upgradeInitialization = (
  { gitlab }: Pick<WorkflowProjectRecord, 'gitlab'>,
  { inputs, projectId, rollbackRevision, user, now }: Facts,
): RecordedInitialization => {
  const approval = '--yes';
  const authorization = `${authorizationText(approval, user, now)}; recorded by oru workflow upgrade (init before PROJECT-INITIALIZATION.md was followed)`;
  const record = buildInitializationRecord({
    mode: 'copy-into-existing-target',
    target: { repository_identity: gitlab.project, initial_revision: rollbackRevision },
    template: templateBinding(inputs),
    selection: initSelection(inputs),
    authorization,
  });
  // The source of the ID is worked out afterwards by comparison. If the path gives a valid `shop`
  // and the seal names `shop`, it is the path; if the seal names another ID or none, it is
  // `--project-id`.
  const { id, valid } = projectIdFromPath(gitlab.project);
  // The fields of `sealedState` come last and win over those just built. They are cloned so that a
  // later change to this entry cannot reach the shared constant.
  return {
    record: { ...record, ...structuredClone(sealedState) },
    issue: 0,
    approved_by: user,
    approved_at: recordTime(now),
    approval,
    project_id: projectId,
    project_id_from: valid && id === projectId ? 'gitlab-project-path' : '--project-id',
    from: 'upgrade',
  };
};
