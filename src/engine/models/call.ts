import { messageOf } from '../../shared/errors.ts';
import { CliInterrupted, ProviderError, toProviderError } from './errors.ts';
import { lacksConnection } from './failures.ts';
import { postModelStream } from './http/transport.ts';
import { inUse } from './keys-in-use.ts';
import { callClaudeCli, warmClaude } from './programs/claude/back-end.ts';
import { unlessAborted } from './programs/sessions/session-lives.ts';
import { callWrappedCli, warmWrapperCli } from './programs/wrapper-calls.ts';
import { isThinking } from './protocols/anthropic.ts';
import { protocolOf } from './protocols/protocols.ts';
import { claudeCliEffort, wrapperEffort } from './reasoning.ts';
import { heeded, leftOut } from './refusals/heed.ts';
import { learn, lessonsOf } from './refusals/learnt.ts';
import { type Lessons, lessonOf } from './refusals/lessons.ts';
import { servicePlace } from './refusals/place.ts';
import { RefusedImages, refusedImageNotice } from './refusals/refused-images.ts';
import { PropertyNames } from './refusals/tool-schemas.ts';
import type { ContentBlock, ModelCallOptions, ModelCallResult, ModelInfo, ModelRequest } from './types.ts';

/** Thinking that a service did not sign for the conversation that holds it. */
const strangeThinking = new Map<string, WeakSet<ContentBlock>>();

/** The one way to a model. It fails with a `ProviderError`, or with the error of the model's `getKey`. */
export async function callModel(
  model: ModelInfo,
  request: ModelRequest,
  options: ModelCallOptions = {},
): Promise<ModelCallResult> {
  const { cli, wrapper, side } = model;
  if ((cli || wrapper) && side && !request.tools?.length) return callModel(side, request, options);
  if (!cli && !wrapper) return callService(model, request, options);
  const result = cli
    ? await callClaudeCli({ launch: cli, effort: claudeCliEffort(request.reasoning) }, request, options)
    : await callWrappedCli({ launch: wrapper!, effort: wrapperEffort(request.reasoning) }, request, options);
  options.onUsage?.(result.usage);
  return result;
}

/** Calls a model over HTTP. What it refuses and the request can do without, or differently, is sent again so. */
async function callService(
  model: ModelInfo,
  request: ModelRequest,
  options: ModelCallOptions,
): Promise<ModelCallResult> {
  const protocol = protocolOf(model);
  const { usualLimit } = protocol;
  const place = servicePlace(model);
  const names = new PropertyNames(request.tools ?? []);
  const whole = { ...request, messages: names.out(request.messages) };
  let added: Lessons = {};
  const refused = new RefusedImages(place, options.conversation ?? {});
  if (refused.isAttachedAgain(whole)) options.onNotice?.(refusedImageNotice);
  for (;;) {
    const lessons = { ...lessonsOf(place), ...added };
    const known = refused.without(withoutStrange(whole, place));
    const sent = heeded(known, lessons);
    const { longestAnswer = Number.POSITIVE_INFINITY } = lessons;
    const limited =
      usualLimit === null
        ? sent
        : { ...sent, maxTokens: Math.min(sent.maxTokens || usualLimit, longestAnswer) };
    for (const text of leftOut(known, lessons)) options.onNotice?.(text);
    try {
      const result = await callWithKey(model, limited, options, lessons);
      if (usualLimit === null && limited.maxTokens && isUsedUp(result)) {
        added = { ...added, noLimit: true };
        continue;
      }
      learn(place, added);
      refused.keep();
      return { ...result, blocks: names.back(result.blocks) };
    } catch (error) {
      if (isStrange(error, model) && markStrange(limited, place)) continue;
      if (error instanceof ProviderError && refused.suspect(error, limited.messages)) {
        options.onNotice?.(refusedImageNotice);
        continue;
      }
      const lesson = lessonOf(error, { request: limited, protocol, lessons });
      if (!lesson) throw error;
      added = { ...added, ...lesson };
    }
  }
}

/** The answer's limit went into thinking, which some models do unasked. */
const isUsedUp = ({ blocks, finishReason }: ModelCallResult) =>
  finishReason === 'length' && blocks.every(({ type }) => type === 'thinking');

/** Such thinking would end a conversation that has changed its model, or what came before. */
const isStrange = (error: unknown, model: ModelInfo) =>
  protocolOf(model).signsThinking &&
  error instanceof ProviderError &&
  error.status === 400 &&
  /signature/i.test(error.message);

function withoutStrange(request: ModelRequest, place: string): ModelRequest {
  const strange = strangeThinking.get(place);
  if (!strange) return request;
  const messages = request.messages.map(({ role, content }) => ({
    role,
    content: content.filter(block => !strange.has(block)),
  }));
  return { ...request, messages };
}

/** False when the request held no thinking. */
function markStrange({ messages }: ModelRequest, place: string): boolean {
  const thinking = messages.flatMap(({ content }) => content).filter(({ type }) => isThinking(type));
  const strange = strangeThinking.get(place) ?? new WeakSet();
  for (const block of thinking) strange.add(block);
  strangeThinking.set(place, strange);
  return thinking.length > 0;
}

/** Starts a command-line model's program ahead of its first call. False: there was nothing to start. */
export function warmModel({ cli, wrapper }: ModelInfo, request: ModelRequest): boolean {
  if (!request.tools?.length) return false;
  if (cli) warmClaude({ launch: cli, effort: claudeCliEffort(request.reasoning) }, request);
  if (wrapper) warmWrapperCli({ launch: wrapper, effort: wrapperEffort(request.reasoning) }, request);
  return !!(cli || wrapper);
}

/** Calls the model with its key, and once more with a new one when the server refuses that key. */
async function callWithKey(
  model: ModelInfo,
  request: ModelRequest,
  options: ModelCallOptions,
  lessons: Lessons,
): Promise<ModelCallResult> {
  const { request: build } = protocolOf(model);
  const key = inUse(model.getKey ? await keyFrom(model.getKey(), options) : model.key);
  try {
    return await postModelStream(build(model, key, request, lessons), options);
  } catch (error) {
    if (!(error instanceof ProviderError) || error.status !== 401 || error.streamed) throw error;
    if (!model.renewKey) throw error;
    const renewed = await keyFrom(model.renewKey(key), options).catch(failure => {
      if (failure instanceof ProviderError) throw failure;
      return null;
    });
    if (!renewed || renewed === key) throw error;
    if (!model.getKey) model.key = renewed;
    return postModelStream(build(model, inUse(renewed), request, lessons), options);
  }
}

/** Without a connection there may be no key either. Then nobody has seen the request, and it can be sent again. */
async function keyFrom(asked: Promise<string | null>, { signal }: ModelCallOptions): Promise<string | null> {
  try {
    return await (signal ? unlessAborted(asked, signal) : asked);
  } catch (error) {
    if (error instanceof CliInterrupted) throw toProviderError(error);
    if (!lacksConnection(error)) throw error;
    throw new ProviderError(messageOf(error), { status: null, unsent: true });
  }
}
