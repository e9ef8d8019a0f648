/*
 * Turns the endpoints of a session into one list of models. listAccountModels asks the unlisted
 * endpoints in parallel, and joinModels merges their answers with the ids that the session names
 * itself; the models cache calls joinModels with remembered answers instead. Endpoints are matched
 * by object identity within one session, so a copied endpoint would not be found. The remaining
 * functions compare sessions or lists and pick a default.
 */
import { isRecord } from '../../../shared/checks.ts';
import { contextWindowOf, visionOf } from '../../../shared/listed-model.ts';
import { type ModelProtocol, modelProtocol } from '../../../shared/messages/fields.ts';
import { type AccountModel, isValidAccountModel } from '../../../shared/messages/host-records.ts';
import { type HostHttp, isSuccess, joinUrl, readJsonObject } from '../sign-in/http.ts';
import type { ModelEndpoint, ServiceSession } from '../sign-in/service-session.ts';

/** The engine refuses an account with more. */
const maxModels = 1_000;

export type ModelList = {
  /** Each id once; the first endpoint that offers it has it. */
  models: AccountModel[];
  /** Endpoints that name no models and cannot be asked. */
  skipped: string[];
  /** How many models the engine would not have taken. */
  dropped: number;
  /** Some endpoint did not answer. */
  failed: boolean;
  /** Some endpoint said that the account waits for approval. */
  pending?: true;
};

export type ListedModel = Pick<AccountModel, 'id' | 'contextWindow'> & { vision?: boolean };

/**
 * Without a protocol the provider's name decides. A name that modelProtocol refuses counts as
 * openai, so such an endpoint is asked for its models when it names none.
 */
function endpointProtocol({ protocol, provider }: ModelEndpoint): ModelProtocol {
  const name = protocol ?? provider;
  return modelProtocol(name) ? name : 'openai';
}

export function openAiBaseUrl(base: string): string {
  const bare = base.replace(/\/+$/, '');
  return bare.endsWith('/v1') ? bare : `${bare}/v1`;
}

/** Endpoints whose models only they themselves know. */
export function unlistedEndpoints({ endpoints }: ServiceSession): ModelEndpoint[] {
  return endpoints.filter(
    endpoint => endpoint.models.length === 0 && endpointProtocol(endpoint) === 'openai',
  );
}

export const needsModelListing = (session: ServiceSession) => unlistedEndpoints(session).length > 0;

/** Joins what the session names with what its unlisted endpoints are known to offer. */
export function joinModels(
  session: ServiceSession,
  offered: (endpoint: ModelEndpoint) => ListedModel[],
): Pick<ModelList, 'models' | 'skipped' | 'dropped'> {
  const unlisted = new Set(unlistedEndpoints(session));
  const models = new Map<string, AccountModel>();
  const skipped: string[] = [];
  let dropped = 0;
  for (const endpoint of session.endpoints) {
    const protocol = endpointProtocol(endpoint);
    const { provider, base_url } = endpoint;
    const asked = unlisted.has(endpoint);
    // No models and not asked means that the protocol is not openai, so there is no way to learn
    // what it offers.
    if (!asked && endpoint.models.length === 0) skipped.push(`${provider} (${protocol})`);
    const listed = asked ? offered(endpoint) : endpoint.models.map(id => ({ id, contextWindow: null }));
    const baseUrl = protocol === 'openai' ? openAiBaseUrl(base_url) : base_url;
    for (const model of listed) {
      // A repeated id leaves before the count, so duplicates do not raise dropped. An id whose row
      // was refused is not in the map, and a later endpoint may still supply it.
      if (models.has(model.id)) continue;
      // endpoint keeps the address as the session has it, which writeModelsCache matches against
      // base_url; baseUrl may have gained '/v1'.
      const row = { ...model, baseUrl, protocol, endpoint: base_url };
      // Invalid rows and rows beyond the limit both count: with 1,000 models held, the next new id
      // makes dropped one higher.
      if (models.size < maxModels && isValidAccountModel(row)) models.set(row.id, row);
      else dropped += 1;
    }
  }
  return { models: [...models.values()], skipped, dropped };
}

/** The models of a session. Endpoints that fail only lack theirs. */
export async function listAccountModels(
  session: ServiceSession,
  http: HostHttp,
  timeoutMs?: number,
): Promise<ModelList> {
  // A failed request gives null instead of a rejection, so one endpoint does not cost the others
  // their answers.
  const asked = unlistedEndpoints(session).map(
    async endpoint => [endpoint, await listOpenAiModels(endpoint, http, timeoutMs)] as const,
  );
  const answers = new Map(await Promise.all(asked));
  const outcomes = [...answers.values()];
  return {
    ...joinModels(session, endpoint => {
      // Both null and 'pending' add no models here. Neither is an array, so a pending endpoint
      // also sets failed below.
      const answer = answers.get(endpoint);
      return Array.isArray(answer) ? answer : [];
    }),
    failed: outcomes.some(outcome => !Array.isArray(outcome)),
    ...(outcomes.includes('pending') ? { pending: true } : {}),
  };
}

async function listOpenAiModels(
  { base_url, api_key }: ModelEndpoint,
  http: HostHttp,
  timeoutMs?: number,
): Promise<ListedModel[] | 'pending' | null> {
  const headers = { Authorization: `Bearer ${api_key}`, Accept: 'application/json' };
  const url = joinUrl(openAiBaseUrl(base_url), 'models');
  const answer = await http({ url, headers, timeoutMs }).catch(() => null);
  const body = answer && readJsonObject(answer.body);
  // Has to come before the success check, which would turn this 403 into a plain null.
  if (answer?.status === 403 && body?.error === 'account_pending') return 'pending';
  if (!answer || !isSuccess(answer.status) || !Array.isArray(body?.data)) return null;
  return body.data.filter(isRecord).flatMap(entry => {
    const { id } = entry;
    // An entry without a usable id is left out alone; the rest of the answer still counts.
    if (typeof id !== 'string' || !id) return [];
    const vision = visionOf(entry);
    return [{ id, contextWindow: contextWindowOf(entry), ...(vision === null ? {} : { vision }) }];
  });
}

/** Whether two sessions name the same models at the same places. */
export function sameOffer(some: ServiceSession, other: ServiceSession): boolean {
  // The key is taken out, so a session that differs just in its api_key offers the same. The order
  // of endpoints and of their models does count.
  const offer = ({ endpoints, default_model }: ServiceSession) =>
    JSON.stringify([default_model, endpoints.map(({ api_key: _, ...endpoint }) => endpoint)]);
  return offer(some) === offer(other);
}

export function sameModelLists(some: AccountModel[], others: AccountModel[]): boolean {
  // Order matters here too. A model of unknown vision gets '', which differs from both true and
  // false.
  const facts = (models: AccountModel[]) =>
    JSON.stringify(
      models.map(({ endpoint, id, contextWindow, vision }) => [endpoint, id, contextWindow, vision ?? '']),
    );
  return facts(some) === facts(others);
}

/**
 * The session's wish holds only if the list has that model; otherwise the first one is taken, or
 * null from an empty list.
 */
export function defaultModelOf({ default_model: wanted }: ServiceSession, models: AccountModel[]) {
  return models.some(({ id }) => id === wanted) ? wanted : (models[0]?.id ?? null);
}
