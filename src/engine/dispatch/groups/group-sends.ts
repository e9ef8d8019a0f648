import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import {
  chainLimit,
  type Workgroup,
  workgroupLabel,
  workgroupTexts,
} from '../../../shared/dispatch/workgroups.ts';
import { recordIn, textIn } from '../../../shared/loose-json.ts';
import { keptText } from '../kept-answers.ts';
import { type DispatchTools, isRefusal, type OutgoingMessage, sendInput } from '../service/tools.ts';
import type { TakenRequest, TakenRequests } from '../taken-requests.ts';
import type { GroupBook, GroupBooks } from './books.ts';
import type { DispatchAddress } from './messages.ts';
import { markOf } from './prompts.ts';
import {
  devSpaceRefusal,
  groupOf,
  isAllowedHandOff,
  isExpectedGroupReply,
  pickWorkgroup,
  replyAddressMatches,
} from './replies.ts';

export const groupSendTool = 'WorkgroupSend';
const waitsText = '지금은 전할 수 없어 보관했습니다. 닿는 대로 저절로 나가니 다시 보내지 마세요';

export type GroupMessage = { title: string; body: string; to?: string; replyTo?: string; group?: string };

export type GroupSendsDeps = {
  books: GroupBooks;
  taken: Pick<TakenRequests, 'find' | 'isAnswer'>;
  /** The name under which models know the service's "dispatch_send"; null without a service. */
  sendTool(): string | null;
  /** The service's tools as the session whose run asks; it fails without a connection. */
  tools(): DispatchTools;
  /** Sends it as soon as the service can be reached again. */
  keep(sessionId: string, input: PlainRecord): void;
};

/** What the sessions of a workgroup may send, and what of it without a question to the user. */
export class GroupSends {
  private readonly deps: GroupSendsDeps;

  constructor(deps: GroupSendsDeps) {
    this.deps = deps;
  }

  /** Why a call may not go out; it also gets the mark that lets members do it by themselves. */
  async guardSend(sessionId: string, tool: string, input: PlainRecord): Promise<string | null> {
    if (tool !== this.deps.sendTool()) return null;
    const groups = await this.listed(sessionId);
    if (groups.length === 0) return null;
    const to = recordIn(input, 'to');
    const isInside =
      (to.kind === 'workgroup' || to.kind === 'workgroup_member') &&
      groups.some(({ id }) => id === to.workgroup_id);
    if (!isInside) return this.deps.taken.isAnswer(sessionId, input) ? null : outsideText(groups);
    const owed = this.owed(sessionId, textIn(input, 'reply_to'));
    const hop = Math.max(this.deps.books.of(sessionId).chainHop, owed?.hop ?? 0);
    const groupId = textIn(to, 'workgroup_id');
    const extensions = isRecord(input.extensions) ? input.extensions : {};
    const { execution } = extensions;
    if (execution === undefined) {
      if (hop < chainLimit) input.extensions = { ...extensions, ...markOf(groupId, hop) };
    } else if (isRecord(execution) && Number(execution.hop ?? 0) < hop) {
      // The limit is all that stops two sessions which nobody watches: a model does not start the count anew.
      input.extensions = { ...extensions, execution: { ...execution, hop } };
    }
    return null;
  }

  async guardDevSpace(sessionId: string): Promise<string | null> {
    return devSpaceRefusal(await this.listed(sessionId));
  }

  /** The answer that is owed, or a part that an orchestrator may hand on. Once it is out, it counts no more. */
  allowReply(sessionId: string, tool: string, input: PlainRecord): boolean {
    if (tool !== this.deps.sendTool()) return false;
    const book = this.deps.books.of(sessionId);
    if (book.handOff && isAllowedHandOff(input, book.handOff, book.chainHop)) return true;
    // A run that several requests have joined answers each of them with the highest hop: the guard has raised it.
    const owed = this.owed(sessionId, textIn(input, 'reply_to'));
    return owed !== undefined && isExpectedGroupReply(input, owed, Math.max(owed.hop, book.chainHop));
  }

  allowGroupSend(sessionId: string, tool: string, input: PlainRecord): boolean {
    if (tool !== groupSendTool) return false;
    const book = this.deps.books.of(sessionId);
    const [to, replyTo] = [textIn(input, 'to'), textIn(input, 'reply_to')];
    const { handOff } = book;
    if (replyTo) {
      const asker = recordIn(this.owed(sessionId, replyTo)?.answer.input ?? {}, 'to');
      const isTo = asker.kind === 'workgroup_member' && (to === '' || to === asker.alias);
      return isTo && isPicked(book, input, textIn(asker, 'workgroup_id'));
    }
    if (!handOff || handOff.left <= 0 || to === 'all' || !handOff.others.includes(to)) return false;
    return isPicked(book, input, handOff.groupId);
  }

  /** The request, unless it was answered already. */
  owed(sessionId: string, requestId: string): TakenRequest | undefined {
    const asked = this.deps.taken.find(sessionId, requestId);
    return asked?.state === 'answered' ? undefined : asked;
  }

  /** What the WorkgroupSend tool does; what it throws is for the model. */
  async workgroupSend(sessionId: string, message: GroupMessage): Promise<string> {
    const { title, body, replyTo, group: pick = '' } = message;
    const book = this.deps.books.of(sessionId);
    let isAway = false;
    try {
      book.groups = await this.deps.tools().workgroups();
    } catch (error) {
      if (isRefusal(error) || book.groups.length === 0) throw error;
      isAway = true;
    }
    const { groups } = book;
    const given = message.to?.trim() ?? '';
    const asked = this.deps.taken.find(sessionId, replyTo ?? '');
    const asker = recordIn(asked?.answer.input ?? {}, 'to');
    const asking = groups.find(({ id }) => id === asker.workgroup_id);
    const meant = pick === '' ? (asking ?? groupOf(groups, given)) : groups.find(({ id }) => id === pick);
    const group = meant ?? pickWorkgroup(groups, pick);
    if (typeof group === 'string') throw new Error(group);
    const sender = asker.workgroup_id === group.id ? textIn(asker, 'alias') : '';
    if (sender !== '' && given !== '' && !replyAddressMatches(group, sender, given)) {
      throw new Error(workgroupTexts.replyToMismatch(replyTo!, sender, given));
    }
    const receiver = sender || given;
    if (receiver === '') throw new Error('to가 필요합니다 (멤버 별칭·담당·all)');
    const to = target(group, receiver);
    const owed = sender === '' ? undefined : this.owed(sessionId, replyTo!);
    const hop = owed?.hop ?? book.chainHop;
    const outgoing: OutgoingMessage = {
      kind: replyTo ? 'reply' : 'request',
      to,
      ...(replyTo ? { replyTo } : {}),
      title,
      body,
      mark: hop < chainLimit ? { workgroupId: group.id, hop } : null,
    };
    const receipt = isAway ? null : await this.deps.tools().sendMessage(outgoing);
    if (!receipt) this.deps.keep(sessionId, sendInput(outgoing));
    if (!receipt || receipt.e2e === keptText) return waitsText;
    const { recipients, e2e } = receipt;
    const sent = `${workgroupLabel(group)}에 보냈습니다 (받은 세션 ${recipients}개, hop ${hop})`;
    return [sent, e2e, book.answerPlace(sendInput(outgoing))].filter(Boolean).join(' · ');
  }

  /** None when they cannot be had: a service that is away must not stop a session's other work. */
  private async listed(sessionId: string): Promise<Workgroup[]> {
    try {
      const groups = await this.deps.tools().workgroups();
      this.deps.books.of(sessionId).groups = groups;
      return groups;
    } catch {
      return [];
    }
  }
}

/** The member that a name or a role stands for, or all of them. */
export function target(group: Workgroup, to: string): DispatchAddress {
  if (to === 'all') return { kind: 'workgroup', workgroup_id: group.id };
  return { kind: 'workgroup_member', workgroup_id: group.id, alias: memberCalled(group, to) };
}

export function memberCalled(group: Workgroup, to: string): string {
  const others = group.members.filter(({ self }) => !self);
  const byAlias = others.find(({ alias }) => alias === to);
  if (byAlias) return byAlias.alias;
  const aliases = others.filter(({ persona }) => persona !== '' && persona === to).map(({ alias }) => alias);
  if (aliases.length === 0) throw new Error(workgroupTexts.noMember(workgroupLabel(group), to));
  if (aliases.length > 1) throw new Error(workgroupTexts.manyMembers(to, aliases));
  return aliases[0]!;
}

/** The call names no group, or that very one. */
function isPicked(book: GroupBook, input: PlainRecord, groupId: string): boolean {
  const pick = textIn(input, 'group');
  if (pick === '' || pick === groupId) return true;
  const picked = pickWorkgroup(book.groups, pick);
  return typeof picked !== 'string' && picked.id === groupId;
}

function outsideText(groups: readonly Workgroup[]): string {
  const members = groups.flatMap(group => group.members.filter(({ self }) => !self));
  const names = members.map(({ alias, persona }) => (persona ? `${alias}(${persona})` : alias));
  return `이 세션은 워크그룹에 속해 있어 그룹 밖 주소로 dispatch_send를 보낼 수 없습니다. 그룹 안으로는 WorkgroupSend를 쓰세요 (멤버: ${names.join(', ') || '없음'})`;
}
