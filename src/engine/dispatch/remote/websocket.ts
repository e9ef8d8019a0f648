import { randomBytes } from 'node:crypto';

export const opcodes = { continuation: 0, text: 1, binary: 2, close: 8, ping: 9, pong: 10 } as const;

const mostBytes = 16 * 1_024 * 1_024;

/** One whole message as a client has to send it. */
export function maskedFrame(opcode: number, payload: Buffer, mask = randomBytes(4)): Buffer {
  const { length } = payload;
  const size = length < 126 ? 0 : length < 65_536 ? 2 : 8;
  const frame = Buffer.alloc(2 + size + 4 + length);
  frame[0] = 0x80 | opcode;
  frame[1] = 0x80 | (size === 0 ? length : size === 2 ? 126 : 127);
  if (size === 2) frame.writeUInt16BE(length, 2);
  if (size === 8) frame.writeBigUInt64BE(BigInt(length), 2);
  mask.copy(frame, 2 + size);
  copyMasked(payload, mask, frame.subarray(2 + size + 4));
  return frame;
}

function copyMasked(from: Buffer, mask: Buffer, to: Buffer): void {
  for (let at = 0; at < from.length; at += 1) to[at] = from[at]! ^ mask[at & 3]!;
}

type Frame = { final: boolean; opcode: number; masked: boolean; payload: Buffer; end: number };

/** The frame that the bytes begin with, or how many bytes are needed to know more of it. */
function frameIn(bytes: Buffer): Frame | number {
  if (bytes.length < 2) return 2;
  const [first, second] = [bytes[0]!, bytes[1]!];
  const short = second & 0x7f;
  const size = short === 126 ? 2 : short === 127 ? 8 : 0;
  const masked = (second & 0x80) !== 0;
  const start = 2 + size + (masked ? 4 : 0);
  if (bytes.length < start) return start;
  const length = size === 0 ? short : size === 2 ? bytes.readUInt16BE(2) : Number(bytes.readBigUInt64BE(2));
  if (length > mostBytes) throw new Error('the frame is too long');
  const end = start + length;
  if (bytes.length < end) return end;
  const payload = Buffer.from(bytes.subarray(start, end));
  if (masked) copyMasked(payload, bytes.subarray(start - 4, start), payload);
  return { final: (first & 0x80) !== 0, opcode: first & 0x0f, masked, payload, end };
}

export type FrameListener = {
  text(text: string): void;
  ping(payload: Buffer): void;
  /** The other side says goodbye. Nothing after it is read. */
  closed(): void;
  /** Hears of each frame whether it came masked. */
  masked?(masked: boolean): void;
};

/** Puts together what comes over a WebSocket. `feed` throws when the other side breaks the protocol. */
export class FrameReader {
  private readonly listener: FrameListener;
  private chunks: Buffer[] = [];
  private size = 0;
  /** Looking again before that many bytes are there would be in vain. */
  private needed = 2;
  /** What has come of a message. It has room for more, so that countless small pieces cost no more than large ones. */
  private message: Buffer | null = null;
  private length = 0;
  private over = false;

  constructor(listener: FrameListener) {
    this.listener = listener;
  }

  feed(chunk: Buffer): void {
    this.chunks.push(chunk);
    this.size += chunk.length;
    if (this.size < this.needed) return;
    let bytes = Buffer.concat(this.chunks);
    while (!this.over) {
      const frame = frameIn(bytes);
      if (typeof frame === 'number') {
        this.needed = frame;
        break;
      }
      bytes = bytes.subarray(frame.end);
      this.take(frame);
    }
    this.chunks = [bytes];
    this.size = bytes.length;
  }

  private take({ final, opcode, masked, payload }: Frame): void {
    this.listener.masked?.(masked);
    switch (opcode) {
      case opcodes.text:
        if (this.message) throw new Error('a message began within another');
        this.message = Buffer.alloc(0);
        this.length = 0;
        this.join(payload, final);
        break;
      case opcodes.continuation:
        // Without a text before it, it is the rest of a binary message.
        this.join(payload, final);
        break;
      case opcodes.binary:
        this.message = null;
        break;
      case opcodes.close:
        this.over = true;
        this.listener.closed();
        break;
      case opcodes.ping:
        this.listener.ping(payload);
        break;
      case opcodes.pong:
        break;
      default:
        throw new Error('an unknown kind of frame');
    }
  }

  private join(payload: Buffer, final: boolean): void {
    if (!this.message) return;
    const length = this.length + payload.length;
    if (length > mostBytes) throw new Error('the message is too long');
    if (length > this.message.length) {
      const wider = Buffer.alloc(final ? length : 2 * length);
      this.message.copy(wider, 0, 0, this.length);
      this.message = wider;
    }
    payload.copy(this.message, this.length);
    this.length = length;
    if (!final) return;
    const text = this.message.toString('utf8', 0, length);
    this.message = null;
    this.listener.text(text);
  }
}
