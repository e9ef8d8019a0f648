/*
 * Holds the rules by which strict services turn a request down: each check reads the parsed body,
 * returns quietly when it is fine and throws a `Refusal` when it is not. The server runs a model's
 * checks in the order of its list, before it compares tokens with the window, so the first one
 * that throws decides the error. Some exports are checks, others take a limit, a status or a
 * wording and return one. No check remembers earlier requests: seals are hashes of text that comes
 * back in the body, so they can be recomputed.
 */
import { createHash } from 'node:crypto';
import { isRecord, type PlainRecord } from '../../../src/shared/checks.ts';
import { recordIn, recordsIn, textIn } from '../../../src/shared/loose-json.ts';
import { Refusal } from '../question.ts';

/** Throws a `Refusal` when the service would not take the request. */
export type Check = (body: PlainRecord) => void;

/**
 * Always status 400; a check that needs another status throws its own `Refusal`. The return type
 * `never` marks that nothing after a call runs.
 */
const refuse = (message: string, code?: string): never => {
  throw new Refusal(400, message, code === undefined ? {} : { code });
};

const messagesOf = (body: PlainRecord) => recordsIn(body, 'messages');
const callsOf = (message: PlainRecord) => recordsIn(message, 'tool_calls');
/**
 * Filtering loses the positions in the conversation, so checks that report an index go through
 * `messagesOf` instead.
 */
const answersOf = (body: PlainRecord) => messagesOf(body).filter(({ role }) => role === 'assistant');
/**
 * A member sent as null counts as not sent.
 */
const isAsked = (value: unknown) => value !== undefined && value !== null;

/** What a service gives out and wants back as it was. */
export const sealOf = (text: string) =>
  createHash('sha256').update(`practice seal\n${text}`).digest('base64');
/** Stands for the seal of a call that another model has made. */
const noSeal = 'skip_thought_signature_validator';

export const temperature =
  (words: (value: unknown) => string): Check =>
  ({ temperature: value }) => {
    // The comparison is strict: 0.7 and the string "1" are refused, while 1, null and a missing
    // value pass.
    if (isAsked(value) && value !== 1) refuse(words(value), 'unsupported_value');
  };

export const answerLimit =
  (most: number): Check =>
  ({ model, max_tokens: asked }) => {
    // A missing limit becomes NaN, which is never greater, so it passes. With `most` at 32,000, a
    // request for 32,000 passes and 32,001 is refused.
    if (Number(asked) > most) {
      refuse(
        `max_tokens: ${asked} > ${most}, which is the maximum allowed number of output tokens for ${model}`,
      );
    }
  };

/** One such property refuses every prompt, whatever tool it belongs to. */
export const propertyNames: Check = body => {
  for (const [at, tool] of recordsIn(body, 'tools').entries()) {
    // The schema is looked for in both shapes a tool can have: directly under `input_schema`, or
    // under `function.parameters`.
    const schema = isRecord(tool.input_schema)
      ? tool.input_schema
      : recordIn(recordIn(tool, 'function'), 'parameters');
    // Looks at the top level of properties only; a key with a space or with 65 characters is
    // enough to refuse.
    const bad = Object.keys(recordIn(schema, 'properties')).some(key => !/^[a-zA-Z0-9_.-]{1,64}$/.test(key));
    if (bad) {
      refuse(
        `tools.${at}.custom.input_schema.properties: Property keys should match pattern '^[a-zA-Z0-9_.-]{1,64}$'`,
      );
    }
  }
};

/**
 * Refuses without looking at the body. It runs after the checks that `openAi` puts first, so a
 * broken schema still gets its 400 rather than this 404.
 */
export const responsesOnly: Check = () => {
  throw new Refusal(404, 'This model is only supported in v1/responses and not in v1/chat/completions.');
};

export const otherLimitName: Check = ({ max_tokens: limit }) => {
  if (!isAsked(limit)) return;
  refuse(
    "Unsupported parameter: 'max_tokens' is not supported with this model. Use 'max_completion_tokens' instead.",
    'unsupported_parameter',
  );
};

export const efforts =
  (...known: string[]): Check =>
  ({ reasoning_effort: effort }) => {
    // A request without an effort passes whatever the list says; a sent one has to be in it, so
    // 'none' is refused where only 'minimal' to 'high' are known.
    if (!isAsked(effort) || known.includes(String(effort))) return;
    const names = known.map(name => `'${name}'`).join(', ');
    refuse(
      `Unsupported value: 'reasoning_effort' does not support '${effort}' with this model. Supported values are: ${names}.`,
      'unsupported_value',
    );
  };

/** `unasked`: also when no effort was sent. */
export const noEffortWithTools =
  (unasked: boolean): Check =>
  ({ model, tools, reasoning_effort: effort }) => {
    // With `unasked`, tools get through only with the effort 'none'. Without it, leaving the
    // effort out is fine too, and only another effort that was really sent is refused.
    if (!tools || effort === 'none' || !(unasked || isAsked(effort))) return;
    const instead = unasked
      ? "To use function tools, use /v1/responses or set reasoning_effort to 'none'."
      : 'Please use /v1/responses instead.';
    refuse(
      `Function tools with reasoning_effort are not supported for ${model} in /v1/chat/completions. ${instead}`,
    );
  };

export const wholeSchemas: Check = body => {
  const tools = recordsIn(body, 'tools');
  // 128 tools pass, 129 do not; the count is judged before any schema is read.
  if (tools.length > 128) {
    refuse(
      `Invalid 'tools': array too long. Expected an array with maximum length 128, but got an array with length ${tools.length} instead.`,
      'array_above_max_length',
    );
  }
  for (const tool of tools) {
    const { name, parameters } = recordIn(tool, 'function');
    const fault = schemaFault(parameters, []);
    if (fault) refuse(`Invalid schema for function '${name}': ${fault}`, 'invalid_function_parameters');
  }
};

/**
 * Walks the schema depth first and returns the first fault, or null. The path grows on the way
 * down and ends up in the message: a property `tags` without items reads `In
 * context=('properties', 'tags'), array schema missing items.`
 */
function schemaFault(schema: unknown, path: string[]): string | null {
  if (!isRecord(schema)) return null;
  const where = `In context=(${path.map(part => `'${part}'`).join(', ')})`;
  // Only the root, where the path is still empty, must have properties; a nested object may go
  // without.
  if (schema.type === 'object' && path.length === 0 && !isRecord(schema.properties)) {
    return `${where}, object schema missing properties.`;
  }
  if (schema.type === 'array' && schema.items === undefined) return `${where}, array schema missing items.`;
  for (const [key, value] of Object.entries(recordIn(schema, 'properties'))) {
    const fault = schemaFault(value, [...path, 'properties', key]);
    if (fault) return fault;
  }
  // Where there are no items the next call gets undefined and returns null, which ends the walk.
  return schemaFault(schema.items, [...path, 'items']);
}

export const shortIds: Check = body => {
  for (const [at, message] of messagesOf(body).entries()) {
    for (const [index, { id }] of callsOf(message).entries()) {
      const { length } = String(id);
      // Exactly 40 characters still pass.
      if (length <= 40) continue;
      refuse(
        `Invalid 'messages[${at}].tool_calls[${index}].id': string too long. Expected a string with maximum length 40, but got a string with length ${length} instead.`,
        'string_above_max_length',
      );
    }
  }
};

export const noImages: Check = body => {
  // Searching the serialised content finds the image part at any depth. Text that merely quotes
  // the word does not match, because its quotes are escaped there. The fallback is needed since
  // `JSON.stringify(undefined)` gives no string. `strictModels` looks for this very function to
  // decide on `vision`, so a wrapped copy would change that flag.
  const at = messagesOf(body).findIndex(({ content }) =>
    JSON.stringify(content ?? '').includes('"image_url"'),
  );
  if (at < 0) return;
  refuse(
    `Failed to deserialize the JSON body into the target type: messages[${at}]: unknown variant \`image_url\`, expected \`text\` at line 1 column 200`,
  );
};

export const noEmptyAnswers: Check = body => {
  // An answer without text is fine as long as it makes a call.
  const empty = answersOf(body).some(answer => !textIn(answer, 'content') && callsOf(answer).length === 0);
  if (empty) refuse('Invalid assistant message: content or tool_calls must be set');
};

/** Once a tool was called, every answer has to bring its thinking along. */
export const ownThinking: Check = body => {
  const answers = answersOf(body);
  // Without any call, missing thinking is accepted. One call anywhere makes it due for all
  // answers, also for those before the call.
  if (!answers.some(answer => callsOf(answer).length > 0)) return;
  if (answers.every(answer => textIn(answer, 'reasoning_content'))) return;
  refuse('The `reasoning_content` in the thinking mode must be passed back to the API.');
};

export const thinkingWithCalls: Check = body => {
  // Stricter per message than per conversation: only messages with calls need their thinking, and
  // plain answers may lack it.
  const at = messagesOf(body).findIndex(
    message => callsOf(message).length > 0 && !textIn(message, 'reasoning_content'),
  );
  if (at < 0) return;
  refuse(
    `thinking is enabled but reasoning_content is missing in assistant tool call message at index ${at}`,
  );
};

/** The first call of an answer brings its seal along. */
export const sealedCalls: Check = body => {
  for (const [at, message] of messagesOf(body).entries()) {
    // Further calls in the same message are not examined, so parallel calls need just one seal.
    const [first] = callsOf(message);
    if (!first) continue;
    const seal = recordIn(recordIn(first, 'extra_content'), 'google').thought_signature;
    if (seal === undefined) {
      refuse(
        `Function call is missing a thought_signature in functionCall parts. This is required for tools to work correctly. Additional data, function call \`default_api:${recordIn(first, 'function').name}\`, position ${at}.`,
      );
    }
    // The seal is derived from the call's id, so an id that was rewritten on the way no longer
    // matches. The fixed marker passes for any id.
    if (seal !== noSeal && seal !== sealOf(String(first.id))) refuse('Thought signature is not valid');
  }
};

/** The details of an answer come back unchanged and in order. */
export const sealedDetails: Check = body => {
  for (const message of answersOf(body)) {
    if (callsOf(message).length === 0) continue;
    const details = recordsIn(message, 'reasoning_details');
    // The hash covers all texts joined in order, so dropping, changing or swapping differing
    // pieces breaks it. The seal itself sits in the last detail; with no details it is undefined
    // and refused.
    const said = details.map(detail => textIn(detail, 'text')).join('');
    const seal = details.at(-1)?.data;
    if (seal === noSeal || seal === sealOf(said)) continue;
    refuse(
      'Gemini models require OpenRouter reasoning details to be preserved in each request. Please refer to our docs.',
    );
  }
};

export const noOtherThinking: Check = body => {
  // The mere presence of the member counts, even when it is empty or null.
  const at = messagesOf(body).findIndex(message => 'reasoning_content' in message);
  if (at >= 0) {
    refuse(
      `'messages.${at}' : for 'role:assistant' the following must be satisfied[('messages.${at}' : property 'reasoning_content' is unsupported)]`,
    );
  }
};

/** These ids hold what the model behind has to have back. */
export const wholeIds: Check = body => {
  for (const { id } of messagesOf(body).flatMap(callsOf)) {
    // An id without the marker has no second part and passes, whoever made it.
    const [start, seal] = String(id).split('__thought__');
    if (seal !== undefined && seal !== longSealOf(start!)) refuse('Thought signature is not valid');
  }
};

/**
 * A SHA-256 hash is 44 characters in base64, so this gives 352. An id made in `services.ts` has 33
 * characters, a marker of 11 and this seal: 396 in all.
 */
export const longSealOf = (text: string) => sealOf(text).repeat(8);

const messageMembers = ['role', 'content', 'tool_calls', 'tool_call_id', 'name', 'prefix'];

export const noExtraMembers: Check = body => {
  // The message is the location as JSON, because the `error` of the `mistral` service parses it
  // back into `loc`; plain words here would make that parse throw.
  const extra = (loc: (string | number)[]) => {
    throw new Refusal(422, JSON.stringify(loc), { code: 'extra_forbidden' });
  };
  if (body.stream_options !== undefined) extra(['body', 'stream_options', 'include_usage']);
  for (const [at, message] of messagesOf(body).entries()) {
    const key = Object.keys(message).find(name => !messageMembers.includes(name));
    if (key) extra(['body', 'messages', at, String(message.role), key]);
  }
};

export const answerAfterTools: Check = body => {
  const messages = messagesOf(body);
  // Only the message directly before counts: an assistant message between the tool result and the
  // user makes it pass.
  const at = messages.findIndex(({ role }, index) => role === 'user' && messages[index - 1]?.role === 'tool');
  if (at >= 0) refuse("Unexpected role 'user' after role 'tool'", '3230');
};

export const nineLetters: Check = body => {
  for (const { id } of messagesOf(body).flatMap(callsOf)) {
    if (/^[a-zA-Z0-9]{9}$/.test(String(id))) continue;
    refuse(`Tool call id was ${id} but must be a-z, A-Z, 0-9, with a length of 9.`, '3280');
  }
};

/** A call and its results do not count. */
export const turnsAlternate =
  (status: number): Check =>
  body => {
    // System and tool messages drop out together with assistant messages that make calls. So user,
    // call, result, assistant, user counts as user, assistant, user and passes, while two user
    // messages in a row or an assistant at the start do not.
    const counted = messagesOf(body).filter(
      message => message.role === 'user' || (message.role === 'assistant' && callsOf(message).length === 0),
    );
    if (counted.every(({ role }, at) => role === (at % 2 === 0 ? 'user' : 'assistant'))) return;
    throw new Refusal(
      status,
      'After the optional system message, conversation roles must alternate user and assistant roles except for tool calls and results.',
    );
  };

export const noToolParser: Check = ({ tools }) => {
  // An empty list is truthy, so `tools: []` is refused as well.
  if (!tools) return;
  refuse('"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set');
};

export const noTools: Check = ({ model, tools }) => {
  if (tools) refuse(`registry.ollama.ai/library/${model} does not support tools`);
};
