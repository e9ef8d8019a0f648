/*
 * Turns a model request into a streaming chat-completions call and puts the streamed answer back
 * together. Lessons from earlier refusals shape the body; the reader that comes with the request
 * then takes the stream line by line, in order. Its text, thinking, details and calls grow from
 * chunk to chunk, so `partial` can be asked for midway, while `result` belongs after the last
 * line. The mark from `servicePlace` goes to both halves, and the reader stamps it on the thinking
 * and calls it hands out.
 */
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import {
  countIn,
  parseRecord,
  parseToolArguments,
  recordIn,
  recordsIn,
  textIn,
} from '../../../shared/loose-json.ts';
import { ProviderError, refusedAnswer } from '../errors.ts';
import { openAiReasoningEffort } from '../reasoning.ts';
import { errorReason } from '../refusals/error-text.ts';
import { knownEffort, type Lessons } from '../refusals/lessons.ts';
import { servicePlace } from '../refusals/place.ts';
import type {
  ContentBlock,
  ModelCallOptions,
  ModelCallResult,
  ModelInfo,
  ModelRequest,
  ModelUsage,
  ProviderRequest,
  StreamReader,
  ThinkingField,
} from '../types.ts';
import { AnswerSize } from './answer-size.ts';
import { functionTool, shownBlocks } from './chat-protocol.ts';
import { bearer, dataModels } from './model-lists.ts';
import { openAiMessages } from './openai-messages.ts';
import type { Protocol } from './protocols.ts';

/**
 * A null `usualLimit` lets a request go without a limit, and also lets `otherLimit` learn a new
 * name for the field: "use 'max_completion_tokens' instead" becomes the `limitName` that
 * `openAiBody` sends next.
 */
export const openAi: Protocol = {
  request: openAiRequest,
  list: { path: '/models', keyHeaders: bearer, models: dataModels },
  listMayBeEmpty: false,
  usualAddress: null,
  usualLimit: null,
  takesEffort: true,
  signsThinking: false,
};

export function openAiRequest(
  model: ModelInfo,
  key: string | null,
  request: ModelRequest,
  lessons: Lessons = {},
): ProviderRequest {
  const place = servicePlace(model);
  return {
    url: `${model.baseUrl.replace(/\/+$/, '')}/chat/completions`,
    headers: { Accept: 'text/event-stream', ...(key ? { Authorization: `Bearer ${key}` } : {}) },
    body: openAiBody(model, request, place, lessons),
    // A reader is never reset, so each attempt needs its own.
    makeReader: options => new OpenAiStreamReader(options, place),
  };
}

/**
 * Unset options are left out, not sent as null. A `maxTokens` of 0 counts as no limit, but a
 * temperature of 0 is sent.
 */
function openAiBody(model: ModelInfo, request: ModelRequest, place: string, lessons: Lessons): PlainRecord {
  const { system, messages, tools = [], maxTokens = 0, temperature } = request;
  const { limitName = 'max_tokens', noStreamOptions } = lessons;
  const effort = effortOf(request, lessons);
  return {
    model: model.remote ?? model.id,
    messages: [
      ...(system ? [{ role: 'system', content: system }] : []),
      ...openAiMessages(messages, place, lessons),
    ],
    stream: true,
    ...(noStreamOptions ? {} : { stream_options: { include_usage: true } }),
    ...(tools.length > 0 ? { tools: tools.map(functionTool) } : {}),
    ...(maxTokens > 0 ? { [limitName]: maxTokens } : {}),
    ...(temperature === undefined ? {} : { temperature }),
    ...(effort === undefined ? {} : { reasoning_effort: effort }),
  };
}

/**
 * The order decides: a service that refuses efforts gets none at all, and one that refuses them
 * beside tools gets 'none' even when nobody asked for an effort. Otherwise the nearest known one
 * goes out: 'none' wanted, with 'minimal' and 'xhigh' known, gives 'minimal', one step away.
 */
function effortOf({ reasoning, tools }: ModelRequest, lessons: Lessons): string | undefined {
  if (lessons.noEffort) return undefined;
  if (lessons.noEffortWithTools && tools?.length) return 'none';
  const effort = openAiReasoningEffort(reasoning);
  return effort && knownEffort(effort, lessons);
}

/** A call while it streams. */
type OpenCall = { index: number; id: string; name: string; input: string; extra?: PlainRecord };

export class OpenAiStreamReader implements StreamReader {
  done = false;
  private readonly options: ModelCallOptions;
  /** The mark of the service, for what only that may have back. */
  private readonly place: string | undefined;
  private text = '';
  private thinking = '';
  /**
   * Where the thinking came from. The first field found stays, except that `reasoning_details`
   * replaces it.
   */
  private field: ThinkingField | null = null;
  private readonly details: PlainRecord[] = [];
  private refusal = '';
  private readonly calls: OpenCall[] = [];
  readonly size = new AnswerSize();
  readonly usage: ModelUsage = { input: 0, output: 0 };
  private finishReason: string | null = null;

  constructor(options: ModelCallOptions, place?: string) {
    this.options = options;
    this.place = place;
  }

  get streamedAny(): boolean {
    return this.text !== '' || this.thinking !== '' || this.calls.length > 0;
  }

  /**
   * Takes one whole line; the space after "data:" is optional. Lines without that prefix carry
   * nothing needed here.
   */
  line(line: string): void {
    if (!line.startsWith('data:')) return;
    const data = line.slice('data:'.length).trim();
    if (data === '[DONE]') {
      this.done = true;
      return;
    }
    const chunk = parseRecord(data);
    if (!chunk) return;
    // An error can arrive after the answer has begun. It is thrown before anything else in its
    // chunk is used, and what came earlier stays readable through `partial`.
    if (chunk.error !== undefined && chunk.error !== null) throw streamError(chunk.error);
    // Read apart from the choices, because the chunk that `include_usage` asks for has an empty
    // list of them.
    this.count(recordIn(chunk, 'usage'));
    for (const choice of recordsIn(chunk, 'choices')) {
      // Some servers send an empty reason with every piece.
      this.finishReason = textIn(choice, 'finish_reason') || this.finishReason;
      this.extend(recordIn(choice, 'delta'));
    }
  }

  /**
   * Leaves out the calls, whose arguments may still be half written. Details alone make a thinking
   * block with empty text, so they are not lost; without a place or field the block carries
   * neither mark nor details.
   */
  partial(): ContentBlock[] {
    const { text, thinking, field, details, place } = this;
    const from = place && field ? { from: place, field, ...(details.length > 0 ? { details } : {}) } : {};
    const thought: ContentBlock[] =
      thinking || details.length > 0 ? [{ type: 'thinking', text: thinking, ...from }] : [];
    return [...thought, ...shownBlocks('', text)];
  }

  result(): ModelCallResult {
    const { finishReason, refusal, place } = this;
    // Comes before the arguments are parsed: a refused answer hands over its text and thinking,
    // but no calls.
    if (refusal || finishReason === 'content_filter') throw refusedAnswer(refusal, this.partial());
    // Sorts a copy, as `sort` works in place. Calls with equal indexes keep their order of
    // arrival, and one at index 2 that never got an id becomes `call_2`.
    const calls = [...this.calls]
      .sort((a, b) => a.index - b.index)
      .map(({ index, id, name, input, extra }) => ({
        type: 'tool_use' as const,
        id: id || `call_${index}`,
        name,
        input: parseToolArguments(input),
        ...(place ? { from: place } : {}),
        ...(place && extra ? { extra } : {}),
      }));
    return {
      blocks: [...this.partial(), ...calls],
      usage: { ...this.usage },
      finishReason,
      complete: this.done || finishReason !== null,
    };
  }

  /**
   * Counts replace earlier ones and are not summed, so repeated totals do no harm. `input` still
   * includes what was cached: 1000 prompt tokens with 800 cached give input 1000 and cacheRead
   * 800.
   */
  private count(usage: PlainRecord): void {
    const { prompt_tokens, completion_tokens } = usage;
    if (typeof prompt_tokens === 'number') this.usage.input = prompt_tokens;
    if (typeof completion_tokens === 'number') this.usage.output = completion_tokens;
    const cached = countIn(recordIn(usage, 'prompt_tokens_details'), 'cached_tokens');
    const cacheRead = cached > 0 ? cached : countIn(usage, 'prompt_cache_hit_tokens');
    if (cacheRead > 0) this.usage.cacheRead = cacheRead;
  }

  private extend(delta: PlainRecord): void {
    // Some models write both as parts of one list.
    const parts = recordsIn(delta, 'content');
    const text = textIn(delta, 'content') + parts.map(part => textIn(part, 'text')).join('');
    const thinking = this.thinkingIn(delta, parts);
    this.refusal += textIn(delta, 'refusal');
    this.size.add(text + thinking + textIn(delta, 'refusal'));
    if (text) {
      this.text += text;
      this.options.onText?.(text);
    }
    if (thinking) {
      this.thinking += thinking;
      this.options.onThinking?.(thinking);
    }
    for (const piece of recordsIn(delta, 'tool_calls')) this.extendCall(piece);
  }

  /**
   * Returns what can be shown. Text inside `reasoning_details` is only stored, to go back later,
   * and is not shown from there.
   */
  private thinkingIn(delta: PlainRecord, parts: PlainRecord[]): string {
    for (const detail of recordsIn(delta, 'reasoning_details')) {
      this.size.add(textIn(detail, 'text') + textIn(detail, 'summary') + textIn(detail, 'data'));
      addDetail(this.details, detail);
      this.field = 'reasoning_details';
    }
    const inParts = parts
      .flatMap(part => recordsIn(part, 'thinking'))
      .map(part => textIn(part, 'text'))
      .join('');
    // Takes one field even when both are filled, so that a server sending the same thought under
    // two names does not double it.
    const named = (['reasoning_content', 'reasoning'] as const).find(field => textIn(delta, field));
    const field = named ?? (inParts ? 'content' : null);
    this.field ??= field;
    return named ? textIn(delta, named) : inParts;
  }

  /** Some servers give every call the same index, or repeat the id in each piece: a name under another id begins one. */
  private extendCall(piece: PlainRecord): void {
    const called = recordIn(piece, 'function');
    const id = textIn(piece, 'id');
    const name = textIn(called, 'name');
    const input = textIn(called, 'arguments');
    const index = typeof piece.index === 'number' ? piece.index : null;
    // The index decides if there is one, then the id; a piece with neither continues the last call
    // unless it has a name. Searching from the end matters when indexes repeat: after calls "a"
    // and "b", both at 0, further arguments at 0 belong to "b".
    const open = this.calls.findLast(call =>
      index !== null ? call.index === index : id ? call.id === id : name === '',
    );
    // Needs both a name and a new id, so an id that changes or repeats in a piece without a name
    // does not split a call.
    const isNext = open?.name && name && id && id !== open.id;
    const call = open && !isNext ? open : { index: index ?? this.calls.length, id: '', name: '', input: '' };
    this.size.add(name + input, call === open ? 0 : 1);
    if (call !== open) this.calls.push(call);
    call.id = id || call.id;
    // A name may come in pieces or be repeated whole: "re" and "ad" make "read", and another
    // "read" adds nothing.
    if (name !== call.name) call.name += name;
    call.input += input;
    if (isRecord(piece.extra_content)) call.extra = piece.extra_content;
  }
}

/** The pieces of one detail become the one that they were: services want them back as the model wrote them. */
function addDetail(details: PlainRecord[], piece: PlainRecord): void {
  // Joins only neighbours of the same type and index. Other kinds are kept as separate copies,
  // since the stored record is changed later.
  const last = details.at(-1);
  const field = { 'reasoning.text': 'text', 'reasoning.summary': 'summary' }[String(piece.type)];
  if (!last || !field || last.type !== piece.type || last.index !== piece.index) {
    details.push({ ...piece });
    return;
  }
  // A null in a later piece must not wipe out a value that came before, such as a signature. The
  // joined text is put last, or the piece's own text would replace it.
  const said = Object.entries(piece).filter(([, value]) => value !== null && value !== undefined);
  Object.assign(last, Object.fromEntries(said), { [field]: textIn(last, field) + textIn(piece, field) });
}

/**
 * The null status makes `lessonOf` learn nothing from it. A bare "overloaded" reads "error:
 * overloaded"; a record puts its type or code in front.
 */
function streamError(error: unknown): ProviderError {
  const named = isRecord(error) ? error : { message: error };
  const kind = named.type || named.code || 'error';
  const body = JSON.stringify({ error });
  return new ProviderError(`${kind}: ${errorReason(error) || 'provider error'}`, { status: null, body });
}
