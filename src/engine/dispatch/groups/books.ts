import type { PlainRecord } from '../../../shared/checks.ts';
import { chainLimit, type Workgroup } from '../../../shared/dispatch/workgroups.ts';
import { recordIn, textIn } from '../../../shared/loose-json.ts';
import type { AnswerCall } from '../taken-requests.ts';
import type { DispatchMessage } from './messages.ts';
import { type HandOffAllowance, isAllowedHandOff } from './replies.ts';

/** Nobody answers it, whether or not it says to what. */
const isAnswer = (message: PlainRecord) => message.kind === 'reply' || textIn(message, 'reply_to') !== '';

const comesText = '답이 오면 이 세션이 저절로 이어 갑니다. 왔는지 살피지 마세요';
const liesText =
  '답이 와도 이 세션은 저절로 움직이지 않습니다. 답은 받은 요청(Ctrl+Shift+M)에 놓이고, 사용자가 말하면 dispatch_inbox와 dispatch_read로 읽습니다. 답이 오면 알리겠다고 약속하지 마세요';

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

  /** Where an answer to this message will be, for a model that would wait for it; empty for what is an answer itself. */
  answerPlace(message: PlainRecord): string {
    if (isAnswer(message)) return '';
    const { auto, hop } = recordIn(recordIn(message, 'extensions'), 'execution');
    const group = this.groups.find(({ id }) => id === recordIn(message, 'to').workgroup_id);
    const hasRole = group?.members.some(({ self, persona }) => self && persona !== '');
    const comes = !this.off && hasRole && auto === true && Number(hop) + 1 < chainLimit;
    return comes ? comesText : liesText;
  }

  /** The message is out. Gives how many others do a part for this session now, and answer. */
  handedOn(message: PlainRecord): number {
    const { handOff } = this;
    if (handOff && isAllowedHandOff(message, handOff, this.chainHop)) handOff.left -= 1;
    const to = recordIn(message, 'to');
    // The last one in a chain hears no answer.
    if (isAnswer(message) || this.chainHop + 1 >= chainLimit) return 0;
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
