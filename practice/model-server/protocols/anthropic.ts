/*
 * Ties the parts of Anthropic's protocol together: `read` turns a request into a `Question`,
 * `wire` builds the writer of its answer, and `error` gives a refusal the shape of the service.
 */
import type { ModelMessage } from '../../../src/engine/models/types.ts';
import type { PlainRecord } from '../../../src/shared/checks.ts';
import type { PracticeModel } from '../models.ts';
import { messageTokens, Refusal } from '../question.ts';
import { conversationOf, readAnthropicRequest } from './anthropic-request.ts';
import { AnthropicWire, newId } from './anthropic-wire.ts';
import type { Protocol } from './protocol.ts';

const statusCodes: { [status: number]: string } = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  403: 'permission_error',
  404: 'not_found_error',
  413: 'request_too_large',
  429: 'rate_limit_error',
  529: 'overloaded_error',
};

const mostBytes = 32 * 2 ** 20;

/** A page has 20, unless more are asked for. */
function modelList(all: PracticeModel[], { limit = 20, after_id: after }: PlainRecord) {
  // A missing or unknown `after_id` gives -1 + 1 = 0, the start of the list; the first model's id
  // gives 1.
  const from = all.findIndex(({ id }) => id === after) + 1;
  const models = all.slice(from, from + Math.min(Number(limit), 1_000));
  const data = models.map(model => ({
    type: 'model',
    id: model.id,
    display_name: model.title,
    created_at: '2025-01-01T00:00:00Z',
    max_input_tokens: model.window,
    supports_vision: model.vision,
  }));
  const has_more = from + models.length < all.length;
  return { data, has_more, first_id: models[0]?.id ?? null, last_id: models.at(-1)?.id ?? null };
}

/** With caching on, all that an earlier turn of the conversation already sent is read from the cache. */
export function cachedTokens(messages: ModelMessage[], total: number): number {
  // The last assistant message was the answer to the previous request, so it and all after it are
  // new. With 900 tokens in total and 200 from there on, 700 are cached; a first turn has none.
  const answered = messages.findLastIndex(message => message.role === 'assistant');
  return answered < 0 ? 0 : total - messageTokens(messages.slice(answered));
}

export const anthropic: Protocol = {
  calls: ['/v1/messages'],
  key: headers => String(headers['x-api-key'] ?? '') || null,
  keyNeeded: true,
  models: (route, query, models) => (route === 'GET /v1/models' ? modelList(models, query) : undefined),
  read(body, models, headers) {
    if (!headers['anthropic-version']) throw new Refusal(400, 'anthropic-version: header is required');
    if (Number(headers['content-length']) > mostBytes) {
      throw new Refusal(413, 'Request exceeds the maximum size');
    }
    return readAnthropicRequest(body, models);
  },
  tooLong: (tokens, window) => new Refusal(400, `prompt is too long: ${tokens} tokens > ${window} maximum`),
  wire: ({ model, messages }, body, tokens) =>
    new AnthropicWire(
      model.id,
      body.cache_control ? cachedTokens(messages, tokens) : 0,
      conversationOf(model, body),
    ),
  // The script's own code wins over the table; a status in neither, such as 500, becomes
  // `api_error`.
  error: ({ status, message, code }) => ({
    type: 'error',
    error: { type: code ?? statusCodes[status] ?? 'api_error', message },
    request_id: newId('req'),
  }),
};
