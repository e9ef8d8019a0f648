import { callModel } from './call.ts';
import type { ModelCallOptions, ModelCallResult, ModelInfo, ModelRequest } from './types.ts';

/** Asks a model, for everybody who does: runs, summaries, the classifier, side questions. */
export type AskModel = (
  model: ModelInfo,
  request: ModelRequest,
  options?: Omit<ModelCallOptions, 'userAgent' | 'fetchImpl'>,
) => Promise<ModelCallResult>;

export function modelAsker(appVersion: string, fetchImpl?: typeof fetch): AskModel {
  const always = { userAgent: `oru-windows/${appVersion}`, ...(fetchImpl ? { fetchImpl } : {}) };
  return (model, request, options = {}) => callModel(model, request, { ...options, ...always });
}
