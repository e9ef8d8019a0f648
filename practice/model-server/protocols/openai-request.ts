/*
 * Turns the JSON body of a chat completion call into the protocol-neutral Question, or throws a
 * Refusal that imitates the service's error texts. The scalar parameters are checked first, then
 * the messages are converted, and only the converted list goes to findToolFault, because that
 * check expects tool answers as blocks inside a user message. Tools are read last. The first fault
 * found ends the reading, and nothing is kept from one call to the next.
 */
import type { ContentBlock, ModelMessage, ToolSchema } from '../../../src/engine/models/types.ts';
import { isRecord, type PlainRecord } from '../../../src/shared/checks.ts';
import { recordsIn } from '../../../src/shared/loose-json.ts';
import type { PracticeModel } from '../models.ts';
import { type Question, Refusal } from '../question.ts';
import { findToolFault, type ToolFault } from './tool-pairs.ts';

/**
 * TypeScript does not treat a bare call of this constant as the end of the flow, so callers write
 * `return refuse(...)` where the lines below rely on a narrowed type. Without a code the option is
 * left out, and the protocol's error writer picks the usual one for the status.
 */
const refuse = (message: string, code?: string): never => {
  throw new Refusal(400, message, code === undefined ? {} : { code });
};

/**
 * Typed as unknown so that `includes` accepts a value straight from the body, whatever its type.
 */
const efforts: unknown[] = ['none', 'minimal', 'low', 'medium', 'high'];
const toolName = /^[a-zA-Z0-9_-]{1,64}$/;

export function readOpenAiRequest(body: PlainRecord, models: PracticeModel[]): Question {
  const { model: name, messages, reasoning_effort: effort, max_tokens: maxTokens } = body;
  if (typeof name !== 'string') return refuse('you must provide a model parameter');
  const model = models.find(({ id }) => id === name);
  if (!model) throw new Refusal(404, `The model \`${name}\` does not exist or you do not have access to it.`);
  // Only undefined counts as absent: for a model that does not reason, even 'none' or null is
  // refused here, before the value itself is looked at.
  if (effort !== undefined && !model.reasons) {
    refuse(
      "Unsupported parameter: 'reasoning_effort' is not supported with this model.",
      'unsupported_parameter',
    );
  }
  if (effort !== undefined && !efforts.includes(effort))
    refuse(`Invalid value for 'reasoning_effort': '${effort}'.`);
  // Number.isInteger does not convert, so "5", null and 1.5 fail along with 0 and -1. The Number
  // call is there for the type checker; the value is already known to be an integer.
  if (maxTokens !== undefined && !(Number.isInteger(maxTokens) && Number(maxTokens) > 0)) {
    refuse(`Invalid 'max_tokens': ${maxTokens}.`);
  }
  if (body.stream !== true) refuse("The practice service only streams; send 'stream': true.");
  if (!Array.isArray(messages) || messages.length === 0) return refuse("Invalid 'messages': empty array.");
  const read = readMessages(messages);
  // Runs on the converted messages, where neighbouring tool messages have become one user message;
  // on the raw list the answers to two calls would look like two separate turns.
  const fault = findToolFault(read.messages);
  if (fault) refuse(toolFaultText(fault));
  return { model, ...read, tools: readTools(body.tools) };
}

/**
 * Keyed by every kind of fault, so a kind added to ToolFault does not compile until it has a text
 * here.
 */
const toolFaultText = ({ kind, ids }: ToolFault): string =>
  ({
    unanswered: `An assistant message with 'tool_calls' must be followed by tool messages responding to each 'tool_call_id'. The following tool_call_ids did not have response messages: ${ids}`,
    unasked:
      "Invalid parameter: messages with role 'tool' must be a response to a preceding message with 'tool_calls'.",
    repeated: `Invalid parameter: 'tool_call_id' of '${ids}' is used twice.`,
  })[kind];

function readMessages(list: unknown[]): { system: string; messages: ModelMessage[] } {
  const system: string[] = [];
  const messages: ModelMessage[] = [];
  // The block list of the user message that is collecting tool answers, or null when none is open.
  // It is the same array that was pushed into `messages`, so later pushes fill that message in
  // place.
  let results: ContentBlock[] | null = null;
  for (const [at, item] of list.entries()) {
    // An entry that is no object becomes an empty record, has no role and ends in the default
    // case.
    const message = isRecord(item) ? item : {};
    const where = `messages[${at}]`;
    // Another role closes the group. With calls a and b, the order tool a, system, tool b gives
    // two user messages, and findToolFault reports b as unanswered.
    if (message.role !== 'tool') results = null;
    switch (message.role) {
      case 'system':
      case 'developer':
        system.push(readText(message.content, where));
        break;
      case 'user':
        messages.push({ role: 'user', content: readParts(message.content, where) });
        break;
      case 'assistant':
        messages.push({ role: 'assistant', content: readAssistant(message, where) });
        break;
      case 'tool': {
        // The answers to one message's calls are messages of their own here.
        if (!results) {
          results = [];
          messages.push({ role: 'user', content: results });
        }
        const { tool_call_id: id } = message;
        if (typeof id !== 'string') return refuse(`Missing parameter '${where}.tool_call_id'.`);
        results.push({ type: 'tool_result', tool_use_id: id, content: readText(message.content, where) });
        break;
      }
      default:
        return refuse(
          `Invalid value: '${message.role}'. Supported values are: 'system', 'assistant', 'user' and 'tool'.`,
        );
    }
  }
  // System and developer texts are gathered from anywhere in the list, in their order; their place
  // between the other messages is lost.
  return { system: system.join('\n'), messages };
}

const readText = (content: unknown, where: string): string =>
  typeof content === 'string' ? content : refuse(`Invalid type for '${where}.content': expected a string.`);

function readParts(content: unknown, where: string): ContentBlock[] {
  // A plain string, or a refusal for anything else that is not a list, comes from readText.
  if (!Array.isArray(content)) return [{ type: 'text', text: readText(content, where) }];
  return content.map((part): ContentBlock => {
    const { type, text, image_url: image } = isRecord(part) ? part : {};
    if (type === 'text' && typeof text === 'string') return { type: 'text', text };
    const url = isRecord(image) ? String(image.url) : '';
    // Only inline base64 images of these four types match: "data:image/png;base64,AAAA" gives
    // "image/png" and "AAAA". A web address leaves both undefined and falls through to the
    // refusal.
    const [, media, data] = /^data:(image\/(?:png|jpeg|gif|webp));base64,([A-Za-z0-9+/]+=*)$/.exec(url) ?? [];
    if (type === 'image_url' && media && data) return { type: 'image', media_type: media, data };
    return refuse(`Invalid content part in '${where}.content'.`);
  });
}

/** Some services give an answer out in parts, thinking among them, and take it back so. */
function readAnswer(content: unknown, where: string): string {
  // Thinking parts add nothing to the text, so an answer streamed with thinking inside `content`
  // can come back in the history.
  if (!Array.isArray(content)) return readText(content, where);
  return recordsIn({ content }, 'content')
    .map(part => (part.type === 'thinking' ? '' : readText(part.text, where)))
    .join('');
}

function readAssistant({ content, tool_calls: calls }: PlainRecord, where: string): ContentBlock[] {
  // An assistant message that only calls tools may have null or no content; both count as empty
  // text.
  const text = readAnswer(content ?? '', where);
  // Empty text makes no block, so a message with neither text nor calls ends up with an empty
  // content list.
  const said: ContentBlock[] = text === '' ? [] : [{ type: 'text', text }];
  if (calls === undefined) return said;
  if (!Array.isArray(calls) || calls.length === 0)
    return refuse(`Invalid '${where}.tool_calls': empty array.`);
  const used = calls.map((call): ContentBlock => {
    const { id, type, function: called } = isRecord(call) ? call : {};
    const { name, arguments: input } = isRecord(called) ? called : {};
    if (
      typeof id !== 'string' ||
      type !== 'function' ||
      typeof name !== 'string' ||
      typeof input !== 'string'
    ) {
      return refuse(`Invalid call in '${where}.tool_calls'.`);
    }
    return { type: 'tool_use', id, name, input: parseInput(input) };
  });
  // The text stands before the calls, whatever the order of the fields in the body.
  return [...said, ...used];
}

/**
 * Never refuses: arguments that do not parse, or parse to something other than a record, are kept
 * as text. '{"a":1' becomes { _raw_arguments: '{"a":1' }.
 */
function parseInput(text: string): PlainRecord {
  try {
    const value: unknown = JSON.parse(text);
    if (isRecord(value)) return value;
  } catch {}
  return { _raw_arguments: text };
}

function readTools(tools: unknown): ToolSchema[] {
  // Leaving `tools` out is fine, but an empty list is an error.
  if (tools === undefined) return [];
  if (!Array.isArray(tools) || tools.length === 0) return refuse("Invalid 'tools': empty array.");
  return tools.map((tool, at) => {
    const { type, function: offered } = isRecord(tool) ? tool : {};
    const { name, description = '', parameters = {} } = isRecord(offered) ? offered : {};
    if (type !== 'function' || typeof name !== 'string' || !toolName.test(name)) {
      return refuse(
        `Invalid 'tools[${at}].function.name': expected a string that matches '${toolName.source}'.`,
      );
    }
    if (!isRecord(parameters)) return refuse(`Invalid schema for function '${name}'.`);
    return { name, description: String(description), parameters };
  });
}
