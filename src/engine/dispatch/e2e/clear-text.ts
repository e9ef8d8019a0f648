import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { parseRecord } from '../../../shared/loose-json.ts';
import type { McpCallResult } from '../../mcp/connection.ts';

const content = ['title', 'body', 'links'];
const notShown = 'nobody has signed this message — it is not shown';

const isClear = (message: PlainRecord): boolean =>
  (message.enc === undefined || message.enc === null) && content.some(field => field in message);

/** No session writes over the service in clear: what it brings so, it has made up. */
export function withoutClearText(tool: string, answer: McpCallResult): McpCallResult {
  const result = answer.isError ? null : parseRecord(answer.text);
  if (tool === 'dispatch_read' && result && isClear(result)) return { text: notShown, isError: true };
  if (tool !== 'dispatch_inbox' || !Array.isArray(result?.messages)) return answer;
  if (!result.messages.some(message => isRecord(message) && isClear(message))) return answer;
  const messages = result.messages.map(message => {
    if (!isRecord(message) || !isClear(message)) return message;
    const { title, body, links, ...rest } = message;
    return { ...rest, title: `[${notShown}]` };
  });
  return { ...answer, text: JSON.stringify({ ...result, messages }) };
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
