import type { DispatchSession } from '../../../shared/dispatch/records.ts';
import type { Workgroup } from '../../../shared/dispatch/workgroups.ts';
import { messageOf } from '../../../shared/errors.ts';
import { safeOneLine } from '../../../shared/text/safe-text.ts';
import { copyText } from '../e2e/stores.ts';
import type { KeptLists } from '../kept-lists.ts';
import type { RequestMemory } from '../request-memory.ts';
import { pushedMessage } from '../service/push-stream.ts';
import { type DispatchTools, inboxLimit, isRefusal } from '../service/tools.ts';
import type { TakenRequest } from '../taken-requests.ts';
import { autoRunRefusal, canAutoRun, takesGroupRequest } from './auto-run.ts';
import type { GroupBook, GroupBooks } from './books.ts';
import type { DispatchMessage } from './messages.ts';
import { groupRequest, type Surroundings } from './prompts.ts';
import { handOffAllowanceFor } from './replies.ts';

const mostFailures = 3;
const retryMs = 2_000;
const mostKnown = 200;

export type GroupRunsDeps = {
  books: GroupBooks;
  /** What a session has heard of and not dealt with: once another member has read it, no list names it any more. */
  known: KeptLists<DispatchMessage>;
  /** Messages that nobody has read; null for a session that is not open or not announced. */
  unread(sessionId: string): number | null;
  /** One of them is read now. */
  readOne(sessionId: string): void;
  running(sessionId: string): boolean;
  persona(sessionId: string): string;
  surroundings(sessionId: string, group: Workgroup, message: DispatchMessage): Surroundings;
  memory: Pick<RequestMemory, 'isOpen' | 'give' | 'wait' | 'settle' | 'due'>;
  /** Works with the service's tools as that session; false without a service. */
  as(sessionId: string, work: (tools: DispatchTools) => Promise<void>): Promise<boolean>;
  /** Has the session do it; written down before anything else happens. */
  take(sessionId: string, request: TakenRequest): void;
  /** `passing`: it speaks of the run that goes on. */
  tell(sessionId: string, key: string, text: string, passing?: boolean): void;
  /** What the page shows of it is another now. */
  changed(): void;
  retryMs?: number;
};

type Why = {
  /** Looks even when nothing new is counted. */
  forced?: boolean;
  /** Something may have come, counted or not. */
  pushed?: boolean;
};

/** Requests from other members of a workgroup, which a session does by itself: one at a time. */
export class GroupRuns {
  private readonly deps: GroupRunsDeps;

  constructor(deps: GroupRunsDeps) {
    this.deps = deps;
  }

  /** A message for a group was pushed; what cannot be read of it is looked up in the inbox. */
  pushed(sessionId: string, data: string): void {
    const message = pushedMessage(data);
    if (message) this.learn(this.deps.books.of(sessionId), [message]);
    this.check(sessionId, { forced: true, pushed: true });
  }

  /** The session or its user has read the message: it is dealt with. */
  opened(sessionId: string, messageId: string): void {
    if (this.deps.books.of(sessionId).reading?.id !== messageId) this.settle(sessionId, messageId);
  }

  private learn({ sessionId, seen }: GroupBook, messages: DispatchMessage[]): void {
    const { known } = this.deps;
    const listed = new Map(messages.map(message => [message.id, message]));
    // A push has no title.
    const before = known
      .of(sessionId)
      .map(each => (each.title === '' ? (listed.get(each.id) ?? each) : each));
    const news = messages.filter(({ id }) => !seen.has(id) && !before.some(each => each.id === id));
    known.set(sessionId, [...before, ...news].slice(-mostKnown));
  }

  private settle(sessionId: string, messageId: string): void {
    const { known } = this.deps;
    known.set(
      sessionId,
      known.of(sessionId).filter(({ id }) => id !== messageId),
    );
  }

  /** It will never be for the session to do, whatever the user says to its device. */
  private drop(sessionId: string, messageId: string): void {
    this.settle(sessionId, messageId);
    this.deps.memory.settle(sessionId, [messageId]);
  }

  /** Looks whether there is something to do, and gives the session at most one request. */
  check(sessionId: string, why: Why = {}): void {
    const book = this.deps.books.of(sessionId);
    if (book.checking) {
      if (why.pushed) book.checkAgain = true;
      return;
    }
    if (this.isWanted(book, why)) void this.look(book);
  }

  private isWanted(book: GroupBook, { forced, pushed }: Why): boolean {
    const { sessionId } = book;
    const unread = this.deps.unread(sessionId);
    if (unread === null) return false;
    const isDue = this.deps.memory.due(sessionId).length > 0;
    const isLeft = unread > 0 || isDue || this.deps.known.of(sessionId).length > 0;
    if (!isLeft && !pushed) return false;
    if (book.off) {
      if (isLeft) this.tellOff(sessionId);
      return false;
    }
    const hasRoleNow = book.needsRole && this.deps.persona(sessionId) !== '';
    const isDueNow = isDue && !book.needsRole;
    return forced === true || hasRoleNow || isDueNow || book.gaveUp || unread > book.looked;
  }

  private tellOff(sessionId: string): void {
    const text = '그룹 메시지가 왔지만 이 세션의 자동 처리가 꺼져 있어 실행하지 않습니다';
    this.deps.tell(sessionId, 'wait:off', text);
  }

  private async look(book: GroupBook): Promise<void> {
    book.checking = true;
    const unread = this.deps.unread(book.sessionId) ?? 0;
    try {
      await this.deps.as(book.sessionId, async tools => {
        book.groups = await tools.workgroups();
        book.looked = unread;
        if (this.deps.persona(book.sessionId) !== '') book.needsRole = false;
        const due = this.deps.memory.due(book.sessionId);
        if (book.groups.length === 0) return this.deps.memory.settle(book.sessionId, due);
        await this.takeFirst(
          book,
          tools,
          await tools.inboxForGroups(),
          await this.nowTrusted(book, tools, due),
        );
      });
      book.failures = 0;
      book.gaveUp = false;
    } catch {
      book.failures = book.failures === mostFailures ? 0 : book.failures + 1;
      if (book.failures > 0) this.lookLater(book);
      else this.giveUp(book);
    } finally {
      book.checking = false;
      if (book.checkAgain) {
        book.checkAgain = false;
        this.check(book.sessionId, { forced: true, pushed: true });
      }
    }
  }

  /** What the user has opened, or a push has told of, before he said yes to its device: no list names it any more. */
  private async nowTrusted(book: GroupBook, tools: DispatchTools, due: string[]) {
    const read = (id: string) =>
      this.read(book, tools, id).catch(() => {
        if (this.isRefused(book, id)) this.drop(book.sessionId, id);
        return [];
      });
    return (await Promise.all(due.map(read))).flat();
  }

  private async read({ refusals }: GroupBook, tools: DispatchTools, id: string): Promise<DispatchMessage> {
    try {
      return await tools.readForGroups(id);
    } catch (error) {
      if (isRefusal(error)) refusals.set(id, (refusals.get(id) ?? 0) + 1);
      throw error;
    }
  }

  private isRefused({ refusals }: GroupBook, id: string): boolean {
    return (refusals.get(id) ?? 0) > mostFailures;
  }

  private lookLater(book: GroupBook): void {
    const again = () => this.check(book.sessionId, { forced: true, pushed: true });
    setTimeout(again, this.deps.retryMs ?? retryMs).unref();
  }

  /** Without an answer from the service the request still waits for the next look. */
  private giveUp(book: GroupBook): void {
    const { reading, groups, sessionId } = book;
    book.gaveUp = true;
    if (!reading) return;
    book.reading = null;
    const isOver = this.isRefused(book, reading.id);
    if (isOver) {
      // It may lie in the inbox for ever, before all others.
      book.seen.add(reading.id);
      this.drop(sessionId, reading.id);
      book.checkAgain = true;
    }
    const sender = canAutoRun(reading, groups)?.from.alias ?? '';
    const why = isOver ? '읽지 못해 실행하지 않습니다' : '아직 읽지 못했습니다. 서버에 닿으면 다시 읽습니다';
    const text = `그룹 요청이 왔지만 ${why} · ${safeOneLine(`${sender}: ${reading.title}`)}`;
    this.deps.tell(sessionId, `msg:${reading.id}:${isOver ? 'read' : 'wait'}`, text);
  }

  /**
   * What there is to look at. A push does not say whose keys are new, and reading takes a request out of the inbox, where
   * the user could look at it: so what still lies there is taken from there.
   */
  private candidates(
    book: GroupBook,
    unread: DispatchMessage[],
    trusted: DispatchMessage[],
  ): DispatchMessage[] {
    this.learn(
      book,
      unread.filter(message => canAutoRun(message, book.groups)),
    );
    const known = this.deps.known.of(book.sessionId);
    const others = [
      ...known,
      ...trusted.filter(({ id }) => !known.some(message => message.id === id)),
    ].filter(({ id }) => !unread.some(message => message.id === id));
    // A full list ends before what came last.
    const all = unread.length < inboxLimit ? [...others, ...unread] : [...unread, ...others];
    return all.filter(({ id }) => !book.seen.has(id));
  }

  private async takeFirst(
    book: GroupBook,
    tools: DispatchTools,
    unread: DispatchMessage[],
    trusted: DispatchMessage[],
  ): Promise<void> {
    const { deps } = this;
    for (const listed of this.candidates(book, unread, trusted)) {
      const { sessionId } = book;
      const key = `msg:${listed.id}`;
      const found = canAutoRun(listed, book.groups);
      if (!found) {
        const refusal = autoRunRefusal(listed, book.groups);
        if (refusal) deps.tell(sessionId, key, refusal);
        this.settle(sessionId, listed.id);
        if (refusal && listed.newDevice) deps.memory.wait(sessionId, listed);
        else if (listed.envelope !== '') deps.memory.settle(sessionId, [listed.id]);
        continue;
      }
      const persona = deps.persona(sessionId);
      if (persona === '') {
        if (!book.needsRole) {
          book.needsRole = true;
          deps.changed();
        }
        return;
      }
      const { group, from } = found;
      const active = listed.to.kind === 'workgroup' ? await tools.sessions().catch(() => []) : [];
      const other = takesGroupRequest(listed, group, from, persona, active as DispatchSession[]);
      if (other !== null) {
        book.seen.add(listed.id);
        this.drop(sessionId, listed.id);
        const text = `그룹 요청이 왔지만 같은 담당(${persona})의 ${safeOneLine(other)}가 처리합니다. 이 세션은 건너뜁니다`;
        deps.tell(sessionId, key, text);
        continue;
      }
      if (book.off) return this.tellOff(sessionId);
      // From here on it counts as read everywhere.
      book.reading = listed;
      const message = await this.read(book, tools, listed.id).catch((error: unknown) => {
        // It is there already, or done.
        if (messageOf(error).includes(copyText)) return null;
        throw error;
      });
      book.reading = null;
      book.seen.add(listed.id);
      if (!message) {
        this.drop(book.sessionId, listed.id);
        continue;
      }
      const checked = canAutoRun(message, book.groups);
      if (unread.includes(listed)) deps.readOne(book.sessionId);
      book.looked = deps.unread(book.sessionId) ?? 0;
      if (checked?.group.id === group.id && checked.from.alias === from.alias) {
        // The service may show again what was done, or show it to others.
        if (!deps.memory.isOpen(book.sessionId, message)) {
          this.drop(book.sessionId, listed.id);
          continue;
        }
        this.run(book, message, group, persona);
        deps.memory.give(book.sessionId, message);
        // Last: until the session has it, the next start of the program has to know of it.
        this.settle(book.sessionId, listed.id);
        return;
      }
      this.drop(book.sessionId, listed.id);
      if (message.newDevice) {
        deps.memory.wait(book.sessionId, message);
        book.seen.delete(listed.id);
      }
      const why =
        autoRunRefusal(message, book.groups) ?? '그룹 요청이 왔지만 목록의 내용과 달라 실행하지 않습니다';
      deps.tell(book.sessionId, `${key}:read`, `${why} · ${safeOneLine(`${from.alias}: ${message.title}`)}`);
    }
  }

  private run(book: GroupBook, message: DispatchMessage, group: Workgroup, persona: string): void {
    const { deps } = this;
    const { sessionId } = book;
    const { id, execution } = message;
    const hop = execution?.hop ?? 0;
    const { from } = canAutoRun(message, [group])!;
    const surroundings = deps.surroundings(sessionId, group, message);
    const request = groupRequest(message, group, from, hop, persona, surroundings);
    book.runs += 1;
    if (deps.running(sessionId)) {
      const text = `그룹 요청이 왔습니다. 실행 중인 이 세션의 다음 단계에 넣습니다 (hop ${hop}, ${book.runs}번째) · /workgroup stop으로 끕니다`;
      if (book.off) this.tellOff(sessionId);
      else deps.tell(sessionId, `join:${id}`, text, true);
    } else {
      book.handOff = handOffAllowanceFor(group, persona, hop);
    }
    deps.changed();
    deps.take(sessionId, request);
  }
}
