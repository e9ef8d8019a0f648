/*
 * Turns the body of a messages request into a `Question`, or throws a `Refusal` with status 400 at
 * the first fault it meets. The plain fields come first, then the messages block by block, and
 * after that the faults that only show across messages, such as a tool call without its result.
 * The block readers carry the path of the value they check, so a refusal names the place, as in
 * `messages.2.content.0.text`. Thinking blocks are checked against `signThinking`, for which
 * `conversationOf` rebuilds what came before them.
 */
import type { ContentBlock, ModelMessage, ToolSchema } from '../../../src/engine/models/types.ts';
import { isRecord, type PlainRecord } from '../../../src/shared/checks.ts';
import { recordsIn } from '../../../src/shared/loose-json.ts';
import { maxOutputTokens, type PracticeModel } from '../models.ts';
import { type Question, Refusal } from '../question.ts';
import { signThinking } from './anthropic-wire.ts';
import { findToolFault, type ToolFault } from './tool-pairs.ts';

/**
 * The result type `never` fits wherever a value is due, as after `??`. TypeScript does not narrow
 * after a bare call, because the constant itself has no type annotation, so checks that must
 * narrow a value write `return refuse(...)`.
 */
const refuse = (message: string): never => {
  throw new Refusal(400, message);
};

const toolName = /^[a-zA-Z0-9_-]{1,128}$/;
const callId = /^[a-zA-Z0-9_-]+$/;
const mostImages = 100;
const imageTypes = ['image/jpeg', 'image/png', 'image/gif', 'image/webp'];

/** Reads a request as strictly as a real service does. */
export function readAnthropicRequest(body: PlainRecord, models: PracticeModel[]): Question {
  const { model: name, max_tokens: maxTokens, temperature } = body;
  if (name === undefined) refuse('model: Field required');
  // Both `practice-1` and `practice-1-latest` find the same model, and later messages use its own
  // id.
  const model =
    models.find(({ id }) => name === id || name === `${id}-latest`) ??
    refuse(`model: ${JSON.stringify(name)} is not known here`);
  if (maxTokens === undefined) refuse('max_tokens: Field required');
  // A text such as "100" is no integer here and is refused, so the `Number` calls below convert
  // nothing and only satisfy the type checker.
  if (!Number.isInteger(maxTokens)) refuse('max_tokens: Input should be a valid integer');
  if (Number(maxTokens) < 1) refuse('max_tokens: Input should be greater than or equal to 1');
  if (Number(maxTokens) > maxOutputTokens) {
    refuse(`max_tokens: ${maxTokens} > ${maxOutputTokens}, which is the maximum for ${model.id}`);
  }
  // The range is tested positively and then negated so that NaN is refused too: "hot" becomes NaN,
  // which would slip through `< 0 || > 1`.
  if (temperature !== undefined && !(Number(temperature) >= 0 && Number(temperature) <= 1)) {
    refuse('temperature: range: 0..1');
  }
  if (body.stream !== true) refuse('stream: the practice service only streams; send true');
  // Handed over as a function, because the conversation is only worked out for a message that
  // holds a thinking block.
  const messages = readMessages(body.messages, at => conversationOf(model, body, at));
  // Counts over the whole request, not per message: 100 images pass and 101 are refused. Tool
  // results need no look inside, as `resultText` accepts only text there.
  const images = messages.flatMap(({ content }) => content).filter(({ type }) => type === 'image').length;
  if (images > mostImages) refuse(`Too much media: 0 document pages + ${images} images > ${mostImages}`);
  // Runs on the messages already read, so it can rely on well-formed ids and blocks.
  const fault = findToolFault(messages);
  if (fault) refuse(toolFaultText(fault));
  return { model, system: readSystem(body.system), messages, tools: readTools(body.tools) };
}

/** What came before a message, for a model whose thinking is good for nothing else; else the empty text. */
export function conversationOf({ service }: PracticeModel, body: PlainRecord, at?: number): string {
  // With the empty text, a signature depends on the thinking alone and stays valid in any
  // conversation.
  if (!service?.bindsThinking) return '';
  // For `at` = 2 this takes the first two messages. Without `at` it takes them all, which is how
  // the wire signs the thinking of a new answer.
  const messages = recordsIn(body, 'messages').slice(0, at);
  const before = messages.map(({ role, content }) => [
    role,
    Array.isArray(content) ? content.filter(block => !/thinking/.test(block?.type)) : content,
  ]);
  return JSON.stringify([body.system, body.tools, before]);
}

function readSystem(system: unknown): string {
  if (system === undefined) return '';
  if (typeof system === 'string') return system;
  if (!Array.isArray(system)) return refuse('system: Input should be a valid string');
  return system.map((block, at) => readText(block, `system.${at}`)).join('\n');
}

function readTools(tools: unknown): ToolSchema[] {
  if (tools === undefined) return [];
  if (!Array.isArray(tools)) return refuse('tools: Input should be a valid list');
  // Collects the names read so far; the second tool of the same name is refused.
  const names = new Set<string>();
  return tools.map((tool, at) => {
    const where = `tools.${at}.custom`;
    const { name, description, input_schema: parameters } = isRecord(tool) ? tool : {};
    if (typeof name !== 'string' || !toolName.test(name)) {
      return refuse(`${where}.name: String should match pattern '${toolName.source}'`);
    }
    if (names.has(name)) refuse('tools: Tool names must be unique.');
    names.add(name);
    if (!isRecord(parameters)) return refuse(`${where}.input_schema: Field required`);
    if (parameters.type !== 'object') refuse(`${where}.input_schema.type: Input should be 'object'`);
    // A missing description, or one that is no text, becomes empty instead of being refused.
    return { name, description: typeof description === 'string' ? description : '', parameters };
  });
}

function readMessages(messages: unknown, before: (at: number) => string): ModelMessage[] {
  if (!Array.isArray(messages)) return refuse('messages: Field required');
  if (messages.length === 0) refuse('messages: at least one message is required');
  const read = messages.map((message, at): ModelMessage => {
    const { role, content } = isRecord(message) ? message : {};
    if (role !== 'user' && role !== 'assistant') {
      return refuse(`messages.${at}.role: Input should be 'user' or 'assistant'`);
    }
    // A plain text is read as one text block. The empty text stays a string, so the list check
    // below refuses it as empty content.
    const blocks =
      typeof content === 'string' && content !== '' ? [{ type: 'text', text: content }] : content;
    if (!Array.isArray(blocks) || blocks.length === 0) {
      return refuse(`messages.${at}: all messages must have non-empty content`);
    }
    const read = blocks.map((block, b) =>
      readBlock(block, role, `messages.${at}.content.${b}`, () => before(at)),
    );
    // The list has at least one block by now, so `at(-1)` finds one. Only assistant messages get
    // here with thinking, since `readBlock` refuses it elsewhere.
    const last = read.at(-1)!.type;
    if (last === 'thinking' || last === 'redacted_thinking') {
      refuse(`messages.${at}: The final block in an assistant message cannot be \`${last}\`.`);
    }
    return { role, content: read };
  });
  // The length check above makes both `!` hold. A single user message is first and last at once
  // and passes.
  if (read[0]!.role !== 'user') refuse('messages: first message must use the "user" role');
  if (read.at(-1)!.role !== 'user') {
    refuse(
      'This model does not support assistant message prefill. The conversation must end with a user message.',
    );
  }
  return read;
}

function readText(block: unknown, where: string): string {
  const { type, text } = isRecord(block) ? block : {};
  if (type !== 'text' || typeof text !== 'string') return refuse(`${where}.text: Field required`);
  if (text === '') refuse(`${where}: text content blocks must be non-empty`);
  if (text.trim() === '') refuse(`${where}: text content blocks must contain non-whitespace text`);
  return text;
}

function readBlock(
  block: unknown,
  role: ModelMessage['role'],
  where: string,
  before: () => string,
): ContentBlock {
  const fields = isRecord(block) ? block : {};
  // Reads a field that must be a non-empty text; a missing, empty or otherwise typed one is
  // refused under its own name.
  const text = (name: string): string => {
    const value = fields[name];
    return typeof value === 'string' && value !== '' ? value : refuse(`${where}.${name}: Field required`);
  };
  const only = (owner: ModelMessage['role']) => {
    if (role !== owner) refuse(`${where}: \`${fields.type}\` blocks can only be in \`${owner}\` messages`);
  };
  switch (fields.type) {
    case 'text':
      return { type: 'text', text: readText(block, where) };
    case 'thinking': {
      only('assistant');
      // Thinking may be empty as long as it is signed, but the field must be there: undefined goes
      // to `text` and is refused.
      const thinking = fields.thinking === '' ? '' : text('thinking');
      const signature = text('signature');
      const conversation = before();
      // The signature is computed afresh and compared, so one changed character of the thinking is
      // enough to fail. The hint about another conversation appears only when the model binds its
      // thinking, for otherwise `conversation` is empty.
      if (signature !== signThinking(thinking, conversation)) {
        const bound = conversation ? '. The block is bound to a different conversation.' : '';
        refuse(`${where}: Invalid \`signature\` in \`thinking\` block${bound}`);
      }
      return { type: 'thinking', text: thinking, signature };
    }
    case 'redacted_thinking':
      only('assistant');
      return { type: 'redacted_thinking', data: text('data') };
    case 'tool_use': {
      only('assistant');
      const { input } = fields;
      const id = text('id');
      if (!callId.test(id)) refuse(`${where}.id: String should match pattern '${callId.source}'`);
      if (!isRecord(input)) return refuse(`${where}.input: Input should be a valid dictionary`);
      return { type: 'tool_use', id, name: text('name'), input };
    }
    case 'tool_result': {
      only('user');
      const result = { type: 'tool_result' as const, tool_use_id: text('tool_use_id') };
      const content = resultText(fields.content, `${where}.content`);
      // The key is left out unless the flag is exactly true, so a result with `is_error: false`
      // reads the same as one without it.
      return fields.is_error === true ? { ...result, content, is_error: true } : { ...result, content };
    }
    case 'image':
      only('user');
      return readImage(fields.source, where);
    default:
      return refuse(`${where}.type: Input tag '${fields.type}' does not match any of the expected tags`);
  }
}

function resultText(content: unknown, where: string): string {
  if (content === undefined) return '';
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return refuse(`${where}: Input should be a valid string`);
  return content.map((block, at) => readText(block, `${where}.${at}`)).join('\n');
}

function readImage(source: unknown, where: string): ContentBlock {
  const { type, media_type, data } = isRecord(source) ? source : {};
  if (type !== 'base64') return refuse(`${where}.source.type: the practice service takes 'base64' only`);
  if (typeof media_type !== 'string' || !imageTypes.includes(media_type)) {
    return refuse(`${where}.source.media_type: Input should be one of ${imageTypes.join(', ')}`);
  }
  // Wants at least one character and at most two `=` at the end. A line break or a `data:` prefix
  // in front of the image is refused.
  if (typeof data !== 'string' || !/^[A-Za-z0-9+/]+={0,2}$/.test(data)) {
    return refuse(`${where}.source.data: image data must be base64`);
  }
  return { type: 'image', media_type, data };
}

/**
 * There is no default case: a kind added to `ToolFault` needs its own text here, or nothing would
 * be returned for it.
 */
function toolFaultText({ kind, at, block, ids }: ToolFault): string {
  switch (kind) {
    case 'unanswered':
      return (
        `messages.${at}: \`tool_use\` ids were found without \`tool_result\` blocks immediately after: ${ids}. ` +
        'Each `tool_use` block must have a corresponding `tool_result` block in the next message.'
      );
    case 'unasked':
      return (
        `messages.${at}.content.${block}: unexpected \`tool_use_id\` found in \`tool_result\` blocks: ${ids}. ` +
        'Each `tool_result` block must have a corresponding `tool_use` block in the previous message.'
      );
    case 'repeated':
      return `messages.${at}.content.${block}: \`tool_use\` ids must be unique`;
  }
}
