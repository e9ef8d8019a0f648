/*
 * Translates a conversation into an Ollama chat request and reads the streamed answer back, one
 * JSON record per line. ollamaRequest builds address, headers and body, and hands out a new reader
 * for each answer, since a reader gathers its state over the whole stream. Lines go into the
 * reader in order: they add to thinking, text and calls, and pieces of text and thinking are
 * passed on to the callbacks at once. The line marked done sets the end reason and the token
 * counts. Until then result can be asked for, but it reports the answer as not complete.
 */
import { ollamaOrigin } from '../../../shared/addresses.ts';
import { isRecord, isShallow, type PlainRecord } from '../../../shared/checks.ts';
import { parseRecord, parseToolArguments, recordIn, recordsIn, textIn } from '../../../shared/loose-json.ts';
import type { ProbedModel } from '../../../shared/messages/views.ts';
import { ProviderError } from '../errors.ts';
import { ollamaThinkValue } from '../reasoning.ts';
import type {
  ContentBlock,
  ModelCallOptions,
  ModelCallResult,
  ModelInfo,
  ModelMessage,
  ModelRequest,
  ModelUsage,
  ProviderRequest,
  StreamReader,
  ToolUseBlock,
} from '../types.ts';
import { AnswerSize } from './answer-size.ts';
import { functionTool, joinedText, shownBlocks } from './chat-protocol.ts';
import { bearer, isName, recordsOf } from './model-lists.ts';
import type { Protocol } from './protocols.ts';

export const ollama: Protocol = {
  request: ollamaRequest,
  list: { path: '/api/tags', keyHeaders: bearer, models: ollamaModels },
  listMayBeEmpty: false,
  usualAddress: ollamaOrigin,
  usualLimit: null,
  takesEffort: true,
  signsThinking: false,
};

/**
 * An entry without a usable name falls back to its model member, and one with neither is dropped.
 * Window and vision stay null, as nothing is read for them here.
 */
function ollamaModels({ models }: PlainRecord): ProbedModel[] {
  return recordsOf(models)
    .map(({ name, model }) => (isName(name) ? name : model))
    .filter(isName)
    .map(id => ({ id, contextWindow: null, vision: null }));
}

export function ollamaRequest(model: ModelInfo, key: string | null, request: ModelRequest): ProviderRequest {
  return {
    url: `${model.baseUrl.replace(/\/+$/, '')}/api/chat`,
    headers: { Accept: 'application/x-ndjson', ...(key ? { Authorization: `Bearer ${key}` } : {}) },
    body: ollamaBody(model, request),
    makeReader: options => new OllamaStreamReader(options),
  };
}

function ollamaBody(model: ModelInfo, request: ModelRequest): PlainRecord {
  // For maxTokens and numCtx, 0 means not set. Temperature has no such default because 0 is a
  // valid choice, so it is compared with undefined.
  const { system, messages, tools = [], maxTokens = 0, temperature } = request;
  const { numCtx = 0 } = model;
  const options = {
    ...(maxTokens > 0 ? { num_predict: maxTokens } : {}),
    ...(temperature === undefined ? {} : { temperature }),
    ...(numCtx > 0 ? { num_ctx: numCtx } : {}),
  };
  // False is a value to send, as it turns thinking off; undefined alone leaves the member out.
  const think = ollamaThinkValue(request.reasoning);
  return {
    model: model.remote ?? model.id,
    messages: [...(system ? [{ role: 'system', content: system }] : []), ...ollamaMessages(messages)],
    stream: true,
    ...(Object.keys(options).length > 0 ? { options } : {}),
    ...(think === undefined ? {} : { think }),
    ...(tools.length > 0 ? { tools: tools.map(functionTool) } : {}),
  };
}

function ollamaMessages(messages: ModelMessage[]): PlainRecord[] {
  // Filled from assistant messages as they are passed, because a tool result knows the id of its
  // call but not the tool's name. This relies on calls standing before their results.
  const toolNames = new Map<string, string>();
  return messages.flatMap(({ role, content }) => {
    if (role === 'user') return userMessages(content, toolNames);
    const calls = content.filter(block => block.type === 'tool_use');
    for (const { id, name } of calls) toolNames.set(id, name);
    return [
      {
        role,
        content: joinedText(content),
        ...(calls.length > 0
          ? {
              tool_calls: calls.map(({ id, name, input }) => ({
                id,
                function: { name, arguments: input ?? {} },
              })),
            }
          : {}),
      },
    ];
  });
}

/**
 * Results are pushed during the loop, while texts and images wait until after it. So the results
 * directly follow the assistant message that called the tools, even where text stood before them
 * in the content.
 */
function userMessages(content: ContentBlock[], toolNames: Map<string, string>): PlainRecord[] {
  const sent: PlainRecord[] = [];
  const texts: string[] = [];
  const images: string[] = [];
  for (const block of content) {
    if (block.type === 'text') texts.push(block.text);
    if (block.type === 'image') images.push(block.data);
    if (block.type !== 'tool_result') continue;
    const name = toolNames.get(block.tool_use_id);
    sent.push({
      role: 'tool',
      // The protocol has no mark for a failed call.
      content: block.is_error ? `Error: ${block.content}` : block.content,
      tool_call_id: block.tool_use_id,
      ...(name === undefined ? {} : { tool_name: name }),
    });
  }
  // Without this a message of results alone would be followed by an empty user message.
  if (texts.length === 0 && images.length === 0) return sent;
  sent.push({ role: 'user', content: texts.join('\n'), ...(images.length > 0 ? { images } : {}) });
  return sent;
}

export class OllamaStreamReader implements StreamReader {
  done = false;
  private readonly options: ModelCallOptions;
  private text = '';
  private thinking = '';
  /**
   * In order of arrival; the length also numbers calls that came without an id.
   */
  private readonly calls: ToolUseBlock[] = [];
  readonly size = new AnswerSize();
  readonly usage: ModelUsage = { input: 0, output: 0 };
  private stopReason: string | null = null;

  constructor(options: ModelCallOptions) {
    this.options = options;
  }

  /**
   * Blank lines, token counts and the end mark do not count as streamed.
   */
  get streamedAny(): boolean {
    return this.text !== '' || this.thinking !== '' || this.calls.length > 0;
  }

  /**
   * Throws on a line that is no JSON record or that reports an error, before anything of that line
   * is stored or shown.
   */
  line(line: string): void {
    const trimmed = line.trim();
    if (!trimmed) return;
    const piece = parseRecord(trimmed);
    // Cut to 200 characters, as the line may be a whole HTML page.
    if (!piece) throw new ProviderError(`unreadable stream line: ${trimmed.slice(0, 200)}`, { status: null });
    if (typeof piece.error === 'string') throw new ProviderError(`ollama: ${piece.error}`, { status: null });

    const message = recordIn(piece, 'message');
    const thinking = textIn(message, 'thinking');
    const text = textIn(message, 'content');
    const calls = recordsIn(message, 'tool_calls');
    // What a call was given is a record here, no text: its line is about as long.
    this.size.add(calls.length > 0 ? trimmed : thinking + text, calls.length);
    if (thinking) {
      this.thinking += thinking;
      this.options.onThinking?.(thinking);
    }
    if (text) {
      this.text += text;
      this.options.onText?.(text);
    }
    // The id is worked out before the push, so the first call without one becomes call_0 if no
    // other call came earlier.
    for (const call of calls) {
      const called = recordIn(call, 'function');
      this.calls.push({
        type: 'tool_use',
        id: textIn(call, 'id') || `call_${this.calls.length}`,
        name: textIn(called, 'name'),
        input: toolInput(called.arguments),
      });
    }
    // Comes last so that text or calls on the closing line itself are still taken in.
    if (piece.done === true) this.finish(piece);
  }

  /**
   * Tool calls are left out; result adds them.
   */
  partial(): ContentBlock[] {
    return shownBlocks(this.thinking, this.text);
  }

  /**
   * Blocks come as thinking, text, calls, whatever order they arrived in. Any call makes the
   * reason 'tool_calls', even if the server gave 'stop'.
   */
  result(): ModelCallResult {
    return {
      blocks: [...this.partial(), ...this.calls],
      usage: { ...this.usage },
      finishReason: this.calls.length > 0 ? 'tool_calls' : this.stopReason,
      complete: this.done,
    };
  }

  /**
   * A count that is missing or no number leaves the earlier value, at first 0.
   */
  private finish({ done_reason, prompt_eval_count, eval_count }: PlainRecord): void {
    this.done = true;
    this.stopReason = typeof done_reason === 'string' ? done_reason : null;
    if (typeof prompt_eval_count === 'number') this.usage.input = prompt_eval_count;
    if (typeof eval_count === 'number') this.usage.output = eval_count;
  }
}

/**
 * Arguments may be a record or JSON text. A record that is not shallow is replaced by a short mark
 * under _raw_arguments, while text of that kind is kept whole. Null, numbers and lists become an
 * empty record.
 */
function toolInput(value: unknown): PlainRecord {
  if (isRecord(value)) return isShallow(value) ? value : { _raw_arguments: '{…}' };
  return typeof value === 'string' ? parseToolArguments(value) : {};
}
