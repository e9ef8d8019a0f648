import { randomBytes } from 'node:crypto';
import type { PracticeModel } from '../models.ts';
import type { Refusal } from '../question.ts';
import * as checks from './checks.ts';

/** How a public service differs from the practice model. */
export type Service = {
  /** What it refuses, in the order in which it looks. */
  refuses: checks.Check[];
  /** Under which name thinking goes out in the OpenAI protocol; `reasoning_content` by default. */
  thinking?: 'reasoning' | 'reasoning_details' | 'content';
  /** What a call's id looks like. */
  callId?: () => string;
  /** Several calls come under the same index. */
  oneIndex?: true;
  /** The first call of an answer brings a seal that has to come back. */
  sealsCalls?: true;
  /** Thinking is good for the conversation alone in which it was thought. */
  bindsThinking?: true;
  /** The window has to have room for the longest answer, too. */
  countsAnswer?: true;
  /** Tells what was used without being asked. */
  countsUnasked?: true;
  /** What exceeds the window is cut in silence. */
  cuts?: true;
  /** An error as it comes from there; `usual` is the protocol's own form. */
  error?: (refusal: Refusal, usual: unknown) => unknown;
};

const fixedTemperature = (value: unknown) =>
  `Unsupported value: 'temperature' does not support ${value} with this model. Only the default (1) value is supported.`;

const hex = (length: number) => randomBytes(length).toString('hex').slice(0, length);

const openAi = (...more: checks.Check[]): Service => ({
  refuses: [checks.wholeSchemas, checks.shortIds, ...more],
});
const newerOpenAi = (...more: checks.Check[]) =>
  openAi(checks.otherLimitName, checks.temperature(fixedTemperature), ...more);

const claude = (limit: number, ...more: checks.Check[]): Service => ({
  refuses: [checks.propertyNames, checks.answerLimit(limit), ...more],
  countsAnswer: true,
});
const newerClaude = claude(
  64_000,
  checks.temperature(() => '`temperature` is deprecated for this model.'),
);

const mistral: Service = {
  refuses: [checks.noExtraMembers, checks.nineLetters, checks.answerAfterTools],
  callId: () => hex(9),
  countsUnasked: true,
  error: ({ status, message, code }) =>
    code === 'extra_forbidden'
      ? { detail: [{ type: code, loc: JSON.parse(message), msg: 'Extra inputs are not permitted' }] }
      : {
          object: 'error',
          message,
          type: 'invalid_request_error',
          param: null,
          code: code ?? String(status),
        },
};

const behindLiteLlm = (service: Service, maker: string): Service => ({
  ...service,
  error: ({ status, message }) => {
    const inner = JSON.stringify({ type: 'error', error: { type: 'invalid_request_error', message } });
    const text = `litellm.BadRequestError: ${maker}Exception - ${inner}. Received Model Group=practice`;
    return { error: { message: text, type: null, param: null, code: String(status) } };
  },
});

const services: { [model: string]: Service } = {
  'claude-opus-4.7': newerClaude,
  'claude-opus-5.1': { ...newerClaude, bindsThinking: true },
  'claude-haiku-4.5': claude(32_000),
  'gpt-5.6': newerOpenAi(checks.noEffortWithTools(true)),
  'gpt-5.4': newerOpenAi(checks.noEffortWithTools(false)),
  'gpt-5': newerOpenAi(checks.efforts('minimal', 'low', 'medium', 'high')),
  'gpt-5.6-codex': openAi(checks.responsesOnly),
  'gpt-4.1': openAi(),
  'deepseek-v4': { refuses: [checks.noImages, checks.noEmptyAnswers, checks.ownThinking] },
  'kimi-k2.5': {
    refuses: [
      checks.temperature(() => 'invalid temperature: only 1 is allowed for this model'),
      checks.thinkingWithCalls,
    ],
  },
  'gemini-3-pro': {
    refuses: [checks.sealedCalls],
    oneIndex: true,
    sealsCalls: true,
    error: ({ status, message }) => [{ error: { code: status, message, status: 'INVALID_ARGUMENT' } }],
  },
  'openrouter/gemini-3-pro': {
    refuses: [checks.sealedDetails],
    thinking: 'reasoning_details',
    error: ({ status, message }) => {
      const raw = JSON.stringify({ error: { code: status, message, status: 'INVALID_ARGUMENT' } });
      return {
        error: {
          message: 'Provider returned error',
          code: status,
          metadata: { raw, provider_name: 'Google' },
        },
      };
    },
  },
  'groq/gpt-oss-120b': { refuses: [checks.noOtherThinking], thinking: 'reasoning' },
  'mistral-large': mistral,
  'magistral-medium': { ...mistral, thinking: 'content' },
  'vllm/mistral-small': { refuses: [checks.turnsAlternate(400)] },
  'vllm/no-tool-parser': { refuses: [checks.noToolParser] },
  'llama.cpp/mistral-small': { refuses: [checks.turnsAlternate(500)] },
  'litellm/claude-opus-4.7': behindLiteLlm(newerClaude, 'Anthropic'),
  'litellm/gemini-3-pro': behindLiteLlm(
    {
      refuses: [checks.wholeIds],
      callId: () => {
        const id = `call_${hex(28)}`;
        return `${id}__thought__${checks.longSealOf(id)}`;
      },
    },
    'VertexAI',
  ),
  'deepseek-r1:14b': { refuses: [checks.noTools] },
  'qwen3:8b': { refuses: [], cuts: true },
};

/** Models that refuse what the service of that name refuses. */
export const strictModels: PracticeModel[] = Object.entries(services).map(([id, service]) => ({
  id,
  title: id,
  window: service.cuts ? 4_096 : 200_000,
  vision: !service.refuses.includes(checks.noImages),
  reasons: true,
  service,
}));
