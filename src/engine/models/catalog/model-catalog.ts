import type { AccountModels } from '../../../shared/messages/host-records.ts';
import type { OfferedModel } from '../../../shared/messages/views.ts';
import type { EngineDeps } from '../../deps.ts';
import { FolderSettings } from '../../settings/folder-settings.ts';
import { fetchFollowingRedirects } from '../http/redirects.ts';
import { lookupApiKey, variableGoesFirst } from '../table/api-keys.ts';
import { type ListedModel, type ModelList, mergeServerModels } from '../table/listed-models.ts';
import {
  isAtAddress,
  isHttpAddress,
  type ModelRow,
  modelBaseUrl,
  modelProtocol,
} from '../table/model-row.ts';
import { listModelRows } from '../table/model-table.ts';
import type { ProviderPreset } from '../table/provider-presets.ts';
import type { ModelInfo } from '../types.ts';
import { serviceOf } from './models-view.ts';
import { OllamaFacts } from './ollama-facts.ts';
import { resolveModel } from './resolve-model.ts';

export type ModelCatalogDeps = Pick<
  EngineDeps,
  | 'dataDir'
  | 'devModels'
  | 'requestKey'
  | 'renewSession'
  | 'secrets'
  | 'platform'
  | 'env'
  | 'managedFile'
  | 'modelFetch'
> & {
  /** The offered models are others than before. */
  changed: () => void;
  /** Models that are command-line programs on this computer. */
  commandLineModels?: () => ListedModel[];
  /** Someone at a paired device has a hand in this engine. */
  remoteGuard?: () => boolean;
};

type Account = Pick<AccountModels, 'models' | 'defaultModel' | 'signedIn' | 'server'> &
  Partial<Pick<AccountModels, 'serverName' | 'modelsAway'>>;

const otherAccountText =
  '다른 계정으로 로그인해서 대화를 더 보내지 않았습니다. 이 계정으로 이어 가려면 다시 요청하세요';

/** Which models may be called, and how. Nothing read is kept. */
export class ModelCatalog {
  /** For every question to a provider that is no model call. */
  readonly fetcher: typeof fetch;
  private readonly deps: ModelCatalogDeps;
  private readonly env: NodeJS.ProcessEnv;
  /** The settings of each folder, with these models. */
  readonly folders: FolderSettings;
  /** What only a model's own server knows of it. */
  readonly ollama: OllamaFacts;
  /** Who answers for each model, as the page last heard. */
  private shown = new Map<string, string>();
  private account: Account = { models: [], defaultModel: null, signedIn: false, server: null };

  constructor(deps: ModelCatalogDeps) {
    this.deps = deps;
    this.env = deps.env ?? process.env;
    this.folders = new FolderSettings({ ...deps, models: folder => this.offered(folder) });
    this.fetcher = fetchFollowingRedirects(deps.modelFetch);
    this.ollama = new OllamaFacts({
      fetch: this.fetcher,
      keyOf: row => this.rowKey(row),
      changed: deps.changed,
    });
  }

  /**
   * Takes the host's account record. Gives a notice for the user when a sign-in has taken over rows of
   * their table, else null.
   */
  setAccount(account: Account): string | null {
    const signedInNow = account.signedIn && !this.account.signedIn;
    if (!account.signedIn) this.ollama.forgetWindow();
    this.account = account;
    const { settings } = this.settings(null);
    this.detectWindow(settings.model ?? settings.models[0]?.id ?? null);
    const merged = signedInNow ? this.listed().merged : [];
    if (merged.length === 0) return null;
    return `내 모델 표와 같은 모델은 로그아웃할 때까지 로그인 키로 씁니다: ${merged.join(', ')}`;
  }

  get signedIn(): boolean {
    return this.account.signedIn;
  }

  get accountModels(): AccountModels['models'] {
    return this.account.models;
  }

  get accountName(): string | null {
    return this.account.serverName ?? null;
  }

  /** The user's own models, wrappers and command-line programs are offered. */
  get personal(): boolean {
    const { signedIn, server } = this.account;
    if (signedIn && server !== null) return server === 'personal';
    return this.deps.devModels;
  }

  /** Every model that may be used now, and what is wrong with the rows that may not. */
  listed(): ModelList & { problems: string[] } {
    const { models: account, defaultModel, signedIn } = this.account;
    if (!this.personal) {
      const { models } = mergeServerModels(signedIn ? account : [], [], null);
      return { models, problems: [], merged: [], defaultModel };
    }
    const { rows, problems } = listModelRows(this.folders.userFile);
    const hasAddress = (row: ModelRow) => isHttpAddress(modelBaseUrl(row));
    const list = mergeServerModels(account, rows.filter(hasAddress), defaultModel);
    const taken = new Set(list.models.map(({ id }) => id));
    for (const entry of this.deps.commandLineModels?.() ?? []) {
      if (!taken.has(entry.id)) list.models.push(entry);
      taken.add(entry.id);
    }
    const refused = rows
      .filter(row => !hasAddress(row))
      .map(({ id }) => `model ${id}: base_url must start with http:// or https://`);
    return { ...list, problems: [...problems, ...refused] };
  }

  /** One offered model, ready to be called. */
  modelInfo(entry: ListedModel): ModelInfo {
    const { requestKey, renewSession } = this.deps;
    const { server } = this.account;
    return resolveModel(entry, {
      account: server,
      env: this.env,
      rowKey: row => this.rowKey(row),
      ollamaKey: rowId => this.ollamaKey(rowId),
      // A run may go on when its user has signed out. What was said with one account goes to no other.
      requestKey:
        requestKey &&
        (async (...asked) => {
          const now = this.account.server;
          if (now !== server) throw new Error(now === null ? 'not signed in' : otherAccountText);
          return requestKey(...asked);
        }),
      renewSession,
      facts: this.ollama,
    });
  }

  /** Every offered model as a call from the folder needs it. */
  private offered(folder: string | null) {
    const { models: entries, defaultModel, problems } = this.listed();
    const models = entries.map(entry => this.modelInfo(entry));
    const http = models.find(({ cli, wrapper }) => !cli && !wrapper);
    return {
      models: models.map(info => inFolder(info, folder, http)),
      defaultModel,
      problems,
      away: this.account.modelsAway === true,
    };
  }

  noteShown(models: OfferedModel[]): void {
    this.shown = new Map(models.map(({ id, service }) => [id, service]));
  }

  /**
   * Why a conversation does not go to this model yet: the settings have changed outside the window, and its server is
   * not the one that the user sees. He hears of that first. Null when it may go.
   */
  movedProblem(id: string, model: ModelInfo): string | null {
    const shown = this.shown.get(id);
    if (shown === undefined || shown === serviceOf(model)) return null;
    this.deps.changed();
    return `${id} 모델이 이제 다른 곳의 것이어서 대화를 보내지 않았습니다. 그래도 하려면 다시 하세요`;
  }

  settings(folder: string | null): ReturnType<FolderSettings['of']> {
    return this.folders.of(folder);
  }

  get managedFile(): string | null {
    return this.folders.managedFile;
  }

  /** Finds out in the background what the user's table leaves open about an Ollama model. */
  detectWindow(id: string | null, force = false): void {
    const row = id === null ? null : this.listed().models.find(entry => entry.id === id)?.row;
    if (row) this.ollama.detect(row, force);
  }

  /** The window that an Ollama server gives a model of the user's table, which is loaded for that. */
  async loadedWindow(id: string, signal: AbortSignal): Promise<number | null> {
    const row = this.listed().models.find(entry => entry.id === id)?.row;
    return row ? this.ollama.loadedWindow(row, signal) : null;
  }

  /** The table row of this id has changed: what was detected for it may no longer hold. */
  forgetWindow(id: string): void {
    this.ollama.forgetWindow(id);
  }

  /** The key for an address that may not be in the table yet; null when there is none. */
  async keyForAddress(preset: KeyPreset, address: string): Promise<string | null> {
    const { provider, protocol, envKey } = preset;
    const row = listModelRows(this.folders.userFile).rows.find(each => isAtAddress(each, address));
    const probe = { id: 'probe', provider, protocol, baseUrl: address, ...(envKey ? { envKey } : {}) };
    // Nobody has said that another service's key is for this address.
    const env = row || variableGoesFirst(probe) ? this.env : {};
    return lookupApiKey(row ?? probe, env, this.deps.secrets ?? null).catch(() => null);
  }

  /** The key of an Ollama row of the table; null without one. */
  async ollamaKey(rowId: string | null): Promise<string | null> {
    if (rowId === null) return null;
    const row = listModelRows(this.folders.userFile).rows.find(({ id }) => id === rowId);
    if (!row || modelProtocol(row) !== 'ollama') return null;
    return this.rowKey(row).catch(() => null);
  }

  private rowKey(row: ModelRow): Promise<string | null> {
    return lookupApiKey(row, this.env, this.deps.secrets ?? null);
  }
}

type KeyPreset = Pick<ProviderPreset, 'provider' | 'protocol' | 'envKey'>;

/** Command-line programs work in the run's folder and leave calls without tools to an HTTP model. */
function inFolder(info: ModelInfo, directory: string | null, http: ModelInfo | undefined): ModelInfo {
  if (info.wrapper) return { ...info, wrapper: { ...info.wrapper, directory } };
  if (info.cli) return { ...info, cli: { ...info.cli, directory }, ...(http ? { side: http } : {}) };
  return info;
}
