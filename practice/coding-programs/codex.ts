/*
 * Checks the command line, the overrides and the environment, ending with an error at the first
 * thing that does not fit, and only then reads requests from standard input. Each line goes
 * through `take`, which either settles the promise of a waiting tool call or runs a handler and
 * writes its reply. A turn runs apart from the request that began it: it speaks through `mouth`
 * and closes with a `turn/completed` notification. The conversation, the current turn's controller
 * and the waiting calls are shared module state, so `thread/start` has to come before
 * `turn/start`.
 */
import { readFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { Conversation, type Mouth, type Result } from './conversation.ts';
import { begin, type Message, refuse } from './settings.ts';

// A coding program that speaks JSON-RPC, a message a line, and asks its client for the results of its tools.

const settings = begin('practice-codex %', '0.142.4');
const args = process.argv.slice(2);
if (args[0] !== 'app-server') refuse('only app-server works without a terminal');
const overrides = readOverrides();

/**
 * Goes through the arguments in pairs, from the one after `app-server`. With `--disable x -c
 * model="m"` the first pair is skipped and the second stores `"m"` under `model`, quotes included;
 * `textIn` takes those off later. A repeated key keeps its last value.
 */
function readOverrides(): Map<string, string> {
  const found = new Map<string, string>();
  for (let at = 1; at < args.length; at += 2) {
    const value = args[at + 1];
    if (value === undefined) refuse(`a value is required for '${args[at]}'`);
    if (args[at] === '--disable') continue;
    if (args[at] !== '-c') refuse(`unexpected argument '${args[at]}' found`);
    // Only the first equals sign splits, because a provider's value has more of them inside. An
    // index of 0 would mean a key without a name, and -1 no sign at all; both are refused.
    const equals = value.indexOf('=');
    if (equals < 1) refuse(`invalid override: ${value}`);
    found.set(value.slice(0, equals), value.slice(equals + 1));
  }
  return found;
}

/** The text that a TOML string stands for; its escapes are those of JSON. */
const textIn = (toml = '""'): string => {
  try {
    return JSON.parse(toml);
  } catch {
    return refuse(`invalid string: ${toml}`);
  }
};

/**
 * With `model_provider="p"` this looks up `model_providers.p`. The value stays raw TOML, and the
 * patterns below pick out what they need.
 */
const provider = overrides.get(`model_providers.${textIn(overrides.get('model_provider'))}`) ?? '';
const model = textIn(overrides.get('model'));
if (!/base_url="https?:\/\/[^"]+\/v1"/.test(provider)) refuse('the provider has no base_url');
const [, keyName] = /env_key="([^"]+)"/.exec(provider) ?? [];
if (keyName && !process.env[keyName]) refuse(`Missing environment variable: ${keyName}`);
if (!process.env.CODEX_HOME) refuse('CODEX_HOME is not set');
const catalogue = overrides.get('model_catalog_json');
// Only the first entry of the catalogue is compared with the model. An effort is refused only when
// no catalogue comes with it.
if (catalogue) {
  if (settings.refusesCatalogue) refuse('model_catalog_json: unknown field `slug`');
  const { models } = JSON.parse(readFileSync(textIn(catalogue), 'utf8'));
  if (models[0].slug !== model) refuse(`model_catalog_json: no entry for ${model}`);
} else if (overrides.has('model_reasoning_effort')) {
  refuse('this model takes no effort');
}

const write = (message: Message) =>
  process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
const notify = (method: string, params: Message) => write({ method, params });
const waiting = new Map<number, (result: Result) => void>();
let asked = 0;
let turns = 0;
let turn = new AbortController();
let conversation: Conversation | null = null;

const mouth: Mouth = {
  text: delta => notify('item/agentMessage/delta', { delta }),
  thinking: delta => notify('item/reasoning/textDelta', { delta }),
  raw: line => process.stdout.write(`${line}\n`),
  async answer(_, calls, usage) {
    const last = { inputTokens: usage.input, outputTokens: usage.output };
    notify('thread/tokenUsage/updated', { tokenUsage: { last } });
    const results: Result[] = [];
    // One after the other, as this program does it.
    for (const { id, name, input } of calls) {
      asked += 1;
      const request = asked;
      const result = new Promise<Result>(resolve => {
        // The entry stands in the map before the request is written, since a promise runs its
        // function at once. `take` knows only the number of the request, so the id of the call is
        // put in here.
        waiting.set(request, given => resolve({ ...given, id }));
      });
      write({ id: request, method: 'item/tool/call', params: { callId: id, tool: name, arguments: input } });
      results.push(await result);
      // An interrupt does not cut the wait above short. It is noticed once the client has given
      // its result, and the calls that are left are then not asked for.
      turn.signal.throwIfAborted();
    }
    return results;
  },
};

async function answer(text: string): Promise<void> {
  const id = `turn-${turns}`;
  // Held from the start, because a later `turn/start` puts another controller into `turn`.
  const { signal } = turn;
  try {
    await conversation!.turn(text, mouth, signal);
    notify('turn/completed', { turn: { id, status: 'completed', error: null } });
  } catch (error) {
    // The signal decides, not the kind of error: whatever is thrown after an abort counts as an
    // interruption.
    const status = signal.aborted ? 'interrupted' : 'failed';
    notify('turn/completed', { turn: { id, status, error: { message: (error as Error).message } } });
  }
}

const answers: { [method: string]: (params: Message) => Message } = {
  initialize: ({ clientInfo }) => (clientInfo ? { userAgent: 'practice' } : refuse('no clientInfo')),
  'thread/start': ({ baseInstructions, approvalPolicy, dynamicTools }) => {
    if (approvalPolicy !== 'never') throw new Error('nobody is there to approve');
    for (const { name } of dynamicTools) {
      // Takes 1 to 128 letters, digits, underscores or hyphens. `mcp` and `mcp__x` are refused,
      // while `mcp_x` and `mcpx` pass.
      if (!/^(?!mcp(__|$))[A-Za-z0-9_-]{1,128}$/.test(name)) throw new Error(`invalid tool name: ${name}`);
    }
    conversation = new Conversation(
      baseInstructions,
      dynamicTools.map(({ name, description, inputSchema }: Message) => ({
        ...{ name, description },
        parameters: inputSchema,
      })),
    );
    return { thread: { id: 'thread-1' } };
  },
  'turn/start': ({ threadId, input }) => {
    if (threadId !== 'thread-1') throw new Error(`thread not found: ${threadId}`);
    turns += 1;
    turn = new AbortController();
    // Put off so that `take` writes the reply with the turn's id before the turn sends its first
    // notification.
    setImmediate(answer, input[0].text);
    return { turn: { id: `turn-${turns}` } };
  },
  'turn/interrupt': () => {
    if (!settings.deaf) turn.abort();
    return {};
  },
};

function take({ id, method, params, result }: Message): void {
  // Without a method it is the client's answer to a tool call, and its first content item is the
  // result. An id that nobody waits for is ignored.
  if (!method) {
    const [{ text }] = result.contentItems;
    waiting.get(id)?.({ id: '', content: text, isError: !result.success });
    return;
  }
  // A notification gets no reply and reaches no handler. The comparison is with `undefined`, so an
  // id of 0 still counts as a request.
  if (id === undefined) return;
  try {
    const handler = answers[method];
    if (!handler) throw new Error(`unknown method ${method}`);
    write({ id, result: handler(params) });
  } catch (error) {
    write({ id, error: { code: -32_600, message: (error as Error).message } });
  }
}

// The timer does nothing but keep the process alive, as nothing reads standard input here.
if (settings.silent) setInterval(() => {}, 1_000);
else {
  createInterface({ input: process.stdin })
    .on('line', line => take(JSON.parse(line)))
    .on('close', () => process.exit(0));
}
