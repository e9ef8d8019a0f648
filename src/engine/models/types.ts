import type { PlainRecord } from '../../shared/checks.ts';
import type { ModelProtocol } from '../../shared/messages/fields.ts';
import type { WindowSource } from '../../shared/messages/views.ts';
import { type Effort, effortLevels } from '../../shared/settings/effort.ts';
import type { RefusedMarks } from './refusals/refused-images.ts';

export type TextBlock = {
  type: 'text';
  text: string;
  /**
   * The whole text once more, for a service that knows again what it has read block by block: all but the last piece come
   * again in the next request.
   */
  pieces?: string[];
};
/** The names under which services send thinking, and want it back. */
export type ThinkingField = 'reasoning_content' | 'reasoning' | 'reasoning_details' | 'content';
/** Thinking may only go back to the model that thought it: it is signed, or says from where it came. */
export type ThinkingBlock = {
  type: 'thinking';
  text: string;
  signature?: string;
  /** The mark of address and model, see `servicePlace`. */
  from?: string;
  field?: ThinkingField;
  details?: PlainRecord[];
};
export type RedactedThinkingBlock = { type: 'redacted_thinking'; data: string };
/** `input` holds only `_raw_arguments` when the model's arguments were not a JSON object. */
export type ToolUseBlock = {
  type: 'tool_use';
  id: string;
  name: string;
  input: { [key: string]: unknown };
  /** The mark of address and model, where only they may have the id and `extra` back as they were. */
  from?: string;
  extra?: PlainRecord;
};
export type ToolResultBlock = {
  type: 'tool_result';
  tool_use_id: string;
  content: string;
  /** Present, and true, only for a failed call. */
  is_error?: true;
};
export type ImageBlock = {
  type: 'image';
  media_type: string;
  data: string;
  /** Which file it is, in words for the model. */
  source?: string;
};

export type ContentBlock =
  TextBlock | ThinkingBlock | RedactedThinkingBlock | ToolUseBlock | ToolResultBlock | ImageBlock;

/** Never changed once it is in a conversation: sizes are cached by its identity. */
export type ModelMessage = {
  role: 'user' | 'assistant';
  content: ContentBlock[];
  /** The `uuid` of its record. A prompt has it from the page. */
  id?: string;
};

/** What a model is offered of a tool. */
export type ToolSchema = {
  name: string;
  description: string;
  parameters: { [key: string]: unknown };
};

export { type Effort, effortLevels };
export type ReasoningSetting = { off: boolean; effort: Effort | null };

export type ModelRequest = {
  system: string;
  messages: ModelMessage[];
  /** The first prompt begins with a block of context, which may change while the conversation stays the same. */
  hasContext?: boolean;
  tools?: ToolSchema[];
  maxTokens?: number;
  temperature?: number;
  reasoning?: ReasoningSetting;
};

export type ModelCallOptions = {
  signal?: AbortSignal;
  userAgent?: string;
  /** Limit of the whole call, the answer's stream included. Without it a call ends when nothing comes any more. */
  timeoutMs?: number;
  fetchImpl?: typeof fetch;
  onText?: (piece: string) => void;
  onThinking?: (piece: string) => void;
  /** What each answer has used, also one that was stopped or broke off: whoever counts tokens counts these. */
  onUsage?: (usage: ModelUsage) => void;
  /** What the user has to know of the request: what had to be left out of it. */
  onNotice?: (text: string) => void;
  /** Keeps what the service does not take of it. */
  conversation?: RefusedMarks;
};

/** `input` includes what was read from a cache and written to one. */
export type ModelUsage = {
  input: number;
  output: number;
  cacheRead?: number;
  cacheWrite?: number;
  cost?: number;
};

export type ModelCallResult = {
  blocks: ContentBlock[];
  usage: ModelUsage;
  /**
   * The provider's own word for why it stopped, but for these: `length` or `max_tokens` when its limit has cut it off,
   * `model_context_window_exceeded` when the model's window has.
   */
  finishReason: string | null;
  /** False when the stream broke off before its regular end. */
  complete: boolean;
};

/** A coding command-line program as a model. */
export type ClaudeLaunch = {
  path: string;
  /** Settles once the program may be started: it may be offered before it was looked at. */
  ready?: () => Promise<void>;
  alias: string;
  directory: string | null;
  env: NodeJS.ProcessEnv;
};

export type WrapperLaunch = {
  name: 'codex' | 'copilot';
  path: string;
  ready?: () => Promise<void>;
  model: string;
  base: string;
  key: () => Promise<string | null>;
  directory: string | null;
  env: NodeJS.ProcessEnv;
};

export type { WindowSource };

/** A model resolved for calling. */
export type ModelInfo = {
  id: string;
  /** The provider's own name of the model, when it differs from `id`. */
  remote?: string;
  baseUrl: string;
  protocol?: ModelProtocol;
  key: string | null;
  getKey?: () => Promise<string | null>;
  renewKey?: (stale: string | null) => Promise<string | null>;
  renewSession?: () => Promise<void>;
  contextWindow?: number;
  windowSource?: WindowSource;
  autoCompactTokens?: number;
  /** USD per million tokens. */
  priceIn?: number;
  priceOut?: number;
  vision?: boolean;
  /** What a program calls its model, and says of it. */
  label?: string;
  note?: string;
  /** From the user's own model table. */
  own: boolean;
  /** Whose account has it; absent for all other models. */
  account?: 'personal' | 'organization';
  numCtx?: number;
  cli?: ClaudeLaunch;
  wrapper?: WrapperLaunch;
  /** Takes the calls without tools of a command-line model. */
  side?: ModelInfo;
};

/** Turns the lines of one protocol's answer into blocks, and counts them (`AnswerSize`): some answers never end. */
export type StreamReader = {
  /** Grows with each piece of text, thinking or a call, and with nothing else. */
  readonly size: { readonly total: number };
  /** As far as the service has told it. */
  readonly usage: ModelUsage;
  /** One line of the body without its line feed; may throw a `ProviderError`. */
  line(line: string): void;
  readonly done: boolean;
  /** Visible output or a tool call has already come. */
  readonly streamedAny: boolean;
  partial(): ContentBlock[];
  result(): ModelCallResult;
};

export type ProviderRequest = {
  url: string;
  headers: { [name: string]: string };
  body: { [key: string]: unknown };
  makeReader: (options: ModelCallOptions) => StreamReader;
};
