import { callModel } from './call.ts';
import type { ModelCallOptions, ModelCallResult, ModelInfo, ModelRequest } from './types.ts';

/** One call of a model, for whoever has a question to one. It fails as `callModel` does. */
export type AskModel = (
  model: ModelInfo,
  request: ModelRequest,
  options?: Omit<ModelCallOptions, 'userAgent' | 'fetchImpl'>,
) => Promise<ModelCallResult>;

/** Made once, with what is the same for every call. */
export function modelAsker(deps: { appVersion: string; modelFetch?: typeof fetch }): AskModel {
  const always = { userAgent: `oru-windows/${deps.appVersion}`, fetchImpl: deps.modelFetch };
  return (model, request, options) => callModel(model, request, { ...options, ...always });
}
