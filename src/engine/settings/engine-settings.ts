import type { PermissionMode } from '../../shared/messages/fields.ts';
import type { PermissionRules } from '../../shared/messages/views.ts';
import type { ModelInfo, ReasoningSetting } from '../models/types.ts';

export type { PermissionRules };
export type AutoCompactSettings = { enabled: boolean; threshold: number; tokens?: number };

export const hookEvents = [
  'PreToolUse',
  'PostToolUse',
  'UserPromptSubmit',
  'Notification',
  'Stop',
  'SubagentStop',
  'SessionStart',
  'PreCompact',
] as const;
export type HookEvent = (typeof hookEvents)[number];
export type HookEntry = { matcher: string; command: string };
export type HooksConfig = { [event in HookEvent]?: HookEntry[] };

export type GoalOptions = {
  tokenBudget: number;
  turnBudget: number;
  verifierModel: string | null;
  activeTimeMinutes: number;
  checkpointTimeoutSeconds: number;
};

/** The merged settings of one folder, every value checked and every bad one replaced by its default. */
export type EngineSettings = {
  models: ModelInfo[];
  modelErrors: string[];
  /** The account has models that cannot be read now. */
  modelsAway?: boolean;
  model?: string;
  permissionMode: PermissionMode;
  permissions: PermissionRules;
  autoCompact: AutoCompactSettings;
  maxTurns?: number;
  classifierModel: string | null;
  autoMemory: boolean;
  hooks: HooksConfig;
  hooksError: string | null;
  managedHooksOnly: boolean;
  bypassDisabled: boolean;
  goal: GoalOptions;
  promptSuggestion: boolean;
  awaySummary: boolean;
  reasoning: ReasoningSetting;
  lsp?: unknown;
  lspError: string | null;
  webSearch?: unknown;
};

/**
 * The model with this id, else the one the settings name, else the first. While the account's models are away none takes
 * the place of one that may be among them: what was written for one service would go to another.
 */
export function pickModel(
  { models, model, modelsAway }: Pick<EngineSettings, 'models' | 'model' | 'modelsAway'>,
  id?: string | null,
): ModelInfo | null {
  const named = (wanted: string) => models.find(candidate => candidate.id === wanted);
  if (id && modelsAway) return named(id) ?? null;
  return (id && named(id)) || (model && named(model)) || models[0] || null;
}
