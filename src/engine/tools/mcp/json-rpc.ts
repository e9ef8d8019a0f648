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

export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Takes the messages out of a server-sent event stream, however it is cut. */
export class SseMessages {
  private rest = '';
  private data: string[] = [];

  add(text: string): unknown[] {
    const lines = (this.rest + text).split('\n');
    this.rest = lines.pop()!;
    return lines.flatMap(line => this.line(line.replace(/\r$/, '')));
  }

  /** The last event of a stream that ends without an empty line. */
  end(): unknown[] {
    return this.add('\n\n');
  }

  private line(line: string): unknown[] {
    if (line.startsWith('data:')) this.data.push(line.slice(5).replace(/^ /, ''));
    if (line !== '' || this.data.length === 0) return [];
    const message = parseJson(this.data.splice(0).join('\n'));
    return message === undefined ? [] : [message];
  }
}
