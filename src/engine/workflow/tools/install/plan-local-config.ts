/*
 * Plans the two changes that give a user an agent ID: the entry in the personal settings and the
 * .gitignore line that keeps those settings out of commits. Both planners ask git first, then read
 * the file and return an item with the new bytes; nothing is written here. What stands in the way
 * is thrown as a `RepoPathError` with a code.
 */
import { isRecord } from '../../../../shared/checks.ts';
import { withLineEndsOf } from './line-ends.ts';
import { RepoPathError, readRepoFile } from './paths.ts';
import { prettyJsonBytes } from './record-bytes.ts';
import type { InstallContext, InstallPlanItem } from './types.ts';

export const localConfigPath = '.oru/config.local.json';
export const ignorePath = '.gitignore';
const ignoreLine = `/${localConfigPath}`;

type Context = Pick<InstallContext, 'dir' | 'git' | 'agentId'>;

/**
 * Gives a failed git call the same error type as the other refusals, so it can be reported among
 * them.
 */
const askGit = async (question: Promise<boolean>, problem: string): Promise<boolean> => {
  try {
    return await question;
  } catch {
    throw new RepoPathError('git_failed', problem);
  }
};

/** The agent ID is this user's alone: it goes into the settings that are never committed. */
export const planLocalConfig = async ({ dir, git, agentId }: Context): Promise<InstallPlanItem> => {
  // Asked before the file is read, as an ID in a tracked file would be committed.
  const tracked = git.tracked(dir, localConfigPath);
  if (await askGit(tracked, 'git으로 추적 여부를 확인하지 못했다')) {
    const message =
      '개인 설정 파일이 git에 커밋되어 있다(에이전트 ID를 쓰면 커밋된다). git rm --cached로 추적을 끊은 뒤 다시 실행한다';
    throw new RepoPathError('local_config_tracked', message);
  }
  const { bytes, mode } = readRepoFile(dir, localConfigPath);
  const item = { path: localConfigPath, before: null, mode, whole: bytes };
  // The spreads keep the user's other keys: {"workflow":{"x":1},"theme":"dark"} gains agent_id
  // beside x, and theme stays.
  const withId = (config: object, workflow: object) =>
    prettyJsonBytes(JSON.stringify({ ...config, workflow: { ...workflow, agent_id: agentId } }));
  if (bytes === null) {
    const note = '에이전트 ID(개인 설정, 커밋 안 함)';
    // Readable and writable by the owner alone; an existing file keeps its mode.
    return { ...item, action: 'create', after: withId({}, {}), mode: 0o600, note };
  }
  const config = parse(bytes);
  const { workflow = {} } = config;
  if (!isRecord(workflow)) {
    throw new RepoPathError('local_config_not_object', 'workflow가 JSON 객체가 아니다 — 손대지 않는다');
  }
  // Tests for the key, not its value, so an entry that is there is never overwritten, even an
  // empty one.
  if (!Object.hasOwn(workflow, 'agent_id')) {
    const note = 'workflow.agent_id를 더한다(다른 키는 그대로, JSON을 다시 쓴다)';
    return { ...item, action: 'update', before: bytes, after: withId(config, workflow), note };
  }
  if (workflow.agent_id === agentId) return { ...item, action: 'same', note: '에이전트 ID가 같다' };
  const message = '이미 다른 에이전트 ID가 적혀 있다. 그 ID로 다시 실행하거나 파일에서 지운 뒤 실행한다';
  throw new RepoPathError('local_agent_id_differs', message);
};

const parse = (bytes: Uint8Array) => {
  // Windows PowerShell writes a byte order mark.
  const text = Buffer.from(bytes)
    .toString('utf8')
    .replace(/^\ufeff/, '');
  let config: unknown;
  try {
    config = JSON.parse(text);
  } catch {
    // Told below, like any other document that is no object.
  }
  if (isRecord(config)) return config;
  throw new RepoPathError('local_config_not_object', 'JSON 객체가 아니다 — 손대지 않는다');
};

/** Null when git ignores the user's own settings already. */
export const planGitignore = async ({
  dir,
  git,
}: Pick<Context, 'dir' | 'git'>): Promise<InstallPlanItem | null> => {
  const ignored = git.ignored(dir, localConfigPath);
  if (await askGit(ignored, 'git으로 무시 여부를 확인하지 못했다')) return null;
  const { bytes, mode } = readRepoFile(dir, ignorePath);
  const note = `개인 설정이 커밋되지 않게 한 줄(${ignoreLine})을 더한다`;
  const item = { path: ignorePath, before: bytes, whole: bytes, note };
  if (bytes === null) {
    return { ...item, action: 'create', after: Buffer.from(`${ignoreLine}\n`), mode: 0o644 };
  }
  // 'dist' without a final line end would otherwise merge with the new line into one pattern. An
  // empty file needs no separator.
  const lineEnd = bytes.length === 0 || bytes.at(-1) === 0x0a ? '' : '\n';
  // Only the added text takes on the file's line ends; the existing bytes stay as they are.
  const added = withLineEndsOf(bytes, Buffer.from(`${lineEnd}${ignoreLine}\n`));
  return { ...item, action: 'append', after: Buffer.concat([bytes, added]), mode };
};
