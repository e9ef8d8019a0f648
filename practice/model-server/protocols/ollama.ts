/*
 * Speaks Ollama's chat protocol, which streams one JSON object a line. `readRequest` brings a
 * request into the message form that the other protocols share, and `OllamaWire` writes the
 * answer, with no state between steps because each line is complete in itself. Loading a model
 * puts it into the `loaded` map that is passed in, and the list of running models is read from
 * there.
 */
import type { ContentBlock, ModelMessage, ToolSchema } from '../../../src/engine/models/types.ts';
import { isRecord, type PlainRecord } from '../../../src/shared/checks.ts';
import type { PracticeModel } from '../models.ts';
import { type Ending, pieces, type Wire } from '../play.ts';
import { type Question, Refusal } from '../question.ts';
import { noTools } from '../services/checks.ts';
import type { ContentStep } from '../steps.ts';
import { newId } from './anthropic-wire.ts';
import { bearer, type Protocol } from './protocol.ts';

class OllamaWire implements Wire {
  readonly contentType = 'application/x-ndjson';
  private readonly model: string;

  constructor(model: string) {
    this.model = model;
  }

  /**
   * Nothing precedes the first piece of content; the input tokens are reported in the last line
   * instead.
   */
  begin(): string[] {
    return [];
  }

  content(step: ContentStep): string[] {
    if ('text' in step) return pieces(step.text).map(content => this.message({ content }));
    if ('thinking' in step) {
      return pieces(step.thinking).map(thinking => this.message({ content: '', thinking }));
    }
    // There is no line for hidden thinking, so the step leaves no trace in the stream.
    if ('redacted' in step) return [];
    // This service sends a call whole, and its arguments as a record.
    const call = { name: step.tool, arguments: step.input ?? {} };
    return [this.message({ content: '', tool_calls: [{ id: step.id ?? newId('call'), function: call }] })];
  }

  end({ stop, input, output }: Ending): string[] {
    const counts = { prompt_eval_count: input, eval_count: output };
    // The reason is `stop` even after tool calls, so a client has to notice those by the calls
    // themselves.
    return [this.message({ content: '' }, { done: true, done_reason: stop ?? 'stop', ...counts })];
  }

  failure(_code: string, message: string): string[] {
    return [line({ error: message })];
  }

  /**
   * `more` replaces the default as a whole, so a caller that passes it must set `done` itself.
   */
  private message(message: object, more: object = { done: false }): string {
    const created_at = new Date().toISOString();
    return line({ model: this.model, created_at, message: { role: 'assistant', ...message }, ...more });
  }
}

const line = (value: object) => `${JSON.stringify(value)}\n`;

/**
 * An id with a colon already has its tag; `practice-1` becomes `practice-1:latest`.
 */
const fullName = ({ id }: PracticeModel) => (id.includes(':') ? id : `${id}:latest`);

function findModel(name: unknown, models: PracticeModel[]): PracticeModel {
  // Lower case comes first so that `Practice-1:LATEST` also ends up as `practice-1`. Model ids
  // must be in lower case themselves to be found.
  const wanted = String(name ?? '')
    .toLowerCase()
    .replace(/:latest$/, '');
  const model = models.find(({ id }) => id === wanted);
  if (!model) throw new Refusal(404, `model '${name}' not found`);
  return model;
}

function readRequest(body: PlainRecord, models: PracticeModel[]): Question {
  if (typeof body.model !== 'string' || body.model === '') throw new Refusal(400, 'model is required');
  const known = findModel(body.model, models);
  if (body.think && !known.reasons) throw new Refusal(400, `"${body.model}" does not support thinking`);
  if (body.stream === false) throw new Refusal(400, 'the practice service only streams');
  const { options, messages, tools } = body;
  // `num_ctx` can only shrink the window: of 200,000 tokens, 8,192 leaves 8,192, and 500,000
  // changes nothing. A missing or unreadable size gives 0 or NaN, fails `> 0` and keeps the model
  // as it is. The smaller window goes into a copy, so other requests are not affected.
  const size = isRecord(options) ? Number(options.num_ctx) : 0;
  const model = size > 0 ? { ...known, window: Math.min(size, known.window) } : known;
  if (!Array.isArray(messages)) throw new Refusal(400, 'messages must be a list');
  const system = messages.find(message => message?.role === 'system')?.content ?? '';
  return { model, system: String(system), messages: readMessages(messages), tools: readTools(tools) };
}

function readMessages(list: unknown[]): ModelMessage[] {
  const messages: ModelMessage[] = [];
  for (const message of list.filter(isRecord)) {
    const { role, content, images, tool_calls: calls, tool_call_id: id } = message;
    // Stands before the role checks, so system and tool messages must have text content too.
    if (typeof content !== 'string') throw new Refusal(400, 'json: message content must be a string');
    if (role === 'system') continue;
    if (role === 'tool') {
      const result: ContentBlock = { type: 'tool_result', tool_use_id: String(id), content };
      const before = messages.at(-1);
      // Results that follow each other are gathered in one user message, so two calls answered by
      // two `tool` messages become one message with two results.
      if (before?.content[0]?.type === 'tool_result') before.content.push(result);
      else messages.push({ role: 'user', content: [result] });
      continue;
    }
    // An assistant message that only calls tools has empty content and gets no text block.
    const blocks: ContentBlock[] = content === '' ? [] : [{ type: 'text', text: content }];
    for (const data of Array.isArray(images) ? images : []) {
      // Images arrive as bare data without a type, so each is entered as PNG.
      blocks.push({ type: 'image', media_type: 'image/png', data: String(data) });
    }
    for (const call of Array.isArray(calls) ? calls : []) {
      const { name, arguments: input } = call?.function ?? {};
      // Arguments given as JSON text are refused. So is a null call, which leaves `input`
      // undefined, before `call.id` is read.
      if (!isRecord(input)) throw new Refusal(400, 'json: tool call arguments must be an object');
      blocks.push({ type: 'tool_use', id: String(call.id), name: String(name), input });
    }
    // Every role but `assistant` that gets this far counts as the user.
    messages.push({ role: role === 'assistant' ? 'assistant' : 'user', content: blocks });
  }
  return messages;
}

/**
 * Unwraps the `function` record of each entry and drops entries that have none.
 */
const readTools = (tools: unknown): ToolSchema[] =>
  (Array.isArray(tools) ? tools : []).map(tool => tool?.function).filter(isRecord) as ToolSchema[];

function details({ window, vision, reasons, service }: PracticeModel) {
  const capabilities = [
    'completion',
    ...(service?.refuses.includes(noTools) ? [] : ['tools']),
    ...(vision ? ['vision'] : []),
    ...(reasons ? ['thinking'] : []),
  ];
  // The size is left out of the parameters for a model that copies a service; `model_info` gives
  // the window in either case.
  const size = service ? '' : `num_ctx                        ${window}\n`;
  const parameters = `${size}stop                           "</s>"`;
  return { capabilities, parameters, model_info: { 'practice.context_length': window } };
}

export const ollama: Protocol = {
  calls: ['/api/chat'],
  key: bearer,
  keyNeeded: false,
  models(route, body, models, loaded) {
    const entry = (model: PracticeModel) => ({ name: fullName(model), model: fullName(model) });
    switch (route) {
      case 'GET /api/tags':
        return { models: models.map(entry) };
      case 'GET /api/ps':
        return {
          models: [...loaded.values()].map(model => ({ ...entry(model), context_length: model.window })),
        };
      // Without a prompt it only loads the model.
      case 'POST /api/generate': {
        const model = findModel(body.model, models);
        // Kept by id, so loading a model twice leaves one entry.
        loaded.set(model.id, model);
        return { model: body.model, response: '', done: true, done_reason: 'load' };
      }
      case 'POST /api/show':
        return details(findModel(body.model, models));
      default:
        return undefined;
    }
  },
  read: readRequest,
  tooLong: (tokens, window) =>
    new Refusal(400, `the request (${tokens} tokens) exceeds the available context size (${window} tokens)`),
  // Each line repeats the name as the client wrote it, with `:latest` if it was there, not the id
  // of the model found.
  wire: (_question, body) => new OllamaWire(String(body.model)),
  error: ({ message }) => ({ error: message }),
};
