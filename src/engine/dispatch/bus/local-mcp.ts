import type { PlainRecord } from '../../../shared/checks.ts';
import { recordIn, textIn } from '../../../shared/loose-json.ts';
import type { JsonRpcMessage } from '../../mcp/transport/json-rpc.ts';
import type { McpTransport } from '../../mcp/transport/transport.ts';
import type { Caller, LocalDispatchTools } from './local-tools.ts';

const string = (description?: string) => ({ type: 'string', ...(description ? { description } : {}) });
const schema = (properties: PlainRecord = {}, required: string[] = []) => ({
  type: 'object',
  properties,
  ...(required.length > 0 ? { required } : {}),
});

const tools = [
  {
    name: 'dispatch_sessions',
    description: 'List the oru sessions on this PC (this one marked self).',
    inputSchema: schema(),
  },
  {
    name: 'dispatch_send',
    description:
      'Send a message to another session on this PC by address (user, agent, workspace or session).',
    inputSchema: schema(
      {
        kind: string('request or reply (default request)'),
        to: {
          type: 'object',
          description:
            '{kind:"session",client_kind,session_id} | {kind:"agent",agent} | {kind:"workspace",workspace} | {kind:"user"}',
        },
        title: string(),
        body: string(),
        links: { type: 'array', items: { type: 'object' } },
        reply_to: string('id of the message this answers'),
        extensions: { type: 'object' },
      },
      ['to', 'title', 'body'],
    ),
  },
  {
    name: 'dispatch_inbox',
    description: 'List the unread messages of this session, oldest first, without bodies.',
    inputSchema: schema({ limit: { type: 'integer' } }),
  },
  {
    name: 'dispatch_read',
    description: 'Read one message by id (a whole id or 8 to 32 hex digits); it becomes read.',
    inputSchema: schema({ id: string() }, ['id']),
  },
  {
    name: 'dispatch_workgroups',
    description: 'List the workgroups this session is in.',
    inputSchema: schema(),
  },
];

/** A server inside this program: it gives models the dispatch tools where no service has them. */
export class LocalBusMcpServer implements McpTransport {
  readonly lost = false;
  private readonly tools: LocalDispatchTools;
  private readonly caller: () => Caller | null;

  constructor(dispatchTools: LocalDispatchTools, caller: () => Caller | null) {
    this.tools = dispatchTools;
    this.caller = caller;
  }

  async request({ id, method, params }: JsonRpcMessage & { id: number }): Promise<PlainRecord> {
    const result = (value: PlainRecord) => ({ jsonrpc: '2.0', id, result: value });
    if (method === 'initialize') {
      return result({
        protocolVersion: '2025-06-18',
        capabilities: { tools: {} },
        serverInfo: { name: 'oru-local-bus', version: '1' },
      });
    }
    if (method === 'tools/list') return result({ tools });
    if (method !== 'tools/call') {
      return { jsonrpc: '2.0', id, error: { code: -32_601, message: 'method not found' } };
    }
    const call = (params ?? {}) as PlainRecord;
    const answer = await this.tools.call(this.caller(), textIn(call, 'name'), recordIn(call, 'arguments'));
    return result({ content: [{ type: 'text', text: answer.text }], isError: answer.isError });
  }

  async notify(): Promise<void> {}
  setProtocolVersion(): void {}
  async close(): Promise<void> {}
}
