import type { DispatchSession } from '../../../shared/dispatch/records.ts';
import type { Workgroup } from '../../../shared/dispatch/workgroups.ts';
import { safeOneLine } from '../../../shared/text/safe-text.ts';
import type { RequestMemory } from '../request-memory.ts';
import { pushedMessage } from '../service/push-stream.ts';
import { type DispatchTools, inboxLimit } from '../service/tools.ts';
import { autoRunRefusal, canAutoRun, takesGroupRequest } from './auto-run.ts';
import type { GroupBook, GroupBooks, PushedBatch } from './books.ts';
import type { DispatchMessage } from './messages.ts';
import { groupRequestPrompt } from './prompts.ts';
import { handOffAllowanceFor } from './replies.ts';

const mostFailures = 3;
const retryMs = 2_000;

export type GroupRunsDeps = {
  books: GroupBooks;
  /** Messages that nobody has read; null for a session that is not open or not announced. */
  unread(sessionId: string): number | null;
  /** One of them is read now. */
  readOne(sessionId: string): void;
  running(sessionId: string): boolean;
  persona(sessionId: string): string;
  memory: Pick<RequestMemory, 'give' | 'wait' | 'settle' | 'due'>;
  /** Works with the service's tools as that session; false without a service. */
  as(sessionId: string, work: (tools: DispatchTools) => Promise<void>): Promise<boolean>;
  deliver(sessionId: string, prompt: string): void;
  tell(sessionId: string, key: string, text: string): void;
  /** What the page shows of it is another now. */
  changed(): void;
  retryMs?: number;
};

type Why = {
  /** Looks even when nothing new is counted. */
  forced?: boolean;
  /** Something has come, counted or not. */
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
    const book = this.deps.books.of(sessionId);
    const message = pushedMessage(data);
    book.pushed ??= { messages: [], listInbox: false };
    if (message) book.pushed.messages.push(message);
    else book.pushed.listInbox = true;
    this.check(sessionId, { forced: true, pushed: true });
  }

  /** Looks whether there is something to do, and gives the session at most one request. */
  check(sessionId: string, why: Why = {}): void {
    const book = this.deps.books.of(sessionId);
    if (book.checking) {
      if (why.pushed) book.checkAgain = true;
      return;
    }
    if (this.isWanted(book, why)) void this.look(book);
    else book.pushed = null;
  }

  private isWanted(book: GroupBook, { forced, pushed }: Why): boolean {
    const { sessionId } = book;
    const unread = this.deps.unread(sessionId);
    if (unread === null) return false;
    const isDue = this.deps.memory.due(sessionId).length > 0;
    if (unread === 0 && !pushed && !isDue) return false;
    if (book.off) {
      const text = '그룹 메시지가 왔지만 이 세션의 자동 처리가 꺼져 있어 실행하지 않습니다';
      this.deps.tell(sessionId, 'wait:off', text);
      return false;
    }
    const hasRoleNow = book.needsRole && this.deps.persona(sessionId) !== '';
    return forced === true || hasRoleNow || isDue || unread > book.looked;
  }

  private async look(book: GroupBook): Promise<void> {
    book.checking = true;
    const unread = this.deps.unread(book.sessionId) ?? 0;
    try {
      await this.deps.as(book.sessionId, async tools => {
        book.groups = await tools.workgroups();
        book.looked = unread;
        if (this.deps.persona(book.sessionId) !== '') book.needsRole = false;
        const { pushed } = book;
        book.pushed = null;
        const due = this.deps.memory.due(book.sessionId);
        if (book.groups.length === 0) return this.deps.memory.settle(book.sessionId, due);
        await this.takeFirst(book, tools, await candidates(book, tools, pushed, due));
      });
      book.failures = 0;
    } catch {
      book.failures = book.failures === mostFailures ? 0 : book.failures + 1;
      if (book.failures > 0) this.lookLater(book);
      else this.giveUp(book);
    } finally {
      book.checking = false;
      if (book.checkAgain) {
        book.checkAgain = false;
        this.check(book.sessionId, { forced: true, pushed: true });
      } else {
        book.pushed = null;
      }
    }
  }

  private lookLater(book: GroupBook): void {
    const again = () => this.check(book.sessionId, { forced: true, pushed: true });
    setTimeout(again, this.deps.retryMs ?? retryMs).unref();
  }

  private giveUp(book: GroupBook): void {
    const { reading, groups, sessionId } = book;
    if (!reading) return;
    book.reading = null;
    const sender = canAutoRun(reading, groups)?.from.alias ?? '';
    const text = `그룹 요청이 왔지만 읽지 못해 실행하지 않습니다 · ${safeOneLine(`${sender}: ${reading.title}`)}`;
    this.deps.tell(sessionId, `msg:${reading.id}:read`, text);
  }

  private async takeFirst(book: GroupBook, tools: DispatchTools, messages: DispatchMessage[]): Promise<void> {
    const { deps } = this;
    for (const listed of messages.filter(({ id }) => !book.seen.has(id))) {
      const { sessionId } = book;
      const key = `msg:${listed.id}`;
      const found = canAutoRun(listed, book.groups);
      if (!found) {
        const refusal = autoRunRefusal(listed, book.groups);
        if (refusal) deps.tell(sessionId, key, refusal);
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
        const text = `그룹 요청이 왔지만 같은 담당(${persona})의 ${safeOneLine(other)}가 처리합니다. 이 세션은 건너뜁니다`;
        deps.tell(sessionId, key, text);
        continue;
      }
      // From here on it counts as read everywhere.
      book.reading = listed;
      const message = await tools.readForGroups(listed.id);
      book.reading = null;
      const checked = canAutoRun(message, book.groups);
      book.seen.add(listed.id);
      deps.readOne(book.sessionId);
      book.looked = deps.unread(book.sessionId) ?? 0;
      if (checked?.group.id === group.id && checked.from.alias === from.alias) {
        // The service may show again what was done, or show it to others.
        if (!deps.memory.give(book.sessionId, message)) continue;
        this.run(book, message, group, persona);
        return;
      }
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
    const from = canAutoRun(message, [group])!.from;
    book.runs += 1;
    book.owe({ requestId: id, groupId: group.id, alias: from.alias, hop });
    const prompt = groupRequestPrompt(message, group, from, hop, persona);
    book.noteHop(prompt, hop + 1);
    if (deps.running(sessionId)) {
      book.raiseHop(hop + 1);
      const text = `그룹 요청이 왔습니다. 실행 중인 이 세션의 다음 단계에 넣습니다 (hop ${hop}, ${book.runs}번째) · /workgroup stop으로 끕니다`;
      deps.tell(sessionId, `join:${id}`, text);
    } else {
      book.handOff = handOffAllowanceFor(group, persona, hop);
    }
    deps.changed();
    deps.deliver(sessionId, prompt);
  }
}

/**
 * What there is to look at. A push does not say whose keys are new, and reading takes a request out of the inbox, where
 * the user could look at it: so what may run is taken from there.
 */
async function candidates(
  { groups, reading }: GroupBook,
  tools: DispatchTools,
  pushed: PushedBatch | null,
  due: string[],
): Promise<DispatchMessage[]> {
  const known = pushed && !pushed.listInbox ? pushed.messages : [];
  const isIdle = !reading && due.length === 0;
  if (isIdle && known.length > 0 && !known.some(message => canAutoRun(message, groups))) return known;
  const listed = await tools.inboxForGroups();
  // What the user has opened before he said yes to its device is in no list any more.
  const opened = due.filter(id => !listed.some(each => each.id === id));
  const again = await Promise.all(opened.map(id => tools.readForGroups(id).catch(() => [])));
  // A full list ends before what came last.
  const more = [...(reading ? [reading] : []), ...again.flat(), ...(listed.length < inboxLimit ? [] : known)];
  return [...more.filter(({ id }) => !listed.some(each => each.id === id)), ...listed];
}
