import { safeOneLine } from '../text/safe-text.ts';

/** A session as others address it. */
export type SessionAddress = { clientKind: string; sessionId: string };

export type WorkgroupMember = SessionAddress & { alias: string; self: boolean; persona: string };

/** Sessions that the user has bound together, as one of them sees it. */
export type Workgroup = { id: string; myAlias: string; members: WorkgroupMember[] };

/** Requests that follow from each other run by themselves only so often; then a person goes on. */
export const chainLimit = 20;

export const noPersonaText =
  '이 세션에는 담당(페르소나)이 없습니다 — /persona <이름>으로 정합니다(/persona로 목록). 정하기 전까지 그룹 요청은 받은 요청에 남습니다';

/** There is a server, and it shows as connected: the way to it is closed by a switch of the user's. */
export const sessionRemoteOffText = '"다른 PC 세션 연동"이 꺼져 있습니다. 설정의 일반 탭에서 켜세요';

/** Begins what is said of a message that may have arrived. */
export const arrivalUnknownText = '도착했는지 알 수 없습니다';

export const isSameSession = (one: SessionAddress, other: SessionAddress): boolean =>
  one.clientKind === other.clientKind && one.sessionId === other.sessionId;

export function workgroupLabel({ members }: Workgroup): string {
  const names = members.map(
    ({ alias, self, persona }) => `${alias}${self ? ' (나)' : ''}${persona ? ` (${persona})` : ''}`,
  );
  return safeOneLine(`워크그룹 ${names.join(', ')}`);
}

export const workgroupTexts = {
  role: (persona: string) => (persona ? `담당 ${persona}` : '담당 없음'),
  autoState: (on: boolean) =>
    on ? '이 세션에서 그룹 요청 자동 처리 · 켜짐' : '자동 실행 꺼짐 · 그룹 요청은 받은 요청 창에 남습니다',
  autoNote:
    '같은 그룹의 다른 세션이 보낸 요청은 서명이 확인되면(암호화 v2) 이 세션이 쉴 때 스스로 실행하고 답합니다. 이 세션의 규칙·역할·권한 설정을 넘지 않으며 승인 창은 그대로 뜹니다. 답장 사슬은 20단계까지이고, 자동 실행 횟수는 세기만 하고 제한하지 않습니다.',
  autoOn: '워크그룹: 이 세션의 자동 실행을 켰습니다',
  autoOff:
    '워크그룹: 이 세션의 자동 실행을 껐습니다 (그룹 요청은 받은 요청에 남습니다) · /workgroup start로 켭니다',
  toAll: '그룹의 모든 멤버',
  toMember: (alias: string, persona: string) => (persona ? `${alias} (${persona})만` : `${alias}만`),
  replyToMismatch: (id: string, sender: string, to: string) =>
    `WorkgroupSend: 아무것도 보내지 않았습니다 — reply_to ${id}는 ${sender}가 보낸 요청인데 to는 ${to}입니다. 그 요청에 답하려면 to를 비우고, ${to}에게 새 요청을 보내려면 reply_to를 빼세요(본문에 무엇에 대한 것인지 적으세요)`,
  noMember: (label: string, to: string) => `${label}에 담당이나 별칭이 ${to}인 다른 멤버가 없습니다`,
  manyMembers: (to: string, aliases: string[]) =>
    `담당 ${to}인 멤버가 ${aliases.length}명입니다(${aliases.join(', ')}) — 별칭을 고르세요`,
  pickGroup: '보낼 워크그룹을 고르세요',
  sendHint:
    '그룹의 다른 멤버 모두에게 보냅니다. 담당이 있는 세션은 스스로 실행하고 이 세션에 답합니다. 담당이 없는 세션에서는 요청이 그 세션의 사용자를 기다립니다.',
  leaving:
    '나가도 이 세션이 시작한 담당은 계속 일하고, 그 결과는 아무에게도 가지 않습니다. /workgroup end로 담당을 끝냅니다.',
  created: (label: string) => `묶었습니다 · ${label}`,
  left: (label: string) => `나갔습니다 · ${label}`,
  sent: (label: string, count: number, e2e: string) =>
    `보냈습니다 · ${label} · ${count}개 세션${e2e ? ` · ${encryptedNote(e2e)}` : ''}`,
};

const encrypted = /\bencrypted for (\d+) device\(s\)/;
const whoReads = '암호화해 기기 $1대만 읽을 수 있습니다';

/** What a send says of its encryption, for a person. */
export const encryptedText = (e2e: string): string => e2e.replace(encrypted, whoReads);
/** The same where a sent message is confirmed. */
export const encryptedNote = (e2e: string): string => e2e.replace(encrypted, `$& (${whoReads})`);
