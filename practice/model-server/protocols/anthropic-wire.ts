/*
 * Writes an answer as the server-sent events of Anthropic's Messages API. At most one content
 * block is open at a time: `content` opens, continues or closes blocks as the steps change kind,
 * and `end` closes the last before it gives the stop reason. `index` and `open` carry this from
 * call to call, so each answer needs a wire of its own, with `begin` first and `end` last.
 * `signThinking` makes the signature that goes out as a thinking block closes and that the request
 * reader computes again when the block returns.
 */
import { createHash, randomBytes } from 'node:crypto';
import { argumentsText, type Ending, pieces, type Wire } from '../play.ts';
import type { ContentStep } from '../steps.ts';

export const newId = (prefix: string) => `${prefix}_${randomBytes(12).toString('hex')}`;

/**
 * Thinking comes back with the next request, and only as it was given out; with some models also only in the
 * `conversation` in which it was thought.
 */
export const signThinking = (thinking: string, conversation: string) =>
  createHash('sha256').update(`practice thinking\n${conversation}\n${thinking}`).digest('base64');

/**
 * `thinking` gathers the text of the whole block, because several steps can share one block and
 * the signature covers them together.
 */
type Open = { kind: 'text' | 'thinking' | 'tool_use'; thinking: string };

export class AnthropicWire implements Wire {
  readonly contentType = 'text/event-stream; charset=utf-8';
  private readonly model: string;
  private readonly cached: number;
  private readonly conversation: string;
  /**
   * Raised before each block starts, so the first one gets 0.
   */
  private index = -1;
  private open: Open | null = null;

  /** `cached`: tokens of the request that an earlier one had left in the prompt cache. */
  constructor(model: string, cached: number, conversation: string) {
    this.model = model;
    this.cached = cached;
    this.conversation = conversation;
  }

  begin(input: number): string[] {
    // Keeps `input_tokens` from going negative when the script sets a small count: 500 cached of
    // 800 leaves 300 fresh, while 500 cached of 300 counts as 300 cached and 0 fresh.
    const cached = Math.min(this.cached, input);
    const usage = {
      input_tokens: input - cached,
      cache_creation_input_tokens: 0,
      cache_read_input_tokens: cached,
      output_tokens: 1,
    };
    const message = {
      id: newId('msg'),
      type: 'message',
      role: 'assistant',
      model: this.model,
      content: [],
      stop_reason: null,
      stop_sequence: null,
      usage,
    };
    return [event('message_start', { message }), event('ping', {})];
  }

  content(step: ContentStep): string[] {
    if ('text' in step) {
      const start = this.begun('text', { type: 'text', text: '' });
      return [...start, ...pieces(step.text).map(text => this.delta({ type: 'text_delta', text }))];
    }
    if ('thinking' in step) {
      const start = this.begun('thinking', { type: 'thinking', thinking: '', signature: '' });
      // Must follow `begun`, which leaves a thinking block open and starts a new one with empty
      // text.
      this.open!.thinking += step.thinking;
      const deltas = pieces(step.thinking).map(thinking => this.delta({ type: 'thinking_delta', thinking }));
      return [...start, ...deltas];
    }
    // Starts and stops at once and never sets `open`, so two such steps in a row make two blocks.
    if ('redacted' in step) {
      const before = this.close();
      this.index++;
      const block = { type: 'redacted_thinking', data: step.redacted };
      const { index } = this;
      return [
        ...before,
        event('content_block_start', { index, content_block: block }),
        event('content_block_stop', { index }),
      ];
    }
    // Closes even an open call; otherwise `begun` would go on in it and the arguments of two calls
    // would run together.
    const before = this.close();
    const tool = { type: 'tool_use', id: step.id ?? newId('toolu'), name: step.tool, input: {} };
    const start = this.begun('tool_use', tool);
    const json = argumentsText(step.input);
    // The input starts as an empty record and its JSON follows as text, first an empty piece, so a
    // client must join the pieces before it parses them.
    const deltas = ['', ...pieces(json)].map(partial_json =>
      this.delta({ type: 'input_json_delta', partial_json }),
    );
    return [...before, ...start, ...deltas];
  }

  end({ stop, usedTools, output }: Ending): string[] {
    const reason = stop ?? (usedTools ? 'tool_use' : 'end_turn');
    const explanation = 'asked for by the script';
    const details = reason === 'refusal' ? { stop_details: { type: 'refusal', explanation } } : {};
    const delta = { stop_reason: reason, stop_sequence: null, ...details };
    return [
      ...this.close(),
      event('message_delta', { delta, usage: { output_tokens: output } }),
      event('message_stop', {}),
    ];
  }

  /**
   * Leaves the open block unclosed, since an error breaks the stream off where it stands.
   */
  failure(code: string, message: string): string[] {
    return [event('error', { error: { type: code, message } })];
  }

  /** Goes on in the open block when it is of the same kind. */
  private begun(kind: Open['kind'], block: object): string[] {
    if (this.open?.kind === kind) return [];
    const before = this.close();
    this.index++;
    this.open = { kind, thinking: '' };
    return [...before, event('content_block_start', { index: this.index, content_block: block })];
  }

  private close(): string[] {
    const { open, index } = this;
    if (!open) return [];
    // The signature has to go out before the stop event, while the block can still take a delta.
    // Clearing `open` makes a second `close` give nothing.
    const signature = { type: 'signature_delta', signature: signThinking(open.thinking, this.conversation) };
    const signed = open.kind === 'thinking' ? [this.delta(signature)] : [];
    this.open = null;
    return [...signed, event('content_block_stop', { index })];
  }

  private delta(delta: object): string {
    return event('content_block_delta', { index: this.index, delta });
  }
}

const event = (type: string, data: object) =>
  `event: ${type}\ndata: ${JSON.stringify({ type, ...data })}\n\n`;
