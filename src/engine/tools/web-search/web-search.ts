/*
 * Decides whether a run gets a web search tool, and feeds the settings page that shows and changes
 * its configuration. The tool is put together from the run's settings, the key sources, the
 * gateway of the signed-in account and a budget shared by the whole session. The settings side
 * reads the layered configuration anew for each view and reports which source supplies the key of
 * each provider. Both sides look keys up through the same key sources, so a key saved here is
 * found by later searches.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { layerOf, loadLayeredConfig } from '../../../node/settings/layers.ts';
import { settingsFile } from '../../../node/settings/paths.ts';
import { messageOf } from '../../../shared/errors.ts';
import type { PageOutput } from '../../../shared/messages/engine-outputs.ts';
import { type WebSearchProvider, webSearchProviders } from '../../../shared/messages/fields.ts';
import type { EngineDeps } from '../../deps.ts';
import type { ModelCatalog } from '../../models/catalog/model-catalog.ts';
import { canBeSent, unsendableKeyText } from '../../models/table/probe.ts';
import type { SessionListener } from '../../sessions/listeners.ts';
import type { SettingChange } from '../../settings/answers.ts';
import type { EngineSettings } from '../../settings/engine-settings.ts';
import type { ToolDefinition } from '../types.ts';
import {
  type FoundSearchKey,
  findWebSearchKey,
  newSearchBudget,
  parsePositiveCount,
  parseWebSearchConfig,
  type SearchBudget,
  type SearchKeySources,
  type WebSearchConfig,
  webSearchSecretName,
  webSearchSummary,
} from './search-config.ts';
import type { SignInRelay } from './search-providers.ts';
import { webSearchToolFromConfig } from './search-tool.ts';

const shownKeys = ['provider', 'base_url', 'tool', 'max_per_session'] as const;

/** Web search as the settings and the account have it, and how often each session has used it. */
export class WebSearch {
  private readonly deps: EngineDeps;
  private readonly models: ModelCatalog;
  private readonly keys: SearchKeySources;
  /**
   * By session id. An entry is made when a session first gets a tool and goes when the session is
   * forgotten or the sign-in changes.
   */
  private readonly budgets = new Map<string, SearchBudget>();

  constructor(deps: EngineDeps, models: ModelCatalog) {
    this.deps = deps;
    this.models = models;
    // Without a secret store, a key counts as not stored instead of causing a failure.
    this.keys = { env: deps.env ?? process.env, stored: async name => deps.secrets?.get(name) ?? null };
  }

  /** Null while signed out. */
  tool(sessionId: string, modelId: string, settings: EngineSettings['webSearch']): ToolDefinition | null {
    if (!this.models.signedIn) return null;
    // Tools built later for the same session get the same budget object; a new one here would
    // start the count over with each tool.
    const budget = this.budgets.get(sessionId) ?? newSearchBudget();
    this.budgets.set(sessionId, budget);
    return webSearchToolFromConfig({
      settings,
      keys: this.keys,
      relay: this.relay(modelId),
      budget,
      transport: {
        fetch: this.models.fetcher,
        // The promise form of setTimeout takes a result value before its options, hence the
        // undefined. The signal makes a wait end early with a rejection.
        sleep: (ms, signal) => sleep(ms, undefined, { signal }),
        now: Date.now,
        userAgent: `oru/${this.deps.appVersion} (+websearch)`,
      },
    });
  }

  readonly sessions: SessionListener = { onForgotten: id => this.budgets.delete(id) };

  /**
   * Sessions start counting afresh under the new sign-in. The next call of tool() makes the new
   * budget; a tool built earlier keeps the object it was given.
   */
  signInChanged(): void {
    this.budgets.clear();
  }

  /**
   * Null as the key clears it. The result is null on success and otherwise a text for the user, so
   * callers need not catch a failing store.
   */
  async setKey(provider: WebSearchProvider, key: string | null): Promise<string | null> {
    try {
      if (!this.deps.secrets) throw new Error('키를 저장할 곳이 없습니다');
      if (key && !canBeSent({ key })) throw new Error(unsendableKeyText);
      await this.deps.secrets.set(webSearchSecretName(provider), key?.trim() ?? null);
      return null;
    } catch (error) {
      return `${key === null ? '키를 지우지' : '키를 저장하지'} 못했습니다: ${messageOf(error)}`;
    }
  }

  /**
   * An arrow property, so it keeps its `this` when handed over as a callback. The view is sent
   * without anyone waiting for it.
   */
  settingChanged = ({ key, cwd, problem }: SettingChange): void => {
    if (key[0] === 'web_search') void this.send(cwd, problem);
  };

  async send(folder: string | null, error: string | null): Promise<void> {
    this.deps.emit(await this.view(folder, error));
  }

  /**
   * `error` is passed through from the action that led here, while `problem` inside the view tells
   * what is wrong with the configuration itself.
   */
  async view(folder: string | null, error: string | null): Promise<PageOutput<'webSearch.view'>> {
    const layered = loadLayeredConfig(settingsFile(this.deps.dataDir), folder, this.models.managedFile);
    // Starts from the configuration with nothing set, so that a web_search section that fails to
    // parse still leaves a page to show, together with its problem.
    let config = parseWebSearchConfig(null);
    let problem: string | null = null;
    try {
      config = parseWebSearchConfig(layered.merged.web_search);
    } catch (failure) {
      problem = messageOf(failure);
    }
    const { provider, baseUrl, tools, maxPerSession } = config;
    // The lookups start together here and are awaited below; Promise.all keeps the order of the
    // providers.
    const keys = webSearchProviders.map(async name => [name, await this.keyRow(name, config)] as const);
    const view = {
      cwd: folder,
      problem,
      provider,
      baseUrl,
      tools,
      maxPerSession,
      layers: Object.fromEntries(shownKeys.map(key => [key, layerOf(layered, ['web_search', key])])),
      summary: webSearchSummary(config),
      keys: Object.fromEntries(await Promise.all(keys)),
      envBudget: parsePositiveCount(this.keys.env.ORU_WEB_SEARCH_MAX_PER_SESSION),
    };
    return { type: 'webSearch.view', view, error };
  }

  private async keyRow(provider: WebSearchProvider, config: WebSearchConfig) {
    const stored = await this.keys.stored(webSearchSecretName(provider)).catch(() => null);
    // Two separate answers: whether the store holds a key, and which source findWebSearchKey
    // settled on.
    return { stored: !!stored, label: sourceLabel(await findWebSearchKey(provider, config, this.keys)) };
  }

  /** The gateway of the run's own account model, else of the account's first. */
  private relay(modelId: string): SignInRelay | null {
    const { requestKey } = this.deps;
    const models = this.models.accountModels;
    const model = models.find(({ id }) => id === modelId) ?? models[0];
    if (!model || !requestKey) return null;
    // The key is requested when a search calls this function, not when the tool is built. A model
    // with an empty endpoint has its key requested for baseUrl.
    return { baseUrl: model.baseUrl, key: () => requestKey(model.endpoint || model.baseUrl, null) };
  }
}

/**
 * A source is 'store', 'file' or an object naming a variable: { variable: 'BRAVE_API_KEY' } gives
 * "환경 변수 BRAVE_API_KEY".
 */
function sourceLabel(found: FoundSearchKey | null): string {
  if (!found) return '없음';
  if (found.source === 'store') return '자격 증명 관리자';
  return found.source === 'file' ? '설정 파일' : `환경 변수 ${found.source.variable}`;
}
