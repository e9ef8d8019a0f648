import { existsSync, statSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { messageOf, ToolError } from '../../../shared/errors.ts';
import { parseRecord, recordOf } from '../../../shared/loose-json.ts';
import { isInside, platformKind, resolvePath } from '../../../shared/paths.ts';
import { otherMachine, realPathThroughAncestor } from '../../places/paths.ts';
import { isAgentId } from '../gitlab/references.ts';

export const workflowDirParameter = {
  type: 'string',
  description:
    'the workflow project folder inside the session folder, when the session folder is not the project ' +
    '(e.g. ./<name>); default: the session folder',
};

/** The folder that a call of the workflow tools names, always within the session's own. Fails with a `ToolError`. */
export function resolveWorkflowDir(sessionFolder: string, dir: string): string {
  const named = dir.trim();
  if (named === '') return sessionFolder;
  const folder = resolvePath(sessionFolder, named);
  const shown = `workflowissue: dir ${JSON.stringify(named)} is`;
  if (!isInside(sessionFolder, folder) || !reallyInside(sessionFolder, folder)) {
    throw new ToolError(
      `${shown} outside the session folder — a workflow project outside it is worked on by the oru running in ` +
        'it; in a workgroup send that work to its member with WorkgroupSend',
    );
  }
  if (!statSync(folder, { throwIfNoEntry: false })?.isDirectory()) {
    throw new ToolError(`${shown} not a folder`);
  }
  return folder;
}

/** A link could lead out of the session's folder, or to another machine, which is not even to be asked. */
function reallyInside(sessionFolder: string, folder: string): boolean {
  if (otherMachine(folder, platformKind(), place => isInside(sessionFolder, place))) return false;
  const [outer, inner] = [sessionFolder, folder].map(path => realPathThroughAncestor(path));
  return typeof outer === 'string' && typeof inner === 'string' && isInside(outer, inner);
}

const recordFile = ['.oru', 'workflow.json'];
const mostBelow = 5;

/** The workflow projects right below a folder that is neither one itself nor a repository, as "./name". */
export async function projectsBelow(folder: string): Promise<string[]> {
  const isThere = (...names: string[]) => existsSync(join(folder, ...names));
  if (isThere(...recordFile) || isThere('.git')) return [];
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries
    .filter(entry => entry.isDirectory() && isThere(entry.name, ...recordFile))
    .slice(0, mostBelow)
    .map(({ name }) => `./${name}`);
}

export type SessionAgent = {
  id: string;
  /** Where it is written, for the user. */
  src: string;
};

/** The agent ID that the folder's settings name; null when they name none. */
export async function sessionAgentId(folder: string): Promise<SessionAgent | null> {
  for (const name of ['config.local.json', 'config.json']) {
    const path = `.oru${sep}${name}`;
    let text: string;
    try {
      text = await readFile(join(folder, path), 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') continue;
      throw new Error(`${path} 파일을 읽지 못했다: ${messageOf(error)}`);
    }
    const settings = parseRecord(text.replace(/^\ufeff/, ''));
    if (!settings) throw new Error(`${path} 파일이 JSON 객체가 아니다`);
    const workflow = recordOf(settings.workflow);
    if (!Object.hasOwn(workflow, 'agent_id')) continue;
    const id = workflow.agent_id;
    if (typeof id !== 'string' || !isAgentId(id)) {
      throw new Error(`${path}의 workflow.agent_id가 대문자·숫자 네 글자가 아니다`);
    }
    return { id, src: `${path} (workflow.agent_id)` };
  }
  return null;
}
