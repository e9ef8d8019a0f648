const headerLimit = 65_536;
const bodyLimit = 67_108_864;
const headerEnd = Buffer.from('\r\n\r\n');

export class LspFrameError extends Error {
  override readonly name = 'LspFrameError';
}

export function writeLspFrame(message: object): Buffer {
  const body = Buffer.from(JSON.stringify(message));
  return Buffer.concat([Buffer.from(`Content-Length: ${body.length}\r\n\r\n`), body]);
}

/** Puts the pieces of a stream together to whole message bodies. */
export class LspFrames {
  private pieces: Buffer[] = [];
  private size = 0;
  /** Bytes of the whole next frame, once its header is there. */
  private wanted = 0;

  add(piece: Buffer): void {
    this.pieces.push(piece);
    this.size += piece.length;
  }

  /** The next body, or null while it is not whole. Throws when the stream makes no sense any more. */
  read(): Buffer | null {
    // A large body comes in many pieces: they are joined once, not at every one.
    if (this.size === 0 || this.size < this.wanted) return null;
    const buffer = this.pieces.length === 1 ? this.pieces[0]! : Buffer.concat(this.pieces);
    this.pieces = [buffer];
    const end = buffer.indexOf(headerEnd);
    if (end < 0) {
      if (buffer.length > headerLimit) throw new LspFrameError('lsp: header too long');
      return null;
    }
    const start = end + headerEnd.length;
    this.wanted = start + bodyLength(buffer.toString('latin1', 0, end));
    if (buffer.length < this.wanted) return null;
    const body = Buffer.from(buffer.subarray(start, this.wanted));
    const rest = buffer.subarray(this.wanted);
    this.pieces = rest.length > 0 ? [rest] : [];
    this.size = rest.length;
    this.wanted = 0;
    return body;
  }
}

function bodyLength(header: string): number {
  let length: number | null = null;
  for (const line of header.split('\r\n')) {
    if (line === '') continue;
    const colon = line.indexOf(':');
    if (colon < 0) throw new LspFrameError(`lsp: malformed header "${line}"`);
    if (line.slice(0, colon).trim() !== 'Content-Length') continue;
    const value = line.slice(colon + 1).trim();
    if (!/^\d+$/.test(value)) throw new LspFrameError(`lsp: bad Content-Length "${value}"`);
    length = Number(value);
  }
  if (length === null) throw new LspFrameError('lsp: missing Content-Length header');
  if (length > bodyLimit) throw new LspFrameError('lsp: message too large');
  return length;
}
