import { isRecord, type PlainRecord } from '../../../shared/checks.ts';

export type JsonRpcMessage = { jsonrpc: '2.0'; id?: number; method: string; params?: object };

/** A number and its decimal text name the same request. */
export const jsonRpcIdKey = (id: unknown): string => String(id);

export function isJsonRpcAnswer(message: unknown): message is PlainRecord {
  if (!isRecord(message) || 'method' in message) return false;
  return message.id !== undefined && message.id !== null && ('result' in message || 'error' in message);
}

/** Also looks inside batches. */
export function findJsonRpcAnswer(message: unknown, id: number): PlainRecord | null {
  const messages = Array.isArray(message) ? message : [message];
  return (
    messages.filter(isJsonRpcAnswer).find(answer => jsonRpcIdKey(answer.id) === jsonRpcIdKey(id)) ?? null
  );
}

/** What a server's own question gets; null for any other message. */
export function replyTo(message: unknown): object | null {
  if (!isRecord(message) || message.id === undefined || typeof message.method !== 'string') return null;
  const { id, method } = message;
  if (method === 'ping') return { jsonrpc: '2.0', id, result: {} };
  return { jsonrpc: '2.0', id, error: { code: -32601, message: 'method not supported by oru-windows' } };
}

/** Undefined for what is no message. */
export function parseMessage(text: string): unknown {
  // A failed parse is dear, and some programs write their whole log between the messages.
  if (!/^\s*[{[]/.test(text)) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** The messages in the lines of a server-sent event stream; undefined for an event that holds none. */
export async function* sseMessages(lines: AsyncIterable<string>): AsyncGenerator<unknown> {
  const data: string[] = [];
  const message = () => parseMessage(data.splice(0).join('\n'));
  for await (const ended of lines) {
    const line = ended.endsWith('\r') ? ended.slice(0, -1) : ended;
    if (line.startsWith('data:')) data.push(line.slice(line[5] === ' ' ? 6 : 5));
    if (line === '' && data.length > 0) yield message();
  }
  if (data.length > 0) yield message();
}
