import { permissionListsOf } from '../../node/settings/permission-lists.ts';
import { getKeyPath } from '../../node/settings/records.ts';
import { isRecord, oneOf, type PlainRecord } from '../../shared/checks.ts';
import { isBypassDisabled, normalizeStartMode } from '../../shared/settings/modes.ts';
import { goalDefaults, parseGoalOptions } from '../goals/options.ts';
import { parseHooksConfig } from '../hooks/config.ts';
import { parseLspSettings } from '../lsp/settings.ts';
import { effortLevels, type ReasoningSetting } from '../models/types.ts';
import type { AutoCompactSettings, EngineSettings } from './engine-settings.ts';

/** What holds when no settings file says anything. */
export function engineSettingsDefaults(): EngineSettings {
  return {
    models: [],
    modelErrors: [],
    permissionMode: 'auto',
    permissions: { allow: [], ask: [], deny: [] },
    autoCompact: { enabled: true, threshold: 0.85 },
    classifierModel: null,
    autoMemory: true,
    hooks: {},
    hooksError: null,
    managedHooksOnly: false,
    bypassDisabled: false,
    goal: { ...goalDefaults },
    promptSuggestion: true,
    awaySummary: true,
    reasoning: { off: false, effort: null },
    lspError: null,
  };
}

/** The merged settings, checked. The models are added by whoever knows the account. */
export function parseEngineSettings(value: unknown): EngineSettings {
  const defaults = engineSettingsDefaults();
  if (!isRecord(value)) return defaults;
  const at = (...path: string[]) => getKeyPath(path, value);
  const { model, maxTurns } = value;
  const classifier = at('auto_permission', 'model');
  const hooks = attempt(() => parseHooksConfig(value.hooks));
  return {
    ...defaults,
    ...(typeof model === 'string' ? { model } : {}),
    permissionMode: normalizeStartMode(value.permissionMode),
    permissions: permissionListsOf(value),
    autoCompact: parseAutoCompact(value.autoCompact, defaults.autoCompact),
    ...(Number.isInteger(maxTurns) && Number(maxTurns) >= 1 ? { maxTurns: Number(maxTurns) } : {}),
    classifierModel: typeof classifier === 'string' ? classifier.trim() || null : null,
    autoMemory: at('auto_memory', 'enabled') !== false,
    hooks: hooks.result ?? {},
    hooksError: hooks.error,
    managedHooksOnly: value.allowManagedHooksOnly === true,
    bypassDisabled: isBypassDisabled(value),
    goal: parseGoalOptions(value.goal),
    promptSuggestion: at('ui', 'promptSuggestion') !== false,
    awaySummary: at('ui', 'awaySummary') !== false,
    reasoning: parseReasoning(value.thinking),
    ...present(value, 'lsp', 'lsp'),
    lspError: attempt(() => parseLspSettings(value.lsp)).error,
    ...present(value, 'web_search', 'webSearch'),
  };
}

const isEffort = oneOf(...effortLevels);

function parseReasoning(value: unknown): ReasoningSetting {
  const { enabled, effort }: PlainRecord = isRecord(value) ? value : {};
  return { off: enabled === false, effort: isEffort(effort) ? effort : null };
}

function parseAutoCompact(value: unknown, defaults: AutoCompactSettings): AutoCompactSettings {
  const { enabled, threshold, tokens }: PlainRecord = isRecord(value) ? value : {};
  return {
    enabled: typeof enabled === 'boolean' ? enabled : defaults.enabled,
    threshold: isPositive(threshold) && threshold <= 1 ? threshold : defaults.threshold,
    ...(isPositive(tokens) ? { tokens } : {}),
  };
}

const isPositive = (value: unknown): value is number => typeof value === 'number' && value > 0;

/** A value that its own tool will read, passed on as it stands. */
function present(settings: PlainRecord, key: string, member: 'lsp' | 'webSearch'): Partial<EngineSettings> {
  return settings[key] === undefined ? {} : { [member]: settings[key] };
}

function attempt<T>(parse: () => T): { result: T | null; error: string | null } {
  try {
    return { result: parse(), error: null };
  } catch (error) {
    return { result: null, error: (error as Error).message };
  }
}
