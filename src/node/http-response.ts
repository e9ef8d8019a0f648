/*
 * Wraps a Node response as a fetch `Response` whose body is read piece by piece, as its reader
 * asks for it.
 */
import type { IncomingMessage } from 'node:http';

/** What a plain HTTP request was answered, as fetch would give it. Throws for a status that no response can have. */
export function responseOf(message: IncomingMessage, method = 'GET'): Response {
  const { statusCode: status = 0, statusMessage: statusText = '' } = message;
  const headers = new Headers();
  for (const [name, values] of Object.entries(message.headersDistinct)) {
    for (const value of values ?? []) headers.append(name, value);
  }
  // `Response` throws when one of these three statuses comes with a body. Nobody will read the
  // message then, so `resume` drains it.
  const bodiless = method === 'HEAD' || status === 204 || status === 205 || status === 304;
  if (bodiless) message.resume();
  return new Response(bodiless ? null : bodyOf(message), { status, statusText, headers });
}

function bodyOf(message: IncomingMessage): ReadableStream<Uint8Array> {
  const chunks: AsyncIterator<Uint8Array> = message[Symbol.asyncIterator]();
  // With a high water mark of 0, `pull` runs only once a reader waits, so nothing is buffered
  // ahead here.
  return new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        try {
          const next = await chunks.next();
          if (next.done) controller.close();
          else controller.enqueue(next.value);
        } catch (cause) {
          // Thrown inside `pull`, this fails the reader's pending read.
          throw new TypeError('connection lost', { cause });
        }
      },
      cancel() {
        message.destroy();
      },
    },
    { highWaterMark: 0 },
  );
}
