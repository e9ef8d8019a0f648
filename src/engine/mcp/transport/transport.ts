import type { PlainRecord } from '../../../shared/checks.ts';
import type { JsonRpcMessage } from './json-rpc.ts';

/** What carries the messages of one connection. */
export type McpTransport = {
  request(message: JsonRpcMessage & { id: number }): Promise<PlainRecord>;
  notify(message: JsonRpcMessage): Promise<void>;
  setProtocolVersion(version: string): void;
  /** The server has forgotten this connection, or is gone: the next call needs a new one. */
  readonly lost: boolean;
  close(): Promise<void>;
};
