import { randomUUID } from 'node:crypto';
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { parseRecord, recordOf, recordsIn, textIn } from '../../../shared/loose-json.ts';
import type { McpCallResult } from '../../mcp/connection.ts';
import { isoNow } from '../../sessions/store.ts';
import type { LocalBusServer } from './bus-server.ts';
import { addressOf, deliver, matches, type ServerCall, viaServer } from './delivery.ts';
import { failure, findMessage, mergeInboxes, shaped, success } from './messages.ts';
import {
  type BusRegistration,
  busVersion,
  isCalled,
  liveRegistrations,
  sessionKey,
} from './registrations.ts';
import { busRequest } from './request.ts';

const mostSent = 500;
const inboxLimit = 50;
const nobody = 'dispatch: not sent — no active session has that address (dispatch_sessions lists them)';

/** A session as the dispatch tools name it. */
export type Caller = { client_kind: string; session_id: string };
type SentMessage = { message: PlainRecord; readBy: PlainRecord[] };

const tooMany = () => failure('invalid_request', 'that id start fits more than one message');

/** The dispatch tools for the sessions of this computer, before the service or without it. */
export class LocalDispatchTools {
  private readonly folder: string;
  private readonly bus: () => LocalBusServer | null;
  private readonly sent = new Map<string, SentMessage>();

  constructor(folder: string, bus: () => LocalBusServer | null) {
    this.folder = folder;
    this.bus = bus;
  }

  async call(
    caller: Caller | null,
    tool: string,
    input: PlainRecord,
    server: ServerCall | null = null,
  ): Promise<McpCallResult> {
    switch (tool) {
      case 'dispatch_sessions':
        return this.listSessions(caller, server);
      case 'dispatch_send':
        return (
          (await this.route(caller, input, server)) ??
          (server ? server() : failure('no_active_recipient', nobody))
        );
      case 'dispatch_inbox': {
        const given = Number.isInteger(input.limit) ? Number(input.limit) : 0;
        const limit = given > 0 ? given : inboxLimit;
        const own = this.inbox(caller, limit);
        if (!server) return own;
        // What this computer has can be read while the service is out of reach.
        const served = server().catch((error: unknown) => {
          if (parseRecord(own.text)?.unread) return own;
          throw error;
        });
        return mergeInboxes(own, await served, limit);
      }
      case 'dispatch_read':
        return (
          (await this.read(caller, textIn(input, 'id'))) ??
          (server ? server() : failure('not_found', 'no message has that id'))
        );
      case 'dispatch_workgroups':
        return server ? server() : success({ workgroups: [] });
      default:
        return server
          ? server()
          : failure(
              'not_supported',
              `${tool} needs the oru-dispatch server (workgroups on this PC come with a later step)`,
            );
    }
  }

  /** One of the session's messages, whole and unread as before; null when it has no such message. */
  held(caller: Caller, id: string): McpCallResult | null {
    const own = this.ownSession(caller);
    const message = own?.bus.unread(own.session).find(each => each.id === id);
    return message ? success(shaped(message, own!.session.device_id, true)) : null;
  }

  /** The message counts as read from now on; false when it did already. */
  take(caller: Caller, id: string): boolean {
    const own = this.ownSession(caller);
    const message = own?.bus.unread(own.session).find(each => each.id === id);
    if (!message) return false;
    void this.tellRead(own!.session, message);
    return own!.bus.markRead(own!.session, id);
  }

  /** The sessions of all programs on this computer, as those publish them. */
  get neighbours(): PlainRecord[] {
    return this.registrations.flatMap(({ sessions }) => sessions);
  }

  /** What others need to check what the device has written. */
  keysOf(device: unknown): unknown {
    return this.neighbours.find(({ device_id, e2e }) => device_id === device && isRecord(e2e))?.e2e;
  }

  /** Another session has read what was sent from here. */
  noteRead(id: string, readBy: PlainRecord): void {
    const receipts = this.sent.get(id)?.readBy;
    if (receipts && !receipts.some(known => sessionKey(known) === sessionKey(readBy))) receipts.push(readBy);
  }

  /** Its own is taken from memory: the file may be behind. */
  private get registrations(): BusRegistration[] {
    const own = this.bus()?.registration;
    const others = liveRegistrations(this.folder).filter(({ endpoint }) => endpoint !== own?.endpoint);
    return own ? [...others, own as BusRegistration] : others;
  }

  private sessions(caller: Caller | null): PlainRecord[] {
    const found = new Map<string, PlainRecord>();
    for (const session of this.registrations.flatMap(({ sessions }) => sessions)) {
      const key = sessionKey(session);
      const self = caller !== null && isCalled(session, caller);
      found.set(key, { ...session, self });
    }
    return [...found.values()];
  }

  private async listSessions(caller: Caller | null, server: ServerCall | null): Promise<McpCallResult> {
    const own = this.sessions(caller);
    if (!server) return success({ sessions: own });
    const answer = await server();
    if (answer.isError) return own.length > 0 ? success({ sessions: own }) : answer;
    const listed = parseRecord(answer.text);
    if (!listed) return answer;
    const here = new Map(own.map(session => [sessionKey(session), session]));
    const known = recordsIn(listed, 'sessions').map(session => {
      const own = here.get(sessionKey(session));
      if (!own) return session;
      here.delete(sessionKey(session));
      // This computer knows better where they are, and by which ids others may still write to them.
      const { former_ids, device_id, e2e } = own;
      return { ...session, device_id, e2e, ...(former_ids ? { former_ids } : {}) };
    });
    return success({ ...listed, sessions: [...known, ...here.values()] });
  }

  /** Delivers to sessions of this computer; null when that is not for the bus to do. */
  private async route(
    caller: Caller | null,
    input: PlainRecord,
    server: ServerCall | null,
  ): Promise<McpCallResult | null> {
    const { to, enc, links, extensions } = input;
    if (!isRecord(to) || !caller) return null;
    const { registrations } = this;
    const all = registrations.flatMap(registration =>
      registration.sessions.map(session => ({ registration, session })),
    );
    const from = all.findLast(({ session }) => isCalled(session, caller))?.session;
    if (!from) return null;
    const reached = all.filter(
      ({ session }) => sessionKey(session) !== sessionKey(from) && matches(session, to),
    );
    const targets = [...new Map(reached.map(target => [sessionKey(target.session), target])).values()];
    if (targets.length === 0) return null;

    if (enc !== undefined && !isRecord(enc)) return failure('invalid_request', 'enc is not an object');
    if (!enc && (textIn(input, 'title') === '' || typeof input.body !== 'string')) {
      return failure('invalid_request', 'dispatch_send needs title and body, or enc');
    }
    if (enc) {
      const sealedFor = recordsIn(enc, 'recipients').map(({ device_id }) => device_id);
      const here = new Set(targets.map(({ session }) => session.device_id));
      const missing = [...here].filter(device => !sealedFor.includes(device)).length;
      if (missing > 0) {
        const problem = `the envelope does not list ${missing} receiving device(s)`;
        return failure('recipient_mismatch', problem);
      }
      // The service reaches those elsewhere, and those here as well: nobody gets it twice.
      if (server && sealedFor.some(device => !here.has(device))) return viaServer(server, targets);
    }

    const { agent, workspace, device_id } = from;
    const message: PlainRecord = {
      schema_version: '1',
      id: randomUUID(),
      kind: textIn(input, 'kind') || 'request',
      from: {
        ...addressOf(from),
        device_id,
        ...(agent ? { agent } : {}),
        ...(workspace ? { workspace } : {}),
      },
      to,
      recipients: targets.map(({ session }) => addressOf(session)),
      status: 'unread',
      created_at: isoNow(),
      ...(enc
        ? { enc }
        : { title: input.title, body: input.body, ...(links === undefined ? {} : { links }) }),
      ...(textIn(input, 'reply_to') === '' ? {} : { reply_to: input.reply_to }),
      ...(isRecord(extensions) ? { extensions } : {}),
    };
    const { delivered, missed } = await deliver(targets, message);
    if (delivered.length === 0) return null;
    this.remember(message);
    const { id, kind, created_at } = message;
    const rest = missed.length > 0 ? { not_delivered: missed } : {};
    return success({ id, kind, created_at, recipients: delivered, ...rest });
  }

  private remember(message: PlainRecord): void {
    this.sent.set(textIn(message, 'id'), { message, readBy: [] });
    const [oldest] = this.sent.keys();
    if (this.sent.size > mostSent) this.sent.delete(oldest!);
  }

  /** The bus and the session, when it is one of this program. */
  private ownSession(caller: Caller | null) {
    const bus = this.bus();
    const session = caller && bus?.sessions.find(each => isCalled(each, caller));
    return bus && session ? { bus, session } : null;
  }

  private inbox(caller: Caller | null, limit: number): McpCallResult {
    const own = this.ownSession(caller);
    if (!own) return failure('inactive_session', 'this session is not on the local bus');
    const unread = own.bus.unread(own.session);
    const messages = unread.slice(0, limit).map(message => shaped(message, own.session.device_id, false));
    return success({ unread: unread.length, messages });
  }

  private async read(caller: Caller | null, id: string): Promise<McpCallResult | null> {
    const own = this.ownSession(caller);
    if (!own) return null;
    const { bus, session } = own;
    const received = findMessage(bus.unread(session), id);
    if (received === 'many') return tooMany();
    if (received) {
      bus.markRead(session, textIn(received, 'id'));
      await this.tellRead(session, received);
      return success({ ...shaped(received, session.device_id, true), status: 'read' });
    }
    const written = [...this.sent.values()].map(({ message }) => message);
    const found = findMessage(written, id);
    if (found === 'many') return tooMany();
    if (!found) return null;
    const { kind, from, to, recipients, created_at, reply_to } = found;
    const read_by = this.sent.get(textIn(found, 'id'))!.readBy;
    return success({
      id: found.id,
      kind,
      from,
      to,
      recipients,
      created_at,
      ...(reply_to ? { reply_to } : {}),
      status: read_by.length > 0 ? 'read' : 'unread',
      read_by,
    });
  }

  private async tellRead(session: PlainRecord, message: PlainRecord): Promise<void> {
    const read_by = { ...addressOf(session), read_at: isoNow() };
    const parties = [recordOf(message.from), ...recordsIn(message, 'recipients')].filter(
      party => !isCalled(session, party),
    );
    const own = this.bus()?.registration.endpoint;
    const concerned = this.registrations.filter(({ sessions }) =>
      parties.some(party => sessions.some(each => isCalled(each, party))),
    );
    const id = textIn(message, 'id');
    await Promise.allSettled(
      concerned.map(({ endpoint, address, token }) =>
        endpoint === own
          ? this.noteRead(id, read_by)
          : busRequest(address, { v: busVersion, token, op: 'read', id, read_by }),
      ),
    );
  }
}
