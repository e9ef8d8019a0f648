/*
 * Reads the stored record of a workflow project and turns it into a checked, typed value. Text
 * goes through JSON.parse, then section by section through key, form and value checks; the first
 * fault throws, and its message gets the record's path in front. Files and agents become maps,
 * while the histories keep their stored fields. A small lookup then tells whether an agent ID is
 * registered for a given user. Nothing here writes the record.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord, type PlainRecord } from '../../../../shared/checks.ts';
import { messageOf } from '../../../../shared/errors.ts';
import { recordIn, recordOf, textIn } from '../../../../shared/loose-json.ts';
import { isAgentId } from '../../gitlab/references.ts';
import { digestForm } from './inputs.ts';

export const recordPath = '.oru/workflow.json';
export const recordFormat = 'oru-workflow-project/1';

export type RecordedFile = {
  digest: string;
  /** Only the managed region of the file is the pack's. */
  region?: boolean;
  /** The user's own file was left alone. */
  skipped?: boolean;
};

export type RecordedAgent = {
  gitlab_user: string;
  added: string;
};

export type Rebootstrap = {
  at: string;
  reason: string;
  /**
   * Must not be empty, as must at; reason must also hold more than blanks.
   */
  project_id: string;
  lock_digest: string;
  /** Absent or empty when there was no lock. */
  lock_digest_before?: string;
};

export type RecordedInitialization = {
  /** The initialization record; only its writer and the schema of the pack know it. */
  record: unknown;
  /** Absent or 0 when an upgrade, not an Issue, has led here. */
  issue?: number;
  /**
   * Has to be a well-formed GitLab user name, whereas approved_at only has to be there.
   */
  approved_by: string;
  approved_at: string;
  approval: 'terminal' | '--yes';
  project_id: string;
  project_id_from: 'gitlab-project-path' | '--project-id';
  from?: '' | 'init' | 'upgrade';
};

/** What was installed into a repository, for whom, and how it was sealed. */
export type WorkflowProjectRecord = {
  format: typeof recordFormat;
  pack: {
    name: string;
    version: string;
    pack_digest: string;
    corrections_digest: string;
    distribution_digest: string;
    source_revision: string;
  };
  gitlab: { project: string };
  /**
   * Keyed by path, with forward slashes. JSON.stringify writes a Map as {}, so whoever stores a
   * record must turn this and agents back into plain objects.
   */
  files: Map<string, RecordedFile>;
  agents: Map<string, RecordedAgent>;
  rebootstraps: Rebootstrap[];
  initialization: RecordedInitialization | null;
};

/**
 * Without the m flag, $ matches only at the very end, so a name with a trailing line break is
 * refused.
 */
const nameForm = /^[A-Za-z0-9_.-]+$/;

export const isGitLabUserName = (text: string): boolean => nameForm.test(text);

/**
 * At least two parts, each a name: a/b/c passes, name has one part only, and group//name has an
 * empty one. Two dots in a row are refused anywhere, also inside a part, since the name pattern
 * alone would let them through.
 */
export const isGitLabProjectPath = (text: string): boolean => {
  const parts = text.split('/');
  return parts.length > 1 && !text.includes('..') && parts.every(part => nameForm.test(part));
};

/** Null for a folder that is no workflow project. */
export const readProjectRecord = async (folder: string): Promise<WorkflowProjectRecord | null> => {
  let text: string;
  try {
    text = await readFile(join(folder, recordPath), 'utf8');
  } catch (error) {
    // Only a file that does not exist means no project. Any other failure, such as missing rights,
    // throws, so that an existing project is not taken for none.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw new Error(`${recordPath}를 읽지 못했다: ${messageOf(error)}`);
  }
  return parseProjectRecord(text);
};

/**
 * Wraps JSON syntax errors and failed checks alike, so the checks below need not name the record
 * themselves.
 */
export const parseProjectRecord = (text: string): WorkflowProjectRecord => {
  try {
    return projectRecord(JSON.parse(text));
  } catch (error) {
    throw new Error(`${recordPath}: ${messageOf(error)}`);
  }
};

const projectRecord = (value: unknown): WorkflowProjectRecord => {
  if (!isRecord(value)) throw new Error('json: cannot unmarshal into a workflow record');
  // Unknown keys are refused before any value is checked. Since the record is rebuilt field by
  // field, an unlisted key would otherwise vanish when the result is stored again. A new field has
  // to be added here as well as to the type.
  onlyKeys(value, 'format', 'pack', 'gitlab', 'files', 'agents', 'rebootstraps', 'initialization');
  const [pack, gitlab] = [recordIn(value, 'pack'), recordIn(value, 'gitlab')];
  const digests = ['pack_digest', 'corrections_digest', 'distribution_digest'] as const;
  onlyKeys(pack, 'name', 'version', ...digests, 'source_revision');
  onlyKeys(gitlab, 'project');

  const format = textIn(value, 'format');
  if (format !== recordFormat) {
    throw new Error(`format ${JSON.stringify(format)}, "${recordFormat}"여야 한다`);
  }
  const [name, version, project] = [textIn(pack, 'name'), textIn(pack, 'version'), textIn(gitlab, 'project')];
  if (name === '' || version === '') throw new Error('pack.name·pack.version이 없다');
  // The result follows the order of digests, and the names on the left rely on it. The cast is
  // needed because map forgets that there are exactly three.
  const [packDigest, correctionsDigest, distributionDigest] = digests.map(key => {
    const digest = textIn(pack, key);
    if (!digestForm.test(digest)) throw new Error(`pack digest ${JSON.stringify(digest)}의 형식이 틀렸다`);
    return digest;
  }) as [string, string, string];
  if (!isGitLabProjectPath(project)) {
    throw new Error('gitlab.project가 GitLab 프로젝트 경로(그룹/이름)가 아니다');
  }
  // The sections are converted in the order written, so a bad file is reported before a bad agent.
  // An absent rebootstraps gives an empty list, and an initialization that is null or absent gives
  // null.
  return {
    format,
    pack: {
      name,
      version,
      pack_digest: packDigest,
      corrections_digest: correctionsDigest,
      distribution_digest: distributionDigest,
      source_revision: textIn(pack, 'source_revision'),
    },
    gitlab: { project },
    files: new Map(Object.entries(recordIn(value, 'files')).map(recordedFile)),
    agents: new Map(Object.entries(recordIn(value, 'agents')).map(recordedAgent)),
    rebootstraps: Array.isArray(value.rebootstraps) ? value.rebootstraps.map(rebootstrap) : [],
    initialization: value.initialization == null ? null : initialization(recordOf(value.initialization)),
  };
};

/**
 * Reports just the first unknown key, in the order of the record.
 */
const onlyKeys = (record: PlainRecord, ...allowed: string[]) => {
  const unknown = Object.keys(record).find(key => !allowed.includes(key));
  if (unknown !== undefined) throw new Error(`json: unknown field ${JSON.stringify(unknown)}`);
};

const recordedFile = ([path, value]: [string, unknown]): [string, RecordedFile] => {
  // Two dots count only as a whole segment: a/../b is refused, a..b is not. Backslashes are
  // refused because Windows takes them as separators, and the split on / would miss a .. between
  // them.
  if (path === '' || path.startsWith('/') || path.includes('\\') || path.split('/').includes('..')) {
    throw new Error(`files의 경로 ${JSON.stringify(path)}가 저장소 안 상대 경로가 아니다`);
  }
  const file = recordOf(value);
  const digest = textIn(file, 'digest');
  if (!digestForm.test(digest)) throw new Error(`files[${JSON.stringify(path)}].digest의 형식이 틀렸다`);
  onlyKeys(file, 'digest', 'region', 'skipped');
  // A mark is kept only when it is exactly true. With region false the result has no region key at
  // all, so a test for the key and a test for its value agree.
  const marks = {
    ...(file.region === true && { region: true }),
    ...(file.skipped === true && { skipped: true }),
  };
  return [path, { digest, ...marks }];
};

const recordedAgent = ([id, value]: [string, unknown]): [string, RecordedAgent] => {
  // The key of the entry is the agent ID, so it is checked before anything inside the entry.
  if (!isAgentId(id)) throw new Error(`agents의 ID ${JSON.stringify(id)}가 대문자·숫자 네 글자가 아니다`);
  const agent = recordOf(value);
  onlyKeys(agent, 'gitlab_user', 'added');
  const [user, added] = [textIn(agent, 'gitlab_user'), textIn(agent, 'added')];
  const place = `agents[${JSON.stringify(id)}]`;
  if (!isGitLabUserName(user)) throw new Error(`${place}.gitlab_user가 GitLab 사용자 이름이 아니다`);
  if (added === '') throw new Error(`${place}.added가 없다`);
  return [id, { gitlab_user: user, added }];
};

// The next two give the stored entry itself: whoever writes the record back must not change its history.

const rebootstrap = (value: unknown, index: number): Rebootstrap => {
  const entry = recordOf(value);
  onlyKeys(entry, 'at', 'reason', 'project_id', 'lock_digest', 'lock_digest_before');
  // Null and absent both count as empty, which is allowed; any other value has to be a string in
  // digest form.
  const before = entry.lock_digest_before ?? '';
  if (
    textIn(entry, 'at') === '' ||
    textIn(entry, 'reason').trim() === '' ||
    textIn(entry, 'project_id') === '' ||
    !digestForm.test(textIn(entry, 'lock_digest')) ||
    (before !== '' && !(typeof before === 'string' && digestForm.test(before)))
  ) {
    throw new Error(`rebootstraps[${index}]에 at·reason·project_id·lock_digest가 없거나 형식이 틀렸다`);
  }
  // Hands on the parsed object with its keys as they were, so a lock_digest_before that was absent
  // stays absent. The cast rests on the checks above.
  return entry as unknown as Rebootstrap;
};

const initialization = (entry: PlainRecord): RecordedInitialization => {
  const texts = ['approved_by', 'approved_at', 'approval', 'project_id', 'project_id_from', 'from'];
  // What record holds is not looked into; only the key itself is allowed.
  onlyKeys(entry, 'record', 'issue', ...texts);
  const from = textIn(entry, 'from');
  // An issue that is absent or no number counts as 0 in the check below.
  const issue = typeof entry.issue === 'number' ? entry.issue : 0;
  if (!['', 'init', 'upgrade'].includes(from)) throw new Error(`initialization.from ${JSON.stringify(from)}`);
  // An upgrade must have issue 0, while an empty from or init needs a positive one. So upgrade
  // with 3 is refused, init with 3 passes, and init without an issue is refused.
  if (
    (from === 'upgrade' ? issue !== 0 : issue <= 0) ||
    !isGitLabUserName(textIn(entry, 'approved_by')) ||
    textIn(entry, 'approved_at') === '' ||
    !['terminal', '--yes'].includes(textIn(entry, 'approval')) ||
    textIn(entry, 'project_id') === '' ||
    !['gitlab-project-path', '--project-id'].includes(textIn(entry, 'project_id_from'))
  ) {
    throw new Error(
      'initialization에 issue·approved_by·approved_at·approval·project_id·project_id_from이 없거나 형식이 틀렸다',
    );
  }
  // A shallow copy in which issue is set to the number that was checked, but only if the entry had
  // that key. An upgrade without an issue thus gains none.
  return { ...entry, ...('issue' in entry && { issue }) } as unknown as RecordedInitialization;
};

/** Null when the agent ID belongs to that GitLab user. */
export const agentRegistration = (
  record: Pick<WorkflowProjectRecord, 'agents'>,
  agentId: string,
  gitlabUser: string,
): 'not_registered' | 'other_user' | null => {
  // The map is asked for the ID exactly as given; an ID in lower case is simply not registered.
  const agent = record.agents.get(agentId);
  if (!agent) return 'not_registered';
  return agent.gitlab_user === gitlabUser ? null : 'other_user';
};
