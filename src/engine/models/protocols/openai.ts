import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import {
  countIn,
  parseRecord,
  parseToolArguments,
  recordIn,
  recordsIn,
  textIn,
} from '../../../shared/loose-json.ts';
import { ProviderError } from '../errors.ts';
import { openAiReasoningEffort } from '../reasoning.ts';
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
} from '../types.ts';
import { AnswerSize } from './answer-size.ts';
import { functionTool, joinedText, shownBlocks } from './chat-protocol.ts';

export function openAiRequest(model: ModelInfo, key: string | null, request: ModelRequest): ProviderRequest {
  return {
    url: `${model.baseUrl.replace(/\/+$/, '')}/chat/completions`,
    headers: { Accept: 'text/event-stream', ...(key ? { Authorization: `Bearer ${key}` } : {}) },
    body: openAiBody(model, request),
    makeReader: options => new OpenAiStreamReader(options),
  };
}

function openAiBody(model: ModelInfo, request: ModelRequest): PlainRecord {
  const { system, messages, tools = [], maxTokens = 0, temperature } = request;
  const effort = openAiReasoningEffort(request.reasoning);
  return {
    model: model.remote ?? model.id,
    messages: [...(system ? [{ role: 'system', content: system }] : []), ...messages.flatMap(openAiMessages)],
    stream: true,
    stream_options: { include_usage: true },
    ...(tools.length > 0 ? { tools: tools.map(functionTool) } : {}),
    ...(maxTokens > 0 ? { max_tokens: maxTokens } : {}),
    ...(temperature === undefined ? {} : { temperature }),
    ...(effort === undefined ? {} : { reasoning_effort: effort }),
  };
}

function openAiMessages({ role, content }: ModelMessage): PlainRecord[] {
  return role === 'assistant' ? [assistantMessage(content)] : userMessages(content);
}

function assistantMessage(content: ContentBlock[]): PlainRecord {
  const calls = content
    .filter(block => block.type === 'tool_use')
    .map(({ id, name, input }) => ({
      id,
      type: 'function',
      function: { name, arguments: JSON.stringify(input ?? {}) },
    }));
  return {
    role: 'assistant',
    content: joinedText(content),
    ...(calls.length > 0 ? { tool_calls: calls } : {}),
  };
}

function userMessages(content: ContentBlock[]): PlainRecord[] {
  const results = content
    .filter(block => block.type === 'tool_result')
    .map(block => ({ role: 'tool', tool_call_id: block.tool_use_id, content: block.content }));
  const parts = content.flatMap((block): PlainRecord[] => {
    if (block.type === 'text') return [{ type: 'text', text: block.text }];
    if (block.type !== 'image') return [];
    return [{ type: 'image_url', image_url: { url: `data:${block.media_type};base64,${block.data}` } }];
  });
  if (parts.some(part => part.type === 'image_url')) return [...results, { role: 'user', content: parts }];
  // Servers for text models alone know no parts: each text is a message of its own.
  return [...results, ...parts.map(({ text }) => ({ role: 'user', content: text }))];
}

export class OpenAiStreamReader implements StreamReader {
  done = false;
  private readonly options: ModelCallOptions;
  private text = '';
  private thinking = '';
  private readonly calls = new Map<number, { id: string; name: string; input: string }>();
  private readonly size = new AnswerSize();
  private readonly usage: ModelUsage = { input: 0, output: 0 };
  private finishReason: string | null = null;

  constructor(options: ModelCallOptions) {
    this.options = options;
  }

  get streamedAny(): boolean {
    return this.text !== '' || this.thinking !== '' || this.calls.size > 0;
  }

  line(line: string): void {
    if (!line.startsWith('data:')) return;
    const data = line.slice('data:'.length).trim();
    if (data === '[DONE]') {
      this.done = true;
      return;
    }
    const chunk = parseRecord(data);
    if (!chunk) return;
    if (chunk.error !== undefined && chunk.error !== null) throw streamError(chunk.error);
    this.count(recordIn(chunk, 'usage'));
    for (const choice of recordsIn(chunk, 'choices')) {
      // Some servers send an empty reason with every piece.
      this.finishReason = textIn(choice, 'finish_reason') || this.finishReason;
      this.extend(recordIn(choice, 'delta'));
    }
  }

  partial(): ContentBlock[] {
    return shownBlocks(this.thinking, this.text);
  }

  result(): ModelCallResult {
    const calls = [...this.calls]
      .sort(([a], [b]) => a - b)
      .map(([index, { id, name, input }]) => ({
        type: 'tool_use' as const,
        id: id || `call_${index}`,
        name,
        input: parseToolArguments(input),
      }));
    return {
      blocks: [...this.partial(), ...calls],
      usage: { ...this.usage },
      finishReason: this.finishReason,
      complete: this.done || this.finishReason !== null,
    };
  }

  private count(usage: PlainRecord): void {
    const { prompt_tokens, completion_tokens } = usage;
    if (typeof prompt_tokens === 'number') this.usage.input = prompt_tokens;
    if (typeof completion_tokens === 'number') this.usage.output = completion_tokens;
    const cached = countIn(recordIn(usage, 'prompt_tokens_details'), 'cached_tokens');
    const cacheRead = cached > 0 ? cached : countIn(usage, 'prompt_cache_hit_tokens');
    if (cacheRead > 0) this.usage.cacheRead = cacheRead;
  }

  private extend(delta: PlainRecord): void {
    const text = textIn(delta, 'content');
    const thinking = textIn(delta, 'reasoning_content') || textIn(delta, 'reasoning');
    this.size.add(text + thinking);
    if (text) {
      this.text += text;
      this.options.onText?.(text);
    }
    if (thinking) {
      this.thinking += thinking;
      this.options.onThinking?.(thinking);
    }
    for (const piece of recordsIn(delta, 'tool_calls')) {
      const index = typeof piece.index === 'number' ? piece.index : this.calls.size;
      const call = this.calls.get(index) ?? { id: '', name: '', input: '' };
      const called = recordIn(piece, 'function');
      const name = textIn(called, 'name');
      const input = textIn(called, 'arguments');
      this.size.add(name + input, this.calls.has(index) ? 0 : 1);
      call.id = textIn(piece, 'id') || call.id;
      call.name += name;
      call.input += input;
      this.calls.set(index, call);
    }
  }
}

function streamError(error: unknown): ProviderError {
  const named = isRecord(error) ? error : { message: error };
  const kind = named.type || named.code || 'error';
  return new ProviderError(`${kind}: ${textIn(named, 'message') || 'provider error'}`, { status: null });
}
