/*
 * Lets one session use the tools of the dispatch service through an MCP connection. The methods
 * build a tool's input and pass it to `call`, which announces an inactive session again and
 * retries once, then returns the answered record or throws. Answers are read field by field into
 * the app's own types, in one form for a person and another for groups that run messages. Several
 * failures are recognised by words inside the error text, so the constants and patterns for them
 * are part of the logic and must stay in step with the texts they match.
 */
import type { PlainRecord } from '../../../shared/checks.ts';
import type { DispatchSession, InboxMessage, SendReceipt } from '../../../shared/dispatch/records.ts';
import {
  arrivalUnknownText,
  type SessionAddress,
  type Workgroup,
} from '../../../shared/dispatch/workgroups.ts';
import { messageOf } from '../../../shared/errors.ts';
import { parseRecord, recordIn, recordOf, recordsIn, textIn } from '../../../shared/loose-json.ts';
import type { McpCallResult, McpConnection } from '../../mcp/connection.ts';
import { mcpErrorText } from '../../mcp/errors.ts';
import { isClear } from '../e2e/clear-text.ts';
import { notOpened } from '../e2e/opening.ts';
import { copyText } from '../e2e/stores.ts';
import { isAnswerLost } from '../e2e/unsettled-sends.ts';
import {
  addressIn,
  type DispatchAddress,
  type DispatchMessage,
  linksIn,
  nameIn,
  newDeviceIn,
  parseDispatchMessage,
  parseWorkgroup,
  parseWorkgroups,
  peerOf,
} from '../groups/messages.ts';
import { markOf } from '../groups/prompts.ts';

export const mcpConnectingText = 'MCP 서버 연결 중입니다. 잠시 뒤 다시 하세요';
export const noDispatchServerText =
  'oru-dispatch 서버가 없습니다. 설정의 MCP 탭에서 "dispatch": true인 서버를 추가하고 로그인하세요';
export const noSessionText = '보고 중인 세션이 없습니다';
export const unreachedText = 'oru-dispatch 서버에 연결하지 못했습니다. 잠시 뒤 다시 하세요';

export const inboxLimit = 50;
/**
 * Searched for inside error texts by `unlessAway` and `sendMessage`; if the wording differs from
 * what arrives, the advice about closed sessions is not given.
 */
const nobody = 'no active session has that address';
const memberAway =
  " — that member's session is not open now. Only the user can open it: tell him. One that its orchestrator has started opens again with /workgroup start in the orchestrator's session, any other one when he opens it. Send it again then; do not do its work yourself";

/**
 * `mark` is null for a message outside a group; `sendInput` then leaves out `extensions`
 * altogether.
 */
export type OutgoingMessage = {
  kind: 'request' | 'reply';
  to: DispatchAddress;
  replyTo?: string;
  title: string;
  body: string;
  mark: { workgroupId: string; hop: number } | null;
};

/** What a service says of a refused call. */
export function dispatchErrorText(text: string): string {
  // An answer with error `x` and message `m` becomes `m (x)`; text that is no such record comes
  // back unchanged. The code stays in the result because `isRefusal` and `call` look for
  // `inactive_session` there.
  const answer = parseRecord(text);
  if (typeof answer?.error !== 'string') return text;
  const message = textIn(answer, 'message');
  return message ? `${message} (${answer.error})` : answer.error;
}

/** The same for a person. */
export const memberAwayText =
  '받을 담당의 세션이 닫혀 있습니다. 그 세션을 연 뒤 다시 보내세요. 오케스트레이터가 띄운 담당은 오케스트레이터 세션에서 /workgroup start를 하거나 오케스트레이터 세션을 다시 열면 다시 뜹니다';
export const sessionAwayText = '받을 세션이 닫혀 있습니다. 그 세션을 연 뒤 다시 보내세요';

/** Says in its place `why` when nobody is there to get the message. */
export const unlessAway = <T>(sent: Promise<T>, why: string): Promise<T> =>
  sent.catch((error: unknown) => {
    // Other errors are thrown on as the same object, so `isRefusal` still works on them.
    throw messageOf(error).includes(nobody) ? new Error(why) : error;
  });

/** The arguments of `dispatch_send`. */
export const sendInput = ({ kind, to, replyTo, title, body, mark }: OutgoingMessage): PlainRecord => ({
  kind,
  to,
  title,
  body,
  ...(replyTo ? { reply_to: replyTo } : {}),
  ...(mark ? { extensions: markOf(mark.workgroupId, mark.hop) } : {}),
});

/**
 * Thrown when the service did answer, but with an error. A broken connection or an unreadable
 * answer gives another kind of error, so `instanceof` tells the two apart.
 */
export class Refusal extends Error {}

/** The service has refused it for good: to ask again would change nothing. */
export const isRefusal = (error: unknown): boolean =>
  error instanceof Refusal && !error.message.includes('inactive_session');

/** The record that a tool answers, or an error in its words. */
export function answerOf(tool: string, { text, isError }: McpCallResult): PlainRecord {
  if (isError) throw new Refusal(dispatchErrorText(text));
  const answer = parseRecord(text);
  if (!answer) throw new Error(`${tool}의 답을 읽지 못했습니다`);
  return answer;
}

/**
 * Takes the reason out of the brackets. The match is greedy and lets the dot cover line breaks, so
 * a reason with brackets or several lines is captured whole.
 */
const unopenedPattern = /^the message could not be opened \((.*)\) — it is not shown$/s;

/** The same for a person. */
function unopenedTextFor(why: string): string {
  // Compared as a whole, while the reasons below are found by a part of their text. One that
  // matches nothing gets the wording about a wrong signature or content.
  if (why === copyText) return '이미 받은 메시지가 한 번 더 온 것이라 보여 주지 않습니다';
  const reason = why.includes('30 days')
    ? '보낸 지 30일이 넘어 새 메시지인지 확인할 수 없습니다'
    : why.includes('not encrypted for this device')
      ? '이 PC가 읽을 수 있게 암호화되지 않았습니다'
      : '보낸 쪽의 서명이나 내용이 맞지 않습니다';
  return `메시지를 열지 못해 보여 주지 않습니다. ${reason}. 필요하면 보낸 쪽에 다시 보내 달라고 하세요`;
}

function inboxMessage(message: PlainRecord): InboxMessage {
  const from = recordIn(message, 'from');
  const newDevice = newDeviceIn(message);
  const title = textIn(message, 'title');
  // A state named in the message wins; only without one is a clear message marked `unsealed`. When
  // neither applies the field is left out and not set to an empty string.
  const e2e = textIn(message, 'oru_e2e') || (isClear(message) ? 'unsealed' : '');
  const e2eWarning = textIn(message, 'oru_e2e_warning');
  return {
    id: nameIn(message, 'id'),
    kind: textIn(message, 'kind'),
    replyTo: textIn(message, 'reply_to'),
    title: title === notOpened ? '[열지 못한 암호화 메시지]' : title,
    body: textIn(message, 'body'),
    createdAt: textIn(message, 'created_at'),
    from: { ...addressIn(from), agent: nameIn(from, 'agent'), workspace: nameIn(from, 'workspace') },
    links: linksIn(message),
    ...(e2e ? { e2e } : {}),
    ...(e2eWarning ? { e2eWarning } : {}),
    ...(newDevice ? { newDevice } : {}),
  };
}

/**
 * `fetch failed` is the message of the error that Node's fetch throws when the network request
 * itself fails.
 */
export const isUnreached = (error: unknown): boolean =>
  error instanceof Error && error.message === 'fetch failed';
const unreachedError = (error: unknown) => new Error(`${unreachedText} (${mcpErrorText(error)})`);
/**
 * Kept apart from `unreachedError` because the message may have arrived: the person is told that
 * sending the same again within five minutes delivers it once.
 */
const lostAnswerError = (error: unknown) =>
  new Error(
    `${arrivalUnknownText}. 보냈지만 서버의 답을 받지 못했습니다. 5분 안에 그대로 다시 보내면 한 번만 전해집니다 (${mcpErrorText(error)})`,
  );

/** The tools of the dispatch service as one session calls them. */
export class DispatchTools {
  private readonly connection: Pick<McpConnection, 'callTool'>;
  /**
   * Null means that an inactive session is not announced again and the first outcome stands.
   */
  private readonly onInactive: (() => Promise<unknown>) | null;

  /** `onInactive` announces the session again when the service has lost sight of it. */
  constructor(
    connection: Pick<McpConnection, 'callTool'>,
    onInactive: (() => Promise<unknown>) | null = null,
  ) {
    this.connection = connection;
    this.onInactive = onInactive;
  }

  async call(tool: string, input: PlainRecord): Promise<PlainRecord> {
    // Turns a rejection into a value with `text`, so that thrown errors and error results can be
    // searched in the same way.
    const attempt = () =>
      this.connection.callTool(tool, input).catch((error: unknown) => ({ error, text: messageOf(error) }));
    let outcome = await attempt();
    // A successful result never counts, even when a message in it happens to contain
    // `inactive_session`.
    const isInactive =
      !('isError' in outcome && !outcome.isError) && outcome.text.includes('inactive_session');
    if (isInactive && this.onInactive) {
      // A failed announcement is ignored and the call tried again regardless. The second outcome
      // is final, so a tool is called twice at most.
      await this.onInactive().catch(() => {});
      outcome = await attempt();
    }
    // Asked before `isUnreached`, so an error that fits both is told as possibly delivered and not
    // as a plain failure to connect.
    if ('error' in outcome && isAnswerLost(outcome.error)) throw lostAnswerError(outcome.error);
    if ('error' in outcome) throw isUnreached(outcome.error) ? unreachedError(outcome.error) : outcome.error;
    return answerOf(tool, outcome);
  }

  async inbox(limit = inboxLimit): Promise<{ unread: number; messages: InboxMessage[] }> {
    const answer = await this.call('dispatch_inbox', { limit });
    // The service's own count, not the length of the list. An answer without a whole number gives
    // 0, and one without a list gives no messages; neither is an error.
    const unread = Number.isInteger(answer.unread) ? Number(answer.unread) : 0;
    const messages = Array.isArray(answer.messages) ? answer.messages : [];
    return { unread, messages: messages.map(message => inboxMessage(recordOf(message))) };
  }

  /** The message as a person reads it, and as a session may do it. */
  async read(id: string): Promise<{ message: InboxMessage; request: DispatchMessage }> {
    const answer = await this.call('dispatch_read', { id }).catch((error: unknown) => {
      const [, why] = unopenedPattern.exec(messageOf(error)) ?? [];
      // Compared with undefined because an empty reason is still a match. Errors of another form
      // pass through unchanged.
      throw why === undefined ? error : new Error(unopenedTextFor(why));
    });
    const request = parseDispatchMessage(answer);
    if (!request) throw new Error('dispatch_read의 답을 읽지 못했습니다');
    // Both forms come from one answer, so the message is read from the service only once.
    return { message: inboxMessage(answer), request };
  }

  async sessions(): Promise<DispatchSession[]> {
    const { sessions } = await this.call('dispatch_sessions', {});
    // An answer without a list counts as no sessions.
    return (Array.isArray(sessions) ? sessions : []).map(recordOf).map(session => {
      const newDevice = newDeviceIn(session);
      return {
        ...addressIn(session),
        agent: textIn(session, 'agent'),
        workspace: textIn(session, 'workspace'),
        mode: textIn(session, 'mode'),
        activeSince: textIn(session, 'active_since'),
        persona: textIn(session, 'persona'),
        deviceId: textIn(session, 'device_id'),
        isSelf: session.self === true,
        ...(newDevice ? { newDevice } : {}),
      };
    });
  }

  send(target: SessionAddress, title: string, body: string): Promise<SendReceipt> {
    const to: DispatchAddress = { kind: 'session', ...peerOf(target) };
    // No advice is added when the receiver is away; the error passes as it is, and a caller can
    // put its own words in place with `unlessAway`.
    return this.deliver({ kind: 'request', to, title, body, mark: null });
  }

  async workgroups(): Promise<Workgroup[]> {
    return parseWorkgroups(await this.call('dispatch_workgroups', {}));
  }

  createWorkgroup(members: SessionAddress[]): Promise<Workgroup> {
    return this.changed('dispatch_workgroup_create', { members: members.map(peerOf) });
  }

  addToWorkgroup(id: string, members: SessionAddress[]): Promise<Workgroup> {
    return this.changed('dispatch_workgroup_add', { workgroup_id: id, members: members.map(peerOf) });
  }

  async removeFromWorkgroup(id: string, alias: string): Promise<void> {
    // The answer is not used, but a refusal still rejects.
    await this.call('dispatch_workgroup_remove', { workgroup_id: id, alias });
  }

  async leaveWorkgroup(id: string): Promise<void> {
    await this.call('dispatch_workgroup_leave', { workgroup_id: id });
  }

  /** Within a group. A model is told what to do when nobody is there. */
  async sendMessage(message: OutgoingMessage): Promise<SendReceipt> {
    try {
      return await this.deliver(message);
    } catch (error) {
      const text = messageOf(error);
      // The old text stays in front, so `unlessAway` can still recognise it. The new error is no
      // `Refusal`, so `isRefusal` gives false and does not count the message as refused for good.
      throw text.includes(nobody) ? new Error(text + memberAway) : error;
    }
  }

  /** What lies unread, as far as it can be run. */
  async inboxForGroups(limit = inboxLimit): Promise<DispatchMessage[]> {
    const answer = await this.call('dispatch_inbox', { limit });
    // Messages that cannot be parsed drop out silently here, while `inbox` lists them for a
    // person.
    return recordsIn(answer, 'messages').flatMap(message => parseDispatchMessage(message) ?? []);
  }

  async readForGroups(id: string): Promise<DispatchMessage> {
    // Unlike `read`, this leaves the error of a message that could not be opened in its original
    // words.
    const message = parseDispatchMessage(await this.call('dispatch_read', { id }));
    if (!message) throw new Error('dispatch_read의 답을 읽지 못했습니다');
    return message;
  }

  private async deliver(message: OutgoingMessage): Promise<SendReceipt> {
    const answer = await this.call('dispatch_send', sendInput(message));
    const { recipients } = answer;
    // Only the number of recipients is kept; an answer without a list counts as 0.
    return { recipients: Array.isArray(recipients) ? recipients.length : 0, e2e: textIn(answer, 'oru_e2e') };
  }

  private async changed(tool: string, input: PlainRecord): Promise<Workgroup> {
    // The changed group comes from the tool's own answer, so no second call is needed to learn its
    // new state.
    const group = parseWorkgroup(await this.call(tool, input));
    if (!group) throw new Error(`${tool}의 답을 읽지 못했습니다`);
    return group;
  }
}
