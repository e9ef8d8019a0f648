/*
 * Plays the host that an application dials: it listens on a local port, writes port and token to
 * `host.json`, and answers upgrade requests. `admit` checks the caller's proof and replies with
 * its own; `listen` then feeds what arrives through the frame rules and into `sessions`. Tests act
 * through `command`, `send` and `cut`, and wait with `until`, which looks again whenever `changed`
 * is called. `start` has to come first and `close` last.
 */
import { randomBytes } from 'node:crypto';
import { chmodSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { join } from 'node:path';
import { acceptOf } from '../../src/engine/dispatch/remote/dial.ts';
import { defaultRemoteDir } from '../../src/engine/dispatch/remote/host-file.ts';
import { isProofOf, remoteProof } from '../../src/engine/dispatch/remote/proofs.ts';
import type { DeviceCommandType } from '../../src/engine/dispatch/remote/protocol.ts';
import { FrameReader, opcodes } from '../../src/engine/dispatch/remote/websocket.ts';
import type { PlainRecord } from '../../src/shared/checks.ts';
import { FrameRules } from './frame-rules.ts';
import { type PhoneSession, showFrame } from './screen.ts';

export type PhoneOptions = {
  /** Answers for a host that is none. Null sends no proof at all. */
  proof?: (token: string, nonce: string) => string | null;
  /** Takes nothing that was sent until `resume` is called. */
  paused?: boolean;
};

/** A message to an application, which must come unmasked. */
export function plainFrame(opcode: number, payload: Buffer, final = true): Buffer {
  const { length } = payload;
  // Up to 125 bytes the length fits into the second byte; above that 126 or 127 stands there and
  // the length follows in 2 or 8 bytes. A text of 300 bytes gets the head 0x81, 126, 0x01, 0x2c.
  const size = length < 126 ? 0 : length < 65_536 ? 2 : 8;
  const head = Buffer.alloc(2 + size);
  head[0] = (final ? 0x80 : 0) | opcode;
  head[1] = size === 0 ? length : size === 2 ? 126 : 127;
  if (size === 2) head.writeUInt16BE(length, 2);
  if (size === 8) head.writeBigUInt64BE(BigInt(length), 2);
  return Buffer.concat([head, payload]);
}

/**
 * A paired phone together with the host program it is paired with. Whoever breaks a rule of the protocol is written
 * down in `faults` and loses the connection.
 */
export class PracticePhone {
  readonly sessions = new Map<string, PhoneSession>();
  readonly faults: string[] = [];
  /** How often an application has tried, and whether its proof was good. */
  readonly knocks: boolean[] = [];
  /** Every frame, as `type sid`. */
  readonly heard: string[] = [];
  /** Bytes that came from somebody to whom this host had not proved itself. */
  leaked = 0;
  connections = 0;
  private readonly dir: string;
  private readonly options: PhoneOptions;
  private readonly token = randomBytes(32).toString('hex');
  /**
   * Nonces of admitted callers, for as long as this phone lives; using one again is refused.
   */
  private readonly nonces = new Set<string>();
  private readonly server = createServer((_request, response) => response.writeHead(404).end());
  private readonly waiting = new Set<() => void>();
  private socket: Socket | null = null;
  private readonly sockets = new Set<Socket>();

  constructor(home: string, options: PhoneOptions = {}) {
    this.dir = defaultRemoteDir(home);
    this.options = options;
  }

  async start(): Promise<this> {
    // From its first moment: one that says what it wants only at the end would keep the server from closing.
    this.server.on('connection', (socket: Socket) => {
      // A socket error without a listener would end the whole process.
      socket.on('error', () => {}).on('close', () => this.sockets.delete(socket));
      this.sockets.add(socket);
    });
    this.server.on('upgrade', (request, socket: Socket) => this.admit(request, socket));
    // Port 0 lets the system pick a free one, so the file can be written only once the server
    // listens.
    await new Promise<void>(resolve => this.server.listen(0, '127.0.0.1', resolve));
    const { port } = this.server.address() as AddressInfo;
    mkdirSync(this.dir, { recursive: true, mode: 0o700 });
    const file = join(this.dir, 'host.json');
    writeFileSync(file, JSON.stringify({ port, token: this.token, pid: process.pid }), { mode: 0o600 });
    // The mode given to `writeFileSync` matters only when the file is created; an older file would
    // keep its permissions.
    chmodSync(file, 0o600);
    return this;
  }

  async close(): Promise<void> {
    rmSync(join(this.dir, 'host.json'), { force: true });
    // The server reports itself closed only when its connections are gone, so they are ended
    // first.
    for (const socket of this.sockets) socket.destroy();
    await new Promise(resolve => this.server.close(resolve));
  }

  command(type: DeviceCommandType, sid: string, body: PlainRecord = {}): void {
    this.send(opcodes.text, JSON.stringify({ v: 1, type, sid, body }));
  }

  /** One frame as it stands. */
  send(opcode: number, payload: string | Buffer, final = true): void {
    // Does nothing before an application has been admitted.
    this.socket?.write(plainFrame(opcode, Buffer.from(payload), final));
  }

  /** The connection breaks. */
  cut(): void {
    this.socket?.destroy();
  }

  resume(): void {
    this.socket?.resume();
  }

  /**
   * Returns the first truthy result of `look`; 0 and an empty string count as not there yet. The
   * time limit starts anew after every change, so it fails after 8 seconds in which nothing
   * happened, not 8 seconds in all.
   */
  async until<T>(look: () => T | undefined | null | false): Promise<T> {
    for (;;) {
      const found = look();
      if (found) return found;
      await new Promise<void>((resolve, reject) => {
        const timer = setTimeout(() => {
          this.waiting.delete(done);
          const screens = JSON.stringify([...this.sessions.values()]).slice(-2_000);
          reject(new Error(`the phone waits in vain; faults: ${this.faults.join()}; it shows: ${screens}`));
        }, 8_000);
        const done = () => {
          clearTimeout(timer);
          this.waiting.delete(done);
          resolve();
        };
        // No await lies between the look and this line, so no change can slip through unnoticed.
        this.waiting.add(done);
      });
    }
  }

  private admit({ url, headers }: IncomingMessage, socket: Socket): void {
    const { 'x-oru-nonce': nonce, 'x-oru-proof': proof, 'sec-websocket-key': key } = headers;
    const isNew = typeof nonce === 'string' && /^[0-9a-f]{64}$/.test(nonce) && !this.nonces.has(nonce);
    const isKnown =
      url === '/provider' &&
      headers['sec-websocket-version'] === '13' &&
      isNew &&
      isProofOf('provider', this.token, nonce, proof);
    // Refused attempts are noted too, and waiting tests are woken before the reply goes out.
    this.knocks.push(isKnown);
    this.changed();
    if (!isKnown) {
      socket.end('HTTP/1.1 401 Unauthorized\r\nConnection: close\r\n\r\n');
      return;
    }
    this.nonces.add(nonce);
    const { proof: pretended } = this.options;
    // The host proves itself with the caller's own nonce. A null from the `proof` option leaves
    // the header out altogether.
    const own = pretended ? pretended(this.token, nonce) : remoteProof(this.token, 'host', nonce);
    const lines = [
      'HTTP/1.1 101 Switching Protocols',
      'Connection: Upgrade',
      'Upgrade: websocket',
      `Sec-WebSocket-Accept: ${acceptOf(key!)}`,
      ...(own === null ? [] : [`X-Oru-Host-Proof: ${own}`]),
    ];
    socket.write(`${lines.join('\r\n')}\r\n\r\n`);
    // After a pretended proof nothing is parsed: whatever the application still sends is counted
    // in `leaked`, and neither `connections` nor `sessions` change.
    if (pretended) {
      socket.on('data', ({ length }) => {
        this.leaked += length;
      });
    } else this.listen(socket);
  }

  private listen(socket: Socket): void {
    // The newest connection takes over, and `command`, `send` and `cut` reach only this one.
    this.socket = socket;
    this.connections += 1;
    // The new rules know no session, so each has to register again; `heard` and `faults` carry on
    // across connections.
    this.sessions.clear();
    const rules = new FrameRules();
    const reader = new FrameReader({
      text: text => {
        const frame = rules.check(text);
        this.heard.push(`${frame.type} ${frame.sid}`);
        showFrame(this.sessions, frame);
      },
      masked: masked => {
        if (!masked) throw new Error('a frame that is not masked');
      },
      ping: () => {},
      closed: () => {
        this.heard.push('close');
        socket.end();
      },
    });
    socket.on('data', chunk => {
      try {
        reader.feed(chunk);
      } catch (error) {
        // A broken rule ends up here as a message, and the connection is dropped.
        this.faults.push((error as Error).message);
        socket.destroy();
      }
      // Runs after a fault as well, so that a waiting test gets to see it.
      this.changed();
    });
    socket.on('close', () => this.changed());
    if (this.options.paused) socket.pause();
  }

  private changed(): void {
    // Each waiting `until` takes itself off the list and looks again, so a change that does not
    // help it merely starts another wait.
    for (const tell of [...this.waiting]) tell();
  }
}
