import type { Settings } from '../../node/settings/guarded-settings.ts';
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
export type HookEntry = {
  matcher: string;
  command: string;
  /** Of a folder's own hook: what its command names there, and had when it last ran. */
  files?: string[];
};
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
  /** There are more models, of the account or the user's own, that cannot be read now. */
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
  /** The user's settings file that cannot be read: nothing runs, since nobody knows what it forbids. */
  unread: string | null;
  managedHooksOnly: boolean;
  bypassDisabled: boolean;
  goal: GoalOptions;
  promptSuggestion: boolean;
  awaySummary: boolean;
  reasoning: ReasoningSetting;
  lsp?: unknown;
  lspError: string | null;
  webSearch?: Settings['web_search'];
};

/** Why neither a run nor a compaction begins with these settings; null when it may. */
export const settingsRefusal = ({
  unread,
  hooksError,
}: Pick<EngineSettings, 'unread' | 'hooksError'>): string | null =>
  unread
    ? `설정 파일을 읽을 수 없어 무엇을 막아 두었는지 모릅니다. 고칠 때까지 아무것도 실행하지 않습니다: ${unread}`
    : hooksError && `hooks 설정이 잘못되어 실행하지 않았습니다: ${hooksError}`;

/**
 * The model with this id, else the one the settings name, else the first. While some are away none takes the place of
 * one that may be among them: what was written for one service would go to another.
 */
export function pickModel(
  { models, model, modelsAway, unread }: Pick<EngineSettings, 'models' | 'model' | 'modelsAway' | 'unread'>,
  id?: string | null,
): ModelInfo | null {
  // The file that cannot be read may name the one that the user has chosen.
  if (!id && unread) return null;
  const named = (wanted: string) => models.find(candidate => candidate.id === wanted);
  if (id && modelsAway) return named(id) ?? null;
  return (id && named(id)) || (model && named(model)) || models[0] || null;
}

/** Why there was none, when it is only that the account's models are away; null otherwise. */
export const awayModelText = (
  { models, modelsAway }: Pick<EngineSettings, 'models' | 'modelsAway'>,
  id: string | null | undefined,
): string | null =>
  id && modelsAway && models.length > 0
    ? `로그인한 계정의 모델 목록을 아직 읽지 못해 ${id} 모델을 쓸 수 없습니다. 잠시 뒤 다시 하거나 다른 모델을 고르세요`
    : null;
