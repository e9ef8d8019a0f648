import { breather } from '../breather.ts';

const longestLine = 33_554_432;
const longestHeader = 65_536;
const longestBody = 67_108_864;
const headerEnd = Buffer.from('\r\n\r\n');

/** Output that cannot be followed any further. */
export class UnreadableOutput extends Error {
  override readonly name = 'UnreadableOutput';
}

/**
 * The lines of a text that comes in pieces. However many there are, everything else in the engine has its turn
 * between them.
 */
export async function* linesOf(chunks: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const breathe = breather();
  const decoder = new TextDecoder();
  // Joined once, at the end of the line: joining each piece to the last would read a long line over and over.
  let pieces: string[] = [];
  let length = 0;
  for await (const chunk of chunks) {
    const lines = decoder.decode(chunk, { stream: true }).split('\n');
    const rest = lines.pop()!;
    for (const line of lines) {
      yield pieces.join('') + line;
      pieces = [];
      length = 0;
      await breathe();
    }
    pieces.push(rest);
    length += rest.length;
    if (length > longestLine) throw new UnreadableOutput('a line larger than 32 MiB');
  }
  if (length > 0) yield pieces.join('');
}

/**
 * The bodies of messages that each follow a header and an empty line. `bodyLength` reads the header; a message
 * for which it gives 0 is passed over.
 */
export async function* framesOf(
  chunks: AsyncIterable<Buffer>,
  bodyLength: (header: string) => number,
): AsyncGenerator<Buffer> {
  const breathe = breather();
  let pieces: Buffer[] = [];
  let size = 0;
  /** Bytes of the next message, once its header is there. */
  let wanted = 0;
  for await (const chunk of chunks) {
    pieces.push(chunk);
    size += chunk.length;
    // A large body comes in many pieces: they are joined once, not at every one.
    if (size < wanted) continue;
    let rest = Buffer.concat(pieces);
    let next = nextFrame(rest, bodyLength);
    while (next && next.end <= rest.length) {
      if (next.end > next.start) yield rest.subarray(next.start, next.end);
      rest = rest.subarray(next.end);
      next = nextFrame(rest, bodyLength);
      await breathe();
    }
    wanted = next?.end ?? 0;
    pieces = [rest];
    size = rest.length;
  }
}

/** Where the body of the first message stands or will stand; null while its header is not whole. */
function nextFrame(buffer: Buffer, bodyLength: (header: string) => number) {
  const header = buffer.indexOf(headerEnd);
  if (header < 0) {
    if (buffer.length > longestHeader) throw new UnreadableOutput('header too long');
    return null;
  }
  const length = bodyLength(buffer.toString('latin1', 0, header));
  if (length > longestBody) throw new UnreadableOutput('message too large');
  const start = header + headerEnd.length;
  return { start, end: start + length };
}

/** A message with the header that most programs of this kind want. */
export function frameOf(message: object): Buffer {
  const body = Buffer.from(JSON.stringify(message));
  return Buffer.concat([Buffer.from(`Content-Length: ${body.length}\r\n\r\n`), body]);
}
