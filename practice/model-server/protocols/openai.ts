import { isRecord, type PlainRecord } from '../../../src/shared/checks.ts';
import { argumentsText, type Ending, pieces, type Wire } from '../play.ts';
import { Refusal } from '../question.ts';
import type { ContentStep } from '../steps.ts';
import { newId } from './anthropic-wire.ts';
import { readOpenAiRequest } from './openai-request.ts';
import { bearer, type Protocol } from './protocol.ts';

const statusCodes: { [status: number]: [type: string, code: string | null] } = {
  401: ['invalid_request_error', 'invalid_api_key'],
  404: ['invalid_request_error', 'model_not_found'],
  429: ['requests', 'rate_limit_exceeded'],
};

class OpenAiWire implements Wire {
  readonly contentType = 'text/event-stream; charset=utf-8';
  private readonly head: object;
  private readonly countsTokens: boolean;
  private calls = 0;

  constructor(model: string, countsTokens: boolean) {
    const created = Math.floor(Date.now() / 1000);
    this.head = { id: newId('chatcmpl'), object: 'chat.completion.chunk', created, model };
    this.countsTokens = countsTokens;
  }

  begin(): string[] {
    return [this.delta({ role: 'assistant', content: '' })];
  }

  content(step: ContentStep): string[] {
    if ('text' in step) return pieces(step.text).map(content => this.delta({ content }));
    if ('thinking' in step) {
      return pieces(step.thinking).map(text => this.delta({ reasoning_content: text }));
    }
    if ('redacted' in step) return [];
    const index = this.calls++;
    const call = (fields: object) => this.delta({ tool_calls: [{ index, ...fields }] });
    const start = {
      id: step.id ?? newId('call'),
      type: 'function',
      function: { name: step.tool, arguments: '' },
    };
    const rest = pieces(argumentsText(step.input)).map(text => call({ function: { arguments: text } }));
    return [call(start), ...rest];
  }

  end({ stop, usedTools, input, output }: Ending): string[] {
    const finish = this.delta({}, stop ?? (usedTools ? 'tool_calls' : 'stop'));
    const usage = {
      prompt_tokens: input,
      completion_tokens: output,
      total_tokens: input + output,
      prompt_tokens_details: { cached_tokens: 0 },
    };
    const counts = this.countsTokens ? [data({ ...this.head, choices: [], usage })] : [];
    return [finish, ...counts, 'data: [DONE]\n\n'];
  }

  failure(code: string, message: string): string[] {
    return [data({ error: { message, type: code, param: null, code } })];
  }

  private delta(delta: object, finish: string | null = null): string {
    return data({ ...this.head, choices: [{ index: 0, delta, finish_reason: finish }] });
  }
}

const data = (value: object) => `data: ${JSON.stringify(value)}\n\n`;

const countsTokens = ({ stream_options: options }: PlainRecord) =>
  isRecord(options) && options.include_usage === true;

export const openAi: Protocol = {
  // Whether an address ends in /v1 is up to the one who writes it into the settings.
  calls: ['/v1/chat/completions', '/chat/completions'],
  key: bearer,
  keyNeeded: false,
  models(route, _body, models) {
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
  wire: ({ model }, body) => new OpenAiWire(model.id, countsTokens(body)),
  error({ status, message, code }) {
    const [type, usual] = statusCodes[status] ?? [
      status < 500 ? 'invalid_request_error' : 'server_error',
      null,
    ];
    return { error: { message, type, param: null, code: code ?? usual } };
  },
};
