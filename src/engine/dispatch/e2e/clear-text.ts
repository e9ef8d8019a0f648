import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { parseRecord } from '../../../shared/loose-json.ts';
import type { McpCallResult } from '../../mcp/connection.ts';

const content = ['title', 'body', 'links'];
/** For a model. The user reads such a message, and is told that nobody has signed it. */
export const unsignedText =
  'nobody has signed this message — it is not shown. The user can read it in 받은 요청 (Ctrl+Shift+M)';

/** Sessions write sealed: what comes in clear is of an older program, or made up on the way. */
export const isClear = (message: PlainRecord): boolean =>
  (message.enc === undefined || message.enc === null) && content.some(field => field in message);

export function withoutContent({ title, body, links, ...rest }: PlainRecord): PlainRecord {
  return rest;
}

/** A name, an id, a time or a device's code: no words that could ask for something, or tell anything. */
const nameForm = /^(?:[\w.:+-]{0,64}|[\d ]+)$/;

/** What goes or comes in clear, without its words. */
export function onlyNames<T>(value: T): T;
export function onlyNames(value: unknown): unknown {
  if (typeof value === 'string') return nameForm.test(value) ? value : '';
  if (Array.isArray(value)) return value.map(each => onlyNames(each));
  if (!isRecord(value)) return value;
  const named = Object.entries(value).filter(([key]) => nameForm.test(key));
  return Object.fromEntries(named.map(([key, each]) => [key, onlyNames(each)]));
}

const checked = ['oru_e2e', 'oru_e2e_warning'];

/** For a model, which would take what the service adds for the words of whoever has signed the rest. */
export function withoutAdditions(tool: string, answer: McpCallResult): McpCallResult {
  if (answer.isError) return answer;
  const result = parseRecord(answer.text);
  const without = (record: PlainRecord, ...fields: string[]) => ({
    ...onlyNames(record),
    ...Object.fromEntries(Object.entries(record).filter(([key]) => fields.includes(key))),
  });
  if (!result) return { text: onlyNames(answer.text), isError: false };
  const shown = (): PlainRecord => {
    if (tool === 'dispatch_send') return without(result, 'oru_e2e');
    if (tool === 'dispatch_read') return without(result, ...content, ...checked);
    if (tool !== 'dispatch_inbox' || !Array.isArray(result.messages)) return onlyNames(result);
    const messages = result.messages.map(message =>
      isRecord(message) ? without(message, ...content, ...checked) : onlyNames(message),
    );
    return { ...onlyNames(result), messages };
  };
  return { text: JSON.stringify(shown()), isError: false };
}
