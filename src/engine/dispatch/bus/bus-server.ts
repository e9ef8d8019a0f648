/*
 * Listens on a local socket or pipe for other programs of the same user and keeps what they
 * deliver until a session reads it. `start` opens the address and then publishes a registration
 * file with address, token and sessions, which a timer and every change of the sessions write
 * anew. A connection carries one JSON line: it is gathered in `serve`, checked in `take` and
 * answered with one line. A delivery goes into the inboxes first and then wakes the sessions it
 * names.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { rmSync } from 'node:fs';
import { createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { parseRecord, recordIn, recordsIn, textIn, textOf } from '../../../shared/loose-json.ts';
import { isoNow } from '../../sessions/store.ts';
import type { KeptLists } from '../kept-lists.ts';
import {
  type BusRegistration,
  type BusSessionEntry,
  busAddress,
  busVersion,
  clientKind,
  isCalled,
  makePrivateDir,
  writeRegistration,
} from './registrations.ts';
import { idleMs, mostLineBytes } from './request.ts';

const renewalMs = 20_000;
/**
 * Counts keys, not messages: a sealed message with device and hash takes two, so 4,000 keys may
 * cover only 2,000 of those.
 */
const mostSeen = 4_000;
const isWindows = process.platform === 'win32';

export type BusServerDeps = {
  folder: string;
  /** A message has come for a session of this program. */
  onWake(session: BusSessionEntry, summary: PlainRecord): void;
  /** The public keys of a device that has sessions on this computer. */
  keysOf(device: unknown): unknown;
  /** Somebody has read a message that this program has sent. */
  onRead(id: string, readBy: PlainRecord): void;
  /** What nobody has read yet, by session. */
  inboxes: KeptLists<PlainRecord>;
  /** One of them is another now. */
  onChange(): void;
  renewalMs?: number;
  temporary?: string;
};

type Refusal = [error: string, message: string];

/** The door of this program for the others of the same user, and what they have left for its sessions. */
export class LocalBusServer {
  private readonly deps: BusServerDeps;
  private readonly endpoint = randomBytes(16).toString('hex');
  private readonly token = randomBytes(32).toString('hex');
  private address = '';
  private server: Server | null = null;
  private renewal: NodeJS.Timeout | null = null;
  private listed: BusSessionEntry[] = [];
  private readonly seen = new Set<string>();
  /**
   * Kept for `stop`, because a server reports itself closed only when its last connection has
   * ended.
   */
  private readonly open = new Set<Socket>();

  constructor(deps: BusServerDeps) {
    this.deps = deps;
  }

  get sessions(): readonly BusSessionEntry[] {
    return this.listed;
  }

  get registration(): BusRegistration<BusSessionEntry> {
    return {
      v: busVersion,
      endpoint: this.endpoint,
      client_kind: clientKind,
      pid: process.pid,
      address: this.address,
      token: this.token,
      updated_at: isoNow(),
      sessions: this.listed,
    };
  }

  async start(): Promise<void> {
    const { folder, temporary } = this.deps;
    makePrivateDir(folder);
    this.address = busAddress(this.endpoint, folder, temporary);
    // A socket file left at this path would make `listen` fail with the address in use.
    if (!isWindows) rmSync(this.address, { force: true });
    const server = createServer(socket => this.serve(socket));
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject);
      // The socket is made within the call, and nobody else may use it.
      const mask = isWindows ? null : process.umask(0o177);
      try {
        server.listen(this.address, resolve);
      } finally {
        if (mask !== null) process.umask(mask);
      }
    });
    // An 'error' event without a listener would end the process, and the one above serves only
    // once.
    server.on('error', () => {});
    this.server = server;
    // Needs `this.server` to be set, as `publish` does nothing without it.
    this.publish();
    this.renewal = setInterval(() => this.publish(), this.deps.renewalMs ?? renewalMs);
    this.renewal.unref();
  }

  async stop(): Promise<void> {
    const { server } = this;
    // Cleared first, so that no later `publish` writes the registration again and a second `stop`
    // returns early.
    this.server = null;
    if (this.renewal) clearInterval(this.renewal);
    if (!server) return;
    rmSync(join(this.deps.folder, `${this.endpoint}.json`), { force: true });
    const closed = new Promise(resolve => server.close(resolve));
    for (const socket of this.open) socket.destroy();
    await closed;
    if (!isWindows) rmSync(this.address, { force: true });
  }

  setSessions(sessions: BusSessionEntry[]): void {
    const open = new Set(sessions.map(({ session_id }) => session_id));
    const closed = this.listed.filter(({ session_id }) => !open.has(session_id));
    // A session missing from the new list loses its unread messages: going from A and B to B alone
    // drops the inbox of A.
    for (const { session_id } of closed) this.deps.inboxes.forget(session_id);
    this.listed = sessions;
    this.publish();
  }

  unread({ session_id }: BusSessionEntry): PlainRecord[] {
    return [...this.deps.inboxes.of(session_id)];
  }

  /**
   * False when the id was not in the inbox, for instance on a second call; `onChange` is called
   * either way.
   */
  markRead({ session_id }: BusSessionEntry, id: string): boolean {
    const { inboxes, onChange } = this.deps;
    const inbox = inboxes.of(session_id);
    const left = inbox.filter(message => message.id !== id);
    inboxes.set(session_id, left);
    onChange();
    return left.length < inbox.length;
  }

  private publish(): void {
    if (!this.server) return;
    try {
      writeRegistration(this.deps.folder, this.registration);
    } catch {
      // The next renewal tries again.
    }
  }

  private serve(socket: Socket): void {
    const pieces: Buffer[] = [];
    let size = 0;
    socket.setTimeout(idleMs, () => socket.destroy());
    socket.on('error', () => socket.destroy());
    this.open.add(socket);
    socket.on('close', () => this.open.delete(socket));
    const end = (answer: PlainRecord) => {
      socket.removeAllListeners('data');
      socket.resume();
      socket.end(`${JSON.stringify(answer)}\n`);
    };
    socket.on('data', piece => {
      const lineEnd = piece.indexOf('\n');
      // Bytes after the first line end are dropped. The pieces stay buffers until the line is
      // whole, since a character may be split between two of them.
      pieces.push(lineEnd === -1 ? piece : piece.subarray(0, lineEnd));
      size += pieces.at(-1)!.length;
      if (size > mostLineBytes) end(refused(['invalid_request', 'request line too long']));
      else if (lineEnd !== -1) end(this.answer(Buffer.concat(pieces).toString('utf8')));
    });
  }

  private answer(line: string): PlainRecord {
    const request = parseRecord(line);
    const refusal = request ? this.take(request) : (['invalid_request', 'not a JSON object'] as Refusal);
    return refusal ? refused(refusal) : { v: busVersion, ok: true };
  }

  /**
   * Null means accepted. Version and token are checked before the operation, so even a ping needs
   * the right token.
   */
  private take(request: PlainRecord): Refusal | null {
    const { v, op, read_by, message } = request;
    if (v !== busVersion) return ['unsupported_version', `version ${String(v)} is not supported`];
    if (!this.knows(textIn(request, 'token'))) return ['unauthorized', 'token does not match'];
    if (op === 'ping') return null;
    if (op === 'deliver') return this.deliver(message);
    if (op !== 'read') return ['invalid_request', `unknown op ${String(op)}`];
    if (typeof request.id !== 'string' || !isRecord(read_by)) {
      return ['invalid_request', 'read needs id and read_by'];
    }
    this.deps.onRead(request.id, read_by);
    return null;
  }

  private knows(token: string): boolean {
    const [given, own] = [Buffer.from(token), Buffer.from(this.token)];
    // `timingSafeEqual` throws on buffers of different length, hence the comparison of lengths
    // first.
    return given.length === own.length && timingSafeEqual(given, own);
  }

  private deliver(message: unknown): Refusal | null {
    if (!isRecord(message) || textOf(message.id) === '') return ['invalid_request', 'message without id'];
    const recipients = recordsIn(message, 'recipients');
    // One match is enough and other recipients are passed over. The set keeps a session named
    // twice from getting the message twice.
    const receivers = new Set(
      recipients.flatMap(recipient => this.listed.find(session => isCalled(session, recipient)) ?? []),
    );
    if (receivers.size === 0) return ['no_active_recipient', 'no recipient session is open here'];
    // Comes after the check for receivers, so a message refused for want of one is not remembered
    // and can be sent again. A repeated one is answered as a success but neither kept nor
    // announced.
    if (this.isRepeated(message)) return null;
    const { id, kind, reply_to, to, from, extensions } = message;
    const { suite } = recordIn(message, 'enc');
    const isSealed = isRecord(message.enc);
    const sealed = isSealed ? { e2e: { suite } } : {};
    // Whoever has sent it may be gone by the time it is read.
    const { from_keys: _, ...sent } = message;
    const keys = isSealed && this.deps.keysOf(recordIn(message, 'enc').sender_device);
    const kept = keys ? { ...sent, from_keys: keys } : sent;
    for (const session of receivers) {
      this.deps.inboxes.add(session.session_id, kept);
      this.deps.onWake(session, { id, kind, reply_to, to, from, extensions, ...sealed });
    }
    this.deps.onChange();
    return null;
  }

  /**
   * Also remembers the message when it is new. Either key is enough for a repeat: a sealed message
   * under a new id is still caught by its device and hash.
   */
  private isRepeated(message: PlainRecord): boolean {
    const { sender_device, ct_sha256 } = recordIn(message, 'enc');
    const keys = [`id:${String(message.id)}`];
    if (typeof sender_device === 'string' && typeof ct_sha256 === 'string') {
      keys.push(`e2e:${sender_device}:${ct_sha256}`);
    }
    if (keys.some(key => this.seen.has(key))) return true;
    for (const key of keys) this.seen.add(key);
    // A set keeps the order in which it was filled.
    for (const oldest of this.seen) {
      // At 4,001 keys just the oldest goes. A message whose keys have all been dropped would count
      // as new again.
      if (this.seen.size <= mostSeen) break;
      this.seen.delete(oldest);
    }
    return false;
  }
}

const refused = ([error, message]: Refusal): PlainRecord => ({ v: busVersion, ok: false, error, message });
