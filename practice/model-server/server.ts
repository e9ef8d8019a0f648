import {
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type RequestListener,
  type ServerResponse,
} from 'node:http';
import { isRecord } from '../../src/shared/checks.ts';
import { readBody, serveAgain } from '../serve.ts';
import { Outlet, sendJson } from './http.ts';
import { type PracticeModel, practiceModels } from './models.ts';
import { play } from './play.ts';
import { anthropic } from './protocols/anthropic.ts';
import { ollama } from './protocols/ollama.ts';
import { openAi } from './protocols/openai.ts';
import type { Protocol } from './protocols/protocol.ts';
import { questionTokens, Refusal } from './question.ts';
import { type QuestionKind, questionKind } from './says/answers.ts';
import { type ScriptedPlot, Scripts } from './scripts.ts';
import { strictModels } from './services/services.ts';

export type ModelServerOptions = {
  /** Another one when it is taken. */
  port?: number;
  /** Sends answers as fast as they can be read; scripted waits stay. */
  instant?: boolean;
  /** Tokens a request may hold, whatever the model. */
  window?: number;
  /** The only key that is accepted; without it any will do. */
  key?: string;
  /** Its lists of models name those, too, that are as strict as a public service. They answer in any case. */
  listAll?: boolean;
};

export type ReceivedRequest = {
  method: string;
  path: string;
  headers: IncomingHttpHeaders;
  // biome-ignore lint/suspicious/noExplicitAny: tests look into the bodies of every protocol.
  body: any;
  /** What a model call was for; null for every other request. */
  kind: QuestionKind | null;
};

export type ModelServer = {
  url: string;
  /** All that came in, oldest first, refused requests too; the oldest go once there are 50 million characters. */
  requests: ReceivedRequest[];
  /** Queues answers: each question of the kind takes one, before anything else is tried. */
  script(plot: ScriptedPlot, kind?: QuestionKind): void;
  close(): Promise<void>;
};

const rememberedCharacters = 50_000_000;

/** Two services share the address of their model list; only one of them asks for a version. */
function protocolOf(path: string, headers: IncomingHttpHeaders): Protocol {
  if (path.startsWith('/api/')) return ollama;
  return path === '/v1/messages' || headers['anthropic-version'] ? anthropic : openAi;
}

export async function startModelServer(options: ModelServerOptions = {}): Promise<ModelServer> {
  const { port = 0, instant = false, window, key, listAll = false } = options;
  const models = [...practiceModels, ...strictModels].map(model => ({
    ...model,
    window: window ?? model.window,
  }));
  const listed = listAll ? models : models.filter(({ service }) => !service);
  const requests: ReceivedRequest[] = [];
  const scripts = new Scripts();
  const loaded = new Map<string, PracticeModel>();
  const sizes: number[] = [];

  /** Someone may talk to this server all day, and every request holds the whole conversation. */
  const remember = (came: ReceivedRequest, size: number) => {
    requests.push(came);
    sizes.push(size);
    while (sizes.length > 1 && sizes.reduce((sum, one) => sum + one) > rememberedCharacters) {
      requests.shift();
      sizes.shift();
    }
  };

  const checkKey = (protocol: Protocol, headers: IncomingHttpHeaders) => {
    const given = protocol.key(headers);
    if (key === undefined ? given || !protocol.keyNeeded : given === key) return;
    throw new Refusal(401, given ? 'invalid API key' : 'an API key is required');
  };

  async function answer(protocol: Protocol, came: ReceivedRequest, text: string, response: ServerResponse) {
    checkKey(protocol, came.headers);
    const body = isRecord(came.body) ? came.body : {};
    if (came.method !== 'POST' || !protocol.calls.includes(came.path)) {
      const offered = came.method === 'GET' ? listed : models;
      const list = protocol.models(`${came.method} ${came.path}`, body, offered, loaded);
      if (list === undefined) throw new Refusal(404, `${came.method} ${came.path} is not served here`);
      return sendJson(response, 200, list);
    }
    let question = protocol.read(body, models, came.headers);
    const { model } = question;
    came.kind = questionKind(question);
    for (const check of model.service?.refuses ?? []) check(body);
    loaded.set(model.id, model);
    const tokens = questionTokens(question);
    if (tokens > model.window) {
      if (!model.service?.cuts) throw protocol.tooLong(tokens, model.window);
      question = { model, system: '', tools: [], messages: question.messages.slice(-1) };
    }
    if (model.service?.countsAnswer && tokens + Number(body.max_tokens) > model.window) {
      const sum = `${tokens} + ${body.max_tokens} > ${model.window}`;
      throw new Refusal(400, `input length and \`max_tokens\` exceed context limit: ${sum}`);
    }
    const chosen = scripts.answer(question, came.kind, text);
    await play(chosen, protocol.wire(question, body, tokens), new Outlet(response, instant), tokens);
  }

  async function handle(request: IncomingMessage, response: ServerResponse) {
    const { method = 'GET', headers } = request;
    const [path = '/', query = ''] = (request.url ?? '/').split('?');
    const text = await readBody(request);
    const asked = method === 'GET' ? Object.fromEntries(new URLSearchParams(query)) : parseJson(text);
    const came: ReceivedRequest = { method, path, headers, body: asked, kind: null };
    remember(came, text.length);
    if (path === '/') return sendJson(response, 200, { service: 'practice model server' });
    const protocol = protocolOf(path, headers);
    try {
      await answer(protocol, came, text, response);
    } catch (error) {
      if (response.headersSent || response.destroyed) throw error;
      const refusal = error instanceof Refusal ? error : new Refusal(500, String(error));
      const wait =
        refusal.retryAfter === undefined ? undefined : { 'retry-after': String(refusal.retryAfter) };
      const usual = protocol.error(refusal);
      const model = isRecord(came.body) && strictModels.find(({ id }) => id === came.body.model);
      const { error: formed } = (model || undefined)?.service ?? {};
      sendJson(response, refusal.status, formed ? formed(refusal, usual) : usual, wait);
    }
  }

  const listener: RequestListener = (request, response) => {
    handle(request, response).catch(error => {
      // A client that hangs up is no fault; anything else is one of ours.
      const hungUp = response.destroyed || ['EPIPE', 'ECONNRESET'].includes(error.code);
      if (!hungUp) console.error('practice model server:', error);
      response.destroy();
    });
  };
  const { port: given, close } = await serveAgain(() => createServer(listener), port);
  return {
    url: `http://127.0.0.1:${given}`,
    requests,
    script: (plot, kind = 'turn') => scripts.add(plot, kind),
    close,
  };
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
