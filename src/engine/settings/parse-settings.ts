/*
 * Turns merged settings into the engine's own shape, filling in a default or an empty value where
 * an entry is missing or of the wrong type. settingsThatHold narrows the merge when a file could
 * not be read, and parseEngineSettings then lays the parsed fields over engineSettingsDefaults.
 * What the hooks and lsp parsers throw becomes text in hooksError and lspError. The models,
 * modelErrors and unread fields keep their defaults here.
 */
import type { Settings } from '../../node/settings/guarded-settings.ts';
import type { LayeredConfig } from '../../node/settings/layers.ts';
import { permissionListsOf } from '../../node/settings/permission-lists.ts';
import { oneOf } from '../../shared/checks.ts';
import { turnLimit } from '../../shared/settings/limits.ts';
import { isBypassDisabled, isStricterMode, normalizeStartMode } from '../../shared/settings/modes.ts';
import { goalDefaults, parseGoalOptions } from '../goals/options.ts';
import { parseHooksConfig } from '../hooks/config.ts';
import { parseLspSettings } from '../lsp/settings.ts';
import { effortLevels, type ReasoningSetting } from '../models/types.ts';
import type { AutoCompactSettings, EngineSettings } from './engine-settings.ts';

/** What holds when no settings file says anything. */
export function engineSettingsDefaults(): EngineSettings {
  // Built anew on each call, with goal copied, so callers share neither the lists nor goalDefaults
  // itself.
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
    unread: null,
    managedHooksOnly: false,
    bypassDisabled: false,
    goal: { ...goalDefaults },
    promptSuggestion: true,
    awaySummary: true,
    reasoning: { off: false, effort: null },
    lspError: null,
  };
}

/** The merged settings. What the user may have switched off in a file that cannot be read is off. */
export function settingsThatHold({ merged, unread }: Pick<LayeredConfig, 'merged' | 'unread'>): Settings {
  if (unread === null) return merged;
  // The overrides stand after the spread so that they win over the merged values. A mode stricter
  // than default is kept, and every other one becomes default. From ui only awaySummary is
  // replaced; its other entries stay.
  return {
    ...merged,
    permissionMode: isStricterMode(merged.permissionMode, 'default') ? merged.permissionMode : 'default',
    auto_memory: { enabled: false },
    ui: { ...merged.ui, awaySummary: false },
  };
}

/** The merged settings, checked. The models are added by whoever knows the account. */
export function parseEngineSettings(settings: Settings): EngineSettings {
  const defaults = engineSettingsDefaults();
  const { model, ui, lsp, web_search: webSearch } = settings;
  const maxTurns = turnLimit(settings.maxTurns);
  const classifier = settings.auto_permission?.model;
  // A throw here costs only the hooks: they become an empty object, the message goes to
  // hooksError, and the other fields are still parsed.
  const hooks = attempt(() => parseHooksConfig(settings.hooks));
  // Later keys replace the defaults spread first. For model, maxTurns, lsp and webSearch the key
  // is left out altogether when there is nothing to hold. A classifier name of only spaces trims
  // to nothing and becomes null.
  return {
    ...defaults,
    ...(typeof model === 'string' ? { model } : {}),
    permissionMode: normalizeStartMode(settings.permissionMode),
    permissions: permissionListsOf(settings),
    autoCompact: parseAutoCompact(settings.autoCompact, defaults.autoCompact),
    ...(maxTurns > 0 ? { maxTurns } : {}),
    classifierModel: typeof classifier === 'string' ? classifier.trim() || null : null,
    autoMemory: settings.auto_memory?.enabled !== false,
    hooks: hooks.result ?? {},
    hooksError: hooks.error,
    managedHooksOnly: settings.allowManagedHooksOnly === true,
    bypassDisabled: isBypassDisabled(settings),
    goal: parseGoalOptions(settings.goal),
    promptSuggestion: ui?.promptSuggestion !== false,
    awaySummary: ui?.awaySummary !== false,
    reasoning: parseReasoning(settings.thinking),
    ...(lsp === undefined ? {} : { lsp }),
    lspError: attempt(() => parseLspSettings(lsp)).error,
    ...(webSearch === undefined ? {} : { webSearch }),
  };
}

const isEffort = oneOf(...effortLevels);

function parseReasoning(given: Settings['thinking']): ReasoningSetting {
  const { enabled, effort } = given ?? {};
  // Only an explicit false turns reasoning off; a missing or odd value leaves it on. An effort
  // outside effortLevels becomes null.
  return { off: enabled === false, effort: isEffort(effort) ? effort : null };
}

function parseAutoCompact(
  given: Settings['autoCompact'],
  defaults: AutoCompactSettings,
): AutoCompactSettings {
  const { enabled, threshold, tokens } = given ?? {};
  // Each field falls back by itself. A threshold is a share above 0 and up to 1: 0.9 and 1 are
  // kept, while 0 or 85 gives the default of 0.85.
  return {
    enabled: typeof enabled === 'boolean' ? enabled : defaults.enabled,
    threshold: isPositive(threshold) && threshold <= 1 ? threshold : defaults.threshold,
    ...(isPositive(tokens) ? { tokens } : {}),
  };
}

const isPositive = (value: unknown): value is number => typeof value === 'number' && value > 0;

/**
 * The parser has to be synchronous, since a promise that rejects later would not be caught here.
 */
function attempt<T>(parse: () => T): { result: T | null; error: string | null } {
  try {
    return { result: parse(), error: null };
  } catch (error) {
    return { result: null, error: (error as Error).message };
  }
}
