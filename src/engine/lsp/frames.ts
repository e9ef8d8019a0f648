/*
 * Cuts a language server's output into message bodies: `framesOf` splits the stream and takes each
 * body's length from `bodyLength`. A failure in either comes out as one error that begins with
 * `lsp:`.
 */
import { framesOf } from '../../node/programs/output.ts';
import { messageOf } from '../../shared/errors.ts';

class LspFrameError extends Error {
  override readonly name = 'LspFrameError';
}

/** The bodies of a server's messages. Fails when the stream makes no sense any more. */
export async function* lspBodies(output: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  try {
    yield* framesOf(output, bodyLength);
  } catch (error) {
    throw new LspFrameError(`lsp: ${messageOf(error)}`);
  }
}

function bodyLength(header: string): number {
  let length: number | null = null;
  for (const line of header.split('\r\n')) {
    if (line === '') continue;
    const colon = line.indexOf(':');
    if (colon < 0) throw new Error(`malformed header "${line}"`);
    // The name counts only in this exact case: `content-length: 12` is passed over and ends as a
    // missing header.
    if (line.slice(0, colon).trim() !== 'Content-Length') continue;
    const value = line.slice(colon + 1).trim();
    if (!/^\d+$/.test(value)) throw new Error(`bad Content-Length "${value}"`);
    length = Number(value);
  }
  if (length === null) throw new Error('missing Content-Length header');
  return length;
}
