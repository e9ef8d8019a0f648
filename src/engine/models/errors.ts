import { messageOf } from '../../shared/errors.ts';
import { faultBehind } from '../link/faults.ts';
import { withoutKeys } from './keys-in-use.ts';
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
  /** The answer has come to its end: asked again, it would end so again. */
  final?: boolean;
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
  final: boolean;
  body: string;
  retryAfter: string;

  constructor(message: string, fields: ProviderErrorFields) {
    super(withoutKeys(message), fields.cause === undefined ? undefined : { cause: fields.cause });
    this.status = fields.status;
    this.streamed = fields.streamed ?? false;
    this.partial = fields.partial ?? [];
    this.aborted = fields.aborted ?? false;
    this.final = fields.final ?? false;
    this.unsent = fields.unsent ?? false;
    this.body = withoutKeys(fields.body ?? '');
    this.retryAfter = fields.retryAfter ?? '';
  }
}

export const isWebPage = ({ headers }: Response): boolean =>
  /^text\/html/i.test(headers.get('content-type') ?? '');

export const webPageText =
  '모델 대신 웹페이지가 답했습니다. 네트워크나 VPN이 로그인을 기다리는지 브라우저에서 확인하고 다시 하세요. 회사에서 막았으면 네트워크 관리자에게 열어 달라고 하세요. 내가 넣은 모델이면 그 주소와 키도 확인하세요';

/**
 * A web page with such a status comes from a company's filter, or from a network that waits for a login. Services have
 * pages of their own for the others.
 */
export const barringStatuses: readonly number[] = [403, 407];

export const untrustedText =
  '서버의 인증서를 믿을 수 없습니다. 이 PC의 날짜와 시간이 맞는지 확인하고, 맞으면 관리자에게 문의하세요';

const refusedText =
  '모델이 답하기를 거절했습니다. 같은 대화는 다시 거절될 수 있으니 새 세션이나 다른 모델에서 요청하세요';

/** The model, or a filter of its service, would not answer: it has come to its end, and would end so again. */
export function refusedAnswer(explanation: string, partial: ContentBlock[]): ProviderError {
  const reason = explanation.trim();
  const message = reason ? `${refusedText}: ${reason}` : refusedText;
  return new ProviderError(message, { status: 200, streamed: true, final: true, partial });
}

/** Any failure of a coding command-line program. It leaves a model call as a `ProviderError`. */
export class WrapperError extends Error {
  override readonly name: string = 'WrapperError';
}

/** The caller stopped a command-line program's turn. */
export class CliInterrupted extends Error {
  /** The text and thinking of the turn so far. */
  partial: ContentBlock[];

  constructor(partial: ContentBlock[]) {
    super('interrupted');
    this.partial = partial;
  }
}

export function toProviderError(error: unknown): ProviderError {
  if (error instanceof ProviderError) return error;
  if (error instanceof CliInterrupted) {
    const { partial } = error;
    return new ProviderError('interrupted', {
      status: null,
      aborted: true,
      partial,
      streamed: partial.length > 0,
    });
  }
  return new ProviderError(messageOf(error), { status: null, cause: faultBehind(error) });
}
