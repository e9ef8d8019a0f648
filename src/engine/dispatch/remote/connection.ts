import type { Socket } from 'node:net';
import type { OpenedSocket } from './dial.ts';
import { type RemoteFrameType, remoteFrameText } from './protocol.ts';
import { FrameReader, maskedFrame, opcodes } from './websocket.ts';

export type ConnectionEvents = {
  text(text: string): void;
  /** It is of no more use: the host has gone, or broke the protocol. */
  lost(): void;
  /** Everything was taken. These sessions have missed something meanwhile. */
  drained(missed: string[]): void;
};

/** One connection to the host, and how much it has not taken yet. */
export class RemoteConnection {
  readonly since = performance.now();
  /** Sessions that the host has heard of. */
  readonly registered = new Set<string>();
  private readonly socket: Socket;
  private readonly events: ConnectionEvents;
  private readonly most: number;
  private waiting = 0;
  private missed = new Set<string>();
  private over = false;
  private idlers: (() => void)[] = [];

  constructor({ socket, head }: OpenedSocket, most: number, events: ConnectionEvents) {
    this.socket = socket;
    this.most = most;
    this.events = events;
    socket.setNoDelay(true);
    socket.setTimeout(0);
    const reader = new FrameReader({
      text: text => {
        if (!this.over) events.text(text);
      },
      ping: payload => void socket.write(maskedFrame(opcodes.pong, payload)),
      closed: () => this.lose(),
    });
    const feed = (chunk: Buffer) => {
      if (this.over) return;
      try {
        reader.feed(chunk);
      } catch {
        this.lose();
      }
    };
    // Not before its maker knows it.
    queueMicrotask(() => {
      if (head.length > 0) feed(head);
      socket.on('data', feed);
    });
    socket.on('error', () => this.lose()).on('close', () => this.lose());
  }

  /** False when too much waits already: the session has missed it then. `body` is JSON. */
  send(type: RemoteFrameType, sid: string, body: string): boolean {
    if (this.over || this.socket.destroyed) return false;
    if (this.waiting >= this.most) {
      this.missed.add(sid);
      return false;
    }
    this.waiting += 1;
    this.write(type, sid, body, error => {
      if (error) this.lose();
      else this.taken();
    });
    if (type === 'register') this.registered.add(sid);
    if (type === 'unregister') this.registered.delete(sid);
    return true;
  }

  /** The session has lost something that was not even sent. */
  miss(sid: string): void {
    this.missed.add(sid);
  }

  /** Resolves when everything was taken, and when the connection is over. */
  idle(): Promise<void> {
    if (this.over || this.waiting === 0) return Promise.resolve();
    return new Promise(resolve => this.idlers.push(resolve));
  }

  /** Says goodbye for every session. */
  end(): void {
    for (const sid of this.registered) this.write('unregister', sid, '{}');
    this.finish();
    this.socket.end(maskedFrame(opcodes.close, Buffer.from([0x03, 0xe8])));
    setTimeout(() => this.socket.destroy(), 1_000).unref();
  }

  private write(type: RemoteFrameType, sid: string, body: string, done?: (error?: Error | null) => void) {
    this.socket.write(maskedFrame(opcodes.text, Buffer.from(remoteFrameText(type, sid, body))), done);
  }

  private taken(): void {
    this.waiting -= 1;
    if (this.over || this.waiting > 0) return;
    this.tellIdlers();
    if (this.missed.size === 0) return;
    const missed = [...this.missed];
    this.missed.clear();
    this.events.drained(missed);
  }

  private lose(): void {
    if (this.over) return;
    this.finish();
    this.socket.destroy();
    this.events.lost();
  }

  private finish(): void {
    this.over = true;
    this.tellIdlers();
  }

  private tellIdlers(): void {
    for (const tell of this.idlers.splice(0)) tell();
  }
}
