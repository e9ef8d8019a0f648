import { breather } from '../../../node/breather.ts';
import { permissionModes } from '../../../shared/messages/fields.ts';
import type { CompactionPlan } from '../../../shared/messages/run-events.ts';
import type { SessionView } from '../../../shared/messages/views.ts';
import type { ModelInfo } from '../../models/types.ts';
import { knownPersona } from '../../personas/catalogue.ts';
import { type EngineSettings, pickModel } from '../../settings/engine-settings.ts';
import type { ToolDefinition } from '../../tools/types.ts';
import type { SessionState } from '../state.ts';
import type { TranscriptRecord } from '../transcript/records.ts';
import { notHeld, personaOf } from '../transcript/transcript.ts';
import { neverRead } from '../withdraw.ts';
import { toolSummary, ViewItems } from './view-items.ts';

/** What a view tells besides the transcript. */
export type ViewSources = {
  settings: (folder: string | null) => { settings: EngineSettings; problems: string[] };
  /** The tools of a folder, asked for their summaries of old calls. */
  tools: (folder: string) => ToolDefinition[];
  plan: (session: SessionState, settings: EngineSettings, model: ModelInfo | null) => CompactionPlan;
  contextTokens: (session: SessionState, model: ModelInfo | null) => Promise<number>;
};

/**
 * A session as the page draws it. In small steps: a long conversation must not hold up the answers of others.
 * `goesOn`: its last run may still be at work, here or in another window.
 */
export async function sessionView(
  state: SessionState,
  records: TranscriptRecord[],
  goesOn: boolean,
  sources: ViewSources,
): Promise<SessionView> {
  const { meta, total } = state;
  const drawn = new ViewItems(summarizer(sources.tools(meta.cwd)), meta.cwd, meta.id);
  const breathe = breather();
  // In another window, what was left may still wait for its service.
  const unsent = neverRead(records, goesOn ? [] : state.leftWaiting);
  for (const record of records) {
    drawn.add(record, unsent.has(record.uuid));
    await breathe();
  }
  if (!goesOn) drawn.cutOff();
  const gone = notHeld(records);
  for (const item of drawn.items) if (item.kind === 'user' && gone.has(item.id!)) delete item.id;
  const { settings } = sources.settings(meta.cwd);
  return {
    id: meta.id,
    cwd: meta.cwd,
    model: meta.model,
    ...(meta.model_service ? { service: meta.model_service } : {}),
    mode: permissionModes.includes(meta.permission_mode) ? meta.permission_mode : 'default',
    items: drawn.items,
    ...total,
    contextTokens: await sources.contextTokens(state, null),
    compact: sources.plan(state, settings, pickModel(settings, meta.model)),
    yoloBlocked: settings.bypassDisabled,
    persona: knownPersona(personaOf(records)),
  };
}

/** Old calls are summed up by their tools, as far as these are still there. */
function summarizer(tools: ToolDefinition[]): typeof toolSummary {
  const byName = new Map(tools.map(tool => [tool.name, tool]));
  return (name, input) => {
    try {
      return byName.get(name)?.summary(input) ?? toolSummary(name, input);
    } catch {
      return toolSummary(name, input);
    }
  };
}
