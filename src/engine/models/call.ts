import type { ModelProtocol } from '../../shared/messages/fields.ts';
import { ProviderError } from './errors.ts';
import { isContextOverflow } from './failures.ts';
import { postModelStream } from './http/transport.ts';
import { callClaudeCli, warmClaude } from './programs/claude/back-end.ts';
import { callWrappedCli, warmWrapperCli } from './programs/wrapper-calls.ts';
import {
  anthropicRequest,
  namedAnswerLimit,
  withAnswerLimit,
  withoutThinking,
} from './protocols/anthropic.ts';
import { ollamaRequest } from './protocols/ollama.ts';
import { openAiRequest } from './protocols/openai.ts';
import { claudeCliEffort, sendsReasoning, wrapperEffort } from './reasoning.ts';
import type { ModelCallOptions, ModelCallResult, ModelInfo, ModelRequest, ProviderRequest } from './types.ts';

/** Addresses and models that refused the reasoning field, for as long as the engine lives. */
const rejectedReasoning = new Set<string>();
/** The longest answers that addresses and models have said they allow, for just as long. */
const answerLimits = new Map<string, number>();

/** The one way to a model. It fails with a `ProviderError`, or with the error of the model's `getKey`. */
export async function callModel(
  model: ModelInfo,
  request: ModelRequest,
  options: ModelCallOptions = {},
): Promise<ModelCallResult> {
  const { cli, wrapper, side } = model;
  if ((cli || wrapper) && side && !request.tools?.length) return callModel(side, request, options);
  if (cli)
    return callClaudeCli({ launch: cli, effort: claudeCliEffort(request.reasoning) }, request, options);
  if (wrapper) {
    return callWrappedCli({ launch: wrapper, effort: wrapperEffort(request.reasoning) }, request, options);
  }

  const { reasoning, ...plain } = request;
  if (model.protocol === 'anthropic') return callAnthropic(model, plain, options);
  if (!sendsReasoning(reasoning)) return callWithKey(model, plain, options);
  const place = placeOf(model);
  if (rejectedReasoning.has(place)) return callWithKey(model, plain, options);
  try {
    return await callWithKey(model, request, options);
  } catch (error) {
    if (!reasoningRejected(error)) throw error;
  }
  rejectedReasoning.add(place);
  try {
    return await callWithKey(model, plain, options);
  } catch (error) {
    // The same refusal without the field: it was about something else, such as a model named "thinking".
    if (reasoningRejected(error)) rejectedReasoning.delete(place);
    throw error;
  }
}

/** The model where it is served: the same one may be served differently elsewhere. */
function placeOf(model: ModelInfo): string {
  const { url } = buildProviderRequest(model, null, { system: '', messages: [] });
  return `${url}\0${model.remote ?? model.id}`;
}

/** Starts a command-line model's program ahead of its first call. False: there was nothing to start. */
export function warmModel({ cli, wrapper }: ModelInfo, request: ModelRequest): boolean {
  if (!request.tools?.length) return false;
  if (cli) warmClaude({ launch: cli, effort: claudeCliEffort(request.reasoning) }, request);
  if (wrapper) warmWrapperCli({ launch: wrapper, effort: wrapperEffort(request.reasoning) }, request);
  return !!(cli || wrapper);
}

/** Thinking that another service signed would end a conversation that has changed its model. */
async function callAnthropic(
  model: ModelInfo,
  request: ModelRequest,
  options: ModelCallOptions,
): Promise<ModelCallResult> {
  try {
    return await callWithinLimit(model, request, options);
  } catch (error) {
    const refused =
      error instanceof ProviderError && error.status === 400 && /signature/i.test(error.message);
    const unsigned = refused ? withoutThinking(request) : null;
    if (!unsigned) throw error;
    return callWithinLimit(model, unsigned, options);
  }
}

/** This protocol wants a limit with every request, and each model allows another. */
async function callWithinLimit(
  model: ModelInfo,
  request: ModelRequest,
  options: ModelCallOptions,
): Promise<ModelCallResult> {
  const place = placeOf(model);
  const known = withAnswerLimit(request, answerLimits.get(place));
  try {
    return await callWithKey(model, known, options);
  } catch (error) {
    const refused = error instanceof ProviderError && error.status === 400 && !isContextOverflow(error);
    const allowed = refused ? namedAnswerLimit(error.message, known) : undefined;
    if (allowed === undefined) throw error;
    answerLimits.set(place, allowed);
    return callWithKey(model, withAnswerLimit(request, allowed), options);
  }
}

function reasoningRejected(error: unknown): boolean {
  if (!(error instanceof ProviderError) || error.streamed) return false;
  if (error.status !== 400 && error.status !== 422) return false;
  return /think|reasoning/i.test(error.message);
}

/** Calls the model with its key, and once more with a new one when the server refuses that key. */
async function callWithKey(
  model: ModelInfo,
  request: ModelRequest,
  options: ModelCallOptions,
): Promise<ModelCallResult> {
  const key = model.getKey ? await model.getKey() : model.key;
  try {
    return await postModelStream(buildProviderRequest(model, key, request), options);
  } catch (error) {
    if (!(error instanceof ProviderError) || error.status !== 401 || error.streamed) throw error;
    const renewed = await model.renewKey?.(key).catch(() => null);
    if (!renewed || renewed === key) throw error;
    if (!model.getKey) model.key = renewed;
    return postModelStream(buildProviderRequest(model, renewed, request), options);
  }
}

type BuildRequest = (model: ModelInfo, key: string | null, request: ModelRequest) => ProviderRequest;

const requests: { [protocol in ModelProtocol]: BuildRequest } = {
  openai: openAiRequest,
  anthropic: anthropicRequest,
  ollama: ollamaRequest,
};

const buildProviderRequest: BuildRequest = (model, key, request) =>
  requests[model.protocol ?? 'openai'](model, key, request);
