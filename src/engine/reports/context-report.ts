import type { ContextReport } from '../../shared/messages/views.ts';
import type { PlatformKind } from '../../shared/paths.ts';
import { compactionPlan } from '../context/compaction-plan.ts';
import { contextTokensInSlices } from '../context/request-messages.ts';
import type { ModelCatalog } from '../models/catalog/model-catalog.ts';
import type { ModelInfo } from '../models/types.ts';
import { modelCost } from '../models/usage.ts';
import type { SessionState, SessionTotals } from '../sessions/state.ts';
import { pickModel } from '../settings/engine-settings.ts';
import { folderFacts } from './folder-facts.ts';

export type ContextSources = { dataDir: string; platform: PlatformKind; models: ModelCatalog };

export async function contextReport(deps: ContextSources, session: SessionState): Promise<ContextReport> {
  const { meta, total } = session;
  const { settings } = deps.models.settings(meta.cwd);
  const model = pickModel(settings, meta.model);
  const { instructions, digests } = await folderFacts(meta.cwd, deps);
  const { contextWindow: window = null, windowSource = null } = model ?? {};
  return {
    model: model?.id ?? (meta.model || null),
    window,
    windowSource: window === null ? null : windowSource,
    contextTokens: await contextTokensInSlices(session, model),
    instructions: {
      count: instructions.length,
      bytes: instructions.reduce((sum, { bytes }) => sum + bytes, 0),
    },
    memory: { enabled: settings.autoMemory, count: digests },
    plan: compactionPlan(session, settings, model),
    input: total.input,
    output: total.output,
    ...costOf(model, total),
    own: model?.own ?? false,
  };
}

function costOf(model: ModelInfo | null, total: SessionTotals): Pick<ContextReport, 'cost' | 'reported'> {
  if (model?.cli) return { cost: total.reported, reported: true };
  const priced = model?.priceIn || model?.priceOut;
  return { cost: model && priced ? modelCost(model, total) : null, reported: false };
}
