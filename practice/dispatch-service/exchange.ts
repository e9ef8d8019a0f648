/*
 * Holds the sessions, messages and workgroups of a message service in memory and runs tool calls
 * against them. A call names its caller and a tool; it ends in a plain record or in a thrown
 * Refusal. Sending turns an address into sessions of the caller's own user, stores one entry with
 * the keys of those receivers and then tells the message hook, while listing and reading find the
 * entry again by the reader's key. Whoever uses the class puts sessions into its map, and they
 * have to be there before they can be reached. The joined key of client kind and session id ties
 * sessions, receivers and group members together.
 */
import { randomUUID } from 'node:crypto';
import { isRecord, type PlainRecord } from '../../src/shared/checks.ts';
import { recordIn, recordsIn, textIn } from '../../src/shared/loose-json.ts';

/** A session that its application has announced and not taken back. */
export type ActiveSession = {
  user: string;
  client_kind: string;
  session_id: string;
  row: PlainRecord;
};

type Message = PlainRecord & { id: string };
/** Whoever of its receivers reads a message first marks it as read for all; each can still have it by its id. */
type Delivered = { message: Message; user: string; receivers: Set<string>; isRead: boolean };
type Member = { key: string; alias: string };
type Group = { id: string; user: string; members: Member[] };

/** A refusal as the service words it. */
export class Refusal extends Error {
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

/**
 * The zero character keeps the two parts apart, so "a" with "bc" and "ab" with "c" give different
 * keys, and groupView splits a key at it again. A missing field turns into the text "undefined"
 * instead of throwing, so a lookup with it normally just finds nothing.
 */
export const keyOf = (session: { client_kind?: unknown; session_id?: unknown }) =>
  `${String(session.client_kind)}\0${String(session.session_id)}`;

const fail = (code: string, message: string): never => {
  throw new Refusal(code, message);
};
/** Refuses what the service has no field for. */
export const only = (input: PlainRecord, ...allowed: string[]) => {
  // Reports the first field that is not allowed: { limit: 5, all: true } checked against 'limit'
  // is refused with "unknown field all".
  const strange = Object.keys(input).find(key => !allowed.includes(key));
  if (strange !== undefined) fail('invalid_request', `unknown field ${strange}`);
};

/** What the dispatch service knows. It carries messages that it cannot read. */
export class Exchange {
  readonly sessions = new Map<string, ActiveSession>();
  /**
   * Kept in the order of sending, which is the order in which the inbox lists them. Reading flags
   * an entry but leaves it here, so it can be fetched again by its id.
   */
  delivered: Delivered[] = [];
  readonly groups = new Map<string, Group>();
  /** Hears of every message, with the sessions it is for. */
  onMessage: (message: Message, receivers: ActiveSession[]) => void = () => {};
  /** May change a message on its way, which no receiver may fall for. */
  onTheWay: (message: Message) => Message = message => message;

  unread(key: string): number {
    return this.delivered.filter(({ receivers, isRead }) => receivers.has(key) && !isRead).length;
  }

  /** The session goes on under another id, with its messages and groups. */
  rename(from: string, to: string): void {
    // Removes the old entry without adding a new one; the caller has to store the session under
    // its new key afterwards, as an announcement does.
    this.sessions.delete(from);
    // Set.delete tells whether the key was there, so the new key joins just those messages that
    // were meant for the old one.
    for (const { receivers } of this.delivered) if (receivers.delete(from)) receivers.add(to);
    for (const { members } of this.groups.values()) {
      // Changes the member in place, so the alias by which the others address it stays the same.
      for (const member of members) if (member.key === from) member.key = to;
    }
  }

  call(caller: ActiveSession, tool: string, input: PlainRecord): PlainRecord {
    const tools: { [tool: string]: (caller: ActiveSession, input: PlainRecord) => PlainRecord } = {
      dispatch_sessions: () => ({ sessions: this.rows(caller) }),
      dispatch_send: this.send,
      dispatch_inbox: this.inbox,
      dispatch_read: this.read,
      dispatch_workgroups: () => ({
        workgroups: this.groupsOf(caller).map(group => this.groupView(group, caller)),
      }),
      dispatch_workgroup_create: this.createGroup,
      dispatch_workgroup_add: this.addToGroup,
      dispatch_workgroup_remove: this.removeFromGroup,
      dispatch_workgroup_leave: this.leaveGroup,
    };
    // The check for own properties keeps inherited names such as "toString" from passing as tools.
    const act = Object.hasOwn(tools, tool) ? tools[tool]! : fail('invalid_request', `unknown tool ${tool}`);
    // The methods were put into the table without their object, so the exchange has to be handed
    // to them as "this".
    return act.call(this, caller, input);
  }

  /**
   * Addresses and new group members are resolved through this list, which keeps the sessions of
   * other users out of reach.
   */
  private mine({ user }: ActiveSession): ActiveSession[] {
    return [...this.sessions.values()].filter(session => session.user === user);
  }

  private rows(caller: ActiveSession): PlainRecord[] {
    // Compares the objects themselves, not their keys. The caller must be the very object now in
    // the map, and each announcement stores a new one, so look it up afresh for a call.
    return this.mine(caller).map(session => ({ ...session.row, self: session === caller }));
  }

  private send(caller: ActiveSession, input: PlainRecord): PlainRecord {
    const { to, enc, extensions } = input;
    // Whoever writes in clear has a fault, and it shows here first.
    only(input, 'to', 'kind', 'enc', 'reply_to', 'extensions');
    const kind = textIn(input, 'kind');
    if (kind !== 'request' && kind !== 'reply') fail('invalid_request', 'kind must be request or reply');
    // The return matters to the type checker: a bare call of this arrow function would not narrow
    // "to" and "enc" to records for the lines below.
    if (!isRecord(to) || !isRecord(enc)) return fail('invalid_request', 'to and enc are required');
    const receivers = this.reached(caller, to);
    if (receivers.length === 0) fail('no_recipient', 'no active session has that address');
    const sealedFor = recordsIn(enc, 'recipients').map(({ device_id }) => device_id);
    // Several sessions on one device need one entry in the envelope. With receivers on devices A,
    // A and B the set is {A, B}: an envelope for A, B and C passes, one for A alone is refused.
    const devices = new Set(receivers.map(({ row }) => row.device_id));
    // Others may be listed as well: sessions that only the sender's computer knows.
    if (![...devices].every(device => sealedFor.includes(device))) {
      fail('recipient_mismatch', 'the envelope is not for the receiving devices');
    }
    const { client_kind, session_id, row } = caller;
    // The sender's details come from its announced row and not from the input, so a call cannot
    // name another sender. The time is cut to whole seconds: an ending of "05.678Z" becomes "05Z".
    // Optional fields are left out altogether when absent.
    const message: Message = {
      id: randomUUID(),
      kind,
      to,
      enc,
      from: { client_kind, session_id, device_id: row.device_id, agent: row.agent, workspace: row.workspace },
      from_keys: row.e2e,
      created_at: new Date().toISOString().replace(/\.\d+Z$/, 'Z'),
      ...(input.reply_to === undefined ? {} : { reply_to: input.reply_to }),
      ...(extensions === undefined ? {} : { extensions }),
    };
    // Receivers were settled from the input before this hook runs, so a changed address in the
    // message does not redirect it. What the hook returns is what gets stored, announced and named
    // in the answer.
    const sent = this.onTheWay(message);
    const keys = new Set(receivers.map(keyOf));
    // Stored before anyone is told, so a receiver that reacts to the news at once can already read
    // the message.
    this.delivered.push({ message: sent, user: caller.user, receivers: keys, isRead: false });
    this.onMessage(sent, receivers);
    return { id: sent.id, recipients: receivers.map(each => pick(each)) };
  }

  private reached(caller: ActiveSession, to: PlainRecord): ActiveSession[] {
    // Addresses of a whole user, agent, workspace or group leave out the sender itself.
    const others = this.mine(caller).filter(session => session !== caller);
    const group = this.groups.get(String(to.workgroup_id));
    const inGroup = (alias?: unknown) => {
      // A caller that is not a member sees an empty group, just as for an unknown id, and send
      // then refuses with no_recipient.
      const members = group?.members.some(({ key }) => key === keyOf(caller)) ? group.members : [];
      const keys = members
        .filter(member => alias === undefined || member.alias === alias)
        .map(({ key }) => key);
      // Members whose session has ended stay in the group but are not among the active sessions,
      // so they drop out here.
      return others.filter(session => keys.includes(keyOf(session)));
    };
    switch (to.kind) {
      case 'user':
        return others;
      case 'agent':
        return others.filter(({ row }) => row.agent === to.agent);
      case 'workspace':
        return others.filter(({ row }) => row.workspace === to.workspace);
      case 'session':
        // Searches all sessions of the user, the caller included, so a session can write to itself
        // by its full address.
        return this.mine(caller).filter(session => keyOf(session) === keyOf(to));
      case 'workgroup':
        return inGroup();
      case 'workgroup_member':
        return inGroup(to.alias);
      default:
        return fail('invalid_request', `unknown address kind ${String(to.kind)}`);
    }
  }

  private unreadOf(caller: ActiveSession): Delivered[] {
    const key = keyOf(caller);
    return this.delivered.filter(({ receivers, isRead }) => receivers.has(key) && !isRead);
  }

  private inbox(caller: ActiveSession, input: PlainRecord): PlainRecord {
    only(input, 'limit');
    const unread = this.unreadOf(caller);
    // The limit cuts the list but not the count: with 60 unread messages and no limit given, the
    // answer says 60 and carries the 50 oldest.
    const messages = unread
      .slice(0, Number(input.limit ?? 50))
      .map(({ message }) => forDevice(message, caller, false));
    return { unread: unread.length, messages };
  }

  private read(caller: ActiveSession, input: PlainRecord): PlainRecord {
    only(input, 'id');
    const key = keyOf(caller);
    // Does not look at isRead, so a message that another receiver read first can still be fetched.
    // An unknown id and a message for somebody else get the same refusal.
    const found = this.delivered.find(
      ({ message, receivers }) => message.id === input.id && receivers.has(key),
    );
    if (!found) return fail('not_found', 'no message has that id');
    found.isRead = true;
    return forDevice(found.message, caller, true);
  }

  private groupsOf(caller: ActiveSession): Group[] {
    return [...this.groups.values()].filter(({ members }) =>
      members.some(({ key }) => key === keyOf(caller)),
    );
  }

  private groupView({ id, members }: Group, caller: ActiveSession): PlainRecord {
    return {
      workgroup_id: id,
      my_alias: members.find(({ key }) => key === keyOf(caller))?.alias,
      members: members.map(({ key, alias }) => {
        const [client_kind, session_id] = key.split('\0');
        // The group remembers keys, not sessions, so a member that has gone is still listed, with
        // an empty persona.
        const persona = this.sessions.get(key)?.row.persona ?? '';
        return { alias, client_kind, session_id, self: key === keyOf(caller), persona };
      }),
    };
  }

  private groupOf(caller: ActiveSession, input: PlainRecord): Group {
    // Looks only among the caller's own groups; to a session outside a group, that group does not
    // exist.
    const group = this.groupsOf(caller).find(({ id }) => id === input.workgroup_id);
    return group ?? fail('not_found', 'no such workgroup');
  }

  /**
   * The list of taken aliases is shared with aliasFor, which adds to it, so a second member of the
   * same name in one call already finds the name in use. One unknown member refuses the entire
   * call.
   */
  private members(caller: ActiveSession, input: PlainRecord, taken: string[]): Member[] {
    return recordsIn(input, 'members').map(member => {
      const session = this.mine(caller).find(each => keyOf(each) === keyOf(member));
      if (!session) return fail('no_recipient', 'no active session has that address');
      return { key: keyOf(session), alias: aliasFor(session, taken) };
    });
  }

  private createGroup(caller: ActiveSession, input: PlainRecord): PlainRecord {
    only(input, 'members');
    const taken: string[] = [];
    const own = { key: keyOf(caller), alias: aliasFor(caller, taken) };
    // The caller comes first and is dropped from the named members if it listed itself. Naming
    // nobody but itself therefore leaves one member, which the next line refuses.
    const members = [own, ...this.members(caller, input, taken).filter(({ key }) => key !== own.key)];
    if (members.length < 2) fail('invalid_request', 'a workgroup needs another member');
    const group = { id: randomUUID(), user: caller.user, members };
    this.groups.set(group.id, group);
    return this.groupView(group, caller);
  }

  private addToGroup(caller: ActiveSession, input: PlainRecord): PlainRecord {
    only(input, 'workgroup_id', 'members');
    const group = this.groupOf(caller, input);
    const taken = group.members.map(({ alias }) => alias);
    // The new members are all resolved before any is pushed, so a refusal leaves the group as it
    // was.
    group.members.push(...this.members(caller, input, taken));
    return this.groupView(group, caller);
  }

  private removeFromGroup(caller: ActiveSession, input: PlainRecord): PlainRecord {
    only(input, 'workgroup_id', 'alias');
    const group = this.groupOf(caller, input);
    // An alias that nobody has changes nothing and still gets the empty answer.
    group.members = group.members.filter(({ alias }) => alias !== input.alias);
    return {};
  }

  private leaveGroup(caller: ActiveSession, input: PlainRecord): PlainRecord {
    only(input, 'workgroup_id');
    const group = this.groupOf(caller, input);
    // When the last member leaves, the group stays in the map, but no caller finds it any more,
    // since groups are looked up through their members.
    group.members = group.members.filter(({ key }) => key !== keyOf(caller));
    return {};
  }
}

/**
 * Leaves out the user and the row, so the answer to a sender names the receivers and nothing else
 * about them.
 */
const pick = ({ client_kind, session_id }: ActiveSession) => ({ client_kind, session_id });

/**
 * Takes the first filled name of agent, persona and workspace. If "writer" is taken, a session
 * whose id starts with "ab12" becomes "writer-ab12". The result is added to the caller's array,
 * which the next call relies on.
 */
function aliasFor({ row, session_id }: ActiveSession, taken: string[]): string {
  const name = textIn(row, 'agent') || textIn(row, 'persona') || textIn(row, 'workspace') || 'session';
  const alias = taken.includes(name) ? `${name}-${session_id.slice(0, 4)}` : name;
  taken.push(alias);
  return alias;
}

/** Lists go without bodies; nobody gets the keys of other devices. */
function forDevice(message: Message, { row }: ActiveSession, whole: boolean): PlainRecord {
  // Splits the envelope into a copy without its body, so the stored message stays complete for the
  // other receivers and for later reads.
  const { ct, ...header } = recordIn(message, 'enc');
  const recipients = recordsIn(header, 'recipients').filter(({ device_id }) => device_id === row.device_id);
  return { ...message, enc: { ...header, ...(whole ? { ct } : {}), recipients } };
}
