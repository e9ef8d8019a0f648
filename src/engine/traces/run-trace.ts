/*
 * Collects what one run does as spans in memory and hands them over in one list, sending nothing
 * itself. A model call becomes a child span when it is reported; a tool call waits in a map from
 * its start until its end. Both hang below a root whose id is drawn when the trace is made, so a
 * root shown early and the final one are the same span. The shape option decides names, attributes
 * and how text is cut. Times come from one getter, which gives the moment of the event itself when
 * events are told late, and finish should follow the last event because it fixes the root's end.
 */
import { randomBytes } from 'node:crypto';
import { cutUtf8 } from '../../node/cut-utf8.ts';
import type { ModelUsage, ToolUseBlock } from '../models/types.ts';
import type { ModelCallFacts } from '../runs/parts.ts';
import type { RunSubtype } from '../sessions/transcript/records.ts';
import type { Attributes, TraceSpan } from './otlp.ts';

export type TraceOptions = {
  /** `relay` for the account's service, `langfuse` for a server of the user's own. */
  shape: 'relay' | 'langfuse';
  sendPrompts: boolean;
  /**
   * In the langfuse shape the output is then replaced by its size, and the reason of a failure is
   * picked from a fixed list instead of being taken out of the output.
   */
  redactToolOutput: boolean;
  /** Bytes. */
  maxOutputChars: number;
  identity: { userId: string; source: string };
  /**
   * Empty leaves the folder out of the root's metadata.
   */
  folder: string;
};

/**
 * The relay shape caps text by relayLimit and leaves the identity and folder out of its spans, so
 * the empty values here are never told.
 */
export const relayTraceOptions: TraceOptions = {
  shape: 'relay',
  sendPrompts: true,
  redactToolOutput: false,
  maxOutputChars: 4_000,
  identity: { userId: '', source: '' },
  folder: '',
};

export type TracedResult = {
  subtype: RunSubtype;
  numTurns: number;
  input: number;
  output: number;
  error: string | null;
  errorKind: string;
};

/**
 * A tool call between its start and its end. The input is already cut or reduced to a size, and
 * waited is the sum of its waits in whole milliseconds.
 */
type OpenCall = { name: string; start: number; input: string; waited: number };

const service = 'oru-windows';
/**
 * Characters rather than bytes: relayCap counts code points.
 */
const relayLimit = 4_000;
const nameBytes = 60;
const bytesOf = (text: string) => Buffer.byteLength(text);
/**
 * The callers hand in byte counts, so a text of one "é" is told as {"chars":2}.
 */
const chars = (count: number) => JSON.stringify({ chars: count });

/** One run as a trace: a span for the run, and below it one for each model call, tool call and gap. */
export class RunTrace {
  private readonly traceId = randomBytes(16).toString('hex');
  private readonly rootId = randomBytes(8).toString('hex');
  private readonly started: number;
  private readonly children: TraceSpan[] = [];
  /**
   * Keyed by the id of the tool call. A call that never ends stays in here and gets no span.
   */
  private readonly open = new Map<string, OpenCall>();
  /**
   * The latest end among the children, or the start of the run while there are none. The gap
   * before a model call is measured from here.
   */
  private lastAt: number;
  /** Set while the trace hears of something that happened earlier. */
  private past: number | null = null;
  /**
   * Null until finish is called; spans then uses it instead of building an unfinished root.
   */
  private root: TraceSpan | null = null;
  private readonly sessionId: string;
  private readonly prompt: string;
  private readonly options: TraceOptions;

  /**
   * The start is handed in because the trace may be made well after the run began, once its target
   * is known.
   */
  constructor(sessionId: string, prompt: string, options: TraceOptions, started: number) {
    this.sessionId = sessionId;
    this.prompt = prompt;
    this.options = options;
    this.started = started;
    this.lastAt = started;
  }

  private get now(): number {
    return this.past ?? Date.now();
  }

  /**
   * The callback has to do its work before it returns, since the earlier time is dropped right
   * after it. An event of time 1000 replayed at 5000 thus ends its span at 1000.
   */
  tellLate(at: number, say: (trace: RunTrace) => void): void {
    this.past = at;
    say(this);
    this.past = null;
  }

  /**
   * Expects to be told when the call is over: the span reaches from the given start to now. A
   * failed call has no blocks, so its text and its tool calls are empty, but its tokens are still
   * counted if usage is there.
   */
  modelCalled({ model, started, firstPiece, answer }: ModelCallFacts): void {
    const error = 'error' in answer ? answer.error : null;
    const blocks = 'error' in answer ? [] : answer.blocks;
    const text = blocks.map(block => (block.type === 'text' ? block.text : '')).join('');
    const calls = blocks.filter(block => block.type === 'tool_use');
    const attributes: Attributes = {
      'langfuse.observation.type': 'generation',
      'gen_ai.request.model': model.id,
      ...(answer.usage ? usageOf(answer.usage, this.options.shape) : {}),
      ...(error === null ? {} : { 'langfuse.observation.level': 'ERROR' }),
    };
    if (this.options.shape === 'relay') {
      // Tool calls show by name only. The text "Let me look" with one call of Read gives "Let me
      // look [Read]", and without any text just "[Read]".
      const names = calls.map(({ name }) => `[${name}]`);
      attributes['langfuse.observation.output'] = relayCap(
        error ?? [text, ...names].filter(Boolean).join(' '),
      );
      this.child(`chat ${model.id}`, started, attributes, error !== null);
      return;
    }
    // Fills the time in which neither a model nor a tool was at work. With the last end at 1000
    // and a start at 1250 the gap is 1000 to 1250; a start at or before the last end makes none.
    // It has to come before the model's own span, which moves lastAt forward.
    if (started - this.lastAt >= 1) {
      this.child(
        'prepare',
        this.lastAt,
        this.common({ 'langfuse.observation.type': 'span' }),
        false,
        started,
      );
    }
    // Adds up the JSON bytes of the inputs that the answer gives to its tools. Only this size is
    // told, even when prompts may be sent.
    const inputs = calls.reduce((sum, { input }) => sum + bytesOf(JSON.stringify(input)), 0);
    attributes['langfuse.observation.model.name'] = model.id;
    attributes['langfuse.observation.input'] = chars(inputs);
    // Services like to quote what they refuse.
    attributes['langfuse.observation.output'] = this.options.sendPrompts
      ? (error ?? text)
      : chars(bytesOf(text));
    // A first piece dated before the start of the call is left out, as is a missing one.
    if (firstPiece !== null && firstPiece >= started) {
      attributes['langfuse.observation.completion_start_time'] = new Date(firstPiece).toISOString();
    }
    this.child('model', started, this.common(attributes), error !== null);
  }

  toolStarted({ id, name, input }: ToolUseBlock): void {
    // Cut at once: what a run writes must not be kept twice until its end.
    const whole = JSON.stringify(input);
    // Prompts for subagents and whole files stand in there.
    const text = this.options.sendPrompts ? this.capped(whole) : chars(bytesOf(whole));
    // Nothing is added to the children yet, as a span needs its end. A second start under the same
    // id would replace this entry.
    this.open.set(id, { name, start: this.now, input: text, waited: 0 });
  }

  toolWaited(id: string, ms: number): void {
    const call = this.open.get(id);
    // Several waits of one call add up. Waits of zero or less, and those of a call that is not
    // open, change nothing.
    if (call && ms > 0) call.waited += Math.round(ms);
  }

  toolEnded(id: string, output: string, isError: boolean, endedAt: number | null): void {
    const call = this.open.get(id);
    // An end without a known start has no time to begin at and is dropped, as is a second end of
    // the same call.
    if (!call) return;
    this.open.delete(id);
    const { now } = this;
    // Keeps the end between the start of the call and now. With a start of 100 and now at 500, an
    // end of 50 becomes 100, 700 becomes 500 and 300 stays; null means now.
    const end = endedAt === null ? now : Math.max(call.start, Math.min(endedAt, now));
    const attributes: Attributes = {
      'langfuse.observation.type': 'tool',
      'langfuse.observation.input': call.input,
      ...(isError
        ? {
            'langfuse.observation.level': 'ERROR',
            // A word of the output's own may be one that was read.
            'langfuse.observation.status_message': this.options.redactToolOutput
              ? knownErrorKind(output)
              : errorKindOf(output),
          }
        : {}),
    };
    // Here the span begins at the start of the call, so any wait is part of its length.
    if (this.options.shape === 'relay') {
      attributes['langfuse.observation.output'] = relayCap(output);
      this.child(`tool ${call.name}`, call.start, attributes, isError, end);
      return;
    }
    attributes['langfuse.observation.metadata.is_error'] = isError;
    attributes['langfuse.observation.output'] = this.options.redactToolOutput
      ? `[redacted ${bytesOf(output)} chars]`
      : this.capped(output);
    // The wait is cut off the front of the span, so that its length is the work of the tool. A
    // call from 1000 to 1500 that waited 300 is shown from 1300 to 1500. A wait of 800 counts as
    // 500, or the start would lie behind the end.
    const waited = Math.min(call.waited, end - call.start);
    if (call.waited > 0) attributes['oru.permission_wait_ms'] = waited;
    this.child(call.name, call.start + waited, this.common(attributes), isError, end);
  }

  finish(result: TracedResult): void {
    // Built at once, because the root's end is read from the clock here. Told any earlier, it
    // would end before its last children.
    this.root = this.rootSpan(result);
  }

  /** Shows the trace while the run goes on; the final root takes its place. */
  provisionalRoot(): TraceSpan | null {
    if (this.options.shape === 'relay') return null;
    const root = this.rootSpan(null);
    // The end of the run is not known yet, so the root is shown with no length.
    root.end = root.start;
    // Both carry the same time, and a server may merge them in either order.
    delete root.attributes['langfuse.trace.metadata.subtype'];
    return root;
  }

  spans(): TraceSpan[] {
    // A trace in which nothing happened yields nothing. Children without a finish still get a
    // root, which is marked as unfinished.
    if (!this.root && this.children.length === 0) return [];
    return [this.root ?? this.rootSpan(null), ...this.children];
  }

  private capped(text: string): string {
    // The relay limit counts characters, the other one bytes. The marker of a cut text is added on
    // top of maxOutputChars.
    if (this.options.shape === 'relay') return relayCap(text);
    const { maxOutputChars } = this.options;
    const bytes = Buffer.from(text);
    return bytes.length <= maxOutputChars ? text : `${cutUtf8(bytes, maxOutputChars)}…[truncated]`;
  }

  private common(attributes: Attributes): Attributes {
    const { userId } = this.options.identity;
    return {
      ...attributes,
      'langfuse.session.id': this.sessionId,
      'session.id': this.sessionId,
      // Servers add up what a user has used span by span.
      ...(userId ? { 'langfuse.user.id': userId, 'user.id': userId } : {}),
    };
  }

  private child(name: string, start: number, attributes: Attributes, isError: boolean, end = this.now): void {
    const { traceId, rootId: parentSpanId } = this;
    const spanId = randomBytes(8).toString('hex');
    this.children.push({ traceId, spanId, parentSpanId, name, start, end, attributes, isError });
    // Tools may end in another order than they are reported in, so the mark must not move back:
    // after ends of 900 and then 700 it stays at 900.
    this.lastAt = Math.max(this.lastAt, end);
  }

  private rootSpan(result: TracedResult | null): TraceSpan {
    // A run that the user cancelled did not fail, and neither did one without a result yet.
    const isError = result !== null && result.subtype !== 'success' && result.subtype !== 'cancelled';
    const relay = this.options.shape === 'relay';
    return {
      traceId: this.traceId,
      spanId: this.rootId,
      name: relay ? `${service} run` : this.traceName(),
      start: this.started,
      end: this.now,
      attributes: relay ? this.relayRoot(result) : this.langfuseRoot(result, isError),
      isError,
    };
  }

  private traceName(): string {
    const prompt = Buffer.from(this.prompt.trim());
    // The name would carry the beginning of the prompt, so it becomes a plain word when prompts
    // are not to be sent.
    if (!this.options.sendPrompts) return 'run';
    return prompt.length <= nameBytes ? prompt.toString() : `${cutUtf8(prompt, nameBytes)}…`;
  }

  private relayRoot(result: TracedResult | null): Attributes {
    return {
      'langfuse.trace.name': service,
      'langfuse.session.id': this.sessionId,
      'langfuse.trace.input': relayCap(this.prompt),
      'oru.result': result?.subtype ?? 'unfinished',
      ...appOsAttributes(),
      ...(result
        ? { 'gen_ai.usage.input_tokens': result.input, 'gen_ai.usage.output_tokens': result.output }
        : {}),
      ...(result?.error ? { 'langfuse.trace.output': relayCap(result.error) } : {}),
    };
  }

  private langfuseRoot(result: TracedResult | null, isError: boolean): Attributes {
    const { sendPrompts, identity, folder } = this.options;
    const kind = result?.errorKind ?? '';
    // Used when the failure brought no kind of its own: running out of turns gives max_turns,
    // whatever else went wrong gives error.
    const fallback = result?.subtype === 'error_max_turns' ? 'max_turns' : 'error';
    const metadata = 'langfuse.trace.metadata';
    return this.common({
      'langfuse.trace.name': this.traceName(),
      ...appOsAttributes(),
      // Since version 4 a server reads the second.
      ...(sendPrompts
        ? { 'langfuse.trace.input': this.prompt, 'langfuse.observation.input': this.prompt }
        : {}),
      [`${metadata}.subtype`]: result?.subtype ?? 'unfinished',
      [`${metadata}.os`]: 'windows',
      [`${metadata}.session_id`]: this.sessionId,
      [`${metadata}.identity_source`]: identity.source,
      ...(result ? { [`${metadata}.num_turns`]: result.numTurns } : {}),
      ...(kind ? { [`${metadata}.error_kind`]: kind } : {}),
      ...(folder ? { [`${metadata}.cwd`]: folder } : {}),
      ...(isError
        ? {
            'langfuse.observation.level': 'ERROR',
            'langfuse.observation.status_message': kind || fallback,
            ...(kind ? { 'langfuse.observation.metadata.error_kind': kind } : {}),
          }
        : {}),
    });
  }
}

/** The user's own server takes its two names off the input; each part has a price of its own. */
function usageOf(
  { input, output, cacheRead = 0, cacheWrite = 0 }: ModelUsage,
  shape: TraceOptions['shape'],
): Attributes {
  // Counts of zero are left out. The input is passed on as it is, cached part included or not, and
  // cache writes are told in the langfuse shape only.
  const own = shape === 'langfuse';
  const readName = own ? 'cache_read.input_tokens' : 'cache_read_input_tokens';
  return {
    'gen_ai.usage.input_tokens': input,
    'gen_ai.usage.output_tokens': output,
    ...(cacheRead > 0 ? { [`gen_ai.usage.${readName}`]: cacheRead } : {}),
    ...(own && cacheWrite > 0 ? { 'gen_ai.usage.cache_creation.input_tokens': cacheWrite } : {}),
  };
}

function appOsAttributes(): Attributes {
  const os = ['darwin', 'win32', 'linux'].includes(process.platform) ? process.platform : 'unknown';
  return { 'oru.app': service, 'oru.os': os, 'langfuse.trace.tags': [`app:${service}`, `os:${os}`] };
}

function relayCap(text: string): string {
  if (text.length <= relayLimit) return text;
  // A code point takes at most two UTF-16 units, so the first 8000 units are enough to find 4000
  // of them, and a huge text need not be split whole. Of 5000 emoji, which are 10000 units, the
  // first 4000 remain, none cut in half.
  return `${[...text.slice(0, 2 * relayLimit)].slice(0, relayLimit).join('')}…`;
}

/**
 * The first phrase found wins, so the order counts: a message with both "timed out" and "denied"
 * is a timeout. Phrases must be in lower case, as the output is lowered before the search.
 */
const errorPhrases = [
  ['refused a fixed wait', 'sleep_refused'],
  ['explicit yes', 'needs_confirm'],
  ['timed out', 'timeout'],
  ['is not unique', 'not_unique'],
  ['must differ', 'no_change'],
  ['not found', 'not_found'],
  ['no such file', 'not_found'],
  ['denied', 'denied'],
  ['invalid input', 'invalid_input'],
] as const;

/** One word for why a tool failed, so that failures can be counted. */
export function errorKindOf(output: string): string {
  // Looks for a word with an underscore and a colon behind it: "Error: read_failed: x" gives
  // read_failed. Words of more than 64 characters are passed over for the next match.
  for (const [, word] of output.matchAll(/(?:^|[\s(-])([a-z][a-z0-9]*(?:_[a-z0-9]+)+):/g)) {
    if (word!.length <= 64) return word!;
  }
  // Next comes the word after a lower-case "error: ", which needs no underscore: "error: oops
  // happened" gives oops.
  for (const [, word] of output.matchAll(/(?:^|[\s(])error: ([a-z][a-z0-9_]*)/g)) {
    if (word!.length <= 64) return word!;
  }
  return knownErrorKind(output);
}

/**
 * Returns a word of the list or "error", never a piece of the output itself, which is why redacted
 * traces rely on it.
 */
function knownErrorKind(output: string): string {
  const text = output.toLowerCase();
  return errorPhrases.find(([phrase]) => text.includes(phrase))?.[1] ?? 'error';
}
