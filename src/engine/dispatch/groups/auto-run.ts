import {
  chainLimit,
  isSameSession,
  type SessionAddress,
  type Workgroup,
  type WorkgroupMember,
} from '../../../shared/dispatch/workgroups.ts';
import type { DispatchMessage } from './messages.ts';

const newDeviceText = (hasOtherKeys: boolean) =>
  `${hasOtherKeys ? '보낸 장치의 키가 바뀌어' : '처음 보는 장치가 보낸 것이라'} 실행하지 않습니다. 받은 요청(Ctrl+Shift+M)에서 열어 장치 코드를 확인하고 "이 장치 믿기"를 누르면 실행합니다`;

/** Somebody looks at these clients; nothing runs there by itself. */
const watchedClient = 'oru-web';

const toGroup = ({ to }: DispatchMessage) => to.kind === 'workgroup' || to.kind === 'workgroup_member';

/** The group and the member that a request comes from, when it may run by itself. */
export function canAutoRun(
  message: DispatchMessage,
  workgroups: readonly Workgroup[],
): { group: Workgroup; from: WorkgroupMember } | null {
  const found = senderOf(message, workgroups);
  return toGroup(message) && typeof found !== 'string' ? found : null;
}

/** Why a request of a group does not run by itself; null also for what was never meant to. */
export function autoRunRefusal(message: DispatchMessage, workgroups: readonly Workgroup[]): string | null {
  const found = senderOf(message, workgroups);
  return toGroup(message) && typeof found === 'string' ? `그룹 요청이 왔지만 ${found}` : null;
}

function senderOf(
  { e2e, newDevice, execution, to, from }: DispatchMessage,
  workgroups: readonly Workgroup[],
): { group: Workgroup; from: WorkgroupMember } | string {
  if (newDevice) return newDeviceText(newDevice.hasOtherKeys);
  if (e2e !== 'verified') return '서명을 확인하지 못해 자동으로 실행하지 않습니다';
  if (!execution?.auto) return '자동 실행 표시가 없어 실행하지 않습니다. 직접 받은 요청에서 확인하세요';
  if (execution.hop >= chainLimit) return `연쇄 상한(${chainLimit}단계)에 닿아 자동으로 실행하지 않습니다`;
  if (to.workgroupId !== execution.workgroupId)
    return '받는 그룹과 실행 표시의 그룹이 달라 실행하지 않습니다';
  const group = workgroups.find(({ id }) => id === execution.workgroupId);
  if (!group) return '이 세션이 그 그룹에 없어 실행하지 않습니다';
  const member = group.members.find(candidate => isSameSession(candidate, from));
  if (!member || member.self) return '보낸 세션이 그 그룹의 다른 멤버가 아니라 실행하지 않습니다';
  return { group, from: member };
}

/** The member that does a request to the whole group in place of this session, which has the same role. */
export function takesGroupRequest(
  { to }: DispatchMessage,
  { members, myAlias }: Workgroup,
  sender: WorkgroupMember,
  persona: string,
  active: readonly SessionAddress[],
): string | null {
  if (to.kind !== 'workgroup' || persona === '') return null;
  const others = members.filter(
    member =>
      !member.self &&
      member.persona === persona &&
      member.clientKind !== watchedClient &&
      !isSameSession(member, sender) &&
      active.some(session => isSameSession(session, member)),
  );
  // By code units, as every program of the group has to come to the same answer.
  const [first] = [myAlias, ...others.map(({ alias }) => alias)].sort();
  return first === myAlias ? null : first!;
}
