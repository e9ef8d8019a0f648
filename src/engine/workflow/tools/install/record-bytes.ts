import { prettyJson } from '../../checks/compose/pretty-json.ts';
import type { WorkflowProjectRecord } from '../../checks/gate/record.ts';
import type { PackSource } from './types.ts';

/** Two blanks a level and a last line end, as all JSON that people may read in a repository. */
export const prettyJsonBytes = (json: string): Uint8Array => Buffer.from(`${prettyJson(json)}\n`);

const member = (key: string, value: string) => `${JSON.stringify(key)}:${value}`;

/** In the order of code units, which an object would not keep: it puts "1234" before "0123". */
const sortedMembers = (map: ReadonlyMap<string, unknown>, valueText: (value: never) => string): string =>
  [...map.keys()]
    .sort()
    .map(key => member(key, valueText(map.get(key) as never)))
    .join();

/** The project record as it is stored: only known members, optional ones left out when there is nothing in them. */
export const workflowRecordBytes = (record: WorkflowProjectRecord): Uint8Array => {
  const { pack, rebootstraps, initialization } = record;
  const packFields = packSourceKeys.map(key => member(key, JSON.stringify(pack[key]))).join();
  const files = sortedMembers(record.files, ({ digest, region, skipped }: FileEntry) =>
    JSON.stringify({ digest, ...(region && { region }), ...(skipped && { skipped }) }),
  );
  const agents = sortedMembers(record.agents, ({ gitlab_user, added }: AgentEntry) =>
    JSON.stringify({ gitlab_user, added }),
  );
  const members = [
    member('format', JSON.stringify(record.format)),
    member('pack', `{${packFields}}`),
    member('gitlab', JSON.stringify({ project: record.gitlab.project })),
    member('files', `{${files}}`),
    member('agents', `{${agents}}`),
    ...(rebootstraps.length > 0 ? [member('rebootstraps', JSON.stringify(rebootstraps))] : []),
    ...(initialization ? [member('initialization', JSON.stringify(initialization))] : []),
  ];
  return prettyJsonBytes(`{${members.join()}}`);
};

type ValueOf<M> = M extends Map<string, infer V> ? V : never;
type FileEntry = ValueOf<WorkflowProjectRecord['files']>;
type AgentEntry = ValueOf<WorkflowProjectRecord['agents']>;

const packSourceKeys = [
  'name',
  'version',
  'pack_digest',
  'corrections_digest',
  'distribution_digest',
  'source_revision',
] as const satisfies (keyof PackSource)[];

export const samePackSource = (a: PackSource, b: PackSource): boolean =>
  packSourceKeys.every(key => a[key] === b[key]);
