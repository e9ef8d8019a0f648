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
} from '../../checks/gate/index.ts';
import { sealedState } from '../init/record.ts';
import { readRepoFile, workflowRecordBytes } from '../install/index.ts';

/** Changes the project record, unless somebody else has written it meanwhile. */
export function rewriteRecord(folder: string, change: (record: WorkflowProjectRecord) => void): void {
  const { bytes, mode } = readRepoFile(folder, recordPath);
  if (!bytes) throw new Error(`${recordPath}가 없다`);
  const record = parseProjectRecord(Buffer.from(bytes).toString('utf8'));
  change(record);
  const file = join(folder, recordPath);
  const temporary = join(dirname(file), `.oru-record-${process.pid}-${Date.now()}`);
  replaceFile(file, workflowRecordBytes(record), temporary, () => {
    if (!readFileSync(file).equals(bytes)) throw new Error('기록이 그 사이에 바뀌었다');
    chmodSync(temporary, mode);
  });
}

/** The initialization whose run was ended between the seal and the record of it; null when there is none. */
export async function readUnsealedInitialization(folder: string): Promise<RecordedInitialization | null> {
  // A record that cannot be read is the plan's matter.
  const initialization = (await readProjectRecord(folder).catch(() => null))?.initialization ?? null;
  return recordOf(initialization?.record).state === sealedState.state ? null : initialization;
}

/** The same, as it stands once the project is sealed. */
export const sealedInitialization = (initialization: RecordedInitialization): RecordedInitialization => ({
  ...initialization,
  record: { ...recordOf(initialization.record), ...structuredClone(sealedState) },
});
