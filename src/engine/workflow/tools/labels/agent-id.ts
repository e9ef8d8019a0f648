/*
 * Settles which agent ID a set-up run acts for and where that ID came from. A given ID comes
 * first; without one the folder's local settings are read. Problems are returned as a blocked
 * result and not thrown, so callers have to look for the `blocked` key.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { recordIn, recordOf } from '../../../../shared/loose-json.ts';
import { blockedResult, type CheckResult } from '../../checks/results.ts';
import { isAgentId } from '../../gitlab/references.ts';

const configPath = '.oru/config.local.json';
const form = '대문자·숫자 네 글자가 아니다';

export type SetupAgent = {
  id: string;
  /** "session_agent", or the file that names it. */
  source: string;
};

/** Who sets up the project: the given agent, or the one of this folder's own settings. The committed ones do not count. */
export async function setupAgentId(
  dir: string,
  given: string | null = null,
): Promise<SetupAgent | { blocked: CheckResult }> {
  const refuse = (code: string, message: string) => ({
    blocked: blockedResult('agent-id', { code, message }),
  });
  // An empty string counts as not given. A malformed ID is refused here and does not fall back to
  // the file.
  if (given) {
    return isAgentId(given)
      ? { id: given, source: 'session_agent' }
      : refuse('agent_id_invalid', `${JSON.stringify(given)}는 ${form}`);
  }
  const missing = refuse(
    'session_agent_missing',
    '세션 에이전트 ID가 없다. session_agent(대문자·숫자 네 글자)를 준다',
  );
  let id: unknown;
  try {
    const text = await readFile(join(dir, configPath), 'utf8');
    // JSON.parse rejects a byte order mark, so one at the start is removed first.
    id = recordIn(recordOf(JSON.parse(text.replace(/^\ufeff/, ''))), 'workflow').agent_id;
  } catch (error) {
    // No settings file means the same as no ID in it; other read errors and broken JSON are
    // reported as unreadable.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return missing;
    return refuse('session_agent_unreadable', `${configPath}를 읽지 못했다`);
  }
  if (typeof id !== 'string' || id === '') return missing;
  if (!isAgentId(id)) return refuse('agent_id_invalid', `${configPath}의 workflow.agent_id가 ${form}`);
  return { id, source: configPath };
}
