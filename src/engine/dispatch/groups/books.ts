import type { PlainRecord } from '../../../shared/checks.ts';
import type { SessionAddress, Workgroup } from '../../../shared/dispatch/workgroups.ts';
import { recordIn, textIn } from '../../../shared/loose-json.ts';
import { quoteEnvelopeValue } from '../../../shared/text/request-fence.ts';
import type { DispatchMessage } from './messages.ts';
import type { HandOffAllowance, PendingGroupReply } from './replies.ts';

const mostReplies = 20;
const mostSenders = 50;

/** What a session has to do with its workgroups. It goes along when the session goes on under another id. */
export class GroupBook {
  sessionId: string;
  /** Requests of the groups do not run by themselves. */
  off = false;
  /** Requests run since that was last switched on. */
  runs = 0;
  /** A request waits until the session has a role. */
  needsRole = false;
  /** As last listed. */
  groups: Workgroup[] = [];

  /** Messages that were dealt with. */
  readonly seen = new Set<string>();
  /** Asked for, and counted as read since, whether its text has come or not. */
  reading: DispatchMessage | null = null;
  /** How often the service would not give a message. It may have its own troubles, too. */
  readonly refusals = new Map<string, number>();
  checking = false;
  checkAgain = false;
  failures = 0;
  /** The last look came to nothing: the next chance is taken, whatever is counted. */
  gaveUp = false;
  /** The count of unread messages at the last look. */
  looked = 0;

  replies: PendingGroupReply[] = [];
  handOff: HandOffAllowance | null = null;
  private runHop = 0;
  /** Prompts that have not run yet, with the place in the chain of what follows from them. */
  private readonly noted = new Map<string, number>();
  private readonly senders = new Map<string, { groupId: string; alias: string }>();
  /** Sessions whose requests came without a group. */
  private readonly askers = new Set<string>();
  /** Requests that the session works on, in the words in which it was given them. */
  private begun = new Set<string>();

  constructor(sessionId: string) {
    this.sessionId = sessionId;
  }

  /** The place in the chain of a new request from here. */
  get chainHop(): number {
    return this.handOff && this.handOff.left > 0 ? this.handOff.hop : this.runHop;
  }

  noteHop(prompt: string, hop: number): void {
    this.noted.set(prompt, hop);
  }

  runStarts(prompts: readonly string[]): void {
    this.runHop = 0;
    this.promptsJoin(prompts);
  }

  /** Only what really runs is settled by it. */
  promptsJoin(prompts: readonly string[]): void {
    for (const [prompt, hop] of this.noted) {
      if (!prompts.some(text => text.includes(prompt))) continue;
      this.noted.delete(prompt);
      this.raiseHop(hop);
    }
  }

  raiseHop(hop: number): void {
    this.runHop = Math.max(this.runHop, hop);
    if (this.handOff) this.handOff.hop = Math.max(this.handOff.hop, hop);
  }

  /** An answer is owed from now on. */
  owe(reply: PendingGroupReply): void {
    this.replies = [...this.replies, reply].slice(-mostReplies);
    const { requestId, groupId, alias } = reply;
    this.senders.set(requestId, { groupId, alias });
    const [oldest] = this.senders.keys();
    if (this.senders.size > mostSenders) this.senders.delete(oldest!);
  }

  senderOf(requestId: string, groupId: string): string | null {
    const sender = this.senders.get(requestId);
    return sender?.groupId === groupId ? sender.alias : null;
  }

  /** That session has asked something, of this one or of its user here. */
  hear({ clientKind, sessionId }: SessionAddress): void {
    this.askers.add(`${clientKind}\0${sessionId}`);
  }

  /** The message answers somebody who has asked. */
  isAnswer(message: PlainRecord): boolean {
    const to = recordIn(message, 'to');
    if (message.kind !== 'reply') return false;
    if (to.kind === 'session')
      return this.askers.has(`${textIn(to, 'client_kind')}\0${textIn(to, 'session_id')}`);
    const sender = this.senderOf(textIn(message, 'reply_to'), textIn(to, 'workgroup_id'));
    return to.kind === 'workgroup_member' && sender !== null && sender === to.alias;
  }

  begins(requests: readonly string[]): void {
    for (const request of requests) this.begun.add(request);
  }

  /** The message is out: the answer that was owed, or a part that was handed on. */
  sent(message: PlainRecord): void {
    const requestId = textIn(message, 'reply_to');
    this.replies = this.replies.filter(owed => owed.requestId !== requestId);
    if (requestId === '' && recordIn(message, 'to').kind === 'workgroup_member') this.useHandOff();
    this.answered(requestId);
  }

  answered(requestId: string): void {
    const named = ` id=${quoteEnvelopeValue(requestId)} `;
    for (const request of this.begun) {
      if (request.slice(0, request.indexOf('\n')).includes(named)) this.begun.delete(request);
    }
  }

  /** The session works on nothing any more; gives what it has left without an answer. */
  leaveBegun(): string[] {
    const left = [...this.begun];
    this.begun.clear();
    return left;
  }

  private useHandOff(): void {
    if (this.handOff && this.handOff.left > 0) this.handOff.left -= 1;
  }
}

export class GroupBooks {
  private readonly books = new Map<string, GroupBook>();

  of(sessionId: string): GroupBook {
    const book = this.books.get(sessionId) ?? new GroupBook(sessionId);
    this.books.set(sessionId, book);
    return book;
  }

  move(from: string, to: string): void {
    const book = this.books.get(from);
    this.books.delete(from);
    if (!book) return;
    book.sessionId = to;
    this.books.set(to, book);
  }
}
