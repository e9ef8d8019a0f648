import type { ModelProtocol } from '../../../shared/messages/fields.ts';
import type { Lessons } from '../refusals/lessons.ts';
import type { ModelInfo, ModelRequest, ProviderRequest } from '../types.ts';
import { anthropic } from './anthropic.ts';
import type { ModelList } from './model-lists.ts';
import { ollama } from './ollama.ts';
import { openAi } from './openai.ts';

/** What others have to know of a protocol. Whoever asks for `ollama` by name is about what only its servers do. */
export type Protocol = {
  /** Fails with a `ProviderError` of status 400, as a service would, for pictures or tools that it has no form for. */
  request: (model: ModelInfo, key: string | null, request: ModelRequest, lessons: Lessons) => ProviderRequest;
  list: ModelList;
  /** A server may have models and list none: the user then names one. */
  listMayBeEmpty: boolean;
  /** Where a model is that has no address of its own; null when that may be anywhere. */
  usualAddress: string | null;
  /** Of an answer for which nobody has named a limit; null when a request may go without. */
  usualLimit: number | null;
  /** A request can say how much the model is to think. */
  takesEffort: boolean;
  /** Thinking goes back with a signature, which the service may refuse when the conversation has changed. */
  signsThinking: boolean;
};

export const protocols: { readonly [name in ModelProtocol]: Protocol } = {
  openai: openAi,
  anthropic,
  ollama,
};

export const protocolOf = ({ protocol = 'openai' }: Pick<ModelInfo, 'protocol'>): Protocol =>
  protocols[protocol];
