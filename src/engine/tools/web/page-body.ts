import type { IncomingMessage } from 'node:http';
import { type Duplex, pipeline } from 'node:stream';
import { constants, createBrotliDecompress, createUnzip } from 'node:zlib';

export const bodyLimit = 1_048_576;

export class BodyTooLarge extends Error {
  override readonly name = 'BodyTooLarge';

  constructor() {
    super(`content too large (more than ${bodyLimit} bytes) — try a more specific page`);
  }
}

export async function readBodyCapped(body: AsyncIterable<Uint8Array> | null): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  if (body) for await (const chunk of withinLimit(body)) chunks.push(chunk);
  return Buffer.concat(chunks);
}

async function* withinLimit(body: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  let size = 0;
  for await (const chunk of body) {
    size += chunk.length;
    if (size > bodyLimit) throw new BodyTooLarge();
    yield chunk;
  }
}

// A body without its last bytes, or with none at all, still counts: lost connections are noticed elsewhere.
const unzip = () => createUnzip({ finishFlush: constants.Z_SYNC_FLUSH });
const decompressors: { [encoding: string]: () => Duplex } = {
  gzip: unzip,
  'x-gzip': unzip,
  deflate: unzip,
  br: () => createBrotliDecompress({ finishFlush: constants.BROTLI_OPERATION_FLUSH }),
};

/** Some servers compress although nobody asked for it. What comes over the line is limited as well. */
export async function* plainBody(message: IncomingMessage): AsyncGenerator<Uint8Array> {
  const encoding = message.headers['content-encoding']?.trim().toLowerCase() || 'identity';
  if (encoding === 'identity') {
    yield* message;
    return;
  }
  const open = Object.hasOwn(decompressors, encoding) ? decompressors[encoding] : null;
  if (!open) throw new Error(`unsupported content encoding "${encoding}"`);
  // Its failures reach whoever reads.
  yield* pipeline(message, withinLimit, open(), () => {});
}
