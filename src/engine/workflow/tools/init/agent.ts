/*
 * Settles the agent ID of an initialization from the argument, the folder's local config or the
 * user's entry in the project record, in that order. The first source that holds a string decides
 * even if it is malformed, so a typing error is refused and not silently replaced by a later
 * source. A refusal is returned as a blocked result with an empty id, and the last one carries a
 * suggested ID for the user to pass on.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { parseRecord, recordIn } from '../../../../shared/loose-json.ts';
import { readProjectRecord } from '../../checks/gate/record.ts';
import { goJsonQuote } from '../../checks/json/quote.ts';
import { blockedResult, type CheckResult, passedResult } from '../../checks/results.ts';
import { isAgentId } from '../../gitlab/references.ts';
import { localConfigPath } from '../install/plan-local-config.ts';

export type SettledAgent = { id: string; source: string; result: CheckResult };

/** The agent ID that was given, or that the folder names, or that the user already has in this project. */
export async function initAgentId(
  argument: string | undefined,
  folder: string,
  user: string,
): Promise<SettledAgent> {
  const use = (id: string, source: string) => ({ id, source, result: passedResult('agent') });
  const refuse = (code: string, message: string) => ({
    id: '',
    source: '',
    result: blockedResult('agent', { code, message }),
  });
  if (argument !== undefined) {
    if (isAgentId(argument)) return use(argument, 'session_agent');
    return refuse('agent_id_invalid', `${goJsonQuote(argument)}는 대문자·숫자 네 글자가 아니다`);
  }
  let text = '';
  try {
    text = await readFile(join(folder, localConfigPath), 'utf8');
  } catch (error) {
    // A missing file is an ordinary case and leaves the text empty. Other failures stop here,
    // since the file may hold an ID that would otherwise be passed over.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
      return refuse('unreadable', `${localConfigPath}를 읽지 못했다`);
    }
  }
  // Where parseRecord yields nothing, an empty object stands in, so the file counts as naming no
  // ID and the project record is asked next.
  const id = recordIn(parseRecord(text.replace(/^\ufeff/, '')) ?? {}, 'workflow').agent_id;
  if (typeof id === 'string') {
    if (isAgentId(id)) return use(id, localConfigPath);
    const message = `${localConfigPath}의 workflow.agent_id가 대문자·숫자 네 글자가 아니다`;
    return refuse('agent_id_invalid', message);
  }
  const suggested = await suggestAgentId(folder, user);
  if (suggested.known) return use(suggested.id, '이 사용자의 등록된 ID');
  return refuse(
    'agent_id_missing',
    `에이전트 ID가 없다. session_agent(대문자·숫자 네 글자)를 준다(제안: ${suggested.id})`,
  );
}

/** The ID that the user has in the project record, or else a free one that begins as the user's name does. */
export async function suggestAgentId(folder: string, user: string): Promise<{ id: string; known: boolean }> {
  const agents = (await readProjectRecord(folder))?.agents ?? new Map();
  const own = [...agents].flatMap(([id, agent]) => (user !== '' && agent.gitlab_user === user ? [id] : []));
  // Sorted so that a user with several IDs gets the same one whatever the order of the record.
  const [first] = own.sort();
  if (first !== undefined) return { id: first, known: true };

  const letters = [...user].map(letter => letter.toUpperCase()).filter(letter => /^[A-Z0-9]$/.test(letter));
  // Characters other than A to Z and digits are skipped and short names filled with X: "jo.kim"
  // gives JO, "é7" gives 7X and an empty name XX. The loop then takes the first free number, so
  // with JO01 in the record the result is JO02.
  const prefix = letters.slice(0, 2).join('').padEnd(2, 'X');
  for (let number = 1; number < 100; number += 1) {
    const id = prefix + String(number).padStart(2, '0');
    if (!agents.has(id)) return { id, known: false };
  }
  return { id: `${prefix}00`, known: false };
}
