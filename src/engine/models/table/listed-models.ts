import type { ModelProtocol } from '../../../shared/messages/fields.ts';
import type { AccountModel } from '../../../shared/messages/host-records.ts';
import type { ClaudeLaunch, WindowSource, WrapperLaunch } from '../types.ts';
import { type ModelRow, modelBaseUrl, modelProtocol, normalizeBaseUrl, type Pricing } from './model-row.ts';

/** One model that the engine offers, before it is resolved for calling. */
export type ListedModel = {
  id: string;
  /** Its row of the user's table; null for every other source. */
  row: ModelRow | null;
  /** Names the key of an account model. */
  endpoint?: string;
  baseUrl: string;
  protocol: ModelProtocol;
  contextWindow?: number;
  windowSource?: WindowSource;
  autoCompactTokens?: number;
  vision?: boolean;
  pricing?: Pricing;
  /** The account's own id of a model that had to be renamed. */
  remote?: string;
  /** The model is a coding command-line program. */
  cli?: Pick<ClaudeLaunch, 'path' | 'alias' | 'ready'> & { label: string | null; note: string | null };
  /** The model is a coding command-line program over an Ollama server. */
  wrapper?: Pick<WrapperLaunch, 'name' | 'path' | 'model' | 'base' | 'ready'> & { rowId: string | null };
};

export type ModelList = {
  models: ListedModel[];
  /** Ids of account models that took the place of a table row. */
  merged: string[];
  defaultModel: string | null;
};

function toListedModel(row: ModelRow): ListedModel {
  const { id, contextWindow, autoCompactTokens, vision, pricing } = row;
  return {
    id,
    row,
    baseUrl: modelBaseUrl(row),
    protocol: modelProtocol(row),
    ...(contextWindow ? { contextWindow, windowSource: 'table' } : {}),
    ...(autoCompactTokens ? { autoCompactTokens } : {}),
    ...(vision === undefined ? {} : { vision }),
    ...(pricing ? { pricing } : {}),
  };
}

/** Table and account as one list in which every id stands once. */
export function mergeServerModels(
  account: AccountModel[],
  rows: ModelRow[],
  accountDefault: string | null,
): ModelList {
  const models = new Map(rows.map(row => [row.id, toListedModel(row)]));
  const table = new Map(rows.map(row => [row.id, row]));
  const merged = new Set<string>();
  const renamed = new Map<string, string>();
  for (const server of account) {
    const { id } = server;
    const row = table.get(id);
    if (!row) {
      if (!models.has(id)) models.set(id, fromAccount(server));
    } else if (isSameServer(row, server)) {
      if (!merged.has(id)) models.set(id, withRow(fromAccount(server), row));
      merged.add(id);
    } else {
      const name = `oru/${id}`;
      if (models.has(name)) continue;
      models.set(name, { ...fromAccount(server), id: name, remote: id });
      renamed.set(id, name);
    }
  }
  const renamedDefault =
    accountDefault !== null && !merged.has(accountDefault) && renamed.get(accountDefault);
  return {
    models: [...models.values()],
    merged: [...merged],
    defaultModel: renamedDefault || accountDefault,
  };
}

function fromAccount({ id, endpoint, baseUrl, protocol, contextWindow, vision }: AccountModel): ListedModel {
  return {
    id,
    row: null,
    endpoint,
    baseUrl,
    protocol,
    ...(contextWindow ? { contextWindow, windowSource: 'server' } : {}),
    ...(typeof vision === 'boolean' ? { vision } : {}),
  };
}

function isSameServer(row: ModelRow, { endpoint, baseUrl }: AccountModel): boolean {
  const address = normalizeBaseUrl(modelBaseUrl(row));
  return address === normalizeBaseUrl(endpoint) || address === normalizeBaseUrl(baseUrl);
}

/** The account's model with what only the user's row knows of it. */
function withRow(model: ListedModel, row: ModelRow): ListedModel {
  const { row: _, id, baseUrl, protocol, contextWindow, windowSource, ...known } = toListedModel(row);
  return {
    ...model,
    ...(model.contextWindow || !contextWindow ? {} : { contextWindow, windowSource }),
    ...known,
  };
}
