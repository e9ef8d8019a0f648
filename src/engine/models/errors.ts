import type { ContentBlock } from './types.ts';

export type ProviderErrorFields = {
  /** Status of the response the failure came with or after; null when none came. */
  status: number | null;
  /** It came after visible output or a tool call: never to be retried. */
  streamed?: boolean;
  partial?: ContentBlock[];
  /** The caller's own signal fired. */
  aborted?: boolean;
  /** The request certainly never reached a server. */
  unsent?: boolean;
  body?: string;
  retryAfter?: string;
  cause?: unknown;
};

export class ProviderError extends Error {
  override readonly name = 'ProviderError';
  status: number | null;
  streamed: boolean;
  partial: ContentBlock[];
  aborted: boolean;
  unsent: boolean;
  body: string;
  retryAfter: string;

  constructor(message: string, fields: ProviderErrorFields) {
    super(message, fields.cause === undefined ? undefined : { cause: fields.cause });
    this.status = fields.status;
    this.streamed = fields.streamed ?? false;
    this.partial = fields.partial ?? [];
    this.aborted = fields.aborted ?? false;
    this.unsent = fields.unsent ?? false;
    this.body = fields.body ?? '';
    this.retryAfter = fields.retryAfter ?? '';
  }
}
