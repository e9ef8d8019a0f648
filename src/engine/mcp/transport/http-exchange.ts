import { McpError } from '../errors.ts';

const redirectLimit = 10;
const answerLimit = 33_554_432;

export type HttpMessage = { method: string; headers: { [name: string]: string }; body?: string };

/**
 * Sends a request and follows its redirects by hand. They stay on the configured server: the sign-in travels
 * with every one of them.
 */
export async function mcpHttpExchange(
  address: string,
  message: HttpMessage,
  fetchImpl: typeof fetch,
  signal: AbortSignal,
): Promise<Response> {
  let url = address;
  let { method, body } = message;
  for (let redirects = 0; redirects <= redirectLimit; redirects += 1) {
    const response = await fetchImpl(url, {
      method,
      headers: message.headers,
      ...(body === undefined ? {} : { body }),
      redirect: 'manual',
      signal,
    });
    const { status } = response;
    if (status < 300 || status > 399 || status === 304) return response;
    await response.body?.cancel().catch(() => {});
    const location = response.headers.get('location');
    if (!location || !URL.canParse(location, url)) {
      throw new McpError('protocol', `redirect without a usable address (HTTP ${status})`);
    }
    url = new URL(location, url).href;
    if (new URL(url).origin !== new URL(address).origin) {
      throw new McpError(
        'protocol',
        'redirect to another origin refused: the sign-in and configured headers are only sent to the configured server',
      );
    }
    if (status !== 307 && status !== 308 && method !== 'GET' && method !== 'HEAD') {
      method = 'GET';
      body = undefined;
    }
  }
  throw new McpError('protocol', `stopped after ${redirectLimit} redirects`);
}

/** The body piece by piece, up to the limit. Whoever stops early gives the connection back. */
export async function* mcpBody(response: Response): AsyncGenerator<Uint8Array> {
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > answerLimit) throw new McpError('protocol', 'the answer is larger than 32 MiB');
    yield chunk;
  }
}

/** The body's first bytes, or all of them. */
export async function readMcpBody(response: Response, wanted = answerLimit): Promise<string> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of mcpBody(response)) {
    chunks.push(chunk);
    size += chunk.length;
    if (size >= wanted) break;
  }
  return Buffer.concat(chunks).toString('utf8', 0, wanted);
}
