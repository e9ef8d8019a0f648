import type { PlainRecord } from '../../../shared/checks.ts';
import type { JsonRpcMessage } from './json-rpc.ts';

/** What carries the messages of one connection. A signal lets go of what the message holds open. */
export type McpTransport = {
  request(message: JsonRpcMessage & { id: number }, signal: AbortSignal): Promise<PlainRecord>;
  notify(message: JsonRpcMessage, signal: AbortSignal): Promise<void>;
  setProtocolVersion(version: string): void;
  /** The server has forgotten this connection, or is gone: the next call needs a new one. */
  readonly lost: boolean;
  close(): Promise<void>;
};
