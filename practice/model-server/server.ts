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

export type ModelServerOptions = {
  /** Another one when it is taken. */
  port?: number;
  /** Sends answers as fast as they can be read; scripted waits stay. */
  instant?: boolean;
  /** Tokens a request may hold, whatever the model. */
  window?: number;
  /** The only key that is accepted; without it any will do. */
  key?: string;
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
  const { port = 0, instant = false, window, key } = options;
  const models = practiceModels.map(model => ({ ...model, window: window ?? model.window }));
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
      const list = protocol.models(`${came.method} ${came.path}`, body, models, [...loaded.values()]);
      if (list === undefined) throw new Refusal(404, `${came.method} ${came.path} is not served here`);
      return sendJson(response, 200, list);
    }
    const question = protocol.read(body, models, came.headers);
    came.kind = questionKind(question);
    loaded.set(question.model.id, question.model);
    const tokens = questionTokens(question);
    if (tokens > question.model.window) throw protocol.tooLong(tokens, question.model.window);
    const chosen = scripts.answer(question, came.kind, text);
    await play(chosen, protocol.wire(question, body, tokens), new Outlet(response, instant), tokens);
  }

  async function handle(request: IncomingMessage, response: ServerResponse) {
    const { method = 'GET', headers } = request;
    const [path = '/'] = (request.url ?? '/').split('?');
    const text = await readBody(request);
    const came: ReceivedRequest = { method, path, headers, body: parseJson(text), kind: null };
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
      sendJson(response, refusal.status, protocol.error(refusal), wait);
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
