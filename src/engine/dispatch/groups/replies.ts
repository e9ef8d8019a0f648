import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { chainLimit, type Workgroup } from '../../../shared/dispatch/workgroups.ts';
import { recordIn, textOf } from '../../../shared/loose-json.ts';
import type { TakenRequest } from '../taken-requests.ts';
import { markOf } from './prompts.ts';

/** What an orchestrator may still hand on without a question to the user. */
export type HandOffAllowance = { groupId: string; others: string[]; hop: number; left: number };

const hasExactly = (value: unknown, ...keys: string[]): value is PlainRecord =>
  isRecord(value) && Object.keys(value).sort().join() === keys.join();

const isMemberOf = (to: unknown, groupId: unknown): to is PlainRecord =>
  hasExactly(to, 'alias', 'kind', 'workgroup_id') &&
  to.kind === 'workgroup_member' &&
  to.workgroup_id === groupId;

/** The very answer that is owed to another member: nothing else goes out unasked. */
export function isExpectedGroupReply(input: PlainRecord, { id, answer }: TakenRequest, hop: number): boolean {
  const { kind, reply_to, to, extensions } = input;
  const { workgroup_id: groupId, alias } = recordIn(answer.input, 'to');
  if (kind !== 'reply' || reply_to !== id || !isMemberOf(to, groupId) || to.alias !== alias) return false;
  if (hop >= chainLimit) return extensions === undefined;
  const { execution } = markOf(textOf(groupId), hop);
  const { auto, workgroup_id } = execution;
  const forms = [{ execution }, { execution: { auto, hop: execution.hop, workgroup_id } }];
  return forms.some(form => JSON.stringify(form) === JSON.stringify(extensions));
}

/** It is marked as the session was told to, or with the place in the chain that the guard has given it. */
export function isAllowedHandOff(
  input: PlainRecord,
  { groupId, others, hop, left }: HandOffAllowance,
  place = hop,
): boolean {
  const { kind, to, extensions } = input;
  if (left <= 0 || kind !== 'request' || 'reply_to' in input) return false;
  if (!isMemberOf(to, groupId) || !others.includes(to.alias as string)) return false;
  if (!hasExactly(extensions, 'execution')) return false;
  const { execution } = extensions;
  return (
    hasExactly(execution, 'auto', 'hop', 'workgroup_id') &&
    execution.auto === true &&
    execution.workgroup_id === groupId &&
    (execution.hop === hop || execution.hop === place)
  );
}

export function handOffAllowanceFor(group: Workgroup, role: string, hop: number): HandOffAllowance | null {
  const others = group.members.filter(({ self }) => !self).map(({ alias }) => alias);
  if (role !== 'orchestrator' || hop + 1 >= chainLimit || others.length === 0) return null;
  return { groupId: group.id, others, hop: hop + 1, left: others.length };
}

/** The group that a number, as the user sees them listed, stands for; or why there is none. */
export function pickWorkgroup(workgroups: readonly Workgroup[], pick: string): Workgroup | string {
  const count = workgroups.length;
  if (count === 0) return '이 세션은 워크그룹에 없습니다 · /workgroup에서 묶을 수 있습니다';
  if (pick === '') {
    if (count === 1) return workgroups[0]!;
    return `이 세션은 워크그룹 ${count}개에 있습니다. 번호를 주세요 (/workgroup이 보여 줍니다)`;
  }
  const picked = /^\d+$/.test(pick) ? workgroups[Number(pick) - 1] : undefined;
  return picked ?? `워크그룹 "${pick}"이 없습니다 (1부터 ${count}까지)`;
}

/** The only one where somebody else goes by that name, or else by that role. */
export function groupOf(groups: readonly Workgroup[], to: string): Workgroup | undefined {
  const holding = (name: 'alias' | 'persona') =>
    groups.filter(({ members }) => members.some(member => !member.self && to !== '' && member[name] === to));
  const byAlias = holding('alias');
  const [only, ...others] = byAlias.length > 0 ? byAlias : holding('persona');
  return others.length === 0 ? only : undefined;
}

/** Whether all that is written as the receiver names the one who has asked. */
export function replyAddressMatches(group: Workgroup, sender: string, to: string): boolean {
  const persona = group.members.find(({ alias }) => alias === sender)?.persona ?? '';
  const names = [sender, persona].filter(name => name !== '').map(name => name.toLowerCase());
  const pieces = to.split(/[\s()[\],:;/]+/).filter(piece => piece !== '');
  return pieces.length > 0 && pieces.every(piece => names.includes(piece.toLowerCase()));
}

/** Why the session may not post to the shared request space; null when it may. */
export function devSpaceRefusal(workgroups: readonly Workgroup[]): string | null {
  const isMember = workgroups.some(({ members }) =>
    members.some(({ self, persona }) => self && persona.toLowerCase() !== 'orchestrator'),
  );
  return isMember
    ? 'not sent — this session is a workgroup member, and in a workgroup only the orchestrator posts to the development request space. Hand it to the orchestrator with WorkgroupSend (to: orchestrator) and say what to post'
    : null;
}
