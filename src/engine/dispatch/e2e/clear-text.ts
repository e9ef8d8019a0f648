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
