/*
 * Plans the upgrade of a whole project without writing anything. `planPackUpgrade` reads the
 * record from disk, lets `compareSources` judge the two packs, and asks `planUpgrade` about each
 * file of the new build. The answers fill two things side by side: the plan's items and the file
 * list of the new record. The record itself is added as the last item, once that list is complete.
 * What stands against the upgrade comes back as a blocked result, not as a throw.
 */
import { messageOf } from '../../../../shared/errors.ts';
import {
  parseProjectRecord,
  type RecordedInitialization,
  recordPath,
  type WorkflowProjectRecord,
} from '../../checks/gate/record.ts';
import { blockedResult, type CheckFinding, type CheckResult, passedResult } from '../../checks/results.ts';
import { readRepoFile } from '../install/paths.ts';
import { planFinding } from '../install/plan.ts';
import { samePackSource, workflowRecordBytes } from '../install/record-bytes.ts';
import type { InstallPlan, PackProjectFile, PackSource } from '../install/types.ts';
import { planUpgrade } from './plan-file.ts';
import { comparePackVersions } from './versions.ts';

export type UpgradePlan = {
  plan: InstallPlan;
  /** Versions of the pack. */
  from: string;
  to: string;
  /** Recorded files that the new build no longer has; they stay where they are. */
  dropped: string[];
  /** The project is at this build already. */
  current: boolean;
};

/**
 * Callers test `upgrade` for null; `result` is there in both cases and goes into the report.
 */
type Planned = { upgrade: UpgradePlan; result: CheckResult } | { upgrade: null; result: CheckResult };

const validator = 'upgrade-plan';
const refused = (...findings: CheckFinding[]): Planned => ({
  upgrade: null,
  result: blockedResult(validator, ...findings),
});

/** What the new build would do to each of its files. An initialization entry takes the place of the recorded one. */
export const planPackUpgrade = (
  dir: string,
  files: PackProjectFile[],
  source: PackSource,
  initialization: RecordedInitialization | null = null,
): Planned => {
  // Declared outside the try because the record's old bytes are needed again for its own plan
  // item.
  let bytes: Uint8Array | null;
  let old: WorkflowProjectRecord;
  try {
    ({ bytes } = readRepoFile(dir, recordPath));
    if (bytes === null) {
      const message = 'init한 저장소가 아니다 — /workflow init을 먼저 한다';
      return refused({ code: 'workflow_not_initialized', path: recordPath, message });
    }
    old = parseProjectRecord(Buffer.from(bytes).toString('utf8'));
  } catch (error) {
    return refused({ code: 'workflow_record_unreadable', path: recordPath, message: messageOf(error) });
  }
  const standing = compareSources(old.pack, source);
  // An object is a finding against the upgrade; the two strings, `current` and `older`, let it go
  // on.
  if (typeof standing === 'object') return refused({ ...standing, path: recordPath });

  // The file list starts empty and the loop below fills it. The plan refers to this same object,
  // so entries added later are in `plan.record` as well.
  const record: WorkflowProjectRecord = {
    ...old,
    pack: source,
    files: new Map(),
    initialization: initialization ?? old.initialization,
  };
  // An upgrade registers no agent, hence the empty ID.
  const plan: InstallPlan = { dir, items: [], agentId: '', agentAdded: false, record };
  const upgrade = { plan, from: old.pack.version, to: source.version, dropped: [], current: false };
  const result = passedResult(validator);
  if (standing === 'current') {
    // No items and the old record: at the same build there is nothing to write, and an
    // initialization passed in is not used.
    return { upgrade: { ...upgrade, plan: { ...plan, record: old }, current: true }, result };
  }

  // Problems are collected over the files and refused together, so the user sees them in one run
  // rather than one at a time.
  const findings: CheckFinding[] = [];
  for (const file of files) {
    try {
      const { item, entry } = planUpgrade(dir, source.name, old, file);
      plan.items.push(item);
      record.files.set(file.path, entry);
    } catch (error) {
      findings.push(planFinding(file.path, error));
    }
  }
  if (findings.length > 0) return refused(...findings);
  // The record goes last because its bytes are made from the finished file list. If writing stops
  // before it, the old record still names the old version and the next run plans the upgrade
  // again.
  plan.items.push({
    path: recordPath,
    action: 'update',
    before: bytes,
    whole: bytes,
    after: workflowRecordBytes(record),
    mode: 0o644,
    note: `설치 기록을 ${source.version} 기준으로 고친다`,
  });
  // Skipped files have an entry in the new record, so they are not counted here; only paths that
  // the new build does not list are left over.
  const dropped = [...old.files.keys()].filter(path => !record.files.has(path)).sort();
  return { upgrade: { ...upgrade, dropped }, result };
};

/** Only a later build of the same release is an upgrade. */
const compareSources = (old: PackSource, source: PackSource): CheckFinding | 'current' | 'older' => {
  if (old.name !== source.name) {
    const message = `이 저장소의 팩은 ${old.name}, 지금 oru는 ${source.name}다 — 다른 팩으로는 옮기지 않는다`;
    return { code: 'pack_other', message };
  }
  // The recorded version comes first: from `1.4.0+oru.3` to `1.4.0+oru.5` gives -1, an upgrade,
  // while from `oru.10` to `oru.9` gives 1, a downgrade.
  switch (comparePackVersions(old.version, source.version)) {
    case -1:
      return 'older';
    case 0: {
      // Equal version names are not enough, since the same version may have been built twice with
      // different content.
      if (samePackSource(old, source)) return 'current';
      const message = '판 이름은 같은데 팩 digest가 다르다 — 같은 판을 다시 만든 팩이라 판정하지 않는다';
      return { code: 'pack_digest_differs', message };
    }
    case 1: {
      const message = `이 저장소(${old.version})가 지금 oru의 팩(${source.version})보다 새 판이다 — 낮추지 않는다. oru를 올린다`;
      return { code: 'downgrade', message };
    }
    // Null means that the versions have no order, as with `1.4.0+oru.5` and `1.5.0+oru.1`.
    case null: {
      const message = `${old.version} → ${source.version}: 다른 원본 릴리스로 옮기는 upgrade는 아직 없다`;
      return { code: 'release_other', message };
    }
  }
};
