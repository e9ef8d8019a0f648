import type { PlainRecord } from '../../../shared/checks.ts';
import { chainLimit, type Workgroup } from '../../../shared/dispatch/workgroups.ts';
import { recordIn, textIn } from '../../../shared/loose-json.ts';
import type { AnswerCall } from '../taken-requests.ts';
import type { DispatchMessage } from './messages.ts';
import { type HandOffAllowance, isAllowedHandOff } from './replies.ts';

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

  handOff: HandOffAllowance | null = null;
  /** The place in the chain of a new request from here. */
  chainHop = 0;

  constructor(sessionId: string) {
    this.sessionId = sessionId;
  }

  raiseHop(hop: number): void {
    this.chainHop = Math.max(this.chainHop, hop);
  }

  /** What the program answers by itself stands where the run does, but not at the very end: nobody would hear it. */
  placed(answer: AnswerCall): AnswerCall {
    const least = Math.min(this.chainHop, chainLimit - 1);
    const raised = (key: string, value: unknown) => (key === 'hop' ? Math.max(Number(value), least) : value);
    return JSON.parse(JSON.stringify(answer), raised);
  }

  /** The message is out. Gives how many others do a part for this session now, and answer. */
  handedOn(message: PlainRecord): number {
    const { handOff } = this;
    if (handOff && isAllowedHandOff(message, handOff, this.chainHop)) handOff.left -= 1;
    const to = recordIn(message, 'to');
    // Nobody answers an answer, whether or not it says to what. The last one in a chain hears none.
    const isAnswer = message.kind === 'reply' || textIn(message, 'reply_to') !== '';
    if (isAnswer || this.chainHop + 1 >= chainLimit) return 0;
    // Orchestrators of other folders go by their products.
    if (textIn(to, 'product') !== '') return 1;
    if (recordIn(recordIn(message, 'extensions'), 'execution').auto !== true) return 0;
    const { members = [] } = this.groups.find(({ id }) => id === to.workgroup_id) ?? {};
    const meant = members.filter(
      ({ self, alias }) => !self && [undefined, alias].includes(to.alias as string),
    );
    // Of those with one role, one does it; without a role, nobody.
    return new Set(meant.flatMap(({ persona }) => persona || [])).size;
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
