/*
 * Translates between the program's own conversations and Anthropic's Messages protocol.
 * `anthropicRequest` builds the address, headers and body, and its `makeReader` gives the reader
 * that takes the answer line by line. While an answer streams, the reader keeps unfinished blocks
 * in `open` and closed ones in `finished`, both by index, and merges the two when `partial` or
 * `result` is called. Its `AnswerSize` counts along and stops an answer that grows too large.
 */
import { anthropicOrigin } from '../../../shared/addresses.ts';
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { countIn, parseToolArguments, recordIn, textIn } from '../../../shared/loose-json.ts';
import { ProviderError, refusedAnswer } from '../errors.ts';
import type { Lessons } from '../refusals/lessons.ts';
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
import { dataModels } from './model-lists.ts';
import type { Protocol } from './protocols.ts';

const defaultMaxTokens = 64_000;
/** Less is no model's limit, but the lower end of a range or part of a name. */
const leastAnswerLimit = 256;

export const anthropic: Protocol = {
  request: anthropicRequest,
  list: {
    path: '/v1/models',
    query: { limit: '1000' },
    keyHeaders: key => ({ 'x-api-key': key ?? '', 'anthropic-version': '2023-06-01' }),
    models: dataModels,
  },
  listMayBeEmpty: true,
  usualAddress: anthropicOrigin,
  usualLimit: defaultMaxTokens,
  takesEffort: false,
  signsThinking: true,
};

export function anthropicRequest(
  model: ModelInfo,
  key: string | null,
  request: ModelRequest,
  lessons: Lessons = {},
): ProviderRequest {
  return {
    url: `${model.baseUrl.replace(/\/+$/, '')}/v1/messages`,
    headers: {
      Accept: 'text/event-stream',
      'anthropic-version': '2023-06-01',
      ...(key ? { 'x-api-key': key } : {}),
    },
    body: anthropicBody(model, request, lessons),
    makeReader: options => new AnthropicStreamReader(options),
  };
}

/** Up to here the service keeps what it reads. On the request itself it stands for the last block. */
const mark = { cache_control: { type: 'ephemeral' } };

function anthropicBody(model: ModelInfo, request: ModelRequest, { onlyEndMark }: Lessons): PlainRecord {
  const { system, tools = [], temperature } = request;
  // Converting can leave a message with no blocks, for instance one of unsigned thinking alone;
  // such a message is not sent.
  const messages = request.messages
    .map(message => ({ role: message.role, content: anthropicContent(message) }))
    .filter(message => message.content.length > 0);
  // This has to follow the filter: an assistant message that is not sent must not count as the
  // last answer.
  const known = onlyEndMark ? undefined : endOfKnown(messages);
  // Writes into a block that `sentBlock` has just made, so the conversation itself never carries a
  // mark.
  if (known) Object.assign(known, mark);
  // Optional fields are left out rather than sent empty. Temperature is tested against undefined
  // because 0 is a real setting.
  return {
    model: model.remote ?? model.id,
    max_tokens: answerLimit(request),
    messages,
    stream: true,
    ...mark,
    ...(system ? { system } : {}),
    ...(temperature === undefined ? {} : { temperature }),
    ...(tools.length === 0
      ? {}
      : {
          tools: tools.map(({ name, description, parameters }) => ({
            name,
            description,
            input_schema: parameters,
          })),
        }),
  };
}

/**
 * Where the request before this one ended: in front of the last answer. Before the first one, all but the last block may
 * be known. The service looks for what it has kept only 20 blocks in front of a mark, and an answer with its results may
 * be longer. It takes no mark on an empty block; no message ends with thinking, which takes none either.
 */
function endOfKnown(messages: { role: string; content: PlainRecord[] }[]): PlainRecord | undefined {
  // -1 when there is no answer yet. Then the last block is left out: of "context" and "go" the
  // mark falls on "context", and a single block gets none.
  const answered = messages.findLastIndex(({ role }) => role === 'assistant');
  const before = answered < 0 ? messages : messages.slice(0, answered);
  const blocks = before.flatMap(({ content }) => content);
  // Among the blocks made here only tool results have `content`. For the others it is undefined,
  // which passes the test, so just empty results are skipped.
  return (answered < 0 ? blocks.slice(0, -1) : blocks).findLast(({ content }) => content !== '');
}

/** The limit that a request's answer has. */
function answerLimit({ maxTokens = 0 }: ModelRequest): number {
  return maxTokens > 0 ? maxTokens : defaultMaxTokens;
}

/** The lower limit that a refusal of `max_tokens` names, such as "max_tokens: 64000 > 8192, …". */
export function namedAnswerLimit(refusal: string, refused: ModelRequest): number | undefined {
  // Numbers before the first mention of `max_tokens` are ignored. With "max_tokens: 64000 > 8192"
  // and a refused limit of 64,000, the first number is not lower than what was asked, so 8192 is
  // the answer.
  const [, ...after] = refusal.split('max_tokens');
  // Commas count only between groups of three digits: "64,000" is one number, while "1,2000" is
  // read as 1 and 2000.
  const numbers = after.join(' ').match(/\d+(?:,\d{3}(?!\d))*/g) ?? [];
  return numbers
    .map(digits => Number(digits.replaceAll(',', '')))
    .find(number => number >= leastAnswerLimit && number < answerLimit(refused));
}

/** Tool results come first: the protocol wants them right behind the calls they answer. */
function anthropicContent({ content }: ModelMessage): PlainRecord[] {
  const results = content.filter(block => block.type === 'tool_result');
  const others = content.filter(block => block.type !== 'tool_result');
  // One block may become none, as unsigned thinking does, or several, as a text in pieces does.
  const sent = [...results, ...others].flatMap(sentBlock);
  // A message that ends with thinking, as one that was stopped does, is refused.
  return sent.slice(0, sent.findLastIndex(({ type }) => !isThinking(type)) + 1);
}

export const isThinking = (type: unknown) => type === 'thinking' || type === 'redacted_thinking';

/** Other services allow more characters in an id than this one, and their calls stay in the conversation. */
const callId = (id: string) => id.replace(/[^A-Za-z0-9_-]/g, '_');

function sentBlock(block: ContentBlock): PlainRecord[] {
  switch (block.type) {
    case 'text':
      // Blank text is refused, and would end the conversation for good.
      return (block.pieces ?? [block.text]).filter(text => text.trim()).map(text => ({ type: 'text', text }));
    case 'thinking':
      // Thinking without a signature is not sent back; it stays in the conversation only.
      return block.signature ? [{ type: 'thinking', thinking: block.text, signature: block.signature }] : [];
    case 'redacted_thinking':
      return [{ type: 'redacted_thinking', data: block.data }];
    case 'tool_use':
      return [{ type: 'tool_use', id: callId(block.id), name: block.name, input: block.input ?? {} }];
    case 'tool_result': {
      const { content, is_error } = block;
      // The call and its result get the same replacement, so they still match: "call.1" becomes
      // "call_1" in both.
      const tool_use_id = callId(block.tool_use_id);
      return [{ type: 'tool_result', tool_use_id, content, ...(is_error ? { is_error } : {}) }];
    }
    case 'image':
      return [{ type: 'image', source: { type: 'base64', media_type: block.media_type, data: block.data } }];
  }
}

/** A content block while it streams. */
type OpenBlock =
  | { type: 'text'; text: string }
  | { type: 'thinking'; text: string; signature: string }
  | { type: 'redacted'; data: string }
  | { type: 'tool'; id: string; name: string; input: string }
  | { type: 'other' };

/** Where each kind of delta has its text. */
const deltaFields: { [type: string]: string } = {
  text_delta: 'text',
  thinking_delta: 'thinking',
  signature_delta: 'signature',
  input_json_delta: 'partial_json',
};

/**
 * Takes the lines of one answer in their order. `partial` and `result` change nothing in the
 * reader, so they can be called midway, and on a stream that broke off. `line` throws on an error
 * event, an unreadable event or too large an answer; what was collected until then can still be
 * read.
 */
export class AnthropicStreamReader implements StreamReader {
  done = false;
  /**
   * True once a nonempty piece of text or thinking has come or a tool call has begun.
   */
  streamedAny = false;
  private readonly options: ModelCallOptions;
  private readonly open = new Map<number, OpenBlock>();
  private readonly finished = new Map<number, ContentBlock>();
  readonly size = new AnswerSize();
  readonly usage: ModelUsage = { input: 0, output: 0 };
  private stopReason: string | null = null;
  private explanation = '';

  constructor(options: ModelCallOptions) {
    this.options = options;
  }

  line(line: string): void {
    const event = eventOf(line);
    if (!event) return;
    // An event without an index is taken to belong to block 0.
    const index = typeof event.index === 'number' ? event.index : 0;
    switch (event.type) {
      case 'message_start':
        this.countStart(recordIn(recordIn(event, 'message'), 'usage'));
        break;
      case 'content_block_start': {
        const block = openBlock(recordIn(event, 'content_block'));
        // The whole line is counted, because a start can bring content of its own, such as the
        // data of redacted thinking. Counting comes before storing, so the block that exceeds the
        // limit is not kept.
        this.size.add(line, 1);
        // A call counts from its start, although nothing is passed to `onText` or `onThinking` for
        // it.
        if (block.type === 'tool') this.streamedAny = true;
        this.open.set(index, block);
        break;
      }
      case 'content_block_delta':
        this.extend(this.open.get(index), recordIn(event, 'delta'));
        break;
      case 'content_block_stop':
        this.close(index);
        break;
      case 'message_delta': {
        const delta = recordIn(event, 'delta');
        const { stop_reason } = delta;
        const { output_tokens } = recordIn(event, 'usage');
        // Each value is taken over only if this event has it, so a later event without a stop
        // reason or explanation does not erase the earlier one.
        if (typeof stop_reason === 'string') this.stopReason = stop_reason;
        // The service sends a running total here, so it replaces the count instead of being added.
        if (typeof output_tokens === 'number') this.usage.output = output_tokens;
        this.explanation = textIn(recordIn(delta, 'stop_details'), 'explanation') || this.explanation;
        break;
      }
      case 'message_stop':
        this.done = true;
        break;
      case 'error': {
        const error = recordIn(event, 'error');
        const message = `${textIn(error, 'type') || 'error'}: ${textIn(error, 'message') || 'provider error'}`;
        // An error can still come after the response has begun, when there is no HTTP status left
        // to report.
        throw new ProviderError(message, { status: null, body: JSON.stringify({ error }) });
      }
    }
  }

  /**
   * Leaves out tool calls, whose input may be incomplete, and redacted thinking, which has no
   * text.
   */
  partial(): ContentBlock[] {
    return this.blocks().filter(block => block.type === 'text' || block.type === 'thinking');
  }

  result(): ModelCallResult {
    // A refusal is thrown as an error that carries the text and thinking received so far.
    if (this.stopReason === 'refusal') throw refusedAnswer(this.explanation, this.partial());
    // `usage` is copied, so lines read later do not change a result already handed out. Either the
    // closing event or a stop reason makes the answer complete.
    return {
      blocks: this.blocks(),
      usage: { ...this.usage },
      finishReason: this.stopReason,
      complete: this.done || this.stopReason !== null,
    };
  }

  private countStart(usage: PlainRecord): void {
    const cacheRead = countIn(usage, 'cache_read_input_tokens');
    const cacheWrite = countIn(usage, 'cache_creation_input_tokens');
    // The service reports cached tokens beside `input_tokens`, not within them, so the whole input
    // is the sum: 10 new, 5 written and 100 read make 115.
    this.usage.input = countIn(usage, 'input_tokens') + cacheWrite + cacheRead;
    this.usage.output = countIn(usage, 'output_tokens');
    // The cache counts are set only above 0, so a missing field means that no such tokens were
    // reported.
    if (cacheRead > 0) this.usage.cacheRead = cacheRead;
    if (cacheWrite > 0) this.usage.cacheWrite = cacheWrite;
  }

  /**
   * Adds a piece only where the kind of delta fits the kind of block. A delta for an unknown index
   * or a mismatched block changes no block, though its piece still counts towards the size.
   */
  private extend(block: OpenBlock | undefined, delta: PlainRecord): void {
    const piece = textIn(delta, deltaFields[String(delta.type)] ?? '');
    // Counted before it is added: when this throws, the block ends with the piece before and
    // nothing more is shown.
    this.size.add(piece);
    if (block?.type === 'text' && delta.type === 'text_delta') {
      block.text += piece;
      this.show(piece, this.options.onText);
    } else if (block?.type === 'thinking' && delta.type === 'thinking_delta') {
      block.text += piece;
      this.show(piece, this.options.onThinking);
    } else if (block?.type === 'thinking' && delta.type === 'signature_delta') {
      block.signature += piece;
    } else if (block?.type === 'tool' && delta.type === 'input_json_delta') {
      block.input += piece;
    }
  }

  private show(piece: string, to: ((piece: string) => void) | undefined): void {
    // An empty piece does not count as streamed and is not passed on.
    if (!piece) return;
    this.streamedAny = true;
    to?.(piece);
  }

  /**
   * Moves a block from `open` to `finished`. One that comes to nothing, such as an empty text, is
   * dropped, and an index that is not open has no effect.
   */
  private close(index: number): void {
    const open = this.open.get(index);
    const block = open && anthropicBlock(open);
    if (block) this.finished.set(index, block);
    this.open.delete(index);
  }

  /** Everything that has come, in the answer's order, also the blocks that were never closed. */
  private blocks(): ContentBlock[] {
    // Works on a copy, so blocks still open stay open and can grow further. Sorting is needed
    // because a map keeps the order of insertion, and blocks may close in another order than their
    // indexes.
    const blocks = new Map<number, ContentBlock | null>(this.finished);
    for (const [index, open] of this.open) blocks.set(index, anthropicBlock(open));
    return [...blocks]
      .sort(([a], [b]) => a - b)
      .map(([, block]) => block)
      .filter(block => block !== null);
  }
}

function anthropicBlock(block: OpenBlock): ContentBlock | null {
  switch (block.type) {
    case 'text':
      return block.text ? { type: 'text', text: block.text } : null;
    case 'thinking': {
      const { text, signature } = block;
      // A signature is enough to keep the block even without text, as `sentBlock` can send it
      // back. Text without a signature is kept too, but will not be sent.
      if (signature) return { type: 'thinking', text, signature };
      return text ? { type: 'thinking', text } : null;
    }
    case 'redacted':
      return { type: 'redacted_thinking', data: block.data };
    case 'tool':
      // The input arrives in fragments such as `{"path":`, which are no JSON by themselves, so it
      // is parsed only once they are joined.
      return { type: 'tool_use', id: block.id, name: block.name, input: parseToolArguments(block.input) };
    case 'other':
      return null;
  }
}

function openBlock(start: PlainRecord): OpenBlock {
  switch (start.type) {
    case 'text':
      return { type: 'text', text: textIn(start, 'text') };
    case 'thinking':
      return {
        type: 'thinking',
        text: textIn(start, 'thinking'),
        signature: textIn(start, 'signature'),
      };
    case 'redacted_thinking':
      return { type: 'redacted', data: textIn(start, 'data') };
    case 'tool_use':
      // The input starts out empty and is built from the deltas alone.
      return { type: 'tool', id: textIn(start, 'id'), name: textIn(start, 'name'), input: '' };
    default:
      // Unknown types are stored too, so their index is taken, but no delta fits them and
      // `anthropicBlock` leaves them out of the answer.
      return { type: 'other' };
  }
}

function eventOf(line: string): PlainRecord | null {
  const trimmed = line.trim();
  // Blank lines and the `event:` lines of the stream are skipped; the type is read from the JSON
  // itself.
  if (!trimmed.startsWith('data:')) return null;
  const data = trimmed.slice('data:'.length).trim();
  try {
    const event: unknown = JSON.parse(data);
    return isRecord(event) ? event : null;
  } catch {
    // Data that cannot be parsed ends the call instead of being skipped, which would leave a gap
    // in the answer. The message quotes at most 200 characters of it.
    throw new ProviderError(`unreadable stream event: ${data.slice(0, 200)}`, { status: null });
  }
}
