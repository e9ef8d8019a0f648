/*
 * Turns an entry of the model list into the record a model call works from, filling gaps from the
 * given sources. Command-line programs and wrapped models have builders of their own; other
 * entries share one, where the table row decides whether keys come from the row or from the
 * account. The record holds a null key and closures that fetch one, so building it asks for no
 * key. Window and vision facts are read as known at that moment, so a later finding shows only in
 * a record built afresh.
 */
import type { EngineDeps } from '../../deps.ts';
import { inUse } from '../keys-in-use.ts';
import { claudeContextWindow } from '../programs/claude/identity.ts';
import type { ListedModel } from '../table/listed-models.ts';
import { type ModelRow, withoutEndSlash } from '../table/model-row.ts';
import type { ModelInfo } from '../types.ts';
import type { OllamaFacts } from './ollama-facts.ts';

export type ModelSources = {
  /** Who is signed in. */
  account: 'personal' | 'organization' | null;
  env: NodeJS.ProcessEnv;
  rowKey: (row: ModelRow) => Promise<string | null>;
  ollamaKey: (rowId: string | null) => Promise<string | null>;
  requestKey: EngineDeps['requestKey'];
  renewSession: EngineDeps['renewSession'];
  facts: Pick<OllamaFacts, 'window' | 'vision'>;
};

/** What a call of the model needs. No key is held: each call asks for it anew. */
export function resolveModel(entry: ListedModel, sources: ModelSources): ModelInfo {
  // The order decides for an entry that has both: the command-line program wins over the wrapper,
  // as it does in `groupOf`.
  if (entry.cli) return cliModel(entry, entry.cli, sources);
  if (entry.wrapper) return wrapperModel(entry, entry.wrapper, sources);
  const { id, row, remote, baseUrl, protocol, autoCompactTokens, pricing } = entry;
  // A stated `false` stands, since `??` passes over only null and undefined.
  const vision = entry.vision ?? sources.facts.vision(id);
  return {
    id,
    ...(remote ? { remote } : {}),
    baseUrl: row ? withoutEndSlash(baseUrl) : baseUrl,
    protocol,
    key: null,
    ...windowOf(entry, sources),
    ...(autoCompactTokens ? { autoCompactTokens } : {}),
    ...(pricing ? { priceIn: pricing.in, priceOut: pricing.out } : {}),
    ...(vision === undefined ? {} : { vision }),
    own: row !== null,
    ...(row ? tableCalls(row, protocol, sources) : accountCalls(entry, sources)),
  };
}

/**
 * The entry's window wins over a detected one: with 8192 there and 4096 found, the result is 8192.
 * Zero counts as not set.
 */
function windowOf({ id, contextWindow, windowSource }: ListedModel, { facts }: ModelSources) {
  if (contextWindow) return { contextWindow, ...(windowSource ? { windowSource } : {}) };
  const detected = facts.window(id);
  return detected ? { contextWindow: detected.size, windowSource: detected.source } : {};
}

function tableCalls(row: ModelRow, protocol: ListedModel['protocol'], { rowKey }: ModelSources) {
  // Only a size the user wrote: a detected one is what the server does without being told.
  const numCtx = protocol === 'ollama' ? row.contextWindow : undefined;
  // With 32768 in an Ollama row, `ollamaWindowPart` takes this `numCtx` and need not load the
  // model to learn its window.
  return { getKey: () => rowKey(row), ...(numCtx ? { numCtx } : {}) };
}

function accountCalls(
  { endpoint, baseUrl }: ListedModel,
  { account, requestKey, renewSession }: ModelSources,
) {
  // With `||`, an empty endpoint falls back to the base address as well.
  const server = endpoint || baseUrl;
  return {
    ...(account ? { account } : {}),
    ...(requestKey
      ? {
          getKey: () => requestKey(server, null),
          renewKey: (stale: string | null) => requestKey(server, stale),
        }
      : {}),
    ...(renewSession ? { renewSession } : {}),
  };
}

function cliModel(
  { id }: ListedModel,
  { path, alias, label, note, ready }: NonNullable<ListedModel['cli']>,
  { env }: ModelSources,
): ModelInfo {
  return {
    id,
    baseUrl: '',
    key: null,
    contextWindow: claudeContextWindow,
    windowSource: 'claudeCli',
    ...(label ? { label } : {}),
    ...(note ? { note } : {}),
    vision: false,
    own: false,
    cli: { path, alias, ready, directory: null, env },
  };
}

function wrapperModel(
  { id }: ListedModel,
  { name, path, model, base, rowId, ready }: NonNullable<ListedModel['wrapper']>,
  { env, ollamaKey }: ModelSources,
): ModelInfo {
  // One closure serves both the program and the `side` model, which goes to `base` under the
  // wrapped model's name instead of the entry's id.
  const key = async () => inUse(await ollamaKey(rowId));
  return {
    id,
    baseUrl: '',
    protocol: 'ollama',
    key: null,
    vision: false,
    own: false,
    wrapper: { name, path, model, base, key, ready, directory: null, env },
    side: { id: model, baseUrl: base, protocol: 'ollama', key: null, getKey: key, own: false },
  };
}
