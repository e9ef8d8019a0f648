/*
 * Plays the server side of the OpenAI chat completions protocol. The exported protocol object
 * reads calls, lists models and shapes errors, and makes one wire object for each answer. The wire
 * only returns server-sent event strings: the role first, then chunks for each content step, then
 * the finish with its closing mark. It counts tool calls and gathers thinking between steps, so
 * steps must arrive in order and a wire must not serve two answers.
 */
import { isRecord, type PlainRecord } from '../../../src/shared/checks.ts';
import type { PracticeModel } from '../models.ts';
import { argumentsText, type Ending, pieces, type Wire } from '../play.ts';
import { Refusal } from '../question.ts';
import { sealOf } from '../services/checks.ts';
import type { Service } from '../services/services.ts';
import type { ContentStep } from '../steps.ts';
import { newId } from './anthropic-wire.ts';
import { readOpenAiRequest } from './openai-request.ts';
import { bearer, type Protocol } from './protocol.ts';

/**
 * A status without an entry gets its type from its range and a null code; see `error` below.
 */
const statusCodes: { [status: number]: [type: string, code: string | null] } = {
  401: ['invalid_request_error', 'invalid_api_key'],
  404: ['invalid_request_error', 'model_not_found'],
  429: ['requests', 'rate_limit_exceeded'],
};

class OpenAiWire implements Wire {
  readonly contentType = 'text/event-stream; charset=utf-8';
  private readonly head: object;
  private readonly countsTokens: boolean;
  private readonly service: Service;
  /**
   * Tool calls written so far: the index of the next one, and zero while the first is still to
   * come.
   */
  private calls = 0;
  /**
   * The thinking text of the answer up to now, from which the encrypted detail before the first
   * call is made.
   */
  private thought = '';

  constructor({ id: model, service = { refuses: [] } }: PracticeModel, countsTokens: boolean) {
    // Taken once, in seconds, together with the id, so that every chunk of an answer carries the
    // same head.
    const created = Math.floor(Date.now() / 1000);
    this.head = { id: newId('chatcmpl'), object: 'chat.completion.chunk', created, model };
    // Some services send the token counts even when the request did not ask for them.
    this.countsTokens = countsTokens || service.countsUnasked === true;
    this.service = service;
  }

  begin(): string[] {
    return [this.delta({ role: 'assistant', content: '' })];
  }

  content(step: ContentStep): string[] {
    if ('text' in step) return pieces(step.text).map(content => this.delta({ content }));
    if ('thinking' in step) {
      this.thought += step.thinking;
      return pieces(step.thinking).map(text => this.delta(this.thinking(text)));
    }
    // Redacted thinking leaves no trace in this stream.
    if ('redacted' in step) return [];
    const { oneIndex, sealsCalls, thinking, callId = () => newId('call') } = this.service;
    // Must be read before the counter goes up below.
    const first = this.calls === 0;
    const id = step.id ?? callId();
    // Three calls normally get the indexes 0, 1 and 2. With `oneIndex` they all get 0, and a
    // client can tell them apart only by the id in each opening chunk.
    const index = oneIndex ? 0 : this.calls;
    this.calls += 1;
    const call = (fields: object) => this.delta({ tool_calls: [{ index, ...fields }] });
    const seal = { extra_content: { google: { thought_signature: sealOf(id) } } };
    // The opening chunk alone carries id and name. The argument pieces follow under the same
    // index, for the client to join onto the empty string. A signature goes on the first call
    // only.
    const start = {
      id,
      type: 'function',
      function: { name: step.tool, arguments: '' },
      ...(sealsCalls && first ? seal : {}),
    };
    const rest = pieces(argumentsText(step.input)).map(text => call({ function: { arguments: text } }));
    // The encrypted detail has to go out before the first call. It covers the thinking gathered
    // until then; later thinking is not in it.
    if (thinking !== 'reasoning_details' || !first) return [call(start), ...rest];
    const detail = { type: 'reasoning.encrypted', data: sealOf(this.thought), id, index: 0 };
    return [this.delta({ reasoning_details: [detail] }), call(start), ...rest];
  }

  private thinking(text: string): object {
    switch (this.service.thinking) {
      case 'reasoning':
        return { reasoning: text };
      case 'reasoning_details':
        return { reasoning: text, reasoning_details: [{ type: 'reasoning.text', text, index: 0 }] };
      case 'content':
        return { content: [{ type: 'thinking', thinking: [{ type: 'text', text }] }] };
      // Also the form for a service that names no style of its own.
      default:
        return { reasoning_content: text };
    }
  }

  end({ stop, usedTools, input, output }: Ending): string[] {
    // A given stop reason wins over the tool calls: with `stop` set to 'length', an answer that
    // used tools still finishes with 'length'.
    const finish = this.delta({}, stop ?? (usedTools ? 'tool_calls' : 'stop'));
    const usage = {
      prompt_tokens: input,
      completion_tokens: output,
      total_tokens: input + output,
      prompt_tokens_details: { cached_tokens: 0 },
    };
    // The counts travel in a chunk of their own with no choices, after the finish and before the
    // closing mark. An input of 120 and an output of 30 give a total of 150.
    const counts = this.countsTokens ? [data({ ...this.head, choices: [], usage })] : [];
    return [finish, ...counts, 'data: [DONE]\n\n'];
  }

  /**
   * An error event has no chunk head, and no closing mark follows it here.
   */
  failure(code: string, message: string): string[] {
    return [data({ error: { message, type: code, param: null, code } })];
  }

  private delta(delta: object, finish: string | null = null): string {
    return data({ ...this.head, choices: [{ index: 0, delta, finish_reason: finish }] });
  }
}

/**
 * JSON.stringify escapes line breaks, so the value stays on one line; the blank line after it ends
 * the event.
 */
const data = (value: object) => `data: ${JSON.stringify(value)}\n\n`;

const countsTokens = ({ stream_options: options }: PlainRecord) =>
  isRecord(options) && options.include_usage === true;

export const openAi: Protocol = {
  // Whether an address ends in /v1 is up to the one who writes it into the settings.
  calls: ['/v1/chat/completions', '/chat/completions'],
  key: bearer,
  keyNeeded: false,
  models(route, _body, models) {
    // Undefined tells the caller that this path is unknown here.
    if (route !== 'GET /v1/models' && route !== 'GET /models') return undefined;
    const list = models.map(({ id, window, vision }) => ({
      id,
      object: 'model',
      created: 1_735_689_600,
      owned_by: 'practice',
      context_length: window,
      supports_vision: vision,
    }));
    return { object: 'list', data: list };
  },
  read: readOpenAiRequest,
  tooLong: (tokens, window) =>
    new Refusal(
      400,
      `This model's maximum context length is ${window} tokens. However, your messages resulted in ${tokens} tokens.`,
      { code: 'context_length_exceeded' },
    ),
  wire: ({ model }, body) => new OpenAiWire(model, countsTokens(body)),
  error({ status, message, code }) {
    // A code carried by the refusal wins over the usual one. A plain 400 becomes
    // 'invalid_request_error' with a null code, a 503 becomes 'server_error'.
    const [type, usual] = statusCodes[status] ?? [
      status < 500 ? 'invalid_request_error' : 'server_error',
      null,
    ];
    return { error: { message, type, param: null, code: code ?? usual } };
  },
};
