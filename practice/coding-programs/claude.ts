/*
 * Acts as a coding program on the command line: it checks its options, then answers either one
 * plain prompt or a stream of JSON records on stdin. A `Conversation` decides what is said, and a
 * `Mouth` turns that into output records and runs the tool calls against an HTTP tool server.
 * Turns run beside the reading loop, so an interrupt can arrive while an answer is under way. Cost
 * adds up over the whole process.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { request } from 'node:http';
import { createInterface } from 'node:readline';
import { text } from 'node:stream/consumers';
import { parseArgs } from 'node:util';
import type { ToolSchema } from '../../src/engine/models/types.ts';
import { type Call, Conversation, type Mouth, type Result } from './conversation.ts';
import { begin, type Message, refuse } from './settings.ts';

// A coding program that speaks records over its pipes and takes its tools from a server. Strict about how it is
// started, like one that people really have.

const settings = begin('% (Practice Code)', '2.1.305');
const args = process.argv.slice(2);
// Has to come before the options are read, because parseArgs throws on a bare word such as auth.
// The exit code tells the same as the record.
if (args[0] === 'auth') {
  process.stdout.write(JSON.stringify({ loggedIn: !settings.signedOut }));
  process.exit(settings.signedOut ? 1 : 0);
}

const texts = [
  'input-format',
  'output-format',
  'tools',
  'setting-sources',
  'mcp-config',
  'allowedTools',
  'permission-mode',
  'system-prompt-file',
  'effort',
  'model',
];
const flags = [
  'verbose',
  'include-partial-messages',
  'strict-mcp-config',
  'no-session-persistence',
  'disable-slash-commands',
];
/**
 * Must stay below the two lists: the function is hoisted, but it reads them when called.
 */
const options = readOptions();

function readOptions(): { [name: string]: string | boolean | undefined } {
  try {
    // Strict by default, so an unknown option, or a text option without its value, throws and is
    // refused.
    const { values } = parseArgs({
      args,
      options: {
        print: { type: 'boolean', short: 'p' },
        ...Object.fromEntries(texts.map(name => [name, { type: 'string' as const }])),
        ...Object.fromEntries(flags.map(name => [name, { type: 'boolean' as const }])),
      },
    });
    return values as { [name: string]: string | boolean | undefined };
  } catch (error) {
    return refuse((error as Error).message);
  }
}

/**
 * One record per line; JSON escapes line breaks inside texts, so a reader may split at them.
 */
const write = (record: object): void => {
  process.stdout.write(`${JSON.stringify(record)}\n`);
};
const option = (name: string) => (typeof options[name] === 'string' ? options[name] : '');
const system = option('system-prompt-file') ? readFileSync(option('system-prompt-file'), 'utf8') : '';
const notSignedIn = 'Not logged in · Please run /login';
let cost = 0;

/** The server that its tools come from. */
type ToolServer = { url: string; headers: { [name: string]: string } };

const serverNamed = (file: string): ToolServer => JSON.parse(readFileSync(file, 'utf8')).mcpServers.oru;

let lastId = 0;
/**
 * One JSON-RPC call over its own HTTP request. Both a failed connection and an error in the answer
 * reject.
 */
function ask({ url, headers }: ToolServer, method: string, params: object): Promise<Message> {
  lastId += 1;
  const body = JSON.stringify({ jsonrpc: '2.0', id: lastId, method, params });
  return new Promise((resolve, reject) => {
    request(url, { method: 'POST', headers: { ...headers, 'content-type': 'application/json' } })
      .on('error', reject)
      .on('response', async response => {
        const answer = JSON.parse(await text(response));
        if (answer.error) reject(new Error(answer.error.message));
        else resolve(answer.result);
      })
      .end(body);
  });
}

/**
 * Initializes before it asks for the list, and renames inputSchema to the parameters that the
 * engine's type wants.
 */
async function toolsOf(server: ToolServer): Promise<ToolSchema[]> {
  const { protocolVersion } = await ask(server, 'initialize', { protocolVersion: '2025-06-18' });
  if (!protocolVersion) refuse('the tool server names no protocol version');
  const { tools } = await ask(server, 'tools/list', {});
  return tools.map(({ name, description, inputSchema }: Message) => ({
    name,
    description,
    parameters: inputSchema,
  }));
}

/** Writes an answer as the records that a client follows. */
function mouthOf(server: ToolServer, signal: AbortSignal): Mouth {
  const event = (record: object) => {
    if (options['include-partial-messages'])
      write({ type: 'stream_event', event: record, parent_tool_use_id: null });
  };
  const delta = (record: object) => event({ type: 'content_block_delta', delta: record });
  // True between the first piece of a message and its end, so message_start is written once per
  // message. A turn with tool calls can hold several messages.
  let isOpen = false;
  const open = () => {
    if (!isOpen) event({ type: 'message_start' });
    isOpen = true;
  };
  return {
    text: piece => {
      open();
      delta({ type: 'text_delta', text: piece });
    },
    thinking: piece => {
      open();
      delta({ type: 'thinking_delta', thinking: piece });
    },
    raw: line => process.stdout.write(`${line}\n`),
    async answer(said, calls, usage) {
      // For an answer that had no pieces, which still needs its start.
      open();
      isOpen = false;
      const uses = calls.map(({ id, name, input }) => ({
        type: 'tool_use',
        id,
        name: `mcp__oru__${name}`,
        input,
      }));
      const blocks = [
        ...(said.thinking ? [{ type: 'thinking', thinking: said.thinking, signature: 'practice' }] : []),
        ...(said.text ? [{ type: 'text', text: said.text }] : []),
        ...uses,
      ];
      const id = `msg_${randomUUID()}`;
      // Each record holds all that came before it.
      blocks.forEach((_, at) => {
        write({
          type: 'assistant',
          message: { id, content: blocks.slice(0, at + 1) },
          parent_tool_use_id: null,
        });
      });
      const tokens = { input_tokens: usage.input, output_tokens: usage.output };
      event({
        type: 'message_delta',
        delta: { stop_reason: calls.length > 0 ? 'tool_use' : 'end_turn' },
        usage: tokens,
      });
      event({ type: 'message_stop' });
      // One unit per million tokens: 300 in and 200 out add 0.0005.
      cost += (usage.input + usage.output) / 1_000_000;
      // Tools run side by side, yet the results keep the order of the calls. One rejection fails
      // the whole answer.
      return Promise.all(calls.map(call => runTool(server, call, signal)));
    },
  };
}

/**
 * Stopping ends only the wait; the request to the tool server is not cancelled and its late result
 * is dropped.
 */
async function runTool(server: ToolServer, { id, name, input }: Call, signal: AbortSignal): Promise<Result> {
  const stopped = new Promise<never>((_, reject) => {
    signal.addEventListener('abort', () => reject(new Error('stopped')), { once: true });
  });
  const result = await Promise.race([ask(server, 'tools/call', { name, arguments: input }), stopped]);
  return { id, content: result.content[0].text, isError: result.isError };
}

/**
 * Takes all of stdin as the prompt, offers no tools and writes a single result record once the
 * turn is over.
 */
async function answerOnce(): Promise<void> {
  const prompt = await text(process.stdin);
  const pieces: string[] = [];
  let used = { input: 0, output: 0 };
  const mouth: Mouth = {
    text: piece => pieces.push(piece),
    thinking: () => {},
    raw: line => process.stdout.write(`${line}\n`),
    answer: async (_, __, usage) => {
      used = usage;
      return [];
    },
  };
  // Null stands for success; otherwise this is the message that becomes the result.
  const failed = settings.signedOut
    ? notSignedIn
    : await new Conversation(system, []).turn(prompt, mouth, new AbortController().signal).then(
        () => null,
        error => (error as Error).message,
      );
  write({
    type: 'result',
    is_error: failed !== null,
    result: failed ?? pieces.join(''),
    usage: { input_tokens: used.input, output_tokens: used.output },
    total_cost_usd: 0.001,
  });
}

/** An answer that was stopped is paid for, too. */
const stoppedCost = 0.01;

async function converse(): Promise<void> {
  if (option('output-format') !== 'stream-json' || !options.verbose) {
    refuse('--input-format stream-json needs --output-format stream-json and --verbose');
  }
  const server = option('mcp-config') ? serverNamed(option('mcp-config')) : null;
  const conversation = new Conversation(system, server ? await toolsOf(server) : []);
  let turn = new AbortController();
  // The running turn, or an already settled promise before the first one.
  let working: Promise<void> = Promise.resolve();
  const end = (failed: string | null) =>
    write({
      type: 'result',
      subtype: failed === null ? 'success' : 'error_during_execution',
      is_error: failed !== null,
      result: failed ?? '',
      total_cost_usd: cost,
    });

  for await (const line of createInterface({ input: process.stdin })) {
    const record = JSON.parse(line);
    if (record.type === 'user') {
      // A fresh controller for each turn, since an aborted one stays aborted.
      turn = new AbortController();
      const { signal } = turn;
      const answering = settings.signedOut
        ? Promise.reject(new Error(notSignedIn))
        : conversation.turn(record.message.content, mouthOf(server!, signal), signal);
      // Not awaited, so the loop goes on reading and can see an interrupt. Both outcomes write a
      // result, so this promise does not reject because the turn failed.
      working = answering.then(
        () => end(null),
        error => end(signal.aborted ? 'Request was aborted.' : (error as Error).message),
      );
    } else if (record.type === 'control_request') {
      if (record.request.subtype === 'interrupt') {
        // A deaf program neither stops nor confirms the interrupt.
        if (settings.deaf) continue;
        // Added before the abort, so the stopped turn's result already includes it.
        cost += stoppedCost;
        turn.abort();
        // The result of the stopped turn is written before the interrupt is confirmed.
        await working;
      }
      const response = record.request.subtype === 'initialize' ? { models } : {};
      write({
        type: 'control_response',
        response: { subtype: 'success', request_id: record.request_id, response },
      });
    }
  }
}

/**
 * Has to be set before `converse` starts at the end, which reads it when a client initializes.
 */
const models = [
  { value: 'default', displayName: 'Default', description: '권장' },
  { value: 'practice', displayName: 'Practice 4.1', description: '일상 작업' },
  { value: 'practice-4', displayName: 'Practice 4', description: '이전 모델' },
];

if (!options.print) refuse('only --print works without a terminal');
// The timer keeps the process alive while it reads and says nothing.
if (settings.silent) setInterval(() => {}, 1_000);
else if (option('input-format')) void converse().then(() => process.exit(0));
else void answerOnce();
