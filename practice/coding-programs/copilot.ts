/*
 * Checks its flags and environment, then answers framed JSON-RPC requests from standard input and
 * reports each turn as events of the session. `listen` hands every frame to `take` without waiting
 * for it, so a handler can itself wait for a later message. `session.create` relies on that: it
 * asks the client a question and builds the conversation from the reply, which has to happen
 * before `session.send`. Tool calls are announced as events, and the client settles them with
 * requests of its own.
 */
import { randomUUID } from 'node:crypto';
import { frameOf, framesOf } from '../../src/node/programs/output.ts';
import { Conversation, type Mouth, type Result } from './conversation.ts';
import { begin, type Message, refuse } from './settings.ts';

// A coding program that speaks JSON-RPC in frames, and tells its client of everything as an event of the session.

const settings = begin('practice-copilot %.', '1.0.80');
for (const wanted of ['--headless', '--stdio', '--no-auto-login']) {
  if (!process.argv.includes(wanted)) refuse(`${wanted} is missing`);
}
if (process.env.COPILOT_OFFLINE !== 'true') refuse('not signed in');
// An unset address is refused like one that does not end in `/v1`; a slash after it is refused
// too.
if (!process.env.COPILOT_PROVIDER_BASE_URL?.endsWith('/v1')) refuse('no provider');

let sessionId = '';
let conversation: Conversation | null = null;
let turn = new AbortController();
const write = (message: Message): void => {
  process.stdout.write(frameOf({ jsonrpc: '2.0', ...message }));
};
const event = (type: string, data: Message = {}) =>
  write({ method: 'session.event', params: { sessionId, event: { type, data } } });
/**
 * Keyed by the `requestId` made for each announcement, not by the id of the tool call.
 */
const waiting = new Map<string, (result: Omit<Result, 'id'>) => void>();
/** Its own questions to the client, by their ids. */
const questions = new Map<string, (result: Message) => void>();

/**
 * Nothing is awaited between writing and storing the resolver, so the reply cannot be handled
 * before there is someone to take it.
 */
const ask = (method: string, params: Message): Promise<Message> => {
  const id = randomUUID();
  write({ id, method, params });
  return new Promise(resolve => questions.set(id, resolve));
};

const mouth: Mouth = {
  text: deltaContent => event('assistant.message_delta', { deltaContent }),
  thinking: deltaContent => event('assistant.reasoning_delta', { deltaContent }),
  raw: line => process.stdout.write(line),
  async answer(said, calls, usage) {
    event('assistant.usage', { inputTokens: usage.input, outputTokens: usage.output });
    const toolRequests = calls.map(({ id, name, input }) => ({ toolCallId: id, name, arguments: input }));
    event('assistant.message', { content: said.text, reasoningText: said.thinking, toolRequests });
    // All calls are announced at once and may be answered in any order; the results still come in
    // the order of the calls.
    return Promise.all(
      calls.map(({ id }) => {
        const requestId = randomUUID();
        event('external_tool.requested', { requestId, toolCallId: id });
        return new Promise<Result>((resolve, reject) => {
          waiting.set(requestId, result => resolve({ id, ...result }));
          // An abort rejects at once, without waiting for the client, and so ends the whole turn.
          turn.signal.addEventListener('abort', () => reject(new Error('stopped')), { once: true });
        });
      }),
    );
  },
};

async function answer(prompt: string): Promise<void> {
  const { signal } = turn;
  try {
    await conversation!.turn(prompt, mouth, signal);
  } catch (error) {
    // A failure is reported as `session.error` and gets no `session.idle`. A stopped turn goes on
    // to `session.idle`, just like a finished one.
    if (!signal.aborted) return event('session.error', { message: (error as Error).message });
  }
  event('session.idle');
}

const answers: { [method: string]: (params: Message) => Message | Promise<Message> } = {
  connect: () => ({ protocolVersion: 3 }),
  'session.create': async ({ sessionId: id, tools, systemMessage, availableTools }) => {
    if (availableTools[0] !== 'custom:*') throw new Error('this program has no tools of its own');
    const content = systemMessage.content ?? '';
    // The client may rewrite the system message: the conversation gets the text that comes back,
    // not the one that was sent. The session's id is set only after that.
    const { sections } = await ask('systemMessage.transform', { sections: { identity: { content } } });
    sessionId = id;
    conversation = new Conversation(sections.identity.content, tools);
    return { sessionId };
  },
  'session.options.update': () => ({}),
  'session.send': ({ prompt }) => {
    turn = new AbortController();
    // Runs after the reply with the `messageId` is written, so the events of the turn follow it.
    setImmediate(answer, prompt);
    return { messageId: randomUUID() };
  },
  'session.abort': () => {
    if (!settings.deaf) turn.abort();
    return {};
  },
  'session.tools.handlePendingToolCall': ({ requestId, result }) => {
    const { resultType, textResultForLlm: content } = result;
    waiting.get(requestId)?.({ content, isError: resultType === 'failure' });
    // `delete` tells whether the request was still waiting. A second answer to the same one gets
    // `success: false` and changes nothing.
    return { success: waiting.delete(requestId) };
  },
};

async function take({ id, method, params, result }: Message): Promise<void> {
  // A message without a method is the reply to a question put by `ask`.
  if (!method) {
    questions.get(id)?.(result);
    return;
  }
  const handler = answers[method];
  if (!handler) return void write({ id, error: { code: -32_601, message: `Unhandled method ${method}` } });
  try {
    write({ id, result: await handler(params) });
  } catch (error) {
    write({ id, error: { code: -32_603, message: (error as Error).message } });
  }
}

async function listen(): Promise<void> {
  // `Content-Length: 42` gives 42; a header of another form ends the program.
  const length = (header: string) => Number(/^Content-Length: (\d+)$/.exec(header)?.[1] ?? refuse(header));
  // Awaiting `take` here would block `session.create` for ever, because the reply it waits for
  // comes in a later frame.
  for await (const body of framesOf(process.stdin, length)) void take(JSON.parse(body.toString()));
  process.exit(0);
}

if (settings.silent) setInterval(() => {}, 1_000);
else void listen();
