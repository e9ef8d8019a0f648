import { isNews, noteRan, type RanHook } from '../../node/settings/agreements.ts';
import { removeLeftSettings } from '../../node/settings/files.ts';
import { type GuardedEntry, unagreedText } from '../../node/settings/guarded-settings.ts';
import { loadLayeredConfig } from '../../node/settings/layers.ts';
import { managedSettingsPath, settingsFile } from '../../node/settings/paths.ts';
import { platformKind } from '../../shared/paths.ts';
import type { EngineDeps } from '../deps.ts';
import { folderGuards, newHookWaits, withGuards } from '../hooks/folder-guards.ts';
import type { ModelInfo } from '../models/types.ts';
import type { EngineSettings } from './engine-settings.ts';
import { parseEngineSettings, settingsThatHold } from './parse-settings.ts';

export type FolderSettingsDeps = Pick<EngineDeps, 'dataDir' | 'platform' | 'env' | 'managedFile'> & {
  /** The models that may be called from a folder, the one to begin with, and what is wrong with the others. */
  models: (folder: string | null) => {
    models: ModelInfo[];
    defaultModel: string | null;
    problems: string[];
    away: boolean;
  };
  /** Someone at a paired device has a hand in this engine. */
  remoteGuard?: () => boolean;
};

/** Which settings hold for a folder. They are read anew for every question. */
export class FolderSettings {
  readonly userFile: string;
  /** The administrator's settings; null when there is no such layer. */
  readonly managedFile: string | null;
  private readonly deps: FolderSettingsDeps;
  /** As the last reading found them, by folder. */
  private readonly problems = new Map<string | null, string[]>();
  private readonly unagreed = new Map<string | null, GuardedEntry[]>();
  private readonly guards = new Map<string | null, RanHook[]>();
  private readonly told = new Map<string, string[]>();

  constructor(deps: FolderSettingsDeps) {
    this.deps = deps;
    this.userFile = settingsFile(deps.dataDir);
    const { platform = platformKind(), env = process.env } = deps;
    this.managedFile = deps.managedFile === undefined ? managedSettingsPath(platform, env) : deps.managedFile;
    removeLeftSettings(deps.dataDir);
  }

  /** The settings with the models that may be called; `problems` tells what was left out. */
  of(folder: string | null): { settings: EngineSettings; problems: string[] } {
    const config = loadLayeredConfig(this.userFile, folder, this.managedFile);
    const { problems, unagreed, unread } = config;
    this.problems.set(folder, problems);
    this.unagreed.set(folder, unagreed);
    const { model: wanted, ...parsed } = parseEngineSettings(settingsThatHold(config));
    const guarded = folder !== null && !parsed.managedHooksOnly && parsed.hooksError === null;
    const guards = guarded ? folderGuards(this.deps.dataDir, folder, config) : [];
    this.guards.set(folder, guards);
    const { models, defaultModel, problems: modelProblems, away } = this.deps.models(folder);
    const model = [wanted, defaultModel].find(id => models.some(offered => offered.id === id));
    const settings: EngineSettings = {
      ...parsed,
      unread,
      hooks: withGuards(parsed.hooks, guards),
      models,
      modelErrors: modelProblems.map(problem => `모델 표: ${problem}`),
      ...(model ? { model } : {}),
      ...(away || unread !== null ? { modelsAway: true } : {}),
      autoMemory: parsed.autoMemory && !this.deps.remoteGuard?.(),
    };
    return { settings, problems };
  }

  /** A run begins with the hooks that the last reading has found. */
  runs(folder: string): void {
    try {
      noteRan(this.deps.dataDir, folder, this.guards.get(folder) ?? []);
    } catch {
      // The next run notes them.
    }
  }

  newHookWaits(folder: string, event: string): boolean {
    return newHookWaits(folder, loadLayeredConfig(this.userFile, folder, this.managedFile), event);
  }

  /** What the last reading found wrong, for whoever works in the folder. Each is given once while it lasts. */
  news(folder: string): string[] {
    const question = unagreedText(folder, this.unagreed.get(folder) ?? []);
    const found = (this.problems.get(folder) ?? []).filter(problem => problem !== question);
    const known = this.told.get(folder) ?? [];
    this.told.set(folder, found);
    return found.filter(problem => !known.includes(problem));
  }

  /** What stays out of use in the folder until the user agrees to it; null when he knows all of it. */
  unagreedNews(folder: string): string | null {
    const entries = this.unagreed.get(folder) ?? [];
    return isNews(this.deps.dataDir, folder, entries) ? unagreedText(folder, entries) : null;
  }
}
