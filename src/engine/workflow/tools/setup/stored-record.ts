import { chmodSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { replaceFile } from '../../../../node/replace-file.ts';
import { recordOf } from '../../../../shared/loose-json.ts';
import {
  parseProjectRecord,
  type RecordedInitialization,
  readProjectRecord,
  recordPath,
  type WorkflowProjectRecord,
} from '../../checks/gate/record.ts';
import { sealedState } from '../init/record.ts';
import { readRepoFile } from '../install/paths.ts';
import { workflowRecordBytes } from '../install/record-bytes.ts';
import { removeLeftTemporaries } from '../install/write.ts';

/** Changes the project record, unless somebody else has written it meanwhile. */
export function rewriteRecord(folder: string, change: (record: WorkflowProjectRecord) => void): void {
  const { bytes, mode } = readRepoFile(folder, recordPath);
  if (!bytes) throw new Error(`${recordPath}가 없다`);
  const record = parseProjectRecord(Buffer.from(bytes).toString('utf8'));
  change(record);
  const file = join(folder, recordPath);
  removeLeftTemporaries(dirname(file));
  const temporary = join(dirname(file), `.oru-record-${process.pid}-${Date.now()}`);
  replaceFile(file, workflowRecordBytes(record), temporary, () => {
    if (!readFileSync(file).equals(bytes)) throw new Error('기록이 그 사이에 바뀌었다');
    chmodSync(temporary, mode);
  });
}

/** Null also for a record that cannot be read: that is the plan's matter. */
export const readInitialization = async (folder: string): Promise<RecordedInitialization | null> =>
  (await readProjectRecord(folder).catch(() => null))?.initialization ?? null;

/** How the pack's files came into the project; undefined when nobody has written it down. */
export const initializationMode = (initialization: RecordedInitialization | null): unknown =>
  recordOf(initialization?.record).mode;

/** The initialization of a sealed project whose run was ended before it could write down the seal; else null. */
export const unsealedOf = (initialization: RecordedInitialization | null): RecordedInitialization | null =>
  recordOf(initialization?.record).state === sealedState.state ? null : initialization;

/** The same, as it stands once the project is sealed. */
export const sealedInitialization = (initialization: RecordedInitialization): RecordedInitialization => ({
  ...initialization,
  record: { ...recordOf(initialization.record), ...structuredClone(sealedState) },
});
