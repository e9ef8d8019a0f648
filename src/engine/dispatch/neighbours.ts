import { type PlainRecord, record, text } from '../../shared/checks.ts';
import { parseRecord, textIn } from '../../shared/loose-json.ts';
import { safeOneLine } from '../../shared/text/safe-text.ts';
import { DirectRequestRunner, isDirectRequest } from './bus/direct-requests.ts';
import { ListedSessions } from './bus/listed-sessions.ts';
import type { LocalBus } from './bus/local-bus.ts';
import type { Caller } from './bus/local-tools.ts';
import { type BusSessionEntry, clientKind } from './bus/registrations.ts';
import type { Device } from './device.ts';
import type { GroupBooks } from './groups/books.ts';
import { type DispatchMessage, parseDispatchMessage } from './groups/messages.ts';
import { directRequest } from './groups/prompts.ts';
import { KeptLists } from './kept-lists.ts';
import type { PresenceIdentity } from './service/identity.ts';
import type { TakenRequest } from './taken-requests.ts';

export type NeighboursDeps = {
  device: Device;
  books: GroupBooks;
  folderOf?: (sessionId: string) => string;
  /** Nothing can begin in the session now. */
  isBusy(sessionId: string): boolean;
  /** Has the session do it. False for what it has taken over already. */
  take(sessionId: string, request: TakenRequest): boolean;
  tell(sessionId: string, key: string, text: string): void;
  changed(): void;
};

export const callerOf = (sessionId: string): Caller => ({ client_kind: clientKind, session_id: sessionId });

/** The other programs of this computer, whose sessions reach those here without the service. */
export class Neighbours {
  /** The way to them; null while there is none. */
  local: Pick<LocalBus, 'bus' | 'tools'> | null = null;
  readonly direct: DirectRequestRunner;
  private readonly deps: NeighboursDeps;
  private readonly listed = new ListedSessions();
  private readonly inboxes: KeptLists<PlainRecord>;

  constructor(deps: NeighboursDeps) {
    this.deps = deps;
    const { books, folderOf, tell } = deps;
    this.inboxes = new KeptLists<PlainRecord>('inbox.json', record({ id: text(1) }), folderOf);
    this.direct = new DirectRequestRunner({
      look: (sessionId, messageId) => this.look(sessionId, messageId),
      take: (sessionId, message) => this.take(sessionId, message),
      // Where nothing can be looked at, nothing begins either.
      running: id => this.local === null || deps.isBusy(id),
      pending: new KeptLists('direct-requests.json', text(), folderOf),
      off: id => books.of(id).off,
      tell,
    });
  }
  /** Takes what comes over the bus. */
  get incoming() {
    return {
      inboxes: this.inboxes,
      onChange: () => this.deps.changed(),
      onWake: (session: BusSessionEntry, summary: PlainRecord) => {
        // Its sender may be gone by the time it is read.
        this.meet();
        if (!this.local) return;
        if (isDirectRequest(session, summary)) this.direct.wake(session, summary);
        else void this.tellOf(session.session_id, textIn(summary, 'id')).catch(() => {});
      },
    };
  }

  /** Whoever is there now is known by its keys. */
  meet(): void {
    if (this.local) this.deps.device.meet(this.local.tools.neighbours);
  }

  /** Another program of this computer has an id of its own. */
  isHere(device: string): boolean {
    return this.local?.tools.neighbours.some(({ device_id }) => device_id === device) ?? false;
  }

  announce(identities: PresenceIdentity[]): void {
    this.local?.bus.setSessions(this.listed.entries(identities, this.deps.device));
  }

  /** How many messages from there nobody has read in that session. */
  unread(sessionId: string): number {
    const session = this.local?.bus.sessions.find(({ session_id }) => session_id === sessionId);
    return session ? this.local!.bus.unread(session).length : 0;
  }

  continueAs(from: string, to: string): void {
    this.listed.continueAs(from, to);
    this.inboxes.move(from, to);
  }

  /** Such as an answer: it runs nothing, and the user has to know that it is there. */
  private async tellOf(sessionId: string, messageId: string): Promise<void> {
    const message = await this.look(sessionId, messageId);
    if (!message) return;
    const what = message.kind === 'reply' ? '답장이' : '메시지가';
    const title = message.title === '' ? '' : ` · ${safeOneLine(message.title)}`;
    const text = `이 PC의 다른 세션에서 ${what} 왔습니다. 받은 요청(/inbox)에서 읽습니다${title}`;
    this.deps.tell(sessionId, `here:${messageId}`, text);
  }

  /** It is written down before it leaves the inbox: no kill in between loses it, and none has it done twice. */
  private take(sessionId: string, message: DispatchMessage): boolean {
    const tools = this.local?.tools;
    const caller = callerOf(sessionId);
    if (!tools?.held(caller, message.id)) return false;
    const isNew = this.deps.take(sessionId, directRequest(message));
    tools.take(caller, message.id);
    return isNew;
  }

  private async look(sessionId: string, messageId: string): Promise<DispatchMessage | null> {
    const { device } = this.deps;
    await device.loaded;
    const held = this.local?.tools.held(callerOf(sessionId), messageId);
    if (!held) return null;
    const { text, isError } = await device.sealed(async () => held, 'dispatch_read', { id: messageId });
    // What cannot be opened is nothing but its id, and counts as unchecked.
    return parseDispatchMessage(isError ? { id: messageId } : parseRecord(text));
  }
}
